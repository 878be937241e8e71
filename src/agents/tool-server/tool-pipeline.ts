/*
 * Takes one tool call through a fixed row of gates: mode, generation services, the tool's own
 * check, work the agent should do itself, the creator's consent and the model downloads. The first
 * gate that answers ends the call. What passes them all is run here if the tool is local;
 * otherwise it is returned as a request to forward. The gates share the call's arguments, which
 * hooks may replace on the way, so a later gate judges what an earlier one left.
 */
import type { CardKind } from "../../core/answers/agents.ts";
import { faultMessage } from "../../core/log.ts";
import { explainDiskFault } from "../../platform/files/disk-faults.ts";
import type { Logger } from "../../platform/log.ts";
import { asRecord, asText } from "../runtimes/loosely.ts";
import { bareToolName, confirmationFor, isToolAllowedInMode } from "../runtimes/tool-permission.ts";
import { agentsOwnWork } from "./agents-own-work.ts";
import { givenUp } from "./editor-upstream.ts";
import { type RpcRequest, type RpcResponse, rpcResult, textResult } from "./json-rpc.ts";
import type {
  CardDetail,
  Confirm,
  ConfirmCall,
  GenerationCheck,
  GenerationHooks,
  LocalTool,
  ModelGate,
  Receipt,
  ToolContext,
  Verdict,
} from "./tool-contract.ts";

type Args = Record<string, unknown>;

/**
 * Without hooks, hosted calls skip the generation services; without a model gate, no call waits
 * for downloads.
 */
type Needs = {
  log: Pick<Logger, "info" | "warn">;
  hooks?: GenerationHooks;
  modelGate?: ModelGate;
  quote(name: string, args: unknown, ctx: ToolContext): Promise<object | null>;
};

/** One call of a tool on its way through the gates. */
export type ToolCall = {
  request: RpcRequest;
  ctx: ToolContext;
  /** Missing in a session that nobody watches: then every card counts as refused. */
  confirm?: Confirm;
  /** The tools of this computer that the session has. */
  tools: LocalTool[];
  signal: AbortSignal;
};

/** Either the answer, or the request that another place is to answer. */
type Outcome = { response: RpcResponse } | { forward: RpcRequest };

/**
 * Every call of a tool passes the same gates in the same order. Who is refused reads why in an
 * ordinary answer of the tool: agents take other errors for a broken connection.
 */
export async function passGates(needs: Needs, call: ToolCall): Promise<Outcome> {
  return new Gates(needs, call).pass();
}

/**
 * Serves a single call: the arguments and the note about the price belong to it, so an instance
 * must not be reused.
 */
class Gates {
  #needs: Needs;
  #call: ToolCall;
  #name: string;
  #bare: string;
  /**
   * Replaced by what resolve and prepare return. Kept as it came until then, so that an unchanged
   * request can be recognised at the end.
   */
  #args: unknown;
  #tool: LocalTool | undefined;
  /** The creator has seen the price already. */
  #isPriced = false;

  constructor(needs: Needs, call: ToolCall) {
    const { name, arguments: args } = asRecord(call.request.params);
    this.#needs = needs;
    this.#call = call;
    this.#name = asText(name);
    this.#bare = bareToolName(this.#name);
    this.#args = args;
    this.#tool = call.tools.find((tool) => tool.name === this.#name);
  }

  get #given(): Args {
    return asRecord(this.#args);
  }

  async pass(): Promise<Outcome> {
    const { ctx, signal } = this.#call;
    const { hooks } = this.#needs;
    // A call without a name is neither hosted nor local, so the hooks and the mode check pass it
    // by.
    const isHosted = this.#name !== "" && !this.#tool;
    if (this.#name && !isToolAllowedInMode(this.#name, ctx.mode, this.#args)) {
      this.#log(`denied ${this.#name} in ${ctx.mode} mode`);
      return this.#denied();
    }
    if (isHosted && hooks) {
      // Comes before the checks and the card, so that both see the resolved arguments; null keeps
      // the ones at hand.
      this.#args = (await hooks.resolve(this.#bare, this.#given, ctx, signal)) ?? this.#args;
    }
    // The order counts: each step runs only if the one before had no objection. For a local tool
    // the first is skipped, for a hosted one the second finds nothing to ask. All of them come
    // before the creator's card, so nobody is asked about a call that would be refused anyway.
    const refused =
      (isHosted && hooks && (await this.#checked(hooks))) ||
      (await this.#refusedByTool()) ||
      this.#agentsOwn();
    if (refused) return refused;

    const asked = await this.#askCreator();
    if ("response" in asked) return asked;

    const held = await this.#needs.modelGate?.gate(this.#bare, this.#given, signal);
    if (held && "answer" in held) return this.#answered(held);
    // Consent and downloads can take long, and the call may have been stopped meanwhile. Without
    // this look a local tool would still be started for it.
    if (signal.aborted) return { response: givenUp(this.#call.request) };
    if (this.#tool) return this.#callLocal(this.#tool, held?.waitSec, asked.optionId);

    if (isHosted && hooks) {
      const prepared = await hooks.prepare(this.#bare, this.#given, ctx, signal);
      if (prepared && "answer" in prepared) return this.#answered(prepared);
      if (prepared) this.#args = prepared.args;
    }
    const { request } = this.#call;
    const params = asRecord(request.params);
    // Compared by identity: if no hook replaced the arguments, the request goes on untouched.
    // Otherwise a copy carries the new ones, and the caller's request keeps its own.
    if (params.arguments === this.#args) return { forward: request };
    return { forward: { ...request, params: { ...params, arguments: this.#args } } };
  }

  /** What the generation services have to say: whose credits a generation takes, and who makes it. */
  async #checked(hooks: GenerationHooks, options?: { tavren: true }): Promise<Outcome | null> {
    const { ctx, signal } = this.#call;
    // May run twice for a call: an accepted offer comes back here with tavren set, and what is
    // found then is handled in the same way.
    const found = await hooks.check(this.#bare, this.#given, ctx, { ...options, signal });
    if (!found) return null;
    if ("approve" in found) return this.#approved(found.approve);
    if ("offer" in found) return this.#offered(hooks, found.offer);
    // A finding of no known shape ends the call as declined instead of letting it through.
    return "answer" in found ? this.#answered(found) : this.#declinedToolCallResponse();
  }

  async #approved({
    spend,
    proceed,
    declined,
    ...about
  }: Extract<GenerationCheck, { approve: unknown }>["approve"]): Promise<Outcome> {
    const { region, what, model, credits } = about;
    // Without a spend, the credits are Dreamina's and the region is the approval's own. A spend of
    // { provider: "dreamina", region: "cn" } fills both accountSpend and dreamina; one of another
    // provider fills accountSpend alone.
    const isOnDreamina = !spend || (spend.provider === "dreamina" && spend.region);
    const verdict = await this.#confirm(spend ? "account_credits" : "dreamina_credits", {
      ...(spend && { accountSpend: spend }),
      ...(isOnDreamina && { dreamina: { region: spend?.region ?? region, what, model, credits } }),
      isShared: true,
      dropped: declined, // else what waits for the credits would wait for ever
    });
    // Neither proceed nor declined is called here: the card is still open, and the same call finds
    // it again.
    if (verdict === "unanswered") return this.#awaitingCreator();
    if (!isAllowed(verdict)) {
      await declined();
      const whose = spend ? `${spend.credits} ${spend.provider}` : credits;
      this.#log(
        `${this.#name} was not allowed to spend ${whose} credits of the creator's own account`,
      );
      return this.#declinedToolCallResponse();
    }
    return this.#answered(await proceed());
  }

  async #offered(
    hooks: GenerationHooks,
    offer: Extract<GenerationCheck, { offer: unknown }>["offer"],
  ): Promise<Outcome | null> {
    // The functions and tavrenArgs are taken out, so that the card's instead holds just the facts
    // of the offer.
    const { answered, always, tavrenArgs, ...instead } = offer;
    const verdict = await this.#confirm("use_tavren", {
      instead,
      ...(always && { always }),
      quote: () => this.#needs.quote(this.#name, tavrenArgs ?? this.#given, this.#call.ctx),
    });
    if (verdict === "unanswered") return this.#awaitingCreator();
    // The service hears a yes as well as a no, but nothing while the card is unanswered.
    await answered(isAllowed(verdict));
    if (!isAllowed(verdict)) {
      this.#log(`${this.#name} was not made with Tavren instead of ${offer.agentName}`);
      return this.#declinedToolCallResponse();
    }
    // Keeps #askCreator from showing a second card for the same credits. Cards of other kinds are
    // still shown.
    this.#isPriced = true;
    return this.#checked(hooks, { tavren: true });
  }

  async #refusedByTool(): Promise<Outcome | null> {
    const { ctx, signal } = this.#call;
    try {
      await this.#tool?.check?.(this.#args, ctx, signal);
      return null;
    } catch (error) {
      this.#log(`${this.#name} refused before running: ${faultMessage(error)}`);
      return this.#failed(error);
    }
  }

  #agentsOwn(): Outcome | null {
    const fix = agentsOwnWork(this.#bare, this.#given);
    if (!fix) return null;
    return this.#answered({ answer: { ok: false, error: "not_here", fix }, isError: true });
  }

  /** Asks for consent where the call needs it. */
  async #askCreator(): Promise<{ response: RpcResponse } | { optionId?: string }> {
    const { ctx, signal } = this.#call;
    const kind = confirmationFor(this.#name, this.#args);
    // A priced call skips only the card about credits; no kind means that the call needs no
    // consent.
    if (!kind || (kind === "spend_credits" && this.#isPriced)) return {};
    let detail: CardDetail | null = null;
    try {
      detail = (await this.#tool?.confirmDetail?.(this.#args, ctx, signal)) ?? null;
    } catch (error) {
      this.#log(`${this.#name} confirmation detail failed: ${faultMessage(error)}`);
      return this.#failed(error);
    }
    const { skipConfirm, ...about } = detail ?? {};
    if (skipConfirm) return {};
    const quote = () => this.#needs.quote(this.#name, this.#args, ctx);
    // Only a card about credits gets a quote, and it is a function, so the price is asked for when
    // the card wants it.
    const verdict = await this.#confirm(kind, {
      ...about,
      ...(kind === "spend_credits" && { quote }),
    });
    if (verdict === "unanswered") return this.#awaitingCreator();
    if (!isAllowed(verdict)) {
      this.#log(`${this.#name} was not allowed by the creator`);
      return this.#declinedToolCallResponse();
    }
    return typeof verdict === "object" ? { optionId: verdict.optionId } : {};
  }

  async #confirm(kind: CardKind, about: Partial<ConfirmCall>): Promise<Verdict> {
    const { confirm, signal } = this.#call;
    // The details are spread first, so a tool can't replace the name, arguments, kind or signal
    // that the creator's answer applies to.
    return (
      (await confirm?.({ ...about, name: this.#name, args: this.#args, kind, signal })) ?? false
    );
  }

  async #callLocal(tool: LocalTool, waitSec?: number, optionId?: string): Promise<Outcome> {
    const { ctx, signal, request } = this.#call;
    const takesTime = "waitSec" in asRecord(tool.inputSchema.properties);
    // The gate's waiting time goes only to tools that declare waitSec: { action: "start" } becomes
    // { action: "start", waitSec: 9 } for a gate that says 9. It replaces a value that the agent
    // gave.
    const args = waitSec !== undefined && takesTime ? { ...this.#given, waitSec } : this.#args;
    try {
      const content = await tool.call(args, ctx, signal, optionId);
      return { response: rpcResult(request.id, { content }) };
    } catch (error) {
      this.#log(`${this.#name} failed: ${faultMessage(error)}`);
      return this.#failed(error);
    }
  }

  #log(text: string) {
    this.#needs.log.info(`${this.#call.ctx.sessionId}: ${text}`);
  }

  #say(text: string, isError: boolean) {
    return { response: textResult(this.#call.request.id, text, isError) };
  }

  #failed(error: unknown) {
    // File system errors are put into plain words before the agent reads them.
    return this.#say(faultMessage(explainDiskFault(error)), true);
  }

  #answered({ answer, isError = false }: Receipt) {
    return this.#say(JSON.stringify(answer), isError);
  }

  #denied() {
    return this.#say(
      `Tool "${this.#name}" is not allowed in ${this.#call.ctx.mode} mode (read-only). Present the plan and ask the user to approve it; the host switches to edit mode after approval.`,
      true,
    );
  }

  #declinedToolCallResponse() {
    return this.#say(
      `The creator did not allow "${this.#name}", so nothing was changed. Do not call it again for this; tell them it was not done and ask what they want instead.`,
      true,
    );
  }

  #awaitingCreator() {
    const { request, signal } = this.#call;
    if (signal.aborted) return { response: givenUp(request) }; // its card has gone
    const next = `The creator has not answered the card for ${this.#bare} yet; it stays open in the conversation and nothing was done or charged. Call ${this.#bare} again with exactly the same arguments to keep waiting for their answer; they are asked only once.`;
    return this.#answered({ answer: { ok: false, status: "awaiting_creator", next } });
  }
}

function isAllowed(verdict: Verdict): boolean {
  // Compared with true, and not just tested for truth: "unanswered" is a text that isn't empty and
  // would otherwise pass as a yes.
  return verdict === true || (typeof verdict === "object" && verdict.allowed);
}
