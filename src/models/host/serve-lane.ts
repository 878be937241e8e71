import { readdir } from "node:fs/promises";
import { delimiter, dirname, isAbsolute } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { explainDiskFault } from "../../platform/files/disk-faults.ts";
import { pace } from "../../platform/pace.ts";
import type { SocketPort } from "../../platform/socket-port.ts";
import { parentPort } from "../../platform/worker-side.ts";
import type { ModelLaneProtocol, WorkerConfig } from "../lane-protocol.ts";
import { loadMediaEngine } from "../runtime/media-engine.ts";
import { Host, type Run } from "./kinds.ts";

const IDLE_MS = 5 * 60_000;
const LOOK_EVERY_MS = 30_000;
const PROGRESS_EVERY_MS = 250;
const SHUTDOWN_MS = 1500;
/** How long a page may take to get the last answers of a worker that ends. */
const FAREWELL_MS = 500;
/** What pages look up of work that one worker has in hand. */
const LOOK_UPS = ["objectState", "objectMatte"];

type Kinds = Record<string, Run<string>>;
export type MakeKinds = (host: Host) => Kinds;
type FromWorker = ModelLaneProtocol["fromWorker"];
type ToWorker = ModelLaneProtocol["toWorker"];
type Asked = { kind: string; id: number };

/** All that the files of a folder know to answer. */
export async function kindsIn(folder: URL): Promise<MakeKinds[]> {
  const names = (await readdir(folder)).filter((name) => /(?<!\.test)\.ts$/.test(name));
  const modules = await Promise.all(names.map((name) => import(new URL(name, folder).href)));
  return modules.map(({ kinds }) => kinds);
}

/** Answers a lane's requests until there have been none for a while, or the lane says so. */
export async function serveLane(
  makers: MakeKinds[],
  { idleMs = IDLE_MS, lookEveryMs = LOOK_EVERY_MS } = {},
) {
  const [, , configuration] = process.argv;
  if (!parentPort || !configuration) {
    console.error("the model host is started as a worker process with its configuration");
    process.exit(2);
  }
  const port = parentPort;
  const config: WorkerConfig = JSON.parse(configuration);
  loadMediaEngine(config.media, console.error);
  if (isAbsolute(config.ffmpeg)) {
    process.env.PATH = dirname(config.ffmpeg) + delimiter + process.env.PATH;
  }
  const host = new Host(config);
  const kinds: Kinds = Object.assign({}, ...makers.map((make) => make(host)));

  const running = new Map<number, AbortController>();
  const pages = new Set<SocketPort>();
  let inHand = 0;
  let lastAsked = performance.now();
  let isLeaving = false;

  function leaveIfFree() {
    if (isLeaving && inHand === 0) void leave();
  }

  /** What is asked from now on is asked again elsewhere. */
  async function leave() {
    const closed = Array.from(pages, (page) => {
      page.close();
      return new Promise<void>((resolve) => {
        page.onclose = resolve;
      });
    });
    await Promise.race([Promise.all(closed), wait(FAREWELL_MS)]);
    process.exit(0);
  }

  /** Pages ask for single answers, which can't be stopped. */
  async function servePage(page: SocketPort, message: unknown) {
    const { admitPageRequest } = await import("./page-requests.ts");
    const request = admitPageRequest(message);
    const id = (message as { id?: unknown } | null)?.id;
    if (request) {
      await serve(request, new AbortController(), (told) => {
        const isUnknown = "result" in told && told.result === null;
        // It may be in the hands of the worker after this one, and that is where a closed page asks next.
        if (isLeaving && isUnknown && LOOK_UPS.includes(request.kind)) page.close();
        else page.postMessage(told);
      });
    } else if (typeof id === "number") {
      page.postMessage({ id, error: "not a request this process takes" });
    }
  }

  async function serve(
    request: Asked,
    stop: AbortController,
    answer: (message: FromWorker) => unknown,
  ) {
    const { kind, id } = request;
    inHand++;
    lastAsked = performance.now();
    let isRunning = true;
    const isTime = pace(PROGRESS_EVERY_MS);
    const told = await run(kind, request, {
      signal: stop.signal,
      progress(progress) {
        if (isRunning && isTime({ isEnd: progress >= 1 })) answer({ id, progress });
      },
    });
    isRunning = false; // whatever the job still says, nobody hears it
    // A worker that ends before its answer is written takes the answer with it.
    try {
      await answer({ id, ...told });
    } catch (error) {
      await answer({ id, error: textOf(error) }); // it is too large, or nothing that can travel
    }
    inHand--;
    lastAsked = performance.now();
    leaveIfFree();
  }

  async function run(kind: string, request: Asked, work: Parameters<Run<string>>[1]) {
    try {
      const answers = Object.hasOwn(kinds, kind) ? kinds[kind] : undefined;
      return { result: (await answers?.(request, work)) ?? null };
    } catch (error) {
      return { error: textOf(explainDiskFault(error)) };
    }
  }

  async function shutDown() {
    isLeaving = true;
    for (const stop of running.values()) stop.abort(new Error("the app is closing"));
    leaveIfFree();
    // An ordinary exit would wait for a model that is running, and then abort.
    setTimeout(() => process.kill(process.pid, "SIGKILL"), SHUTDOWN_MS);
  }

  port.onMessage(async (value) => {
    const message = value as ToWorker;
    if (message.kind === "shutdown") {
      shutDown();
    } else if (message.kind === "leave") {
      isLeaving = true;
      leaveIfFree();
    } else if (message.kind === "cancel") {
      running.get(message.target as number)?.abort();
      port.postMessage({ id: message.id, result: null });
    } else {
      const request = message as Asked;
      const stop = new AbortController();
      running.set(request.id, stop);
      await serve(request, stop, port.postMessage);
      running.delete(request.id);
    }
  });

  port.onPort((page) => {
    lastAsked = performance.now();
    pages.add(page);
    page.onclose = () => pages.delete(page);
    page.onmessage = ({ data }) => void servePage(page, data);
  });

  const clock = setInterval(() => {
    if (inHand > 0 || performance.now() - lastAsked <= idleMs) return;
    clearInterval(clock);
    void leave();
  }, lookEveryMs);
}

const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
