/*
 * Runs the recorder as a child process and talks with it in lines of JSON: requests go to its
 * stdin, answers and events come from its stdout. `#request` starts the process if needed, gives
 * each message an id and waits in `#pending` until `#handleLine` finds the answer with that id,
 * the time runs out or the process ends. Lines that answer nobody go to the listeners by their
 * event. The schemas fill in what an answer lacks, so callers get complete values from a sparse
 * one.
 */
import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";
import { z } from "zod";
import { isRecord } from "../../core/payloads/fields.ts";
import { deadline } from "../../platform/deadline.ts";
import type { Logger } from "../../platform/log.ts";
import { CodedError } from "../fault.ts";
import type { Bounds } from "../geometry-guard.ts";

const QUIT_MS = 2500;

const text = z.string().optional().catch(undefined);
/** Numbers may come as texts. */
const number = (absent: number) =>
  z.coerce
    .number()
    .catch(absent)
    .transform((value) => (Number.isFinite(value) ? value : absent));
/**
 * The fallback replaces the whole size: one with a width but no height becomes `size`, not a mix
 * of both.
 */
const sizeOr = (size: Size) => z.looseObject({ width: z.number(), height: z.number() }).catch(size);
/**
 * One bad item doesn't cost the list: `safeParse` gives no data for it and `flatMap` drops the
 * empty array put in its place. Three windows of which one lacks its bounds give two. What isn't a
 * list at all gives an empty one.
 */
const listOf = <Item extends z.ZodType>(item: Item) =>
  z
    .array(z.unknown())
    .catch([])
    .transform((list) => list.flatMap((one) => item.safeParse(one).data ?? []));
/**
 * Makes null absent before the number is read, because coercion would turn it into 0. With
 * `numberIn(60)`, "30" gives 30, while null and "x" give 60.
 */
const given = (value: unknown) => (value === undefined || value === null ? undefined : value);
const numberIn = (absent: number) => z.preprocess(given, number(absent).default(absent));

type Size = { width: number; height: number };
const NO_SIZE = { width: 0, height: 0 };
const USUAL_SIZE = { width: 1280, height: 720 };

const Permissions = z
  .looseObject({ screenRecording: z.unknown().optional(), accessibility: z.unknown().optional() })
  .catch({ screenRecording: "unknown", accessibility: "unknown" });

/**
 * `sourceId` and `bounds` have no fallback, so a window without them fails here and `listOf`
 * leaves it out. The other fields fall back or stay undefined.
 */
const Window = z.object({
  sourceId: z.string(),
  agentDesktopWindowId: z.string().catch(""),
  appName: z.string().catch(""),
  bundleId: text,
  pid: z.number().catch(0),
  title: z.string().catch(""),
  bounds: z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() }),
  elevated: z.boolean().catch(false),
});
export type RecorderWindow = z.infer<typeof Window>;
const RecorderDisplay = z.looseObject({ sourceId: z.string(), label: z.string().catch("") });

const Sources = z.object({
  permissions: Permissions,
  displays: listOf(RecorderDisplay),
  windows: listOf(Window),
});
export type RecorderSources = z.infer<typeof Sources>;

const Ping = z.object({
  platform: z.string().catch(process.platform),
  version: numberIn(1),
  permissions: Permissions,
});

/**
 * Every field has a fallback, so an answer that says little still counts as the end of a
 * recording, with 0 for the counts it lacks.
 */
const Stopped = z.object({
  recordingId: z.string().catch(""),
  reason: z.string().catch("stopped"),
  durationSec: numberIn(0),
  frameCount: numberIn(0),
  videoSize: sizeOr(NO_SIZE),
  pointerEventCount: numberIn(0),
  clickCount: numberIn(0),
});
/** How a recording ended. */
export type StoppedResponse = z.infer<typeof Stopped>;

const Progress = z.object({
  recordingId: text,
  elapsedSec: numberIn(0),
  framesWritten: numberIn(0),
  droppedFrames: numberIn(0),
  pointerEvents: numberIn(0),
  bytesWritten: numberIn(0),
});
type RecorderProgress = z.infer<typeof Progress>;

type StartParams = {
  recordingId: string;
  sourceId: string;
  outVideoPath: string;
  outEventsPath: string;
  fps: 30 | 60;
  maxDurationSec: number;
  cursor: "hide" | "show";
  /** Windows that the film leaves out. */
  excludeWindowIds?: number[];
};

/** What an agent did to an element without the pointer. */
export type SemanticAction = {
  action: "click" | "scroll";
  role?: string | undefined;
  button?: "left" | "right";
  count?: number;
  screenBounds: Bounds;
  deltaX?: number;
  deltaY?: number;
};

class RecorderHelperError extends CodedError {
  override name = "RecorderHelperError";
}

type Waiting = { resolve(answer: unknown): void; reject(error: Error): void };
type Needs = {
  /** Null where the program isn't installed. */
  binaryPath(): string | null;
  log?: Pick<Logger, "info">;
};

/** The program that films windows and displays. One serves all, and starts when it is first asked. */
export class RecorderHelper {
  #needs: Needs;
  #child: ChildProcessWithoutNullStreams | undefined;
  /**
   * Goes on counting when the process is replaced, so an id is never used twice and a late answer
   * can't reach a newer request.
   */
  #nextId = 1;
  #pending = new Map<number, Waiting>();
  #progressListeners = new Set<(progress: RecorderProgress) => void>();
  #asyncStopListeners = new Set<(stopped: StoppedResponse) => void>();
  #exitListeners = new Set<(error: Error) => void>();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  isAvailable(): boolean {
    return this.#needs.binaryPath() !== null;
  }

  onProgress(listener: (progress: RecorderProgress) => void) {
    return added(this.#progressListeners, listener);
  }

  /** Hears of recordings that ended by themselves. */
  onAsyncStop(listener: (stopped: StoppedResponse) => void) {
    return added(this.#asyncStopListeners, listener);
  }

  /** Hears that the program has gone, with whatever it was recording. */
  onExit(listener: (error: Error) => void) {
    return added(this.#exitListeners, listener);
  }

  async ping() {
    return Ping.parse(await this.#request({ op: "ping" }, 5000));
  }

  async sources(): Promise<RecorderSources> {
    return Sources.parse(await this.#request({ op: "sources" }, 8000));
  }

  async requestPermission(): Promise<boolean> {
    const answer = await this.#request({ op: "request_permission" }, 15_000);
    return answer.granted === true;
  }

  async start({ excludeWindowIds = [], ...params }: StartParams) {
    // The key is left out altogether when there is nothing to exclude.
    const excluded = excludeWindowIds.length > 0 ? { excludeWindowIds } : {};
    const answer = await this.#request({ op: "start", ...params, ...excluded }, 12_000);
    // What the answer leaves out is taken from the request where it can be, as with the id and
    // `fps`; sizes and scale get usual values.
    return z
      .object({
        recordingId: z.string().catch(params.recordingId),
        fps: numberIn(params.fps),
        videoSize: sizeOr(USUAL_SIZE),
        logicalSize: sizeOr(USUAL_SIZE),
        scaleFactor: numberIn(1),
      })
      .parse(answer);
  }

  /** Notes an action in what is being recorded. Nothing hangs on it. */
  async annotate(action: SemanticAction): Promise<void> {
    // With no process there is no recording to note anything in, so none is started for it.
    // Failures are swallowed below, which lets callers leave the promise unawaited.
    if (!this.#child) return;
    await this.#request({ op: "annotate", kind: "ax_action", ...action }, 3000).catch(() => {});
  }

  async stop(reason = "requested"): Promise<StoppedResponse> {
    return Stopped.parse(await this.#request({ op: "stop", reason }, 15_000));
  }

  async shutdown(): Promise<void> {
    // Asks the process to quit and resolves when it has closed. Without a process it does nothing.
    const child = this.#child;
    if (!child) return;
    // Listened for before the quit is sent, so that the close can't be missed.
    const closed = once(child, "close");
    // `end` closes stdin along with the last message. From then on `writableEnded` is true, and a
    // request made during the wait gets a new process.
    child.stdin.end(`${JSON.stringify({ id: this.#nextId++, op: "quit" })}\n`);
    // Where the wait for the close fails, the process is killed.
    await deadline(closed, QUIT_MS, "").catch(() => child.kill("SIGKILL"));
  }

  async #request(
    message: { op: string; [more: string]: unknown },
    limitMs: number,
  ): Promise<Record<string, unknown>> {
    const child = this.#ensureProcess();
    const id = this.#nextId++;
    const { promise, ...waiting } = Promise.withResolvers<unknown>();
    // Entered before the message is written, so that an answer always finds who waits for it.
    this.#pending.set(id, waiting);
    // Ends only the caller's wait. The recorder isn't told and may still do what was asked, which
    // a start that timed out has to reckon with.
    const timer = setTimeout(() => {
      const late = `tavren-recorder ${message.op} timed out after ${limitMs} ms`;
      waiting.reject(new RecorderHelperError("RECORDER_TIMEOUT", late));
    }, limitMs);
    child.stdin.write(`${JSON.stringify({ ...message, id })}\n`, (error) => {
      if (error) waiting.reject(error);
    });
    try {
      return (await promise) as Record<string, unknown>;
    } finally {
      // Runs on success, failure and timeout alike. An answer that comes after this finds nobody
      // in `#pending`.
      clearTimeout(timer);
      this.#pending.delete(id);
    }
  }

  #ensureProcess(): ChildProcessWithoutNullStreams {
    // One that was told to quit hears nothing more.
    if (this.#child && !this.#child.stdin.writableEnded) return this.#child;
    const program = this.#needs.binaryPath();
    if (!program) {
      const missing = "tavren-recorder helper binary is not installed in tools/desktop.";
      throw new RecorderHelperError("RECORDER_HELPER_UNAVAILABLE", missing);
    }
    const child = spawn(program, [], {
      stdio: "pipe",
      windowsHide: true,
      detached: process.platform !== "win32", // the terminal's Ctrl+C is not for it
    });
    // Set in the same step as the spawn, so requests made at the same time share one process. It
    // may replace one that is still quitting.
    this.#child = child;
    createInterface(child.stdout).on("line", (line) => this.#handleLine(line));
    child.stderr.setEncoding("utf8").on("data", (piece: string) => {
      if (piece.trim()) this.#needs.log?.info(piece.trim());
    });
    child.stdin.on("error", () => {}); // whoever wrote hears of it
    child.on("error", (error) => this.#ended(child, error));
    child.on("close", (code, signal) => {
      const how = `tavren-recorder exited (code=${code}, signal=${signal})`;
      this.#ended(child, new RecorderHelperError("RECORDER_EXITED", how));
    });
    return child;
  }

  #ended(child: ChildProcessWithoutNullStreams, error: Error) {
    // A failed process can report both an error and its close, and only the first may count. An
    // old one that closes after its successor has started must not reject the successor's requests
    // either.
    if (this.#child !== child) return;
    // Cleared before anyone hears of the end, so that whoever reacts with a new request gets a new
    // process.
    this.#child = undefined;
    for (const { reject } of this.#pending.values()) reject(error);
    for (const listener of this.#exitListeners) listener(error);
  }

  #handleLine(line: string) {
    // Output that isn't a JSON object is skipped.
    const message = parse(line);
    if (!message) return;
    // An event without an id gives NaN, which is never a key here, and so goes on to the branches
    // by event.
    const waiting = this.#pending.get(Number(message.id));
    // Only an explicit `ok: false` is a failure. The recorder's own `code` is passed on, so
    // callers can tell faults apart by it.
    if (waiting && message.ok === false) {
      const code = typeof message.code === "string" ? message.code : "RECORDER_ERROR";
      const { error } = message;
      const said = typeof error === "string" ? error : "tavren-recorder request failed";
      waiting.reject(new RecorderHelperError(code, said));
    } else if (waiting) waiting.resolve(message);
    else if (message.event === "progress") {
      for (const listener of this.#progressListeners) listener(Progress.parse(message));
    } else if (message.event === "stopped") {
      for (const listener of this.#asyncStopListeners) listener(Stopped.parse(message));
    }
  }
}

/**
 * Returns the function that takes the listener off again. As the listeners are a set, adding the
 * same function twice has it called once.
 */
function added<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function parse(line: string): Record<string, unknown> | null {
  try {
    const message: unknown = JSON.parse(line);
    return isRecord(message) ? message : null;
  } catch {
    return null;
  }
}
