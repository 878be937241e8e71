/*
 * Runs a generation tool through `call` for one request and gives back plain text with an error
 * flag. While the tool runs it may ask for consent: the confirm callback either lets it pass by
 * the spend setting or sends a card through `send` and waits. `answer` and `stop` reach that
 * waiting callback through the shared `waiting` map, keyed by approval, and `stop` also aborts the
 * controller that `running` holds for the request.
 */
import { randomUUID } from "node:crypto";
import type { GenerationResult, HostEvent, HostEventBody } from "../../core/answers/agents.ts";
import { faultForCreator } from "../../core/mendable-faults.ts";
import type { AgentGenerate } from "../../core/payloads/agents.ts";
import { asList, asRecord, asText } from "../runtimes/loosely.ts";
import { makeEvent } from "../runtimes/records.ts";
import type { LocalMcpServer } from "../tool-server/mcp-server.ts";
import { isMadeAtOnce } from "../tool-server/paid-answers.ts";
import type { Confirm } from "../tool-server/tool-contract.ts";
import { allowingOption, confirmationRequest, isPaid, priceOf } from "./cards.ts";
import type { SpendSetting } from "./generation-settings.ts";

const DIRECT_TOOLS: ReadonlySet<string> = new Set([
  "generate_image",
  "generate_video",
  "generate_speech",
  "generate_audio",
  "wait_jobs",
] satisfies AgentGenerate["name"][]);

type Send = (event: HostEvent) => void;

/** Generations that an editor page starts itself. Their cards are for that page alone. */
export function directGenerations(needs: {
  call: LocalMcpServer["call"];
  confirmations: SpendSetting;
  mcpName: string;
}) {
  const { call, confirmations, mcpName } = needs;
  const running = new Map<string, AbortController>();
  const waiting = new Map<string, { requestId: string; settle(optionId: string | null): void }>();

  function confirmFor(
    requestId: string,
    { send, left, onDeclined }: { send: Send; left: AbortSignal; onDeclined(): void },
  ): Confirm {
    const tell = (body: HostEventBody) => send(makeEvent(`direct-${requestId}`, requestId, body));
    return async (asked) => {
      const { kind } = asked;
      const signal = AbortSignal.any([asked.signal, left]);
      // The spend setting is read for paid kinds alone; an unpaid kind goes on to a card whatever
      // the setting says.
      const isAllowed = isPaid(kind) && (await confirmations.get()).spendCredits !== "ask";
      // Reading the setting takes time, so a call that was aborted meanwhile is refused here, even
      // where spending is allowed.
      if (asked.signal.aborted) return false;
      if (isAllowed) return true;
      const approvalId = randomUUID();
      const request = confirmationRequest(approvalId, mcpName, asked, await priceOf(asked));
      const answer = Promise.withResolvers<string | null>();
      const giveUp = () => answer.resolve(null);
      // The card is registered before it is sent, so that an answer finds it however fast it
      // comes.
      waiting.set(approvalId, { requestId, settle: answer.resolve });
      tell({ type: "approval_requested", request });
      signal.addEventListener("abort", giveUp);
      // A signal that aborted during `priceOf` fires no event for a listener added later; without
      // this check the promise could stay open.
      if (signal.aborted) giveUp();
      const optionId = await answer.promise;
      signal.removeEventListener("abort", giveUp);
      waiting.delete(approvalId);
      // Sent for a null answer too, so that a request that was announced is also closed for its
      // listener.
      tell({ type: "approval_resolved", approvalId, optionId, auto: false });

      const chosen = allowingOption(request, optionId);
      if (!chosen) {
        onDeclined();
        return false;
      }
      // For a paid kind this changes the setting that the check above reads, so later paid calls
      // pass without a card.
      if (chosen.kind === "allow_always") {
        if (isPaid(kind)) await confirmations.set({ spendCredits: "allow" });
        else await asked.always?.();
      }
      return asked.options?.length ? { allowed: true, optionId: chosen.id } : true;
    };
  }

  return {
    /** `left` aborts when the page has gone: nobody answers its cards any more. */
    async run(request: AgentGenerate, send: Send, left: AbortSignal): Promise<GenerationResult> {
      const { requestId, projectId, name, args } = request;
      // An unknown name is answered before anything enters `running`, so there is nothing to clean
      // up.
      if (!DIRECT_TOOLS.has(name)) {
        return { text: JSON.stringify({ ok: false, error: "unknown_tool" }), isError: true };
      }
      const stop = new AbortController();
      running.set(requestId, stop);
      let isDeclined = false;
      const onDeclined = () => {
        isDeclined = true;
      };
      const confirm = confirmFor(requestId, { send, left, onDeclined });
      try {
        const ctx = { sessionId: `direct-${requestId}`, projectId, mode: "edit" } as const;
        // A job lands without its page. What is made at once waits until it is asked for again.
        const over = isMadeAtOnce(name) ? AbortSignal.any([stop.signal, left]) : stop.signal;
        const response = await call(ctx, name, args, confirm, over);
        const { content, isError } = asRecord(response?.result);
        const parts = asList(content).map(asRecord);
        const text = parts.find(({ type }) => type === "text")?.text;
        // Empty or absent text falls back to the fault message. With no response at all, the text
        // comes from `faultForCreator("")` and `isError` is true.
        return {
          text: asText(text) || faultForCreator(response?.error?.message ?? ""),
          isError: isError === true || !response || response.error !== undefined,
          ...(isDeclined ? { declined: true } : {}),
        };
      } finally {
        // A later run with the same `requestId` replaces the controller; the earlier one must not
        // remove it when it ends.
        if (running.get(requestId) === stop) running.delete(requestId);
      }
    },

    answer(requestId: string, approvalId: string, optionId: string | null) {
      const card = waiting.get(approvalId);
      // Both ids must match, so an answer given under another request leaves the card waiting.
      if (card?.requestId === requestId) card.settle(optionId);
    },

    stop(requestId: string) {
      running.get(requestId)?.abort();
      // Settling only resolves promises; the entries leave `waiting` later, when each confirm
      // callback goes on.
      for (const card of waiting.values()) if (card.requestId === requestId) card.settle(null);
    },
  };
}
