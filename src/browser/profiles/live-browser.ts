import { checkPublicUrl, isAllowedRequest } from "../../platform/public-address.ts";
import { assertUrlAllowedByDomains } from "../cdp/allowed-domains.ts";
import {
  type ConnectWire,
  connectLiveUserChromeBrowser,
  DEFAULT_LIVE_BROWSER_APPROVAL_TIMEOUT_MS,
  type LiveBrowserConnection,
  type OpenedLiveTab,
} from "../cdp/live-browser-connection.ts";
import type { CdpTransport } from "../cdp/transport.ts";
import type { ChromeFinder } from "../programs/chrome-finder.ts";
import {
  activateRunningDefaultBrowser,
  probeLiveUserBrowserCdp,
} from "../programs/live-browser.ts";
import type { BrowserTarget } from "../tools/browser-target.ts";
import type { DefaultCdpController } from "../tools/target-controller.ts";
import type { BrowserProfile } from "./browser-profile.ts";
import { waitForCreator } from "./creator-wait.ts";
import type { HandoffSurface } from "./handoff-surface.ts";

export type LiveWire = ConnectWire;
type AttachTransport = (
  transport: CdpTransport,
  init: Omit<Parameters<DefaultCdpController["attachTransport"]>[1], "checkUrl" | "uploadDeps">,
) => Promise<BrowserTarget>;

type Needs = {
  finder: ChromeFinder | undefined;
  checkUrl: ((address: string) => URL | Promise<URL>) | undefined;
  connectWire: LiveWire | undefined;
  attach: AttachTransport;
  /** A tab has gone, however that came. */
  ended(target: BrowserTarget): void;
};

type LiveTab = {
  profile: BrowserProfile;
  allowedDomains: string[];
  initialUrl?: string;
  wsUrl?: string;
  approvalTimeoutMs?: number;
  background?: boolean;
  locale?: string | undefined;
  signal?: AbortSignal | undefined;
};

type Connecting = { wsUrl: string; attempt: Promise<LiveBrowserConnection> };

/** The creator's own running browser, where they are signed in already. It is never closed from here. */
export class LiveBrowser {
  #needs: Needs;
  #liveBrowserConn: LiveBrowserConnection | undefined;
  #liveBrowserConnecting: Connecting | undefined;
  #liveBrowserTargets = new Set<BrowserTarget>();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  probeLiveUserBrowser() {
    return probeLiveUserBrowserCdp(this.#needs.finder);
  }

  activateUserBrowser(address?: string) {
    return activateRunningDefaultBrowser(address, this.#needs.finder);
  }

  async ensureLiveBrowserConnection(
    wsUrl: string,
    approvalTimeoutMs: number,
    signal?: AbortSignal,
  ): Promise<LiveBrowserConnection> {
    const held = this.#liveBrowserConn;
    if (held?.isOpen && held.wsUrl === new URL(wsUrl).href) return held;
    this.#liveBrowserConn = undefined;
    held?.close();
    if (this.#liveBrowserConnecting?.wsUrl === wsUrl) return this.#liveBrowserConnecting.attempt;
    const connectWire = this.#needs.connectWire;
    const attempt = connectLiveUserChromeBrowser({ wsUrl, approvalTimeoutMs, connectWire, signal });
    const connecting = { wsUrl, attempt };
    this.#liveBrowserConnecting = connecting;
    try {
      const connection = await attempt;
      if (this.#liveBrowserConnecting !== connecting) return connection; // whoever took its place closes it
      connection.onClose(() => {
        if (this.#liveBrowserConn === connection) this.#liveBrowserConn = undefined;
      });
      this.#liveBrowserConn = connection;
      return connection;
    } finally {
      if (this.#liveBrowserConnecting === connecting) this.#liveBrowserConnecting = undefined;
    }
  }

  /** The address that a tab begins with. */
  async validateInitialLiveUrl(address = "", allowedDomains: string[]): Promise<string> {
    if (!address || address === "about:blank") return "about:blank";
    const { checkUrl } = this.#needs;
    if (checkUrl) {
      const checked = await checkUrl(address);
      assertUrlAllowedByDomains(checked, allowedDomains);
      return checked.href;
    }
    const typed = address.trim();
    const url = URL.parse(/^[a-z][a-z0-9+.-]*:/i.test(typed) ? typed : `https://${typed}`);
    if (!url) throw new Error(`not a web address: ${address}`);
    if (allowedDomains.includes("*")) return (await checkPublicUrl(typed)).href;
    if (url.protocol !== "http:" && url.protocol !== "https:") {
      throw new Error("only http and https pages can be opened");
    }
    if (!isAllowedRequest(url.href)) {
      const refused = "only public web pages can be opened, not this computer or its local network";
      throw new Error(refused);
    }
    assertUrlAllowedByDomains(url, allowedDomains);
    return url.href;
  }

  /** Opens a tab in the creator's browser, which may ask them first. */
  async attachLiveUserBrowserTarget(asked: LiveTab): Promise<BrowserTarget> {
    const { profile, allowedDomains, background = false, locale, signal } = asked;
    if (allowedDomains.length === 0) {
      const needed = `${profile.tier} profile requires an explicit allowedDomains list`;
      throw new Error(`missing_allowed_domains: ${needed}`);
    }
    const initialUrl = await this.validateInitialLiveUrl(asked.initialUrl, allowedDomains);
    const wsUrl = asked.wsUrl?.trim() || (await this.probeLiveUserBrowser())?.wsUrl;
    if (!wsUrl) {
      const missing = "DevToolsActivePort is not enabled in the user's running browser";
      throw new Error(`live_browser_unavailable: ${missing}`);
    }
    const { approvalTimeoutMs = DEFAULT_LIVE_BROWSER_APPROVAL_TIMEOUT_MS } = asked;
    const connection = await this.ensureLiveBrowserConnection(wsUrl, approvalTimeoutMs, signal);
    const tab = await connection.openTab({ initialUrl, background, approvalTimeoutMs, signal });
    const surface = this.#surfaceOf(tab, !background);
    const init = { profile, surface, allowedDomains, localeOverride: locale };
    const target = await this.#needs.attach(tab.transport, init).catch(async (error) => {
      await tab.transport.close().catch(() => {});
      throw error;
    });
    const forget = () => {
      this.#liveBrowserTargets.delete(target);
      this.#needs.ended(target);
    };
    const close = target.close.bind(target);
    target.close = async () => {
      forget();
      await close();
    };
    this.#liveBrowserTargets.add(target);
    target.cdp.onDetached(forget);
    return target;
  }

  #surfaceOf(tab: OpenedLiveTab, isShown: boolean): HandoffSurface {
    let isVisible = isShown;
    return {
      isVisible: () => isVisible,
      showForHandoff: async () => {
        isVisible = true;
        await tab.activateTab();
        await this.activateUserBrowser().catch(() => {});
      },
      async hideToBackground() {
        isVisible = false;
      },
      waitForCreatorResolution: (options) => waitForCreator(options),
    };
  }

  /** Lets go of the creator's browser, and closes only the tabs that were opened here. */
  async disconnectLiveUserBrowser(): Promise<void> {
    await Promise.allSettled([...this.#liveBrowserTargets].map((target) => target.close()));
    const attempt = this.#liveBrowserConnecting?.attempt;
    this.#liveBrowserConnecting = undefined;
    (await attempt?.catch(() => undefined))?.close();
    this.#liveBrowserConn?.close();
    this.#liveBrowserConn = undefined;
  }
}
