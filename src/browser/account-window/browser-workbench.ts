/*
 * Keeps account pages out of sight and puts one in a window when a person must act.
 * acquirePageView makes an entry and answers with a surface, through which the caller shows the
 * page and waits. One window serves all entries: it shows the active one, and when that is left,
 * another that is still asking. An answer is stored in its entry and a bell wakes whoever waits,
 * so an answer that comes before the wait isn't lost. Workspace profiles take another path and get
 * a tab of the editor.
 */
import { randomUUID } from "node:crypto";
import type { Locale } from "../../core/locales.ts";
import { scoped } from "../../core/log.ts";
import { shellLanguage } from "../../core/settings.ts";
import { shellText } from "../../core/shell-messages.ts";
import { type Page, pages } from "../../platform/browser/pages.ts";
import type { GuestPage } from "../../platform/guests/guest-page.ts";
import { partition } from "../../platform/guests/partition.ts";
import type { BrowserTabs } from "../app-browser/browser-tabs.ts";
import { guardGuest } from "../guard-guest.ts";
import type { BrowserProfile } from "../profiles/browser-profile.ts";
import { waitForCreator } from "../profiles/creator-wait.ts";
import { prepareGuardedPageSession } from "../profiles/guarded-pages.ts";
import type { HandoffSurface } from "../profiles/handoff-surface.ts";
import type { AcquiredPage, PageViewRequest } from "../profiles/page-host.ts";
import { GuestWindow } from "./guest-window.ts";
import {
  type BannerKey,
  bannerKeyToShellKey,
  buildWorkbenchBarDataUrl,
  localizedPlatformName,
  parseWorkbenchBarActionUrl,
} from "./top-bar.ts";

const log = scoped("workbench");
const UNSEEN_SIZE = { width: 1280, height: 816 };
/** The creator then finishes by what they do in the page. */
const WITHOUT_DONE = ["manual_review_handoff", "form_mismatch"];

type Action = "confirm" | "cancel";
type EntryContext = { accountLabel?: string | undefined; videoAssetId?: string | undefined };
type WorkbenchEntry = EntryContext & {
  entryId: string;
  profile: BrowserProfile;
  guest: GuestPage;
  handoffReason?: string;
  bannerKey?: BannerKey;
  /** The creator's answer, until somebody takes it. */
  pendingResolution: "confirmed" | "cancelled" | null;
  /** Wakes all who wait for one. */
  bell: PromiseWithResolvers<void>;
  /** It has been put before the creator, who isn't done with it. */
  isAsking: boolean;
  /**
   * Set once the page is disposed of. From then on a wait that finds no stored answer ends as
   * cancelled.
   */
  isGone: boolean;
};

export type HandoffState =
  | { active: false }
  | {
      active: true;
      targetId: string;
      platform?: string;
      accountName?: string;
      reason?: string;
      videoAssetId?: string;
    };

type Options = {
  workspaceTabs?: BrowserTabs;
  getLocale?: () => Locale;
  onHandoffStateChanged?: (state: HandoffState) => void;
};

/**
 * The Account Window: the pages of the creator's accounts, each unseen until a person is needed there.
 * The window itself is only there while it is shown.
 */
export class BrowserWorkbench {
  #options: Options;
  /**
   * A Map keeps the order of insertion, so searches through it find the oldest page first.
   */
  #entries = new Map<string, WorkbenchEntry>();
  /**
   * Stays set while the window is hidden, so it doesn't by itself mean that a page is on screen.
   */
  #active: WorkbenchEntry | undefined;
  /**
   * Emptied before a window is destroyed from here, so its late events can be told from those of
   * its successor.
   */
  #window: GuestWindow | undefined;
  #openCold: ((accountId?: string, platform?: string) => Promise<boolean>) | undefined;

  constructor(options: Options = {}) {
    this.#options = options;
  }

  /** Opens the page of an account that has none. */
  setColdAccountOpener(open: (accountId?: string, platform?: string) => Promise<boolean>) {
    this.#openCold = open;
  }

  handoffState(): HandoffState {
    const entry = this.#active;
    // Both are needed, as hiding the window leaves the active entry in place.
    if (!this.#window || !entry) return { active: false };
    const { entryId, profile, accountLabel, handoffReason, videoAssetId } = entry;
    return {
      active: true,
      targetId: entryId,
      ...(profile.tier === "connector" && { platform: profile.platform }),
      ...(accountLabel && { accountName: accountLabel }),
      ...(handoffReason && { reason: handoffReason }),
      ...(videoAssetId && { videoAssetId }),
    };
  }

  #emitHandoffState() {
    this.#options.onHandoffStateChanged?.(this.handoffState());
  }

  /** The creator's answer, for the page that is shown unless another is named. */
  resolveHandoff(action: Action, targetId?: string) {
    // A target that is no longer known does nothing; it doesn't fall back to the active page.
    const entry = targetId ? this.#entries.get(targetId) : this.#active;
    if (!entry) return;
    // Kept in the entry, where a wait that starts later still finds it, until showForHandoff asks
    // anew.
    entry.pendingResolution = action === "confirm" ? "confirmed" : "cancelled";
    ring(entry);
    // After a confirm the window stays, and the caller hides it through the surface. A cancel
    // gives it up at once.
    if (action === "cancel") this.#leave(entry);
  }

  /** The creator is done with a page. Another may have waited for them behind it. */
  #leave(entry: WorkbenchEntry) {
    this.hideWindow();
    // Cleared before the search, or the page just left could be found again.
    entry.isAsking = false;
    const next = [...this.#entries.values()].find(({ isAsking }) => isAsking);
    if (next) this.showEntry(next);
  }

  #openWindow(): GuestWindow {
    const window = new GuestWindow({
      // A link of the bar is carried out and then refused as a navigation: for do=confirm the
      // action is "confirm", so false is returned. Without an action, only a data:text/html
      // address may load, which is how the bar itself comes.
      mayNavigate: (address) => {
        const action: Action | null = parseWorkbenchBarActionUrl(address);
        if (action) this.resolveHandoff(action);
        return action === null && address.startsWith("data:text/html");
      },
      closing: () => {
        // hideWindow empties the field before it destroys the window, so this cancels only when
        // the window is closed from outside this class.
        if (this.#window === window) this.resolveHandoff("cancel");
      },
      closed: () => {
        // Another window may have taken its place by now, and that one must stay known.
        if (this.#window !== window) return;
        this.#window = undefined;
        this.#emitHandoffState();
      },
    });
    return window;
  }

  showEntry(entry: WorkbenchEntry) {
    this.#active = entry;
    // An open window is used again, and just its bar and page are exchanged.
    this.#window ??= this.#openWindow();
    this.#renderTopBar(entry);
    this.#emitHandoffState();
  }

  #renderTopBar(entry: WorkbenchEntry) {
    // An entry without a banner gets the verify one, for instance when it moves up because the
    // active page has gone.
    const { profile, accountLabel, bannerKey = "workbench.verifyBanner", handoffReason } = entry;
    // Without a film, the creator only looks at the account.
    const isAsked = bannerKey !== "workbench.reviewBanner" || entry.videoAssetId !== undefined;
    const locale = (this.#options.getLocale ?? shellLanguage)();
    const text = (key: Parameters<typeof shellText>[1]) => shellText(locale, key);
    const labels = {
      connector: () => localizedPlatformName((profile as { platform: string }).platform, locale),
      provider: () => (profile as { providerId: string }).providerId,
    };
    // Other tiers have no label here, and the window's title takes its place.
    const label = labels[profile.tier as keyof typeof labels];
    const bar = buildWorkbenchBarDataUrl({
      title: text("workbench.title"),
      platformLabel: label?.() ?? text("workbench.title"),
      accountLabel,
      bannerText: isAsked ? text(bannerKey) : "",
      doneLabel: text("workbench.done"),
      cancelLabel: text("workbench.cancel"),
      showDoneButton: !WITHOUT_DONE.includes(handoffReason ?? ""),
    });
    void this.#window?.show(bar, entry.guest);
  }

  /** The pages live on. */
  hideWindow() {
    const window = this.#window;
    // Emptied first, because the closing handler would otherwise take the destruction for a cancel
    // by the creator.
    this.#window = undefined;
    void window?.window.destroy();
    this.#emitHandoffState();
  }

  async openForAccount(accountId?: string, platform?: string): Promise<void> {
    // An argument that is left out matches anything, so with neither given the first connector
    // page is taken.
    const isAsked = ({ profile }: WorkbenchEntry) =>
      profile.tier === "connector" &&
      (!accountId || profile.accountId === accountId) &&
      (!platform || profile.platform === platform);
    const entry = [...this.#entries.values()].find(isAsked);
    if (entry) {
      // A page that still asks keeps its reason. One whose "login_required" has been answered is
      // shown as a review instead, without the done button.
      if (!entry.isAsking && !WITHOUT_DONE.includes(entry.handoffReason ?? "")) {
        entry.handoffReason = "manual_review_handoff"; // a sign-in is over
        entry.bannerKey = "workbench.reviewBanner";
      }
      this.showEntry(entry);
    } else if (!(await this.#openCold?.(accountId, platform))) {
      // Only a call that named nobody may fall back to the active page; for a named account, that
      // page would be the wrong one.
      if (!accountId && !platform && this.#active) this.showEntry(this.#active);
    }
  }

  /** Says what an account's page is about. */
  setEntryContext(about: BrowserProfile, { accountLabel, videoAssetId }: EntryContext) {
    if (about.tier !== "connector") return;
    for (const entry of this.#entries.values()) {
      const { profile } = entry;
      if (profile.tier !== "connector" || profile.accountId !== about.accountId) continue;
      if (profile.platform !== about.platform) continue;
      // Worked out before the label is overwritten. The bar is drawn again just for a new label on
      // the page in the window.
      const isNew = accountLabel !== undefined && accountLabel !== entry.accountLabel;
      if (accountLabel !== undefined) entry.accountLabel = accountLabel;
      if (videoAssetId !== undefined) entry.videoAssetId = videoAssetId;
      if (isNew && this.#window && this.#active === entry) this.#renderTopBar(entry);
    }
  }

  async acquirePageView(request: PageViewRequest): Promise<AcquiredPage> {
    const { profile, allowedDomains, purposeLabel } = request;
    if (profile.tier === "workspace-browser") {
      return this.acquireWorkspaceTab(profile.projectId, request.tabId, request.newTab);
    }
    const { tier } = profile;
    const own = prepareGuardedPageSession({ partition: request.partition, tier, allowedDomains });
    const guest = await own.partition.open(UNSEEN_SIZE);
    guardGuest(guest, (address) => {
      if (own.mayNavigate(address)) return true;
      // Refused addresses of other schemes are logged, cut to 60 characters; a refused web address
      // is not.
      if (!/^https?:/i.test(address)) {
        const blocked = "blocked non-http(s) navigation in workbench view";
        log.info(`${blocked}: ${address.slice(0, 60)}`);
      }
      return false;
    });
    const entry: WorkbenchEntry = {
      entryId: `wb_${randomUUID()}`,
      profile,
      guest,
      ...(purposeLabel && { accountLabel: purposeLabel }),
      pendingResolution: null,
      bell: Promise.withResolvers(),
      isAsking: false,
      isGone: false,
    };
    this.#entries.set(entry.entryId, entry);
    // The first page becomes active without being shown, and later ones don't displace it until
    // they are shown.
    this.#active ??= entry;
    const { page } = guest;
    // Registered before the first load, so a page that dies during it is cleaned up too.
    page.once("destroyed", () => this.#dispose(entry));
    try {
      await page.loadURL("about:blank");
    } catch (error) {
      // The entry is already in the map and may be active, so it has to be taken out before the
      // error goes on.
      this.#dispose(entry);
      throw error;
    }
    if (request.requiresVisible) {
      entry.handoffReason = request.initialHandoffReason ?? "manual_review_handoff";
      entry.bannerKey = bannerKeyToShellKey("", entry.handoffReason);
      // This shows the page without marking it as asking; only showForHandoff does that.
      this.showEntry(entry);
    }
    return {
      contents: page,
      surface: this.#surfaceOf(entry),
      disposeView: async () => this.#dispose(entry),
    };
  }

  #surfaceOf(entry: WorkbenchEntry): HandoffSurface {
    const isVisible = () => this.#window !== undefined && this.#active === entry;
    return {
      isVisible,
      showForHandoff: async ({ reason, bannerKey }) => {
        // An answer left from an earlier question must not settle this one.
        entry.pendingResolution = null;
        entry.handoffReason = reason;
        entry.bannerKey = bannerKeyToShellKey(bannerKey, reason);
        // "login_required" asks in any case. "manual_review_handoff" asks only if a film is set;
        // without one, the page isn't brought back after another is left.
        entry.isAsking = reason !== "manual_review_handoff" || entry.videoAssetId !== undefined;
        if (!entry.isGone) this.showEntry(entry);
      },
      hideToBackground: async () => {
        entry.isAsking = false;
        // A page that waits behind the active one just stops asking, and the window stays as it
        // is.
        if (this.#active === entry) this.#leave(entry);
      },
      // Looks at the answer without taking it, so a wait can still receive it.
      isRefused: () => entry.pendingResolution === "cancelled",
      async waitForCreatorResolution(options) {
        const resolution = await waitForCreator(options, {
          answer() {
            // Taking the answer clears it, so it settles one wait. It goes before isGone: a
            // confirm given just before the page went is still a confirm.
            const answer = entry.pendingResolution;
            entry.pendingResolution = null;
            if (answer) return `creator_${answer}`;
            return entry.isGone ? "creator_cancelled" : undefined;
          },
          // Read at each call, since ring puts a new promise in place every time.
          woken: () => entry.bell.promise,
        });
        entry.isAsking = false;
        return resolution;
      },
    };
  }

  #dispose(entry: WorkbenchEntry) {
    // Destroying the page can fire its destroyed event, which calls this again; the flag turns
    // that second call into nothing.
    if (entry.isGone) return;
    entry.isGone = true;
    this.#entries.delete(entry.entryId);
    // isGone is already set, so whoever wakes without a stored answer gets a cancel.
    ring(entry);
    void entry.guest.page.destroy();
    if (this.#active !== entry) return this.#emitHandoffState();
    const [next] = this.#entries.values();
    // The oldest page left takes over, but it comes on screen only if a window is open already.
    this.#active = next;
    if (!next) this.hideWindow();
    else if (this.#window) this.showEntry(next);
    else this.#emitHandoffState();
  }

  /** A project's pages are tabs of the editor, which always shows them. */
  async acquireWorkspaceTab(
    projectId: string,
    tabId?: string,
    newTab = false,
  ): Promise<AcquiredPage> {
    const tabs = this.#options.workspaceTabs;
    if (!tabs) {
      const missing = "project BrowserWorkspace tabs are not connected";
      throw new Error(`workspace_browser_unavailable: ${missing}`);
    }
    const known = newTab ? null : tabs.find(projectId, tabId);
    let pageId = known?.webContentsId;
    if (!pageId) {
      // Reached for a new tab, when none is known, or when a known one has no page yet. Only in
      // the last case is the third argument false.
      const opened = await tabs.navigate(projectId, "about:blank", newTab || !known);
      if (opened.error === "no_browser") {
        throw new Error(
          'This project is not open in the app window; open the project or pass profile:"ephemeral".',
        );
      }
      if (opened.error) throw new Error("The browser tab could not be opened.");
      pageId = opened.webContentsId;
    }
    const page: Page | undefined = pages.byId(pageId);
    // The tab may have been closed since its id was learned.
    if (!page || page.isDestroyed) {
      throw new Error("tab_gone: that browser tab is no longer open");
    }
    return {
      contents: page,
      surface: {
        // The editor shows the tab, so showing and hiding have nothing to do, and the wait is
        // given neither an answer nor a bell.
        isVisible: () => true,
        async showForHandoff() {},
        async hideToBackground() {},
        waitForCreatorResolution: (options) => waitForCreator(options, { shortestMs: 1 }),
      },
    };
  }

  async clearPartitionData(name: string): Promise<void> {
    await partition(name).clear();
  }

  async dispose(): Promise<void> {
    const gone = [...this.#entries.values()];
    this.#entries.clear();
    this.#active = undefined;
    this.hideWindow();
    // All are marked as gone before any page is destroyed, so the destroyed events find nothing
    // left to do and no next page is brought up.
    for (const entry of gone) {
      entry.isGone = true;
      ring(entry);
    }
    await Promise.all(gone.map(({ guest }) => guest.page.destroy()));
  }
}

/**
 * The new promise has to follow at once. A bell left resolved would wake every later wait with no
 * answer there.
 */
function ring(entry: WorkbenchEntry) {
  entry.bell.resolve();
  entry.bell = Promise.withResolvers();
}
