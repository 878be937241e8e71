/*
 * Makes the card that asks a creator about a call, and reads the answer. The kind of call decides
 * both whether "Always allow" is offered and whether such an answer is accepted, through the same
 * `offersAlways`. Keep the two in step by changing that function, not its callers.
 */
import type { ApprovalCard, ApprovalOption, CardKind } from "../../core/answers/agents.ts";
import type { ConfirmCall } from "../tool-server/tool-contract.ts";

const PAID_KINDS = new Set<CardKind>(["spend_credits", "dreamina_credits", "account_credits"]);

const ALLOW: ApprovalOption = { id: "allow", label: "Allow", kind: "allow_once" };
const ALWAYS: ApprovalOption = { id: "allow-always", label: "Always allow", kind: "allow_always" };
const REJECT: ApprovalOption = { id: "reject", label: "Reject", kind: "reject_once" };

export const isPaid = (kind: CardKind) => PAID_KINDS.has(kind);
/**
 * `use_tavren` can be allowed for good without being paid, so `isPaid` can't stand in for this.
 */
export const offersAlways = (kind: CardKind) => isPaid(kind) || kind === "use_tavren";

/** The card for a call. */
export function confirmationRequest(
  approvalId: string,
  mcpName: string,
  call: ConfirmCall,
  quote: object | null,
): ApprovalCard {
  const { name, args, kind } = call;
  // This matters only for the standard options: a call with options of its own shows those
  // instead, while an empty list falls back to the standard ones.
  const always = offersAlways(kind) ? [ALWAYS] : [];
  const { instead, dreamina, accountSpend, externalSkill } = call;
  const { browserControl, publishVideo, computerUse } = call;
  return {
    approvalId,
    kind,
    toolCall: {
      toolCallId: `confirm-${approvalId}`,
      title: name,
      name: `mcp__${mcpName}__${name}`,
      status: "pending",
      input: args,
    },
    options: call.options?.length ? call.options : [ALLOW, ...always, REJECT],
    ...(quote && { quote }),
    ...(instead && { instead }),
    ...(dreamina && { dreamina }),
    ...(accountSpend && { accountSpend }),
    ...(externalSkill && { externalSkill }),
    ...(browserControl && { browserControl }),
    ...(publishVideo && { publishVideo }),
    ...(computerUse && { computerUse }),
  };
}

/** The option that the creator chose, when it allows the call. */
export function allowingOption(
  { options, kind }: ApprovalCard,
  optionId: string | null,
): ApprovalOption | null {
  // The kind is checked again here, since a call's own options may include an `allow_always` that
  // its kind doesn't offer. Such a choice counts as a refusal.
  const allowing = offersAlways(kind) ? ["allow_once", "allow_always"] : ["allow_once"];
  // A null id, as from a card that was taken back, matches no option and so allows nothing.
  const chosen = options.find(({ id }) => id === optionId);
  return chosen && allowing.includes(chosen.kind) ? chosen : null;
}

/** The price for a card that can be allowed for good; none when it can't be told. */
export async function priceOf({ kind, quote }: ConfirmCall): Promise<object | null> {
  // A quote that fails becomes null, so the card is still shown, without a price.
  return offersAlways(kind) && quote ? quote().catch(() => null) : null;
}
