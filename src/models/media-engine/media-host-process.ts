/*
 * Keeps one worker process and turns the messages to and from it into promises. A request takes a
 * fresh id, leaves its resolvers under it and is sent off, and the message that comes back with
 * that id settles it. The worker's exit settles whatever is still waiting, so that no caller hangs
 * on a process that is gone.
 */
import { fileURLToPath } from "node:url";
import { forkWorker, type WorkerProcess } from "../../platform/worker-process.ts";
import type {
  MediaHostProtocol,
  MediaOp,
  MediaRequest,
  MediaResult,
} from "./media-host-protocol.ts";

const SCRIPT = fileURLToPath(new URL("./media-host.ts", import.meta.url));
const MAX_LINE_CHARS = 500;

/** The host left by itself, since nobody had needed it for a while. */
export class LeftIdle extends Error {}

/** The worker that decodes, from its start to its end. */
export class MediaHostProcess {
  /** Rejects when it ends before it has begun. */
  readonly begun: Promise<void>;
  #worker: WorkerProcess;
  #pending = new Map<number, PromiseWithResolvers<unknown>>();
  /**
   * Begins at 1 because `tell` sends 0, so an answer to 0 can't settle somebody's request.
   */
  #nextId = 1;

  constructor(folder: string, needs: { onLine(line: string): void; onExit(): void }) {
    this.#worker = forkWorker(SCRIPT, [folder], {
      serviceName: "tavren-media",
      onErrorLine(line) {
        const text = line.trim().slice(0, MAX_LINE_CHARS);
        if (text) needs.onLine(`media engine: ${text}`);
      },
    });
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    this.begun = promise;
    this.#worker.once("spawn", resolve);
    this.#worker.on("message", (told) => this.#receive(told as MediaHostProtocol["fromHost"]));
    this.#worker.once("exit", (code) => {
      // Has no effect after "spawn", since a promise that is settled stays as it is.
      reject(new Error(`the media engine did not start (${code})`));
      // The owner forgets this host before any waiting caller hears of the end, so one that asks
      // again gets a new host.
      needs.onExit();
      // The host's idle timer exits with 0. That becomes LeftIdle, on which the engine repeats the
      // request once; other codes give a plain error, which it passes on.
      const Ended = code === 0 ? LeftIdle : Error;
      for (const asked of this.#pending.values()) {
        asked.reject(new Ended(`the media engine ended (${code})`));
      }
      this.#pending.clear();
    });
  }

  request<Op extends MediaOp>(request: MediaRequest<Op>): Promise<MediaResult<Op>> {
    const id = this.#nextId++;
    const asked = Promise.withResolvers<unknown>();
    this.#pending.set(id, asked);
    this.#send({ ...(request as MediaRequest), id });
    return asked.promise as Promise<MediaResult<Op>>;
  }

  /** For what needs no answer. */
  tell(request: MediaRequest<"close" | "closeSound" | "release">) {
    this.#send({ ...request, id: 0 });
  }

  kill(): Promise<void> {
    return this.#worker.kill();
  }

  #send(message: MediaHostProtocol["toHost"]) {
    this.#worker.send(message).catch(() => {}); // it is ending, and its exit tells how
  }

  #receive(told: MediaHostProtocol["fromHost"]) {
    // An id that nobody waits for finds nothing here, and the message is dropped.
    const asked = this.#pending.get(told.id);
    this.#pending.delete(told.id);
    if ("error" in told) asked?.reject(new Error(told.error));
    else asked?.resolve(told.result);
  }
}
