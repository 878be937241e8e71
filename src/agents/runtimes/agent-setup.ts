/*
 * Installs an agent, signs in to it and tests it by opening a session for a moment. Sign-in takes
 * one of two ways: a login command where the spec has one, otherwise a request to the running
 * agent. Connecting and learning models both borrow a process through #inRuntime and open a
 * session in #probe, which also passes on the models it finds. Sessions use signIn() and
 * soleMethod() too when an agent demands a sign-in as it opens.
 */
import { faultMessage } from "../../core/log.ts";
import { deadline, TimedOut } from "../../platform/deadline.ts";
import type { Logger } from "../../platform/log.ts";
import type { AgentRuntime, AgentRuntimes } from "./agent-runtimes.ts";
import { runLoginCommand } from "./commands.ts";
import type { AgentSpec, AuthMethod, ModelList } from "./records.ts";
import { resetLoginPathCache } from "./search-path.ts";
import { modelsOf } from "./session-config.ts";
import { isAuthError, withAbort } from "./waiting.ts";

type Needs = {
  spec: AgentSpec;
  runtimes: AgentRuntimes;
  timeouts: { authenticate: number; newSession: number; closeSession: number };
  log: Pick<Logger, "info" | "warn">;
  /**
   * Both default to runLoginCommand when left out.
   */
  runLogin?: typeof runLoginCommand;
  runInstall?: typeof runLoginCommand;
  onModels(models: ModelList): void;
};

/** Installing an agent, signing in to it and trying whether it works. */
export class AgentSetup {
  #needs: Needs;
  #name: string;

  constructor(needs: Needs) {
    this.#needs = needs;
    this.#name = needs.spec.name;
  }

  async install(signal?: AbortSignal) {
    const { spec, runInstall = runLoginCommand } = this.#needs;
    if (!spec.install) throw new Error(`${this.#name} is not installed by Tavren`);
    await runInstall(await spec.install(), { what: "the install", signal });
    // The search path remembered from before the install may lack the folder of the new program.
    resetLoginPathCache();
  }

  async authMethods(): Promise<AuthMethod[]> {
    const { spec, runtimes } = this.#needs;
    if (spec.login) return spec.login.methods;
    // With isolated sessions a process that is already running is asked, if there is one, before
    // another is ensured.
    const running = spec.isolateSessions ? runtimes.any() : undefined;
    return this.#methodsOf(running ?? (await runtimes.ensureRuntime()));
  }

  async authenticate(methodId: string, signal?: AbortSignal) {
    const what = "sign-in";
    const { spec, runtimes, runLogin = runLoginCommand } = this.#needs;
    if (spec.login) {
      if (!spec.login.methods.some(({ id }) => id === methodId)) {
        throw new Error(`${this.#name}: unknown sign-in method ${methodId}`);
      }
      return runLogin(await spec.login.command(methodId), { what, signal });
    }
    const signIn = async () => {
      try {
        await this.signIn(await runtimes.ensureRuntime(), methodId);
      } catch (error) {
        // A process that let the sign-in time out may stay stuck, so it is ended if nothing else
        // uses it.
        if (error instanceof TimedOut) await runtimes.abortRuntimeIfIdle();
        throw error;
      }
    };
    await withAbort(signIn, signal, what, () => runtimes.abortRuntimeIfIdle());
  }

  async signIn({ conn }: AgentRuntime, methodId: string) {
    const late = `${this.#name} sign-in did not finish in time`;
    const request = conn.request("authenticate", { methodId });
    await deadline(request, this.#needs.timeouts.authenticate, late);
  }

  /** The way to sign in without asking the creator for one. */
  soleMethod(runtime: AgentRuntime): AuthMethod | undefined {
    // A spec with a login command gives none here, as its sign-in does not go through the agent's
    // connection.
    const methods = this.#needs.spec.login ? [] : this.#methodsOf(runtime);
    return methods.length === 1 ? methods[0] : undefined;
  }

  connect(cwd: string, signal?: AbortSignal): Promise<"connected" | "signed-out"> {
    const { runtimes } = this.#needs;
    const connect = () => this.#inRuntime((runtime) => this.#try(runtime, cwd, signal), signal);
    return withAbort(connect, signal, "connect", () => runtimes.abortRuntimeIfIdle());
  }

  async learnModels(cwd: string) {
    try {
      await this.#inRuntime((runtime) => this.#probe(runtime, cwd));
    } catch (error) {
      // An agent that isn't signed in has no models to tell yet, and that is no failure here.
      // Other errors go up.
      if (!isAuthError(error)) throw error;
    }
  }

  #methodsOf({ offers, env }: AgentRuntime): AuthMethod[] {
    // The agent's own list stands when the spec has no filter or the filter gives nothing back; an
    // empty list from the filter is kept.
    return this.#needs.spec.filterAuthMethods?.(offers.authMethods, env) ?? offers.authMethods;
  }

  async #try(runtime: AgentRuntime, cwd: string, signal?: AbortSignal) {
    try {
      await this.#probe(runtime, cwd);
    } catch (error) {
      // After an abort no sign-in is begun, even if the failure was about one.
      if (!isAuthError(error) || signal?.aborted) throw error;
      const method = this.soleMethod(runtime);
      if (!method) return "signed-out";
      this.#needs.log.info(`signing in with ${method.id} to connect`);
      await this.signIn(runtime, method.id);
      // Tried once more after the sign-in. An error now goes to the caller, so there is no second
      // sign-in and no "signed-out".
      await this.#probe(runtime, cwd);
    }
    return "connected";
  }

  /** Opens a session without tools and closes it again. */
  async #probe(runtime: AgentRuntime, cwd: string) {
    const { runtimes, timeouts, log, onModels } = this.#needs;
    const { conn, offers } = runtime;
    const late = `${this.#name} did not open a session in time`;
    const params = { cwd, mcpServers: [] };
    const opened = await runtimes.openIn(runtime, "session/new", params, timeouts.newSession, late);
    const models = modelsOf(opened);
    if (models) onModels(models);
    // Without this offer the session stays open in the process.
    if (!offers.closeSession) return;
    try {
      const closing = conn.request("session/close", { sessionId: opened.sessionId });
      await deadline(closing, timeouts.closeSession, `${this.#name} did not answer in time`);
    } catch (error) {
      // The models are known by now, so a failed closing does not make the attempt fail.
      log.warn(`the session opened to connect would not close: ${faultMessage(error)}`);
    }
  }

  /** Work that needs a process only for a moment. */
  async #inRuntime<T>(work: (runtime: AgentRuntime) => Promise<T>, signal?: AbortSignal) {
    const { runtimes } = this.#needs;
    await runtimes.retireStale();
    const runtime = await runtimes.forSession();
    const end = () => runtimes.leave(runtime);
    // An abort lets go of the process at once instead of waiting for the work. The finally block
    // leaves again, so leave() has to bear a second call.
    signal?.addEventListener("abort", end);
    try {
      // A signal that was aborted earlier fires no event, so it is checked here before the work
      // begins.
      signal?.throwIfAborted();
      return await work(runtime);
    } catch (error) {
      if (error instanceof TimedOut) await runtimes.abortRuntimeIfIdle();
      throw error;
    } finally {
      signal?.removeEventListener("abort", end);
      await end();
    }
  }
}
