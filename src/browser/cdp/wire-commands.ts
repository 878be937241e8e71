import { type CdpCallOptions, DEFAULT_COMMAND_TIMEOUT_MS } from "./transport.ts";
import { type CdpWire, isRecord, type WireMessage } from "./wire.ts";

type Waiting = PromiseWithResolvers<object> & { stop(): void };

/** The commands that were sent over a wire, until they are answered. */
export class WireCommands {
  #wire: CdpWire;
  #waiting = new Map<number, Waiting>();
  #lastId = 0;

  constructor(wire: CdpWire) {
    this.#wire = wire;
  }

  /** Without a session the browser itself is asked. */
  async send(method: string, params: unknown, options: CdpCallOptions): Promise<object> {
    const { sessionId, timeoutMs = DEFAULT_COMMAND_TIMEOUT_MS, signal } = options;
    const aborted = () => new Error("cancelled: CDP command aborted");
    if (signal?.aborted) throw aborted();
    const id = ++this.#lastId;
    const giveUp = (error: Error) => this.#take(id)?.reject(error);
    const abort = () => giveUp(aborted());
    const late = new Error(`cdp_timeout: ${method} timed out after ${timeoutMs}ms`);
    const timer = setTimeout(giveUp, timeoutMs, late).unref();
    signal?.addEventListener("abort", abort);
    const stop = () => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", abort);
    };
    const call = { ...Promise.withResolvers<object>(), stop };
    this.#waiting.set(id, call);
    try {
      this.#wire.sendRaw({ id, method, params, ...(sessionId && { sessionId }) });
    } catch (error) {
      giveUp(error as Error);
    }
    return call.promise;
  }

  /** Takes a message as an answer, if it is one. */
  answer({ id, result, error }: WireMessage): boolean {
    if (typeof id !== "number") return false;
    const call = this.#take(id);
    if (isRecord(error)) call?.reject(faultOf(error));
    else call?.resolve(isRecord(result) ? result : {});
    return true;
  }

  /** No answer comes any more. */
  end(reason: string) {
    for (const id of [...this.#waiting.keys()]) {
      this.#take(id)?.reject(new Error(`target_closed: ${reason}`));
    }
  }

  #take(id: number): Waiting | undefined {
    const call = this.#waiting.get(id);
    this.#waiting.delete(id);
    call?.stop();
    return call;
  }
}

function faultOf({ code = "?", message = "unknown", data }: Record<string, unknown>): Error {
  const more = typeof data === "string" ? ` (${data})` : "";
  return new Error(`cdp_error(${code}): ${message}${more}`);
}
