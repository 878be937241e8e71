import type { GenerationCheck, Receipt, ToolContext } from "../agents/tool-server/tool-contract.ts";
import { forTavren, type MadeKind } from "./picks.ts";

export const CONNECTED_FAILED_FOR_MS = 10 * 60_000;

/** Why the last try of a conversation gave nothing, or something else than was asked for. */
export type FailureMark = {
  at: number;
  reason: "failed" | "mismatch";
  /** The shapes, such as "9:16". */
  asked?: string;
  made?: string;
};
/** While one stands, the conversation is offered the product instead. By `connectedFailureKey`. */
export type FailureMarks = Map<string, FailureMark>;

type Caller = Pick<ToolContext, "sessionId">;

export const connectedFailureKey = ({ sessionId }: Caller, what: MadeKind) =>
  `${sessionId}\n${what}`;

/** The mark of a conversation, as long as it counts. */
export function freshFailure(
  failures: FailureMarks,
  ctx: Caller,
  what: MadeKind,
): FailureMark | null {
  const key = connectedFailureKey(ctx, what);
  const mark = failures.get(key);
  if (!mark) return null;
  if (performance.now() - mark.at <= CONNECTED_FAILED_FOR_MS) return mark;
  failures.delete(key);
  return null;
}

/**
 * Once an outside account has begun to make something, its credits may be spent. `missing` says which part
 * of the call is still to be made, when another is there.
 */
export const askAgainForTavren = (toolName: string, { hasBegun = false, missing = "" } = {}) =>
  `Call ${toolName} again with ${missing ? `only ${missing}` : "the same arguments"}: the creator will be asked whether Tavren makes it instead. ${hasBegun ? "Tavren charged nothing." : "Nothing was charged."}`;

/** For what has been made and paid for, and couldn't come here yet: its disk may be full. */
export const askAgainForMade = (toolName: string) =>
  `It is paid for. Once that is mended, call ${toolName} again with the same arguments: it then comes into the project, and nothing is paid again.`;

/** Tells an agent why nothing is made, and what to do about it. */
export const connectedRefusal = (error: string, fix: string): Receipt => ({
  answer: { ok: false, error, fix },
  isError: true,
});

export type Offer = {
  ctx: Caller;
  what: MadeKind;
  /** Who would have made it. */
  agentName: string;
  reason: "not_connected" | "shape" | FailureMark["reason"];
  model?: string | undefined;
  asked?: string | undefined;
  made?: string | undefined;
  /** The shapes that it can make. */
  can?: string | undefined;
  /** The call's own. */
  args: Record<string, unknown>;
};

/** Asks the creator whether the product makes it instead. */
export function buildTavrenOffer(
  { failures, forget }: { failures: FailureMarks; forget?(kind: MadeKind): unknown },
  { ctx, what, agentName, reason, args, ...details }: Offer,
): GenerationCheck {
  const tavrenArgs = forTavren(args);
  const told = Object.entries(details).filter(([, text]) => text);
  return {
    offer: {
      what,
      agentName,
      reason,
      ...Object.fromEntries(told),
      answered: () => failures.delete(connectedFailureKey(ctx, what)),
      ...(tavrenArgs !== args && { tavrenArgs }),
      ...(forget && { always: () => forget(what) }),
    },
  };
}
