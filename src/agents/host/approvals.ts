import { randomUUID } from "node:crypto";
import type { HostEventBody } from "../../core/answers/agents.ts";
import { faultMessage } from "../../core/log.ts";
import type { Logger } from "../../platform/log.ts";
import type { AgentSessionStatus } from "../runtimes/records.ts";
import type { ConfirmCall, Verdict } from "../tool-server/tool-contract.ts";
import { allowingOption, confirmationRequest, isPaid, priceOf } from "./cards.ts";
import type { SpendSetting } from "./generation-settings.ts";

/** Agents give up a call that takes much longer. */
const CONFIRM_HOLD_MS = 45_000;

/** What a card needs to know of its session, which keeps it current. */
export type AskingSession = {
  info: { sessionId: string; status: AgentSessionStatus };
  turnId: string | null;
  /** What the session does again when the last card is answered. */
  askedFrom?: AgentSessionStatus;
};

type Answer = Exclude<Verdict, "unanswered">;
type Card = {
  sessionId: string;
  turnId: string | null;
  verdict: Promise<Answer>;
  isCancelled: boolean;
  /** Given after the call had stopped waiting for it. */
  answer?: Answer;
  /** One call has run on it: the same call beside it needs a card of its own. */
  isUsed?: true;
  isForAll?: true;
  dropped?: ConfirmCall["dropped"];
  /** The skill from outside that it shows. */
  skill?: string;
  takeBack?(): void;
};

type Needs = {
  mcpName: string;
  /** The live session of an id. */
  session(sessionId: string): AskingSession | undefined;
  emit(sessionId: string, turnId: string | null, body: HostEventBody): void;
  spending: SpendSetting;
  holdMs?: number;
  log: Pick<Logger, "warn">;
};

/** The cards with which the creator is asked before a call runs. */
export class Approvals {
  #needs: Needs;
  /** Cards that the same call finds again, by the call. */
  #cards = new Map<string, Card>();
  #waiting = new Map<
    string,
    { sessionId: string; settle(optionId: string | null, turnOver: boolean): void }
  >();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  async confirm(sessionId: string, call: ConfirmCall): Promise<Verdict> {
    const { spending } = this.#needs;
    const isAllowed = isPaid(call.kind) && (await spending.get()).spendCredits !== "ask";
    const session = this.#needs.session(sessionId);
    if (!session || call.signal.aborted) return false;
    if (isAllowed) return true;

    const key = keyOf(sessionId, call);
    const given = Promise.withResolvers<"unanswered">();
    const giveUp = () => given.resolve("unanswered");
    const timer = setTimeout(giveUp, this.#needs.holdMs ?? CONFIRM_HOLD_MS).unref();
    call.signal.addEventListener("abort", giveUp);
    try {
      while (this.#needs.session(sessionId) === session) {
        const card = this.#heldFor(key, session, call) ?? this.#hold(key, session, call);
        card.dropped = call.dropped;
        const verdict = card.answer ?? (await Promise.race([card.verdict, given.promise]));
        if (verdict === "unanswered") return verdict;
        if (this.#cards.get(key) === card) this.#cards.delete(key);
        if (verdict === false || card.isForAll || call.isShared || !card.isUsed) {
          card.isUsed = true;
          return verdict;
        }
      }
      return false;
    } finally {
      clearTimeout(timer);
      call.signal.removeEventListener("abort", giveUp);
    }
  }

  /** The creator's answer. One to another session's card is ignored. */
  respondApproval(sessionId: string, approvalId: string, optionId: string | null) {
    if (!this.#needs.session(sessionId)) throw new Error(`unknown session ${sessionId}`);
    const approval = this.#waiting.get(approvalId);
    if (approval?.sessionId === sessionId) approval.settle(optionId, false);
  }

  /** Takes all cards of a session back. */
  answerApprovals(sessionId: string, turnOver = false) {
    for (const [key, card] of this.#cards) {
      if (card.sessionId !== sessionId) continue;
      card.isCancelled = true;
      this.#cards.delete(key);
      this.#tell(card.dropped);
    }
    for (const approval of [...this.#waiting.values()]) {
      if (approval.sessionId === sessionId) approval.settle(null, turnOver);
    }
  }

  #heldFor(key: string, { turnId }: AskingSession, call: ConfirmCall): Card | undefined {
    const card = this.#cards.get(key);
    // A skill may be another one by now: a yes is only for what was shown.
    const isSame = card?.answer === false || card?.skill === skillOn(call);
    if (!card || (card.turnId === turnId && isSame)) return card;
    card.isCancelled = true;
    this.#cards.delete(key);
    card.takeBack?.();
  }

  async #tell(news: (() => unknown) | undefined) {
    try {
      await news?.();
    } catch (error) {
      const why = faultMessage(error);
      this.#needs.log.warn(`[agent-host] confirmation declined handler failed: ${why}`);
    }
  }

  #hold(key: string, session: AskingSession, call: ConfirmCall): Card {
    const { sessionId } = session.info;
    const { promise: verdict, resolve } = Promise.withResolvers<Answer>();
    const { turnId } = session;
    const card: Card = { sessionId, turnId, verdict, isCancelled: false, skill: skillOn(call) };
    this.#cards.set(key, card);
    this.#openCard(card, session, call).then(
      (answer) => {
        card.answer = answer;
        resolve(answer);
      },
      (error) => {
        this.#needs.log.warn(`[agent-host] a card could not be shown: ${faultMessage(error)}`);
        this.#cards.delete(key);
        resolve(false);
      },
    );
    return card;
  }

  async #openCard(card: Card, session: AskingSession, call: ConfirmCall): Promise<Answer> {
    const { mcpName, emit, spending } = this.#needs;
    const { sessionId, turnId } = card;
    const approvalId = randomUUID();
    if (session.info.status !== "awaiting_approval") session.askedFrom = session.info.status;
    const request = confirmationRequest(approvalId, mcpName, call, await priceOf(call));
    const isGone = this.#needs.session(sessionId) !== session || session.turnId !== turnId;
    if (card.isCancelled || isGone) return false;

    const { promise, resolve } = Promise.withResolvers<string | null>();
    const settle = (optionId: string | null, turnOver: boolean) => {
      if (!this.#waiting.delete(approvalId)) return;
      emit(sessionId, turnId, { type: "approval_resolved", approvalId, optionId, auto: false });
      const waits = [...this.#waiting.values()].some((one) => one.sessionId === sessionId);
      if (!turnOver && !waits && session.info.status === "awaiting_approval") {
        const status = session.askedFrom ?? "running";
        emit(sessionId, turnId, { type: "state_changed", status });
      }
      resolve(optionId);
    };
    this.#waiting.set(approvalId, { sessionId, settle });
    card.takeBack = () => settle(null, false);
    emit(sessionId, turnId, { type: "state_changed", status: "awaiting_approval" });
    emit(sessionId, turnId, { type: "approval_requested", request });

    const chosen = allowingOption(request, await promise);
    if (!chosen) {
      card.answer = false; // whoever asks meanwhile hears of it, too
      await this.#tell(call.declined);
      return false;
    }
    if (chosen.kind === "allow_always") {
      card.isForAll = true;
      if (isPaid(call.kind)) await spending.set({ spendCredits: "allow" });
      else await call.always?.();
    }
    return call.options?.length ? { allowed: true, optionId: chosen.id } : true;
  }
}

const skillOn = ({ externalSkill }: ConfirmCall) => externalSkill && JSON.stringify(externalSkill);

/**
 * What makes two calls the same: also the credits on the card, since the creator allows no others.
 * Arguments that can't be written are never the same.
 */
function keyOf(sessionId: string, call: ConfirmCall): string {
  const { kind, name, args, dreamina, accountSpend } = call;
  let written: string;
  try {
    written = JSON.stringify([args, dreamina, accountSpend]);
  } catch {
    written = `unserializable:${randomUUID()}`;
  }
  return [sessionId, kind, name, written].join("\n");
}
