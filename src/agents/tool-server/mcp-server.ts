/*
 * Serves JSON-RPC over HTTP on the loopback address, with a path and a bearer token for each
 * registered session. A post is authorized, read and parsed, then its requests are answered one
 * after another. Tool calls pass the store of paid answers and the gates before they go upstream,
 * while other methods are forwarded, with local tools added to the list. Each post has an abort
 * controller, kept by session, so that a caller who leaves, an ended session or closing the server
 * stops its work. The server must be listening before a session can be registered, since the
 * address holds the port.
 */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { faultMessage } from "../../core/log.ts";
import { isRecord } from "../../core/payloads/fields.ts";
import type { Logger } from "../../platform/log.ts";
import { asRecord, asText, notTooDeep } from "../runtimes/loosely.ts";
import type { McpEndpoint } from "../runtimes/records.ts";
import { bareToolName } from "../runtimes/tool-permission.ts";
import { type DreaminaGate, DreaminaGateDoor } from "./dreamina-gate.ts";
import { givenUp } from "./editor-upstream.ts";
import { waitWithLocalJobs } from "./job-waits.ts";
import { type RpcRequest, type RpcResponse, rpcError } from "./json-rpc.ts";
import {
  abortWhenLeft,
  answerJson,
  answerPostOnly,
  answerTooLarge,
  answerUnauthorized,
  BodyTooLargeError,
  hasToken,
  readBody,
} from "./mcp-http.ts";
import { PaidAnswers } from "./paid-answers.ts";
import { quoteFor } from "./quotes.ts";
import { takesText, withText } from "./receipts.ts";
import { ServerInstructions } from "./server-instructions.ts";
import type {
  Confirm,
  GenerationHooks,
  JobLanding,
  LocalJobs,
  LocalTool,
  ModelGate,
  ToolContext,
  Upstream,
} from "./tool-contract.ts";
import { listTools } from "./tool-list.ts";
import { passGates, type ToolCall } from "./tool-pipeline.ts";

/**
 * An array of 256 requests still passes. One of 257 is refused whole, before any of its requests
 * runs.
 */
const MAX_BATCH = 256;
const PARSE_ERROR = -32700;
const INVALID_REQUEST = -32600;
const CANCELLED = -32800;
const NOT_ANSWERED = -32000;
const NOT_LISTENING = "local MCP server not listening";

/** An agent's session that may call tools. */
export type RegisteredSession = {
  ctx: ToolContext;
  tokenText: Buffer;
  confirm?: Confirm;
  /**
   * Read anew for each request, so a batch under way meets it at its next tool call. It doesn't
   * end a call that already runs: that takes abortSession.
   */
  isStopped?: boolean;
  /** What its agent has to know before it goes on. Who asks has to tell it. */
  news?: () => string | null;
};

type Needs = {
  upstream: Upstream;
  log: Logger;
  /** The tools that run on this computer, in the order in which agents see them. */
  tools?: LocalTool[];
  landing?: JobLanding;
  jobs?: LocalJobs;
  modelGate?: ModelGate;
  hooks?: GenerationHooks;
};

/**
 * The way of agents to the studio's tools: a server that only this computer reaches, with an address
 * and a key for each session.
 */
export class LocalMcpServer {
  #needs: Needs;
  #log: Pick<Logger, "info" | "warn">;
  #server: Server | null = null;
  /**
   * Callers of listen share this one promise, so two at once don't open two servers.
   */
  #listening: Promise<number> | null = null;
  /**
   * The Dreamina door is given this same map, so change it in place: a new map put here would
   * leave the door with the old one.
   */
  #sessions = new Map<string, RegisteredSession>();
  /** What runs for each session now. */
  #active = new Map<string, Set<AbortController>>();
  #instructions: ServerInstructions;
  #dreamina: DreaminaGateDoor;
  /**
   * One store for all sessions. Its keys hold the project, the tool and the arguments but no
   * session, so a later session of the same project can collect what an earlier one left behind.
   */
  #paid = new PaidAnswers();

  constructor(needs: Needs) {
    const about = (text: string) => `[mcp-local] ${text}`;
    this.#needs = needs;
    this.#log = {
      info: (text) => needs.log.info(about(text)),
      warn: (text) => needs.log.warn(about(text)),
    };
    this.#instructions = new ServerInstructions({ upstream: needs.upstream, log: this.#log });
    this.#dreamina = new DreaminaGateDoor({ log: this.#log, sessions: this.#sessions });
  }

  /** Gives the port. */
  listen(): Promise<number> {
    this.#listening ??= this.#open();
    return this.#listening;
  }

  async #open(): Promise<number> {
    const server = createServer((request, response) => {
      // A failure here may come when part of the answer is already written, so the connection is
      // cut instead of sending an error.
      this.#answer(request, response).catch((error) => {
        this.#log.warn(`${request.method} ${request.url}: ${faultMessage(error)}`);
        response.destroy();
      });
    });
    // An agent may be just about to call when its quiet connection closes: it closes them itself.
    server.keepAliveTimeout = 0;
    // Port 0 lets the system choose a free one. If the port can't be opened, the wait below
    // rejects, and listen with it.
    server.listen(0, "127.0.0.1");
    await once(server, "listening");
    this.#server = server;
    this.#log.info(`listening on ${this.#address}`);
    return (server.address() as AddressInfo).port;
  }

  /**
   * Throws while nothing listens, so register and serveDreamina can't hand out an address without
   * a valid port.
   */
  get #address(): string {
    if (!this.#server?.listening) throw new Error(NOT_LISTENING);
    return `127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  async close() {
    for (const sessionId of [...this.#active.keys()]) this.abortSession(sessionId);
    this.#sessions.clear();
    this.#instructions.forget();
    const server = this.#server;
    if (!server?.listening) return;
    // Waiting begins before close() is called, so the event can't be missed. close() alone would
    // wait for connections still in use, and a long tool call would hold it up;
    // closeAllConnections ends them.
    const closed = once(server, "close");
    server.close();
    server.closeAllConnections();
    await closed;
  }

  register(ctx: ToolContext, mcpName: string, confirm?: Confirm): McpEndpoint {
    const url = `http://${this.#address}/mcp/${ctx.sessionId}`;
    const token = newToken();
    // Registering a session again replaces its entry: the earlier token no longer opens it, and
    // the stop mark and news are gone.
    this.#sessions.set(ctx.sessionId, { ctx, tokenText: Buffer.from(token), confirm });
    return { name: mcpName, url, headers: { Authorization: `Bearer ${token}` } };
  }

  unregister(sessionId: string) {
    this.abortSession(sessionId);
    this.#sessions.delete(sessionId);
  }

  /** Ends what runs for a session, which may go on calling tools. */
  abortSession(sessionId: string) {
    // A controller belongs to a whole post, so aborting it ends a batch and not just one call. The
    // session stays registered, and its next post gets a fresh controller.
    for (const controller of this.#active.get(sessionId) ?? []) controller.abort();
  }

  /** An agent may go on for a while after Stop: meanwhile its calls reach no tool. */
  setStopped(sessionId: string, isStopped: boolean) {
    const session = this.#sessions.get(sessionId);
    if (session) session.isStopped = isStopped;
  }

  /** An agent at work reads its news with the next answer of a tool. */
  setNews(sessionId: string, news: () => string | null) {
    const session = this.#sessions.get(sessionId);
    if (session) session.news = news;
  }

  /** Lets the commands of an outside program ask for sign-in and credits. */
  serveDreamina(gate: DreaminaGate): { url: string; token: string } {
    const url = `http://${this.#address}/`;
    const token = newToken();
    this.#dreamina.serve(gate, Buffer.from(token));
    return { url, token };
  }

  /** What the hosted tools tell agents about themselves. */
  async instructions(sessionId: string): Promise<string | null> {
    const session = this.#sessions.get(sessionId);
    return session ? this.#instructions.get(session.ctx) : null;
  }

  /** Runs a tool as an agent's call would, without an agent. */
  call(
    ctx: ToolContext,
    name: string,
    args: unknown,
    confirm: Confirm,
    signal: AbortSignal,
  ): Promise<RpcResponse | null> {
    // Such a call is in no session's active set and carries no stop mark: only the given signal
    // ends it. It also skips the error handling of #answerEach, so a failure rejects the promise
    // instead of becoming an RPC error.
    const id = `direct-${randomBytes(6).toString("hex")}`;
    const request = { jsonrpc: "2.0", id, method: "tools/call", params: { name, arguments: args } };
    return this.#dispatch({ ctx, confirm }, request, signal);
  }

  async #answer(request: IncomingMessage, response: ServerResponse) {
    const { method, url = "" } = request;
    if (this.#dreamina.isAt(url)) return this.#dreamina.answer(request, response);
    // The path must match to its end: "/mcp/a1" finds session a1, while "/mcp/a1/" or
    // "/mcp/a1?x=1" gives an empty id. Unknown sessions and wrong tokens get the same answer.
    const sessionId = /^\/mcp\/([A-Za-z0-9_-]+)$/.exec(url)?.[1] ?? "";
    const session = this.#sessions.get(sessionId);
    if (!session || !hasToken(request, session.tokenText)) {
      this.#log.warn(`${method} ${url}: unauthorized`);
      return answerUnauthorized(response);
    }
    // Acknowledged, but nothing ends: the session stays until unregister is called.
    if (method === "DELETE") return void response.writeHead(204).end();
    if (method !== "POST") return answerPostOnly(response);

    let body: string;
    try {
      body = await readBody(request);
    } catch (error) {
      if (error instanceof BodyTooLargeError) return answerTooLarge(request, response);
      // A caller who left during the upload can't be answered.
      if (!response.writable) return;
      const fault = rpcError(null, PARSE_ERROR, "request error");
      return answerJson(response, 400, fault, { connection: "close" });
    }
    // The session may have been closed while the request came in.
    if (this.#sessions.get(sessionId) !== session) return answerUnauthorized(response);
    let message: unknown;
    try {
      message = JSON.parse(body);
    } catch {
      return answerJson(response, 400, rpcError(null, PARSE_ERROR, "parse error"));
    }
    if (Array.isArray(message) && message.length > MAX_BATCH) {
      return answerJson(response, 400, rpcError(null, INVALID_REQUEST, "batch too large"));
    }

    const controller = new AbortController();
    // Posts of one session that run at the same time share a set. The first to finish takes out
    // its own controller, and the last removes the set from the map.
    const active = this.#active.get(sessionId) ?? new Set();
    this.#active.set(sessionId, active.add(controller));
    abortWhenLeft(response, controller);
    // A single message is handled as a batch of one, and its answer is unwrapped again below.
    const requests = Array.isArray(message) ? message : [message];
    const answers = await this.#answerEach(session, requests, controller.signal).finally(() => {
      active.delete(controller);
      if (active.size === 0 && this.#active.get(sessionId) === active) {
        this.#active.delete(sessionId);
      }
    });
    if (response.destroyed) return;
    // What is answered after Stop may reach nobody.
    if (!controller.signal.aborted && !session.isStopped) addNews(answers, session);
    // Notifications have no answers, so a post that holds nothing else ends with 202 and no body.
    if (answers.length === 0) response.writeHead(202).end();
    else answerJson(response, 200, Array.isArray(message) ? answers : answers[0]);
  }

  /**
   * Answers strictly in order, so a later request starts only when the earlier one is done. A
   * failure becomes the answer of its own request, and the rest go on.
   */
  async #answerEach(session: RegisteredSession, requests: unknown[], signal: AbortSignal) {
    const answers: RpcResponse[] = [];
    for (const request of requests) {
      const { id, method } = asRecord(request) as Partial<RpcRequest>;
      // Aborting during the first of three requests gives the second a "cancelled" answer if it
      // has an id, and the loop ends there without looking at the third.
      if (signal.aborted) {
        if (id !== undefined) answers.push(rpcError(id, CANCELLED, "request cancelled"));
        break;
      }
      if (!isRecord(request) || typeof method !== "string") {
        answers.push(rpcError(null, INVALID_REQUEST, "invalid request"));
        continue;
      }
      try {
        notTooDeep(request);
        const answer = await this.#dispatch(session, request as RpcRequest, signal);
        if (answer) answers.push(answer);
      } catch (error) {
        const why = faultMessage(error);
        this.#log.warn(`${session.ctx.sessionId}: ${method} failed: ${why}`);
        // Without an id the request is a notification, which gets no answer even when it fails:
        // the log alone tells of it.
        if (id === undefined) continue;
        answers.push(rpcError(id, NOT_ANSWERED, `the request could not be answered: ${why}`));
      }
    }
    return answers;
  }

  async #dispatch(
    session: Omit<RegisteredSession, "tokenText">,
    request: RpcRequest,
    signal: AbortSignal,
  ): Promise<RpcResponse | null> {
    const { isStopped } = session;
    // The copy is shallow: what the fields point to is still shared between calls.
    const ctx = { ...session.ctx }; // tools may note by it what belongs to one call
    const tools = (this.#needs.tools ?? []).filter((tool) => tool.available(ctx));
    if (request.method === "tools/list") return this.#listTools(request, ctx, tools);
    // Other methods, such as initialize, go upstream without the signal, so an abort doesn't reach
    // them.
    if (request.method !== "tools/call") {
      return withoutInstructions(request, await this.#needs.upstream.forward(request, ctx));
    }

    // Only tool calls are held back after Stop; listing and forwarded methods were handled above.
    if (isStopped) return givenUp(request);
    const call = { request, ctx, confirm: session.confirm, tools, signal };
    // If the same paid call was left by its caller earlier, its answer is given here and #callTool
    // doesn't run: no gate is passed and nobody is asked to confirm again.
    return this.#paid.answer(call, () => this.#callTool(call));
  }

  async #callTool(call: ToolCall): Promise<RpcResponse | null> {
    const { ctx, signal } = call;
    const { hooks, modelGate, jobs } = this.#needs;
    const outcome = await passGates(
      {
        log: this.#log,
        hooks,
        modelGate,
        quote: (name, args, about) => quoteFor(this.#needs.upstream, name, args, about),
      },
      call,
    );
    // The gates may settle the call themselves. Otherwise what goes on is outcome.forward, and the
    // tool's name is read from that and not from the first request.
    if ("response" in outcome) return outcome.response;
    const forward = (asked: RpcRequest) => this.#callUpstream(asked, ctx, signal);
    const { name } = asRecord(outcome.forward.params);
    // Waiting for jobs takes local jobs into account when there are any to ask. Without them, for
    // another tool, or when that wait gives nothing, the call goes upstream like the rest.
    const waited =
      jobs &&
      bareToolName(asText(name)) === "wait_jobs" &&
      (await waitWithLocalJobs(outcome.forward, ctx, signal, { jobs, forward }));
    return waited || forward(outcome.forward);
  }

  async #listTools(request: RpcRequest, ctx: ToolContext, local: LocalTool[]) {
    let answer: RpcResponse | null = null;
    try {
      answer = await this.#needs.upstream.forward(request, ctx);
    } catch (error) {
      // Local tools stay usable while the hosted ones can't be reached. With none to offer, the
      // failure is passed on.
      if (local.length === 0) throw error;
      this.#log.warn(`hosted tools unavailable: ${faultMessage(error)}`);
    }
    // Without local tools an upstream error reaches the agent as it is. With them, the answer is
    // built as a result, and the error is dropped.
    if (local.length === 0 && !answer?.result) return answer;
    const result = asRecord(answer?.result);
    const tools = listTools(result.tools, local, ctx);
    return { jsonrpc: "2.0" as const, id: request.id ?? null, result: { ...result, tools } };
  }

  /** A call that the main process doesn't answer itself. */
  async #callUpstream(request: RpcRequest, ctx: ToolContext, signal: AbortSignal) {
    const { upstream, hooks, landing } = this.#needs;
    const { name: written, arguments: args } = asRecord(request.params);
    const [name, given] = [asText(written), asRecord(args)];
    let answer = await upstream.forward(request, ctx, signal);
    if (!answer) return null;
    // The hooks come first, so landing observes the answer as they have left it.
    if (hooks) answer = await hooks.answered(bareToolName(name), answer, given);
    try {
      // Landing may put another answer in place of this one; null or undefined keeps it.
      return (await landing?.observe(name, given, answer, ctx)) ?? answer;
    } catch (error) {
      // The tool has already run upstream, so trouble in following its result must not cost the
      // agent the answer.
      const why = faultMessage(error);
      this.#log.warn(`${ctx.sessionId}: ${name} result was not followed: ${why}`);
      return answer;
    }
  }
}

function addNews(answers: RpcResponse[], { news }: RegisteredSession) {
  // News goes to the first answer that takes text: after a list of tools and a tool's answer, it
  // joins the second. Without such an answer news() isn't called, so nothing is fetched that can't
  // be told.
  const at = answers.findIndex(takesText);
  const [answer, text] = [answers[at], at < 0 ? null : news?.()];
  if (answer && text) answers[at] = withText(answer, text);
}

/**
 * 24 random bytes make 32 characters that need no escaping in a header.
 */
const newToken = () => randomBytes(24).toString("base64url");

/** Agents get the instructions with their session, and would read them twice. */
function withoutInstructions(request: RpcRequest, answer: RpcResponse | null) {
  if (request.method !== "initialize" || !isRecord(answer?.result)) return answer;
  const { instructions: _, ...result } = answer.result;
  return { ...answer, result };
}
