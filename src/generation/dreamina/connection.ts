/*
 * Holds what is known of the creator's sign-in, tells listeners of each change, and runs commands
 * on behalf of the signed-in account. The state is found out at the first state() call and
 * refreshed in the background once it is old; connect() leads it through installing and signing
 * in, and disconnect() ends a running sign-in before it logs out. Discovery, refresh and sign-out
 * remember the epoch across their awaits and give way to a newer state when it has moved. ask()
 * treats the program's sign-in exit code as a lost sign-in, which also moves the epoch if the
 * region was still held as connected.
 */
import type {
  DreaminaAccount,
  DreaminaRegion,
  DreaminaState,
} from "../../core/answers/dreamina.ts";
import { faultMessage } from "../../core/log.ts";
import { dreaminaAccount } from "./catalog.ts";
import { DreaminaSignInRequired } from "./faults.ts";
import type { DreaminaInstaller } from "./installer.ts";
import type { DreaminaRun, DreaminaRunOptions } from "./program.ts";
import { DREAMINA_EXIT, dataOf, detailOf } from "./program-answer.ts";
import { beginSignIn, finishSignIn } from "./sign-in.ts";

const ACCOUNT_FRESH_MS = 60_000;
/** For runs that only ask something: a program that hangs must hold up nobody for ever. */
const ASK_MS = 60_000;

type Json = Record<string, unknown>;
/**
 * When isSignedOut is false and there is no account, the account could not be read. That does not
 * count as signed out: the connection stays up without its details.
 */
type Account = { isSignedOut: boolean; account?: DreaminaAccount };
type Listener = (state: DreaminaState) => void;

export type ConnectionNeeds = {
  installer: DreaminaInstaller;
  run: DreaminaRun;
  /** The region that the creator chose last. */
  chosen: { read(): Promise<DreaminaRegion | null>; write(region: DreaminaRegion): Promise<void> };
  openBrowser(url: string): Promise<void>;
  log(line: string): void;
  now(): number;
};

/** The creator's connection to their account: who is signed in, and where. */
export class DreaminaConnection {
  /** Changes with every sign-in and sign-out. What was begun before no longer counts. */
  epoch = 0;
  #needs: ConnectionNeeds;
  #held: DreaminaState | undefined;
  /**
   * Shared by callers that come before the first state is held, so that they wait for one look at
   * the program.
   */
  #discovery: Promise<DreaminaState> | undefined;
  #listeners = new Set<Listener>();
  /**
   * Set for as long as a sign-in runs. Its presence makes a second connect() join in, and keeps
   * discovery, refresh and signInLost() from overwriting the sign-in's states.
   */
  #signIn: { done: Promise<DreaminaState>; stop: AbortController } | undefined;
  #userIds = new Map<DreaminaRegion, string>();
  /**
   * Minus infinity makes an account that has not been read yet count as old, so the next state()
   * on a connection tries again.
   */
  #readAt = Number.NEGATIVE_INFINITY;
  #isRefreshing = false;

  constructor(needs: ConnectionNeeds) {
    this.#needs = needs;
  }

  /** Whether the account is a member's; undefined when nobody knows. */
  get isMember(): boolean | undefined {
    return this.#held?.account?.vip;
  }

  subscribe(listener: Listener): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  async state(): Promise<DreaminaState> {
    if (!this.#held) {
      this.#discovery ??= this.#discover();
      return this.#discovery;
    }
    const isOld = this.#needs.now() - this.#readAt > ACCOUNT_FRESH_MS;
    // The caller gets the held state at once; whatever the refresh finds reaches listeners later.
    if (this.#held.status === "connected" && isOld) void this.#refresh();
    return this.#held;
  }

  #set(state: DreaminaState): DreaminaState {
    this.#held = state;
    // Goes through a copy, so a listener may unsubscribe while it is being called. One that throws
    // is logged and does not keep the state from the others.
    for (const listener of [...this.#listeners]) {
      try {
        listener(state);
      } catch (error) {
        this.#needs.log(`a state listener failed: ${faultMessage(error)}`);
      }
    }
    return state;
  }

  async #discover(): Promise<DreaminaState> {
    const { epoch } = this;
    const found = await this.#look().catch((error): DreaminaState => {
      this.#needs.log(`could not read the Dreamina connection: ${faultMessage(error)}`);
      return { status: "off" };
    });
    // A sign-in or sign-out that began during the look knows better, so what was found must not
    // replace its state.
    if (this.#signIn || this.epoch !== epoch) return this.#held ?? found;
    return this.#set(found);
  }

  async #look(): Promise<DreaminaState> {
    const region = await this.#needs.chosen.read();
    if (!region) return { status: "off" };
    if (!(await this.#needs.installer.installed(region))) return { status: "off", region };
    if (!(await this.#isLoggedIn(region))) return { status: "signed-out", region };
    const { isSignedOut, account } = await this.#readAccount(region);
    if (isSignedOut) return { status: "signed-out", region };
    return { status: "connected", region, ...(account && { account }) };
  }

  async #isLoggedIn(region: DreaminaRegion, signal?: AbortSignal): Promise<boolean> {
    // A failed status command counts as not logged in. A cancelled one has to throw instead, or
    // connect() would go on to begin a sign-in that the creator has just stopped.
    const status = await this.#quickly(region, ["auth", "status"], { signal }).catch((error) => {
      if (signal?.aborted) throw error;
      return null;
    });
    return status !== null && dataOf(status).loggedIn === true;
  }

  async #readAccount(region: DreaminaRegion, signal?: AbortSignal): Promise<Account> {
    const answer = await this.#quickly(region, ["auth", "account"], { signal }).catch(() => null);
    if (answer?.exitCode === DREAMINA_EXIT.signIn) return { isSignedOut: true };
    if (!answer?.ok) return { isSignedOut: false };
    return { isSignedOut: false, account: this.#noteAccount(region, dataOf(answer)).account };
  }

  #noteAccount(region: DreaminaRegion, data: Json) {
    const read = dreaminaAccount(data);
    if (read.userId !== null) this.#userIds.set(region, read.userId);
    // Moves only when an account was read. After a failed read the account stays old, and a later
    // state() tries again.
    this.#readAt = this.#needs.now();
    return read;
  }

  async #refresh() {
    const region = this.#held?.region;
    // Many state() calls can find the account old before one answer is in; the flag lets a single
    // refresh run at a time.
    if (this.#isRefreshing || this.#signIn || !region) return;
    this.#isRefreshing = true;
    const { epoch } = this;
    const { isSignedOut, account } = await this.#readAccount(region);
    this.#isRefreshing = false;
    // The sign-in may have changed during the read. An answer begun under epoch 3 says nothing
    // about the account of epoch 4.
    if (this.epoch !== epoch || this.#held?.status !== "connected") return;
    if (isSignedOut) this.signInLost(region);
    else if (account) this.#set({ status: "connected", region, account });
  }

  /** Installs the program where it is missing, and lets the creator sign in in their browser. */
  connect(region: DreaminaRegion): Promise<DreaminaState> {
    // A call during a running sign-in gets that sign-in's promise, and its own region is not
    // looked at.
    if (!this.#signIn) {
      this.epoch++;
      const stop = new AbortController();
      // #connect() sets its first state after an await, by which time #signIn is assigned, so
      // listeners that react to it already meet a running sign-in.
      const done = this.#connect(region, stop.signal).finally(() => {
        this.#signIn = undefined;
      });
      this.#signIn = { done, stop };
    }
    return this.#signIn.done;
  }

  async #connect(region: DreaminaRegion, signal: AbortSignal): Promise<DreaminaState> {
    const { installer, chosen, openBrowser, log, now } = this.#needs;
    this.#userIds.delete(region);
    try {
      await chosen.write(region);
      this.#set({ status: "installing", region });
      // Turns the outcome into a value: null for success, otherwise the message. This keeps a
      // failed installation apart from a failed sign-in, which the catch below handles.
      const fault = await installer.ensure(region, { signal }).then(() => null, faultMessage);
      if (fault !== null) {
        // A cancelled installation ends as "off" without a failed mark, since nothing went wrong.
        if (signal.aborted) return this.#set({ status: "off", region });
        log(`dreamina-canvas was not installed: ${fault}`);
        return this.#set({ status: "off", region, failed: "install" });
      }
      signal.throwIfAborted();
      if (!(await this.#isLoggedIn(region, signal))) {
        const signIn = { run: this.#quickly, region, signal, log, now };
        const challenge = await beginSignIn(signIn);
        signal.throwIfAborted();
        // Without a challenge there is nothing to open or to wait for, and the account is read
        // straight away.
        if (challenge) {
          await openBrowser(challenge.url);
          this.#set({ status: "signing-in", region });
          await finishSignIn(signIn, challenge);
        }
      }
      signal.throwIfAborted();
      const { isSignedOut, account } = await this.#readAccount(region, signal);
      // #readAccount() swallows the error of an aborted run, so the signal is checked again before
      // the connection is called connected.
      signal.throwIfAborted();
      if (isSignedOut) throw new Error("auth account asked for sign-in right after it");
      return this.#set({ status: "connected", region, ...(account && { account }) });
    } catch (error) {
      if (signal.aborted) return this.#set({ status: "signed-out", region });
      log(`sign-in failed: ${faultMessage(error)}`);
      return this.#set({ status: "signed-out", region, failed: "sign-in" });
    }
  }

  /** Ends a running sign-in. Settles when it has ended. */
  async cancel(): Promise<void> {
    this.#signIn?.stop.abort(new Error("sign-in cancelled"));
    // #connect() turns its failures into states, so waiting here does not throw for a sign-in that
    // was cancelled or went wrong. With none running, both lines do nothing.
    await this.#signIn?.done;
  }

  async disconnect(): Promise<DreaminaState> {
    await this.cancel();
    // Remembers its own number: if this makes it 5 and a connect() during the logout makes it 6,
    // the check at the end leaves the newer state in place.
    const epoch = ++this.epoch;
    const { chosen, installer, log } = this.#needs;
    const region = this.#held?.region ?? (await chosen.read());
    if (!region) return this.#set({ status: "off" });
    this.#userIds.delete(region);
    if (await installer.installed(region)) {
      const answer = await this.#quickly(region, ["auth", "logout"]).catch(() => null);
      // A failed logout is only logged; the state still becomes signed-out. The question mark
      // stands for a run that gave no exit code at all.
      if (!answer?.ok) log(`sign-out did not finish (exit ${answer?.exitCode ?? "?"})`);
    }
    if (this.epoch !== epoch && this.#held) return this.#held; // the creator connects again
    return this.#set({ status: "signed-out", region });
  }

  /** The service wants a new sign-in. */
  signInLost(region: DreaminaRegion) {
    this.#userIds.delete(region);
    // Nothing to tell when the held state is about another region or already signed out. Several
    // commands can report the same loss, and the epoch should move once for it.
    const isKnown = this.#held?.region !== region || this.#held.status === "signed-out";
    if (this.#signIn || isKnown) return;
    this.epoch++;
    this.#set({ status: "signed-out", region });
  }

  async connectedRegion(): Promise<DreaminaRegion> {
    const { status, region } = await this.state();
    if (status !== "connected" || !region) throw new DreaminaSignInRequired();
    return region;
  }

  /**
   * An arrow function in a field keeps its `this` when it is handed to the sign-in steps as their
   * run. The options are spread last, so a caller's own timeoutMs replaces the 60 seconds.
   */
  #quickly: DreaminaRun = (region, args, options) =>
    this.#needs.run(region, args, { timeoutMs: ASK_MS, ...options });

  /** Gives a command's data, and fails without a success. */
  async ask(region: DreaminaRegion, args: string[], options?: DreaminaRunOptions): Promise<Json> {
    const answer = await this.#quickly(region, args, options);
    if (answer.exitCode === DREAMINA_EXIT.signIn) {
      this.signInLost(region);
      throw new DreaminaSignInRequired();
    }
    if (!answer.ok) throw failed(args, detailOf(answer));
    return dataOf(answer);
  }

  async userIdFor(region: DreaminaRegion): Promise<string> {
    // Kept per region until a sign-in, a sign-out or a lost sign-in deletes it, so that repeated
    // calls need no command.
    const known = this.#userIds.get(region);
    if (known !== undefined) return known;
    const command = ["auth", "account"];
    const { userId, account } = this.#noteAccount(region, await this.ask(region, command));
    if (userId === null) throw failed(command, "exit 0");
    const { status, region: held } = this.#held ?? {};
    // The sign-in can have ended or moved to another region while the command ran; the account is
    // shown only where it still belongs.
    if (status === "connected" && held === region) {
      this.#set({ status: "connected", region, account });
    }
    return userId;
  }
}

/**
 * Names the command by its first two words, so ["model", "ls", "--type", "image"] reads
 * "dreamina-canvas model ls failed" and the remaining arguments stay out of the message.
 */
const failed = (args: string[], why: string) =>
  new Error(`dreamina-canvas ${args.slice(0, 2).join(" ")} failed: ${why}`);
