/*
 * Loads the native decoder from the folder named on the command line and answers the parent's
 * messages with it, each under the id it came with. Messages may overlap, since each handler waits
 * for the decoder by itself. Along the way it records open sources, requests in hand and the time
 * of the last message, from which a timer decides when the process may end.
 */
import { createRequire } from "node:module";
import { join } from "node:path";
import { startWorkerReports } from "../../core/reports.ts";
import { parentPort } from "../../platform/worker-side.ts";
import type { MediaHostProtocol, MediaOp, MediaRequest } from "./media-host-protocol.ts";
import type { MediaModule } from "./native-modules.ts";

const IDLE_MS = 5 * 60_000;
const LOOK_EVERY_MS = 30_000;

/** The program of the worker that decodes films and sounds for pages. */
await startWorkerReports();
const [, , folder = ""] = process.argv;
const engine: MediaModule = createRequire(import.meta.url)(join(folder, "tavren-media.node"));

/** Videos as "v1", sounds as "s1". */
const openSources = new Set<string>();
/**
 * A count and not a flag, because a second request can arrive while the first still waits.
 */
let inHand = 0;
let lastAsked = performance.now();

/**
 * The mapped type demands a handler for each operation, so a new one in the protocol doesn't
 * compile until it is answered here.
 */
const answers: { [Op in MediaOp]: (request: MediaRequest<Op>) => unknown } = {
  connect: ({ name }) => engine.connect(name),
  async open({ path }) {
    const video = await engine.open(path);
    // A file that yields null isn't counted as open and so doesn't keep the process running. The
    // letter keeps a video and a sound with the same number apart in the one set.
    if (video) openSources.add(`v${video.id}`);
    return video;
  },
  frameAt: ({ source, time, near }) => engine.frameAt(source, time, near),
  close({ source }) {
    openSources.delete(`v${source}`);
    return engine.close(source);
  },
  probe: ({ path }) => engine.probe(path),
  async openSound({ path }) {
    const sound = await engine.openSound(path);
    if (sound) openSources.add(`s${sound.id}`);
    return sound;
  },
  readSound: ({ source, time, seconds }) => engine.readSound(source, time, seconds),
  closeSound({ source }) {
    openSources.delete(`s${source}`);
    return engine.closeSound(source);
  },
  release: ({ frameId }) => engine.release(frameId),
};

parentPort?.onMessage(async (message) => {
  const { id, ...request } = message as MediaHostProtocol["toHost"];
  lastAsked = performance.now();
  inHand++;
  const answer = (told: { result: unknown } | { error: string }) =>
    parentPort?.postMessage({ id, ...told });
  try {
    const run = answers[request.op] as ((request: MediaRequest) => unknown) | undefined;
    const result = await run?.(request);
    // A release that succeeds sends nothing back. The other operations are answered even when they
    // came with id 0, and the parent drops those answers.
    if (request.op !== "release") answer({ result });
  } catch (error) {
    answer({ error: error instanceof Error ? error.message : String(error) });
  } finally {
    inHand--;
  }
});

setInterval(() => {
  const isUsed = inHand > 0 || openSources.size > 0 || engine.held() > 0;
  // Code 0 tells the parent that this was no crash. With a look every 30 seconds, an unused host
  // leaves roughly 5 to 5.5 minutes after its last message.
  if (!isUsed && performance.now() - lastAsked > IDLE_MS) process.exit(0);
}, LOOK_EVERY_MS);
