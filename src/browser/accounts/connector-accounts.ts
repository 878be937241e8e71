/*
 * Signs accounts in through the auth adapter, keeps them in the store and tells listeners when an
 * account was connected, updated by a check or disconnected. A running sign-in stays in a map
 * until it has ended, clean-up included, so that a repeated request can join it. When a sign-in
 * fails, its row and its data are removed before the caller sees the error.
 */
import type { ConnectorAccount } from "../../core/answers/connectors.ts";
import { type ConnectorsConnect, IN_APP } from "../../core/payloads/browser.ts";
import { Listeners } from "../cdp/listeners.ts";
import type { BrowserProfile } from "../profiles/browser-profile.ts";
import type { ConnectorAccountStore } from "./account-store.ts";
import type { ConnectorAuth } from "./connector-auth.ts";

type ConnectOptions = Omit<ConnectorsConnect, "platform"> & { signal?: AbortSignal };

type SignIn = { how: string; accountId: string; isBrokenOff: boolean };

type Needs = {
  store: ConnectorAccountStore;
  auth: ConnectorAuth | undefined;
  /** Removes what an account's pages have left on this computer. */
  removeData(profile: Extract<BrowserProfile, { tier: "connector" }>): Promise<void>;
};

/** The creator's accounts on publishing platforms. */
export class ConnectorAccounts {
  #needs: Needs;
  #onChangedListeners = new Listeners<[]>();
  /**
   * Keyed by the object itself, so two sign-ins asked for in the same way don't overwrite each
   * other.
   */
  #signingIn = new Map<SignIn, Promise<ConnectorAccount>>();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  onAccountsChanged(listener: () => void): () => void {
    return this.#onChangedListeners.add(listener);
  }

  emitAccountsChanged() {
    this.#onChangedListeners.tell();
  }

  listAccounts(platform?: string): Promise<ConnectorAccount[]> {
    return this.#needs.store.list(platform);
  }

  connectAccount(platform: string, options: ConnectOptions = {}): Promise<ConnectorAccount> {
    // The id is made before the sign-in because the adapter and the clean-up need it even if no
    // account is ever stored.
    const accountId = this.#needs.store.createAccountId();
    const signIn = { how: howOf(platform, options), accountId, isBrokenOff: false };
    const connecting = this.#connect(platform, signIn, options);
    this.#signingIn.set(signIn, connecting);
    const leave = () => this.#signingIn.delete(signIn);
    // Passing the same handler twice also deals with a rejection, so this side chain never raises
    // an unhandled one; the caller still gets the error from "connecting".
    connecting.then(leave, leave);
    return connecting;
  }

  /** What the creator is at already when they ask for it again. */
  signingIn(platform: string, options: ConnectOptions) {
    const asked = howOf(platform, options);
    // A sign-in that was broken off stays in the map while it is cleaned up, but is passed over
    // here.
    for (const [{ how, accountId, isBrokenOff }, connecting] of this.#signingIn) {
      if (how === asked && !isBrokenOff) return { accountId, connecting };
    }
  }

  /** Waits until sign-ins that were broken off have removed what they left. */
  async settle(): Promise<void> {
    // This covers the sign-ins in the map at the time of the call, those still going on too, and
    // doesn't reject when one of them failed.
    await Promise.allSettled(this.#signingIn.values());
  }

  async #connect(
    platform: string,
    signIn: SignIn,
    options: ConnectOptions,
  ): Promise<ConnectorAccount> {
    const { store, auth, removeData } = this.#needs;
    // This throws ahead of the try block, so no clean-up runs when no sign-in was begun.
    if (!auth) {
      const missing = "interactive connector authentication adapter is not configured";
      throw new Error(`connector_auth_unavailable: ${missing}`);
    }
    const { accountId } = signIn;
    const { transport = IN_APP, unattachedAuth, signal } = options;
    const request = { platform, accountId, transport, unattachedAuth, signal };
    try {
      const facts = await auth.connectInteractive(request);
      const signedIn = { platform, accountId, transport, status: "connected" } as const;
      const account = await store.upsert({ ...signedIn, ...facts });
      this.emitAccountsChanged();
      return account;
    } catch (error) {
      // Set before the first await of the clean-up, so that signingIn stops offering this one at
      // once. Both clean-up steps swallow their own errors, so the caller gets the one that broke
      // the sign-in.
      signIn.isBrokenOff = true;
      // Nobody would ever remove the cookies of an account that isn't listed.
      await store.remove(accountId).catch(() => {});
      await removeData({ tier: "connector", platform, accountId }).catch(() => {});
      throw error;
    }
  }

  async verifyAccount(accountId: string, signal?: AbortSignal): Promise<ConnectorAccount> {
    const { store, auth } = this.#needs;
    const stored = await store.get(accountId);
    if (!stored) throw new Error(`unknown_account: no connected account with id ${accountId}`);
    const found = await auth?.verifySession(stored, signal);
    // Without an adapter or a clear verdict the account stays as it was, its last verified time
    // included.
    if (!found || found.valid === null) return stored;
    const { valid, ...facts } = found;
    // Empty facts are dropped so that they don't overwrite what is stored, such as a name.
    const known = Object.fromEntries(Object.entries(facts).filter(([, value]) => value));
    const status = valid ? "connected" : "expired";
    const updated = await store.updateStatus(accountId, status, known);
    this.emitAccountsChanged();
    // The update gives null if the account was removed during the check; the copy read earlier is
    // returned then.
    return updated ?? stored;
  }

  async disconnectAccount(accountId: string): Promise<void> {
    const { store, removeData } = this.#needs;
    const removed = await store.remove(accountId);
    if (!removed) return;
    // The platform comes from the removed row, as the caller gives only an id.
    await removeData({ tier: "connector", platform: removed.platform, accountId });
    this.emitAccountsChanged();
  }
}

/**
 * Defaults are filled in, so leaving out the transport equals asking for IN_APP. "films" over
 * "chrome-cdp" gives "films chrome-cdp false". The signal is no part of it, so requests with
 * different signals still match.
 */
const howOf = (platform: string, { transport = IN_APP, unattachedAuth = false }: ConnectOptions) =>
  [platform, transport, unattachedAuth].join(" ");
