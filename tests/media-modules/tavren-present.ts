/** Stands in for the frame presenter, and knows what the engine at its other end holds. */
import { EventEmitter, once } from "node:events";
import { createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { PresenterModule } from "../../src/models/media-engine/native-modules.ts";
import type { Told } from "./tavren-media.ts";

type Frame = Extract<Told, { frame: unknown }>["frame"];

const arrived = new Map<number, Frame & { engine: Socket }>();
const arrivals = new EventEmitter().setMaxListeners(0);
/** Frames that were asked for and not yet released, whether they came or not. */
const asked = new Set<number>();

/** The engine that connected last, and what it has open and holds. */
let engine: Socket | undefined;
let state = { open: 0, held: 0 };

/** What is held anywhere: all of it is 0 when everything was given back. */
export const mediaState = () => ({ ...state, presented: asked.size + arrived.size });

const presenter: PresenterModule = {
  listen(serviceName) {
    const server = createServer((connected) => {
      engine = connected;
      connected.unref().on("error", () => {});
      connected.on("close", () => {
        for (const [id, frame] of arrived) if (frame.engine === connected) arrived.delete(id);
        if (engine === connected) state = { open: 0, held: 0 };
      });
      createInterface(connected).on("line", (line) => {
        const told: Told = JSON.parse(line);
        if ("frame" in told) {
          arrived.set(told.frame.frameId, { ...told.frame, engine: connected });
          arrivals.emit(String(told.frame.frameId));
        } else if (engine === connected) {
          state = told;
        }
      });
    });
    server.listen(join(tmpdir(), serviceName)).unref();
  },
  async take(frameId, patienceMs) {
    if (asked.has(frameId)) throw new Error(`frame ${frameId} is taken twice`);
    asked.add(frameId);
    const signal = AbortSignal.timeout(patienceMs);
    if (!arrived.has(frameId)) await once(arrivals, String(frameId), { signal }).catch(() => {});
    const frame = arrived.get(frameId);
    if (!frame) return null;
    arrived.delete(frameId);
    const { width, height, picture } = frame;
    return { width, height, ioSurface: Buffer.from(picture) };
  },
  release(frameId) {
    if (!asked.delete(frameId)) throw new Error(`frame ${frameId} isn't held`);
  },
};
export const { listen, take, release } = presenter;
