import { withinPatience } from "../../platform/within-patience.ts";
import { asRecord, asText, inOrder } from "../runtimes/loosely.ts";
import { bareToolName, chargeOf } from "../runtimes/tool-permission.ts";
import type { RpcRequest, RpcResponse } from "./json-rpc.ts";
import { receiptOf } from "./receipts.ts";
import type { ToolContext } from "./tool-contract.ts";

/** They answer with what they have made. Others answer with a job, which the site knows again. */
const MADE_AT_ONCE = new Set([
  "generate_audio",
  "generate_speech",
  "generate_foley",
  "manage_voices",
]);

export const isMadeAtOnce = (tool: string) => MADE_AT_ONCE.has(tool);

type Answering = Promise<RpcResponse | null>;
type Call = { request: RpcRequest; ctx: ToolContext; signal: AbortSignal };

/**
 * What was begun for the creator's credits is paid for also when its caller leaves, as by Stop. The same
 * call then has that answer, and pays nothing.
 */
export class PaidAnswers {
  /** Those that nobody has heard. */
  #left = new Map<string, Answering>();

  async answer(call: Call, run: () => Answering): Answering {
    const { request, signal } = call;
    const key = keyOf(call);
    if (key === null) return run();
    const made = await this.#madeBefore(key, signal);
    if (made) return { ...made, id: request.id ?? null };

    const answering = run();
    const leave = () => {
      this.#left.set(key, answering);
      const forget = () => this.#left.get(key) === answering && this.#left.delete(key);
      answering.then((answer) => isMade(answer) || forget(), forget);
    };
    signal.addEventListener("abort", leave);
    try {
      return await answering;
    } finally {
      signal.removeEventListener("abort", leave);
    }
  }

  async #madeBefore(key: string, signal: AbortSignal): Answering {
    const left = this.#left.get(key);
    const answer = left && (await withinPatience(left, { signal }).catch(() => null));
    // Who asks for two at once wants two.
    return answer && isMade(answer) && this.#left.delete(key) ? answer : null;
  }
}

function keyOf({ request, ctx }: Call): string | null {
  if (!isPaidAtOnce(request)) return null;
  const { name, arguments: args } = asRecord(request.params);
  return JSON.stringify([ctx.projectId, bareToolName(asText(name)), inOrder(args)]);
}

/** Whether a call takes the creator's credits for what only its answer brings. */
export function isPaidAtOnce({ params }: RpcRequest): boolean {
  const { name, arguments: args } = asRecord(params);
  const tool = bareToolName(asText(name));
  return isMadeAtOnce(tool) && chargeOf(tool, args);
}

const isMade = (answer: RpcResponse | null) => answer !== null && receiptOf(answer)?.ok === true;
