import { setTimeout as wait } from "node:timers/promises";
import { deadline, TimedOut } from "../../platform/deadline.ts";
import type { Logger } from "../../platform/log.ts";
import { AcpConnection } from "./acp-connection.ts";
import type { AgentLauncher, RuntimeHandle } from "./launchers.ts";
import { asList, asRecord, asText } from "./loosely.ts";
import type { AgentSpec, AuthMethod } from "./records.ts";

const PROTOCOL_VERSION = 1;
/** An agent that ends closes its output first, or last: the exit code tells more. */
const LAST_WORDS_MS = 1000;

/** A started agent process. */
export type AgentRuntime = {
  handle: RuntimeHandle;
  conn: AcpConnection;
  offers: Offers;
  /** The environment it was started with. */
  env: Record<string, string>;
  /** Set once nobody may speak to it; resolves when its process has ended. */
  gone?: Promise<void>;
};

/** What an agent says of itself when it starts. */
export type Offers = {
  authMethods: AuthMethod[];
  loadSession: boolean;
  closeSession: boolean;
  images: boolean;
  additionalDirectories: boolean;
  systemPrompt: boolean;
  /** One agent takes instructions under a key of its own. */
  antigravitySystemPrompt: boolean;
};

type Needs = {
  spec: AgentSpec;
  launcher: AgentLauncher;
  clientInfo: { name: string; version: string };
  cwd?: string;
  initializeMs: number;
  log: Pick<Logger, "info" | "warn">;
  onSessionUpdate(runtime: AgentRuntime, params: unknown): void;
  /** Before there is a runtime, nothing can be asked about. */
  onRequestPermission(runtime: AgentRuntime | null, params: unknown): object;
  /** Whether a turn runs in it. */
  isBusy(runtime: AgentRuntime): boolean;
  hasSessions(): boolean;
  /** Whether a session goes by this id of the agent's own. */
  isHeld(runtime: AgentRuntime, providerSessionId: unknown): boolean;
  /** Nobody hears from this runtime again. */
  onGone(runtime: AgentRuntime, reason: string | null): void;
};

/** The processes of one agent: the one that its sessions share, or one for each session. */
export class AgentRuntimes {
  #needs: Needs;
  #held: Promise<AgentRuntime> | null = null;
  #live: AgentRuntime | null = null;
  #running = new Set<AgentRuntime>();
  #starting = new Set<RuntimeHandle>();
  /** What the agents are closing, by their own ids of the sessions. */
  #closing = new Map<string, Promise<unknown>>();
  #epoch = 0;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  any(): AgentRuntime | undefined {
    return this.#live ?? [...this.#running].find(({ gone }) => !gone);
  }

  /** The process that sessions share, or that the next session will take. Started when needed. */
  ensureRuntime(): Promise<AgentRuntime> {
    if (this.#held) return this.#held;
    const held = this.#start();
    this.#held = held;
    const settle = (runtime: AgentRuntime | null) => {
      if (this.#held !== held) return;
      if (runtime && !runtime.gone) this.#live = runtime;
      else this.#held = null; // the next caller starts again
    };
    held.then(settle, () => settle(null));
    return held;
  }

  /** The process that a new session runs in. */
  forSession(): Promise<AgentRuntime> {
    return this.#needs.spec.isolateSessions ? this.#claimRuntime() : this.ensureRuntime();
  }

  /**
   * Asks an agent to open a session. Nobody knows of one that opens after its time: it is closed
   * again, or it would stay for as long as the agent runs.
   */
  async openIn(
    runtime: AgentRuntime,
    method: "session/new" | "session/load",
    params: object,
    ms: number,
    late: string,
  ): Promise<Record<string, unknown>> {
    const opening = runtime.conn.request(method, params);
    const close = async (opened: Record<string, unknown>) => {
      const { sessionId } = { ...params, ...opened };
      if (this.#needs.isHeld(runtime, sessionId)) return; // it has been opened again
      if (runtime.offers.closeSession) await runtime.conn.request("session/close", { sessionId });
      else if (!this.hasSessions()) await this.runtimeGone(runtime, null);
    };
    try {
      return await deadline(opening, ms, late);
    } catch (error) {
      if (error instanceof TimedOut) opening.then(close).catch(() => {});
      throw error;
    }
  }

  noteClosing(providerSessionId: string, closing: Promise<unknown>) {
    const closed = closing
      .catch(() => {})
      .then(() => {
        if (this.#closing.get(providerSessionId) === closed) {
          this.#closing.delete(providerSessionId);
        }
      });
    this.#closing.set(providerSessionId, closed);
  }

  /** Agents bring no conversation back that they are still closing. */
  async untilClosed(providerSessionId: string) {
    await this.#closing.get(providerSessionId);
  }

  /** Ends a process whose only session is over. */
  async leave(runtime: AgentRuntime) {
    if (this.#needs.spec.isolateSessions) await this.runtimeGone(runtime, null);
  }

  hasSessions(): boolean {
    return this.#needs.hasSessions();
  }

  /** Ends what runs without a session. */
  async abortRuntimeIfIdle() {
    if (this.#needs.spec.isolateSessions) await this.#endHeld();
    else if (!this.hasSessions()) await this.dispose();
  }

  /** Ends what was started ahead, and with it the sessions that share it. */
  async endShared() {
    await (this.#needs.spec.isolateSessions ? this.#endHeld() : this.dispose());
  }

  /** Ends a process that must not serve on, such as one that holds an old sign-in. */
  async retireStale(asking?: AgentRuntime) {
    const { spec, isBusy } = this.#needs;
    const runtime = asking ?? this.#live;
    if (!runtime || runtime.gone || !spec.stale) return;
    const verdict = await spec.stale(runtime.env).catch(() => null);
    if (!verdict || runtime.gone || (!asking && runtime !== this.#live)) return;
    if (verdict.when === "now" || !(asking || isBusy(runtime))) {
      await this.runtimeGone(runtime, verdict.reason);
    }
  }

  /** A process for one session alone: the one that was started ahead, or a new one. */
  async #claimRuntime(): Promise<AgentRuntime> {
    const epoch = this.#epoch;
    const held = this.#letGo();
    const ahead = await held?.catch(() => null);
    if (epoch !== this.#epoch) {
      if (ahead) await this.runtimeGone(ahead, null);
      throw this.#disposedError();
    }
    return ahead && !ahead.gone ? ahead : this.#start();
  }

  /** Ends the process that no session has taken yet. */
  async #endHeld() {
    const ahead = await this.#letGo()?.catch(() => null);
    if (ahead) await this.runtimeGone(ahead, null);
  }

  /** Without a reason it ends as it was asked to. */
  async runtimeGone(runtime: AgentRuntime, reason: string | null) {
    if (runtime.gone) return runtime.gone;
    runtime.gone = runtime.handle.kill().finally(() => this.#running.delete(runtime));
    if (this.#live === runtime) this.#letGo();
    if (reason) this.#needs.log.warn(reason);
    this.#needs.onGone(runtime, reason);
    runtime.conn.dispose(new Error(reason ?? `${this.#needs.spec.name} was closed`));
    await runtime.gone;
  }

  /** Ends every process, also one that is only starting. */
  async dispose() {
    this.#epoch++;
    this.#letGo();
    await Promise.all([
      ...Array.from(this.#running, (runtime) => this.runtimeGone(runtime, null)),
      ...Array.from(this.#starting, (handle) => handle.kill()),
    ]);
  }

  #letGo(): Promise<AgentRuntime> | null {
    const held = this.#held;
    this.#held = this.#live = null;
    return held;
  }

  #disposedError() {
    return new Error(`${this.#needs.spec.name}: adapter disposed during startup`);
  }

  async #start(): Promise<AgentRuntime> {
    const { spec, launcher, clientInfo, cwd, log, initializeMs, ...needs } = this.#needs;
    const epoch = this.#epoch;
    const assertWanted = () => {
      if (epoch !== this.#epoch) throw this.#disposedError();
    };
    const env = await spec.env();
    const command = await spec.command?.();
    assertWanted();
    const handle = await launcher({ script: spec.script, command, args: spec.args, env, cwd });
    this.#starting.add(handle);

    let runtime: AgentRuntime | null = null;
    const conn = new AcpConnection(handle.stream, {
      onNotification(method, params) {
        if (runtime && method === "session/update") needs.onSessionUpdate(runtime, params);
      },
      onRequest(method, params) {
        if (method === "session/request_permission")
          return needs.onRequestPermission(runtime, params);
      },
    });
    const ended = endOf(handle, conn);
    try {
      assertWanted();
      const answer = conn.request("initialize", {
        protocolVersion: PROTOCOL_VERSION,
        clientInfo,
        clientCapabilities: { fs: { readTextFile: false, writeTextFile: false }, terminal: false },
      });
      const failed = ended.then((reason) => Promise.reject(new Error(reason)));
      const late = `${spec.name} did not start in time`;
      const init = await deadline(Promise.race([answer, failed]), initializeMs, late);
      assertWanted();
      const started: AgentRuntime = { handle, conn, offers: readOffers(init), env };
      runtime = started;
      this.#running.add(started);
      ended.then((reason) => this.runtimeGone(started, reason));
      const version = init.protocolVersion;
      log.info(`runtime up (pid ${handle.pid ?? "?"}, protocol ${version})`);
      return started;
    } catch (error) {
      conn.dispose(this.#disposedError());
      await handle.kill();
      assertWanted();
      throw error;
    } finally {
      this.#starting.delete(handle);
    }
  }
}

/** Why a process can no longer be spoken to, once that is so. */
async function endOf({ exited }: RuntimeHandle, conn: AcpConnection): Promise<string> {
  const reasons = [
    exited.then((code) => `agent runtime exited (${code ?? "signal"})`),
    conn.closed.then(() => "the connection to the agent runtime closed"),
  ];
  await Promise.race(reasons);
  await Promise.race([Promise.all(reasons), wait(LAST_WORDS_MS, undefined, { ref: false })]);
  return conn.fault ?? Promise.race(reasons); // the first of them that is known
}

function readOffers(init: Record<string, unknown>): Offers {
  const agent = asRecord(init.agentCapabilities);
  const session = asRecord(agent.sessionCapabilities);
  const antigravity = asRecord(asRecord(agent._meta).antigravity);
  return {
    authMethods: asList(init.authMethods)
      .map(asRecord)
      .filter(({ id }) => asText(id))
      .map(({ id, name, description }) => ({
        id: asText(id),
        name: asText(name) || asText(id),
        ...(asText(description) && { description: asText(description) }),
      })),
    loadSession: agent.loadSession === true,
    closeSession: Boolean(session.close),
    images: asRecord(agent.promptCapabilities).image === true,
    additionalDirectories: Boolean(session.additionalDirectories),
    systemPrompt: Boolean(session.systemPrompt),
    antigravitySystemPrompt: asRecord(antigravity.systemPrompt).append === true,
  };
}
