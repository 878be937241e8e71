import { AsyncLocalStorage } from "node:async_hooks";
import { join } from "node:path";
import { IN_APP } from "../../core/payloads/browser.ts";
import { removeProfile } from "../../platform/browser/browser-profile.ts";
import { queueByKey } from "../../platform/queue.ts";
import { ConnectorAccountStore } from "../accounts/account-store.ts";
import { ConnectorAccounts } from "../accounts/connector-accounts.ts";
import type { ConnectorAuth } from "../accounts/connector-auth.ts";
import type { TransportKind, WindowMode } from "../cdp/transport.ts";
import type { ChromeFinder } from "../programs/chrome-finder.ts";
import { requireSystemChrome } from "../programs/find-chrome.ts";
import { waitForProfileUnlock } from "../programs/profile-lock.ts";
import type { BrowserTarget } from "../tools/browser-target.ts";
import { createCdpController, type DefaultCdpController } from "../tools/target-controller.ts";
import type { UploadDeps } from "../tools/upload-sources.ts";
import type { BrowserProfile, SignedInProfile } from "./browser-profile.ts";
import { createExternalChromeSurface } from "./external-chrome-surface.ts";
import { forgetPreparedSession } from "./guarded-pages.ts";
import { LiveBrowser, type LiveWire } from "./live-browser.ts";
import type { PageHost } from "./page-host.ts";
import { partitionForProfile, profileFolders, profileKeyOf } from "./profile-names.ts";
import { UnattachedSignIns } from "./unattached-sign-in.ts";

const UNLOCK_BEFORE_REMOVAL_MS = 3000;

export type ProfileManagerDeps = {
  userDataDir: string;
  controller?: DefaultCdpController;
  accountsStore?: ConnectorAccountStore;
  pageHost?: PageHost;
  connectorAuth?: ConnectorAuth;
  chromeFinder?: ChromeFinder;
  /** Judges addresses in place of the usual checks. */
  checkUrl?: (address: string) => URL | Promise<URL>;
  uploadDeps?: UploadDeps;
  connectLiveBrowserWire?: LiveWire;
};

export type TargetRequest = {
  profile: BrowserProfile;
  transport?: TransportKind | undefined;
  /** The hosts that the page may go to: "*" stands for any. */
  allowedDomains?: string[] | undefined;
  tabId?: string | undefined;
  newTab?: boolean | undefined;
  /** The creator must see the page. */
  requiresVisible?: boolean | undefined;
  initialHandoffReason?: string | undefined;
  purposeLabel?: string | undefined;
  viewport?: { width: number; height: number } | undefined;
  chromeWindowMode?: WindowMode | undefined;
  locale?: string | undefined;
  signal?: AbortSignal | undefined;
};

type CachedTarget = {
  target: BrowserTarget;
  windowMode?: WindowMode;
  allowedDomains?: string[] | undefined;
  locale?: string | undefined;
};

const isSignedIn = (profile: BrowserProfile): profile is SignedInProfile =>
  profile.tier === "connector" || profile.tier === "provider";

export const createProfileManager = (deps: ProfileManagerDeps) => new DefaultProfileManager(deps);

/** Gives every browser identity its one page, wherever that is, and looks after what it leaves on disk. */
export class DefaultProfileManager {
  readonly controller: DefaultCdpController;
  readonly accounts: ConnectorAccounts;
  readonly live: LiveBrowser;
  #deps: ProfileManagerDeps;
  #profilesRoot: string;
  #activeTargets = new Map<string, CachedTarget>();
  #unattached: UnattachedSignIns;
  #queue = queueByKey();
  #isEnding = false;
  /** The profile whose turn it is, for what is asked on the way. */
  #turn = new AsyncLocalStorage<string>();

  constructor(deps: ProfileManagerDeps) {
    this.#deps = deps;
    this.controller = deps.controller ?? createCdpController();
    this.#profilesRoot = join(deps.userDataDir, "browser-profiles");
    const file = join(deps.userDataDir, "connectors", "accounts.json");
    this.accounts = new ConnectorAccounts({
      store: deps.accountsStore ?? new ConnectorAccountStore(file),
      auth: deps.connectorAuth,
      removeData: (profile) => this.#removeData(profile),
    });
    const { chromeFinder, connectLiveBrowserWire } = deps;
    this.live = new LiveBrowser({
      finder: chromeFinder,
      checkUrl: deps.checkUrl,
      connectWire: connectLiveBrowserWire,
      attach: (transport, init) =>
        this.controller.attachTransport(transport, { ...init, ...this.#common }),
      ended: (target) => this.#forget(target),
    });
    this.#unattached = new UnattachedSignIns({ finder: chromeFinder });
  }

  get #common() {
    const { userDataDir, checkUrl, uploadDeps } = this.#deps;
    return { checkUrl, uploadDeps: { userDataDir, ...uploadDeps } };
  }

  browserProfilesRootDir(): string {
    return this.#profilesRoot;
  }

  getProviderProfileDir(providerId: string, accountId = "default"): string {
    return this.profileDirFor({ tier: "provider", providerId, accountId });
  }

  getConnectorProfileDir(platform: string, accountId: string): string {
    return this.profileDirFor({ tier: "connector", platform, accountId });
  }

  /** Where a launched browser keeps a profile. */
  profileDirFor(profile: SignedInProfile): string {
    return join(this.#profilesRoot, ...profileFolders(profile));
  }

  /** The processes of every browser that was started here. The creator's own is never one of them. */
  managedBrowserPids(): Set<number> {
    return new Set([...this.#unattached.unattachedPids(), ...this.controller.managedBrowserPids()]);
  }

  /** A profile's page is asked for by one at a time: two browsers can't share a folder. */
  #inTurn<T>(key: string, job: () => Promise<T>): Promise<T> {
    if (this.#turn.getStore() === key) return job();
    return this.#queue(key, () => this.#turn.run(key, job));
  }

  async acquireTarget(request: TargetRequest): Promise<BrowserTarget> {
    const { profile, allowedDomains } = request;
    if (isSignedIn(profile)) requireDomains(profile, allowedDomains);
    return this.#inTurn(profileKeyOf(profile, request.tabId), () => this.#acquire(request));
  }

  async #acquire(request: TargetRequest): Promise<BrowserTarget> {
    const { profile, requiresVisible, initialHandoffReason, signal } = request;
    signal?.throwIfAborted();
    if (this.#isEnding) throw new Error("the application is closing");
    const kind = transportFor(request);
    const key = profileKeyOf(profile, request.tabId);
    const cached = this.#activeTargets.get(key)?.target;
    const isFit = cached?.cdp.transportKind === kind;
    if (cached?.cdp.isConnected && !request.newTab && isFit) {
      if (requiresVisible && !(await cached.surface.isVisible())) {
        const reason = initialHandoffReason ?? "manual_review_handoff";
        await cached.surface.showForHandoff({ reason, bannerKey: "workbench.reviewBanner" });
      }
      return this.#activeTargets.get(key)?.target ?? cached; // showing it may have started it anew
    }
    if (cached) await this.closeCachedTarget(key);
    if (kind === IN_APP) return this.#openInApp(key, request);
    if (!isSignedIn(profile)) {
      const reserved = `${kind} transport is reserved for connector and provider tiers`;
      throw new Error(`invalid_transport: ${reserved}`);
    }
    return kind === "chrome-cdp"
      ? this.#launch(key, profile, request)
      : this.#openLive(key, profile, request);
  }

  #keep(key: string, cached: CachedTarget): BrowserTarget {
    const { target } = cached;
    this.#activeTargets.set(key, cached);
    target.cdp.onDetached(() => this.#forget(target));
    if (!target.cdp.isConnected) this.#forget(target); // it has gone meanwhile
    return target;
  }

  /** Whoever has taken its place stays. */
  #forget(target: BrowserTarget) {
    // The creator may have closed no more than the page. Whoever needs the folder next ends its browser.
    if (target.cdp.transportKind === "chrome-cdp") return;
    for (const [key, cached] of this.#activeTargets)
      if (cached.target === target) this.#activeTargets.delete(key);
  }

  async #openLive(
    key: string,
    profile: SignedInProfile,
    request: TargetRequest,
  ): Promise<BrowserTarget> {
    const { allowedDomains = [], locale, signal } = request;
    const target = await this.live.attachLiveUserBrowserTarget({
      profile,
      allowedDomains,
      background: !request.requiresVisible,
      locale,
      signal,
    });
    return this.#keep(key, { target, allowedDomains, locale });
  }

  async #launch(
    key: string,
    profile: SignedInProfile,
    request: TargetRequest,
  ): Promise<BrowserTarget> {
    const { allowedDomains, locale, signal, requiresVisible } = request;
    let mode = request.chromeWindowMode ?? (requiresVisible ? "headed" : "background-window");
    let target: BrowserTarget | undefined;
    const surface = createExternalChromeSurface(
      () => mode,
      async (wanted) => {
        const isLasting = target?.cdp.isConnected && mode !== "headless-new";
        if (isLasting && target?.setWindowMode && wanted !== "headless-new") {
          await target.setWindowMode(wanted);
          const cached = this.#activeTargets.get(key);
          if (cached?.target === target) cached.windowMode = wanted;
        } else await this.reconfigureChromeMode(profile, wanted);
        mode = wanted;
      },
    );
    const finder = this.#deps.chromeFinder;
    const browser = finder && (await requireSystemChrome(finder));
    target = await this.controller.launchOrAttachExternalChrome({
      profile,
      userDataDir: this.profileDirFor(profile),
      windowMode: mode,
      surface,
      executablePath: browser?.executablePath,
      preferWebSocketFallback: browser?.prefersPortDebugging,
      allowedDomains,
      locale,
      localeOverride: locale,
      signal,
      ...this.#common,
    });
    return this.#keep(key, { target, windowMode: mode, allowedDomains, locale });
  }

  async #openInApp(key: string, request: TargetRequest): Promise<BrowserTarget> {
    const { pageHost } = this.#deps;
    if (!pageHost) {
      const missing = "no in-app page host is wired into the profile manager";
      throw new Error(`page_host_unavailable: ${missing}`);
    }
    const { profile, allowedDomains, locale } = request;
    const view = await pageHost.acquirePageView({
      ...request,
      partition: partitionForProfile(profile),
    });
    const { contents, surface, disposeView } = view;
    try {
      const target = await this.controller.attachPageContents(contents, {
        profile,
        surface,
        allowedDomains,
        localeOverride: locale,
        ...this.#common,
      });
      const close = target.close.bind(target);
      target.close = async () => {
        this.#forget(target);
        await close();
        await disposeView?.().catch(() => {});
      };
      // A page that has crashed is there still, and nobody can do anything with it.
      target.cdp.onDetached(() => void disposeView?.().catch(() => {}));
      return this.#keep(key, { target, allowedDomains, locale });
    } catch (error) {
      await disposeView?.().catch(() => {}); // nobody can do anything with it
      throw error;
    }
  }

  /** Gives a launched browser's page in another kind of window, which may need a new browser. */
  reconfigureChromeMode(
    profile: SignedInProfile,
    mode: WindowMode,
    initialUrl?: string,
  ): Promise<BrowserTarget> {
    const key = profileKeyOf(profile);
    return this.#inTurn(key, async () => {
      const cached = this.#activeTargets.get(key);
      const { target } = cached ?? {};
      const open = async (page: BrowserTarget, url: string) => {
        await page.cdp.navigate(url, { waitUntil: "domcontentloaded" }).catch(() => {});
      };
      const isLasting = cached?.windowMode !== "headless-new" && mode !== "headless-new";
      if (cached && target?.cdp.isConnected && target.setWindowMode && isLasting) {
        const isVisible = await target.surface.isVisible();
        if (mode === "headed" && !isVisible) {
          const reason = "manual_review_handoff";
          await target.surface.showForHandoff({ reason, bannerKey: "workbench.verifyBanner" });
        } else if (mode === "background-window" && isVisible) {
          await target.surface.hideToBackground();
        } else await target.setWindowMode(mode);
        cached.windowMode = mode;
        if (initialUrl) await open(target, initialUrl);
        return target;
      }
      const shown = target?.cdp.isConnected ? target.cdp.currentUrl().catch(() => "") : "";
      const url = initialUrl ?? (await shown);
      await this.closeCachedTarget(key);
      await waitForProfileUnlock(this.profileDirFor(profile));
      const next = await this.acquireTarget({
        profile,
        transport: "chrome-cdp",
        chromeWindowMode: mode,
        allowedDomains: cached?.allowedDomains ?? ["*"],
        locale: cached?.locale,
      });
      if (url && url !== "about:blank") await open(next, url);
      return next;
    });
  }

  async closeCachedTarget(key: string): Promise<void> {
    const cached = this.#activeTargets.get(key);
    this.#activeTargets.delete(key);
    await cached?.target.close().catch(() => {});
  }

  /** Signs in by hand, in a browser that nobody drives. */
  runUnattachedChromeAuth(
    options: Omit<Parameters<UnattachedSignIns["run"]>[0], "userDataDir"> & {
      profile: SignedInProfile;
    },
  ) {
    const key = profileKeyOf(options.profile);
    const userDataDir = this.profileDirFor(options.profile);
    return this.#inTurn(key, async () => {
      await this.closeCachedTarget(key);
      return this.#unattached.run({ ...options, userDataDir });
    });
  }

  clearProviderProfile(providerId: string, accountId = "default"): Promise<void> {
    return this.#removeData({ tier: "provider", providerId, accountId });
  }

  /** Removes what a profile has left on this computer. */
  #removeData(profile: SignedInProfile): Promise<void> {
    const key = profileKeyOf(profile);
    return this.#inTurn(key, async () => {
      await this.closeCachedTarget(key);
      await this.#clearPartition(profile);
      const folder = this.profileDirFor(profile);
      await waitForProfileUnlock(folder, { timeoutMs: UNLOCK_BEFORE_REMOVAL_MS });
      await removeProfile(folder).catch(() => {});
    });
  }

  async #clearPartition(profile: BrowserProfile) {
    const partition = partitionForProfile(profile);
    forgetPreparedSession(partition);
    await this.#deps.pageHost?.clearPartitionData?.(partition).catch(() => {});
  }

  /** A removed project takes its pages and what they knew along. */
  async releaseProject(projectId: string): Promise<void> {
    const own = [...this.#activeTargets].filter(([, { target }]) => {
      const { profile } = target;
      return !isSignedIn(profile) && profile.projectId === projectId;
    });
    await Promise.all(own.map(([key]) => this.closeCachedTarget(key)));
    await this.#clearPartition({ tier: "ephemeral-public", projectId });
  }

  async dispose(): Promise<void> {
    this.#isEnding = true;
    await Promise.all([...this.#activeTargets.keys()].map((key) => this.closeCachedTarget(key)));
    await Promise.all([this.live.disconnectLiveUserBrowser(), this.#unattached.end()]);
    await this.controller.disposeAll();
    await this.accounts.settle();
  }
}

function requireDomains({ tier }: BrowserProfile, allowedDomains: string[] = []) {
  if (allowedDomains.length > 0) return;
  const needed = `${tier} profile requires an explicit allowedDomains list`;
  throw new Error(`missing_allowed_domains: ${needed}`);
}

function transportFor({ transport, profile }: TargetRequest): TransportKind {
  if (transport === "live-user-chrome" || transport === "chrome-cdp") return transport;
  return profile.tier === "provider" && transport !== IN_APP ? "chrome-cdp" : IN_APP;
}
