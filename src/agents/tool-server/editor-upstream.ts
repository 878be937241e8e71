import { type RpcRequest, type RpcResponse, rpcResult, textResult } from "./json-rpc.ts";
import type { Upstream } from "./tool-contract.ts";

const PAGE_WAIT_MS = 15_000;
const CALL_MS = 20 * 60_000;
const INITIALIZE_MS = 10_000;
const CANVAS_MS = 5000;
/** Asks the editor for the shape of the project's picture. */
export const CANVAS_METHOD = "tavren/canvas";

/** What the editor is asked first. Only it knows the canvas: that is never the site's to answer. */
const EDITOR_METHODS = new Set(["tools/list", "tools/call", CANVAS_METHOD]);
const ASKED_OF_EDITOR = new Set([CANVAS_METHOD]);

export type EditorAnswer = { handled: false } | { handled: true; response: RpcResponse | null };
export type Patience = {
  waitMs: number;
  timeoutMs: number;
  sessionId?: string;
  /** Aborted when the call is given up, as by Stop: then it must not reach the project any more. */
  signal?: AbortSignal;
};

/** Answers a call that was given up before anybody ran it. */
export const givenUp = ({ id }: RpcRequest): RpcResponse =>
  textResult(id, "stopped: this call was given up before it ran, so nothing was changed.", true);

/** The way to a project's editor page. */
export type EditorBridge = {
  /** Null when no page served the project in time. */
  ask(projectId: string, request: RpcRequest, patience: Patience): Promise<EditorAnswer | null>;
};

/** Studio tools act on the open timeline: the project's editor answers them, else the site. */
export function createEditorUpstream(
  editor: EditorBridge,
  site: Upstream,
  { waitMs = PAGE_WAIT_MS, timeoutMs = CALL_MS } = {},
): Upstream {
  return {
    async forward(request, ctx, signal) {
      const { method, id } = request;
      const { projectId, sessionId } = ctx;
      const askEditor = (limitMs: number) =>
        editor.ask(projectId, request, { waitMs, timeoutMs: limitMs, sessionId, signal });

      if (method === "ping") return rpcResult(id, {});
      if (method === "initialize") {
        const answer = await site.forward(request, ctx);
        if (answer && !answer.error) return answer;
        const own = await askEditor(INITIALIZE_MS);
        return (own?.handled && own.response) || answer;
      }
      if (!EDITOR_METHODS.has(method)) return site.forward(request, ctx);

      const own = await askEditor(method === CANVAS_METHOD ? CANVAS_MS : timeoutMs);
      if (own?.handled) return own.response;
      if (ASKED_OF_EDITOR.has(method)) return null;
      if (signal?.aborted) return givenUp(request);
      if (own || method === "tools/list") return site.forward(request, ctx);
      const text =
        "editor_unavailable: Tavren could not open this project on this computer just now, so nothing was changed. Try again in a moment; if it keeps failing, tell the creator.";
      return textResult(id, text, true);
    },
  };
}
