/*
 * Turns a CDP transport into a browser target: one session, the helpers that share it, and an
 * entry in a map of live targets. Application pages and launched browsers differ only in how their
 * transport is made; both then pass through a wrapper that closes the transport if attaching
 * fails. A target leaves the map when its session detaches or when it is closed, whichever comes
 * first.
 */
import { randomUUID } from "node:crypto";
import type { Page } from "../../platform/browser/pages.ts";
import { launchExternalChromeTransport } from "../cdp/launch-chrome.ts";
import { createPageDebuggerCdpTransport } from "../cdp/page-transport.ts";
import { createCdpSessionFromTransport } from "../cdp/session.ts";
import type { CdpTransport } from "../cdp/transport.ts";
import { createAriaSnapshotEngine } from "./aria-snapshot.ts";
import type {
  BrowserTarget,
  CdpController,
  ExternalChromeOptions,
  TargetInit,
} from "./browser-target.ts";
import { createDialogGuard } from "./dialog-guard.ts";
import { applyCdpFocusGuard } from "./focus-guard.ts";
import { createTrustedInputDriver } from "./input-driver.ts";
import { createNetworkInterceptor } from "./network-interceptor.ts";
import { createFileUploadGuard } from "./upload-guard.ts";

export const createCdpController = () => new DefaultCdpController();

/** Makes targets of pages, and knows those that live. */
export class DefaultCdpController implements CdpController {
  /**
   * By target id. A target enters only after its whole setup has succeeded.
   */
  #targets = new Map<string, BrowserTarget>();

  /** When this fails, the transport is the caller's to close. */
  async attachTransport(transport: CdpTransport, init: TargetInit): Promise<BrowserTarget> {
    const { id = `target_${randomUUID()}`, profile, surface, checkUrl, uploadDeps = {} } = init;
    const cdp = await createCdpSessionFromTransport(id, transport, init);
    // The order follows the dependencies: snapshots need the dialog guard, input needs the
    // snapshots, and uploads need both.
    const dialogs = createDialogGuard(cdp);
    const aria = createAriaSnapshotEngine(cdp, dialogs);
    const input = createTrustedInputDriver(cdp, aria);
    const uploads = createFileUploadGuard(cdp, aria, input, uploadDeps);
    const network = createNetworkInterceptor(cdp, { checkUrl });
    await applyCdpFocusGuard(cdp, true);

    // Serves both detaching and closing, so it may run twice for one target. Comparing the target
    // itself, not just the id, keeps a newer target under the same id in the map.
    const forget = () => {
      if (this.#targets.get(id) === target) this.#targets.delete(id);
      dialogs.dispose();
      network.dispose();
      aria.invalidateAll();
    };
    let closed: Promise<void> | undefined;
    const { setWindowMode } = transport;
    const target: BrowserTarget = {
      id,
      profile,
      cdp,
      aria,
      input,
      uploads,
      network,
      dialogs,
      surface,
      keepAwake: (enabled) => applyCdpFocusGuard(cdp, enabled),
      ...(setWindowMode && { setWindowMode: (mode) => setWindowMode(mode) }),
      managedPids: () => managedPidsOf(transport),
      close() {
        // Later calls share the first promise. Promise.try turns a throw in forget into a
        // rejection, so close never rejects.
        closed ??= Promise.try(forget)
          .then(() => cdp.detach())
          .catch(() => {});
        return closed;
      },
    };
    cdp.onDetached(forget);
    // The session may have dropped during the awaits above. Such a target is still returned, but
    // not listed.
    if (cdp.isConnected) this.#targets.set(id, target);
    return target;
  }

  /** Drives a page of the application. */
  async attachPageContents(page: Page, init: TargetInit): Promise<BrowserTarget> {
    return this.#attachOwn(await createPageDebuggerCdpTransport(page), init);
  }

  /** Starts a browser of this computer on a folder of its own, and drives its page. */
  async launchOrAttachExternalChrome(options: ExternalChromeOptions): Promise<BrowserTarget> {
    const transport = await launchExternalChromeTransport(options);
    // An explicit override wins over the locale that the browser is launched with.
    const localeOverride = options.localeOverride ?? options.locale;
    return this.#attachOwn(transport, { ...options, localeOverride });
  }

  async #attachOwn(transport: CdpTransport, init: TargetInit): Promise<BrowserTarget> {
    try {
      // The await matters: without it a rejection would slip past this catch and leave the
      // transport open.
      return await this.attachTransport(transport, init);
    } catch (error) {
      // A failure to close is swallowed, so the caller gets the error that came first.
      await transport.close().catch(() => {});
      throw error;
    }
  }

  getTarget(targetId: string): BrowserTarget | undefined {
    return this.#targets.get(targetId);
  }

  /** Every process of the browsers that were started here. */
  managedBrowserPids(): Set<number> {
    const launched = [...this.#targets.values()].filter(
      ({ cdp }) => cdp.transportKind === "chrome-cdp",
    );
    // The set merges process ids that several targets report.
    return new Set(launched.flatMap((target) => [...target.managedPids()]));
  }

  async disposeAll(): Promise<void> {
    // Copied first, because the map is emptied before the targets close. One that fails doesn't
    // stop the others.
    const all = [...this.#targets.values()];
    this.#targets.clear();
    await Promise.allSettled(all.map((target) => target.close()));
  }
}

function managedPidsOf(transport: CdpTransport): ReadonlySet<number> {
  const { transportKind, rootPid } = transport;
  // For this kind no process counts as managed, even if the transport has a rootPid.
  if (transportKind === "live-user-chrome") return new Set();
  // The transport's own list comes first; rootPid alone is the fallback, and without one the set
  // is empty.
  return transport.managedPids?.() ?? new Set(rootPid ? [rootPid] : []);
}
