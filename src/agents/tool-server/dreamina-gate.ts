/*
 * Answers the HTTP requests that the dreamina-canvas program makes before it signs in, spends
 * credits or looks for its state folder. A request passes the token check and body parsing, then
 * goes by its url to one operation. Two of the operations first work out from the command's
 * working directory which session it belongs to, and spending then waits for that session's
 * confirm. serve must have been called first, as every request is unauthorized until then.
 */
import { realpath } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { sep } from "node:path";
import { faultMessage } from "../../core/log.ts";
import type { Logger } from "../../platform/log.ts";
import { asList, asRecord, asText } from "../runtimes/loosely.ts";
import { isToolAllowedInMode } from "../runtimes/tool-permission.ts";
import {
  abortWhenLeft,
  answerJson,
  answerPostOnly,
  answerUnauthorized,
  hasToken,
  readBody,
} from "./mcp-http.ts";
import type { Confirm, ToolContext } from "./tool-contract.ts";

/** The creator's account, on whose behalf commands ask. */
export type DreaminaGate = {
  region(): string | null | undefined;
  /** The program and its state folder for a project. */
  where(projectId: string): Promise<{ binary: string; stateDir: string } | null>;
  /** Gives "connected", "no-region" or why not. */
  signIn(): Promise<string>;
  /** Whether a turn of that session runs. */
  running(sessionId: string): boolean;
};

type Session = { ctx: ToolContext; confirm?: Confirm; isStopped?: boolean };
type Refusal = { ok: false; code: string; message: string };
/**
 * The parsed request body, and a signal tied to the caller's connection.
 */
type Asked = { about: Record<string, unknown>; signal: AbortSignal };

const refusal = (code: string, message: string): Refusal => ({ ok: false, code, message });

/**
 * Each refusal says whether anything was charged and what to do next, since the agent reads it as
 * the result of its command. Programs can tell them apart by code, though notConnected and
 * signInFailed share one.
 */
export const GATE_ANSWERS = {
  noSession: refusal(
    "tavren_no_conversation",
    "Tavren could not tell which conversation and project this command came from. Nothing was run or charged. Run it from your working directory.",
  ),
  planMode: refusal(
    "tavren_plan_mode",
    "This conversation is in plan mode, where nothing is made or spent. Nothing was run or charged. Commands that spend credits run once the creator switches the conversation to edit mode.",
  ),
  notConnected: refusal(
    "tavren_not_signed_in",
    "Jimeng is not signed in in Tavren. Nothing was run or charged. The creator signs in to Jimeng in Tavren; dreamina-canvas auth login opens Tavren's sign-in for them.",
  ),
  noRegion: refusal(
    "tavren_not_set_up",
    "The creator has not connected Jimeng in Tavren yet, so there is no sign-in to open. Nothing was charged. Ask them to connect Jimeng in Tavren.",
  ),
  signInFailed: refusal(
    "tavren_not_signed_in",
    "The creator did not finish signing in to Jimeng in Tavren. Nothing was charged. Ask them to sign in to Jimeng in Tavren, then run the command again.",
  ),
  badRequest: refusal(
    "tavren_bad_request",
    "Tavren could not read this command. Nothing was run or charged.",
  ),
};

const declined = (credits: number) =>
  refusal(
    "tavren_declined",
    `The creator did not allow spending up to ${credits} credits of their Jimeng account on this command. Nothing was run or charged. Don't run it again unless the creator asks for it.`,
  );
const notAnswered = (credits: number) =>
  refusal(
    "tavren_awaiting_creator",
    `The creator has not yet answered Tavren's card asking to spend up to ${credits} credits; it stays open in the conversation. Nothing was run or charged. Run exactly the same command again to keep waiting for their answer; they are asked only once.`,
  );

/**
 * Agents may run the account's own command-line program. Before that signs in or spends, it asks
 * here, and the creator is asked in the conversation that the command came from.
 */
export class DreaminaGateDoor {
  #log: Pick<Logger, "info" | "warn">;
  /**
   * The caller's own map, read afresh for each command, so sessions opened or closed later count
   * without telling this class.
   */
  #sessions: ReadonlyMap<string, Session>;
  #served: { gate: DreaminaGate; token: Buffer } | null = null;

  constructor(needs: {
    log: Pick<Logger, "info" | "warn">;
    sessions: ReadonlyMap<string, Session>;
  }) {
    this.#log = needs.log;
    this.#sessions = needs.sessions;
  }

  serve(gate: DreaminaGate, token: Buffer) {
    this.#served = { gate, token };
  }

  /**
   * Compares the whole url, so one with a query string doesn't match. Ask this before answer,
   * which has no reply of its own for an unknown path.
   */
  isAt(url: string): boolean {
    return this.#operations.has(url);
  }

  async answer(request: IncomingMessage, response: ServerResponse) {
    const { method, url = "" } = request;
    const served = this.#served;
    // The token is checked before the method and the body, so an unauthorized caller learns
    // nothing about either.
    if (!served || !hasToken(request, served.token)) {
      this.#log.warn(`${method} ${url}: unauthorized`);
      return answerUnauthorized(response);
    }
    if (method !== "POST") return answerPostOnly(response);
    let about: Record<string, unknown>;
    try {
      about = asRecord(JSON.parse(await readBody(request)));
    } catch {
      // The body may not have been read to its end, so the connection is closed rather than
      // reused.
      return answerJson(response, 400, GATE_ANSWERS.badRequest, { connection: "close" });
    }
    // A card can stay open for long; if the program quits meanwhile, the signal lets confirm know.
    const left = new AbortController();
    abortWhenLeft(response, left);
    // Refusals are ordinary results sent with status 200, so callers must look at ok and code. An
    // operation that throws is logged and answered as a bad request.
    const answer = await this.#operations
      .get(url)?.(served.gate, { about, signal: left.signal })
      .catch((error) => {
        this.#log.warn(`dreamina-canvas ${url} failed: ${faultMessage(error)}`);
        return GATE_ANSWERS.badRequest;
      });
    // The caller may have left during the wait, and then there is nobody to write to.
    if (!response.destroyed) answerJson(response, 200, answer);
  }

  #operations = new Map<string, (gate: DreaminaGate, asked: Asked) => Promise<object>>([
    ["/dreamina/where", (gate, asked) => this.#where(gate, asked)],
    ["/dreamina/spend", (gate, asked) => this.#spend(gate, asked)],
    ["/dreamina/sign-in", (gate) => this.#signIn(gate)],
  ]);

  /**
   * Needs no session, because signing in concerns the creator's account and not one project.
   */
  async #signIn(gate: DreaminaGate) {
    const outcome = await gate.signIn();
    this.#log.info(`dreamina-canvas auth login: ${outcome}`);
    if (outcome === "connected") return { ok: true };
    return outcome === "no-region" ? GATE_ANSWERS.noRegion : GATE_ANSWERS.signInFailed;
  }

  async #where(gate: DreaminaGate, { about }: Asked) {
    const session = await this.#dreaminaSession(gate, about.cwd);
    if (!session) return GATE_ANSWERS.noSession;
    const found = await gate.where(session.ctx.projectId);
    return found ? { ok: true, ...found } : GATE_ANSWERS.notConnected;
  }

  async #spend(gate: DreaminaGate, { about, signal }: Asked) {
    const { credits, cwd } = about;
    // Zero passes, while -1 and "5" don't. The finite check matters even for JSON, where 1e999
    // parses to Infinity.
    if (typeof credits !== "number" || !Number.isFinite(credits) || credits < 0) {
      return GATE_ANSWERS.badRequest;
    }
    const session = await this.#dreaminaSession(gate, cwd);
    // A session without confirm has no way to ask the creator, so it is treated like none at all.
    if (!session?.confirm) return GATE_ANSWERS.noSession;
    const { sessionId, mode } = session.ctx;
    const command = asList(about.command).map(asText);
    // The card shows the full args where they are given, and otherwise falls back to command.
    const args = Array.isArray(about.args) ? about.args.map(asText) : command;
    // Further words may be a prompt.
    const said = `${sessionId}: dreamina-canvas ${command.slice(0, 2).join(" ")}`;
    // Spending follows the same mode rule as the generate_image tool. It comes before the card, so
    // the creator isn't asked about something that the mode forbids.
    if (!isToolAllowedInMode("generate_image", mode)) {
      this.#log.info(`${said} denied in ${mode} mode`);
      return GATE_ANSWERS.planMode;
    }
    const region = gate.region();
    if (!region) return GATE_ANSWERS.notConnected;
    // A stopped session is declined at once, without a card.
    if (session.isStopped) return declined(credits);

    const verdict = await session.confirm({
      name: "dreamina-canvas",
      args: { command: ["dreamina-canvas", ...args].join(" ") },
      kind: "dreamina_credits",
      signal,
      dreamina: { region, credits },
    });
    // "unanswered" is a non-empty string and so counts as true. It has to be told apart before
    // verdict is used as a yes or no, or an open card would allow the spending.
    const isOpen = verdict === "unanswered";
    const outcome = isOpen ? "not answered yet" : verdict ? "allowed" : "not allowed";
    this.#log.info(`${said} up to ${credits} credits: ${outcome}`);
    if (isOpen) return notAnswered(credits);
    return verdict ? { ok: true } : declined(credits);
  }

  /** The conversation that a command came from, by the folder that it was run in. */
  async #dreaminaSession(gate: DreaminaGate, cwd: unknown): Promise<Session | null> {
    if (typeof cwd !== "string" || !cwd) return null;
    // Links are resolved on both sides, so a workspace opened through a link matches the real
    // folder. A path that can't be resolved is compared as it is.
    const realOf = (path: string) => realpath(path).catch(() => path);
    const folder = await realOf(cwd);
    // Helpers are left out, or one that shares its parent's folder would make the match ambiguous.
    const all = [...this.#sessions.values()].filter(({ ctx }) => !ctx.helper);
    const workspaces = await Promise.all(
      all.map(({ ctx }) => ctx.workspace && realOf(ctx.workspace)),
    );
    const around = all.filter((_, index) => {
      const workspace = workspaces[index];
      // The separator keeps /work/two-b from counting as inside /work/two.
      return workspace && (folder === workspace || folder.startsWith(workspace + sep));
    });
    if (around.length === 1) return around[0] ?? null;
    // Reached when no workspace or several surround the folder. Running turns then decide, among
    // the surrounding sessions if there are some and otherwise among all. With two chats in one
    // folder, the one that is running is chosen; if both run, or neither does, the result is null
    // rather than a guess, so no card appears in the wrong conversation.
    const running = (around.length > 0 ? around : all).filter(({ ctx }) =>
      gate.running(ctx.sessionId),
    );
    if (running.length === 1) return running[0] ?? null;
    this.#log.info(`dreamina-canvas from ${folder}: no conversation`);
    return null;
  }
}
