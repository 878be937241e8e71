/*
 * Runs scripts in worlds apart from the page's own and keeps each world for reuse. A world is
 * looked up by session, frame, document and name, and is made when there is none. If the browser
 * says that the world is gone, the script is run once more in a new one. Callers get the plain
 * value, or an error that tells what the script threw.
 */
import type { Protocol } from "devtools-protocol";
import { deadline } from "../../platform/deadline.ts";
import {
  DEFAULT_EVAL_TIMEOUT_MS,
  DEFAULT_WORLD_NAME,
  type EvaluateOptions,
} from "./cdp-session.ts";
import type { CdpCallOptions, CdpSend } from "./transport.ts";

/** A frame's document, which has worlds of its own. */
export type FrameDocument = { frameId: string; loaderId: string; sessionId?: string | undefined };
type World = FrameDocument & { contextId: number };

/**
 * What the browser answers when a context id no longer stands for a live document. Other errors
 * are not retried.
 */
const LOST_WORLD = /Cannot find context|Execution context was destroyed/i;

/** Makes a world beside the page's own in a frame. It goes with the frame's document. */
export async function createWorld(
  send: CdpSend,
  frameId: string,
  worldName: string,
  options: CdpCallOptions,
): Promise<number> {
  const asked = { frameId, worldName, grantUniveralAccess: false }; // the protocol spells it so
  const { executionContextId } = await send("Page.createIsolatedWorld", asked, options);
  if (typeof executionContextId === "number") return executionContextId;
  throw new Error("isolated_world_failed: Page.createIsolatedWorld returned no executionContextId");
}

/** The worlds that scripts of the application run in, made when first needed. */
export class IsolatedWorlds {
  #send: CdpSend;
  #worlds = new Map<string, World>();

  constructor(send: CdpSend) {
    this.#send = send;
  }

  /**
   * Without an argument every world is forgotten. Deleting from a Map while looping over it is
   * well defined in JavaScript.
   */
  forget(isGone: (world: FrameDocument) => boolean = () => true) {
    for (const [key, world] of this.#worlds) if (isGone(world)) this.#worlds.delete(key);
  }

  async evaluate(
    frame: FrameDocument,
    expression: string,
    options: EvaluateOptions,
  ): Promise<unknown> {
    const { timeoutMs = DEFAULT_EVAL_TIMEOUT_MS } = options;
    const late = `eval_timeout: isolated world evaluation timed out after ${timeoutMs}ms`;
    // The limit covers making the world and running the script together. It starts anew for the
    // retry, so the default of 15 seconds can become nearly 30 in all.
    const run = (how: { inNewWorld: boolean }) =>
      deadline(this.#run(frame, expression, { ...options, ...how, timeoutMs }), timeoutMs, late);
    // A context can be destroyed while the script is already running, so the retry may repeat what
    // it did. Expressions should bear being run twice. A second failure goes to the caller.
    const answer = await run({ inNewWorld: false }).catch((error: Error) => {
      if (!LOST_WORLD.test(error.message)) throw error;
      return run({ inNewWorld: true }); // its document was replaced unseen
    });
    // A script that throws does not fail the protocol call. The exception comes as part of the
    // answer and has to be looked for.
    if (answer.exceptionDetails) {
      throw new Error(`eval_exception: ${detailOf(answer.exceptionDetails)}`);
    }
    return answer.result?.value;
  }

  async #run(
    frame: FrameDocument,
    expression: string,
    options: EvaluateOptions & { inNewWorld: boolean; timeoutMs: number },
  ): Promise<Protocol.Runtime.EvaluateResponse> {
    const { worldName = DEFAULT_WORLD_NAME, timeoutMs, signal } = options;
    const { returnByValue = true, awaitPromise = true } = options;
    const { frameId, loaderId, sessionId } = frame;
    const asked = { sessionId, timeoutMs, signal };
    // The loader id changes with the frame's document, so a world of an earlier document is not
    // found under the new key. A main frame F with document L gives "root:F:L:tavren_automation".
    const key = [sessionId ?? "root", frameId, loaderId, worldName].join(":");
    // On a retry the kept id is passed over, and the new one replaces it under the same key.
    let contextId = options.inNewWorld ? undefined : this.#worlds.get(key)?.contextId;
    if (contextId === undefined) {
      contextId = await createWorld(this.#send, frameId, worldName, asked);
      this.#worlds.set(key, { ...frame, contextId });
    }
    const script = { expression, contextId, returnByValue, awaitPromise };
    return this.#send("Runtime.evaluate", script, asked);
  }
}

/**
 * An Error object has a description, usually with its stack. A thrown string has none, so for
 * throw "no" the value "no" is used. The general text comes after both.
 */
function detailOf({ exception, text }: Protocol.Runtime.ExceptionDetails): string {
  const { description, value } = exception ?? {};
  const said = typeof value === "string" ? value : undefined;
  return description ?? said ?? text ?? "evaluation threw an exception";
}
