/*
 * Wires the parts of account handling and publishing into one service. The workbench hosts the
 * pages, the profile manager opens targets in them and keeps the accounts, and the adapter store
 * supplies the document that describes a platform to both sign-in and publishing. Changes to the
 * accounts are sent to all windows until the service is disposed of.
 */
import { IPC } from "../core/ipc-table.ts";
import { send } from "../platform/browser/ipc.ts";
import type { SessionRequest } from "../platform/browser/session-fetch.ts";
import { allWindows } from "../platform/browser/windows.ts";
import { BrowserWorkbench } from "./account-window/browser-workbench.ts";
import { createDeclarativeConnectorAuthAdapter } from "./accounts/connector-sign-in.ts";
import { Ed25519AdapterStore } from "./adapters/adapter-store.ts";
import { tabs } from "./app-browser/app-browser.ts";
import { createProfileManager, type DefaultProfileManager } from "./profiles/profile-manager.ts";
import { DeclarativeAdapterRunner } from "./publishing/adapter-runner.ts";
import { createCdpController } from "./tools/target-controller.ts";
import type { UploadDeps } from "./tools/upload-sources.ts";

export type AdapterStoreOptions = ConstructorParameters<typeof Ed25519AdapterStore>[0];
export type AdapterFetch = (url: string, init: SessionRequest) => Promise<Response>;

type Options = Omit<UploadDeps, "userDataDir"> & {
  userDataDir: string;
  adapterStoreOptions: AdapterStoreOptions;
};

export type BrowserControlService = ReturnType<typeof createBrowserControlService>;

/** The creator's accounts, the pages that they are used in, and publishing to them. */
export function createBrowserControlService(options: Options) {
  // Whatever is not named here goes on as upload dependencies, with userDataDir put back in below.
  const { userDataDir, adapterStoreOptions, ...uploads } = options;
  const controller = createCdpController();
  const workbench = new BrowserWorkbench({ workspaceTabs: tabs });
  const adapters = new Ed25519AdapterStore(adapterStoreOptions);
  // Sign-in needs the profile manager and the profile manager needs sign-in. The getter breaks the
  // circle: it is read only when a sign-in needs it, and throws if that happens before the
  // assignment below.
  let made: DefaultProfileManager | undefined;
  const connectorAuth = createDeclarativeConnectorAuthAdapter({
    adapters,
    getProfiles() {
      if (!made) throw new Error("ProfileManager not yet initialized");
      return made;
    },
  });
  const profiles = createProfileManager({
    userDataDir,
    controller,
    pageHost: workbench,
    connectorAuth,
    uploadDeps: { userDataDir, ...uploads },
  });
  made = profiles;
  const { accounts } = profiles;
  const publishRunner = new DeclarativeAdapterRunner({
    profiles,
    adapters,
    setWorkbenchContext: (profile, meta) => workbench.setEntryContext(profile, meta),
  });

  // Opens an account that has no page yet. The answer is false when no account or no adapter
  // document is found, and true once the page is shown.
  workbench.setColdAccountOpener(async (accountId, platform) => {
    const listed = await accounts.listAccounts(platform);
    // Without an id the first account listed for the platform is taken. An id that is not listed
    // finds nothing and does not fall back to the first.
    const account = accountId ? listed.find((one) => one.accountId === accountId) : listed[0];
    const document = account && (await adapters.getPublishAdapter(account.platform));
    if (!document) return false;
    const reason = "manual_review_handoff";
    const { cdp, surface } = await profiles.acquireTarget({
      profile: { tier: "connector", platform: account.platform, accountId: account.accountId },
      transport: account.transport,
      allowedDomains: document.allowedDomains,
      requiresVisible: true,
      initialHandoffReason: reason,
      purposeLabel: account.displayName,
    });
    // Only a page that is blank, or cannot tell its address, is sent to the account's home. A page
    // that is already somewhere keeps its place. A failed navigation is ignored, so that the
    // creator still gets to see the page.
    const address = await cdp.currentUrl().catch(() => "");
    if (!address || address === "about:blank") {
      const { accountHomeUrl } = document.urls;
      await cdp.navigate(accountHomeUrl, { waitUntil: "domcontentloaded" }).catch(() => {});
    }
    await surface.showForHandoff({ reason, bannerKey: "workbench.reviewBanner" });
    return true;
  });

  const stopListening = accounts.onAccountsChanged(async () => {
    // A listing that fails is sent as an empty list, and so does not become an unhandled rejection
    // in the listener.
    const listed = await accounts.listAccounts().catch(() => []);
    for (const { page } of allWindows()) send(page, IPC.connectorsChanged, listed);
  });

  return {
    controller,
    workbench,
    profiles,
    adapters,
    publishRunner,

    // Listening stops first, so changes made while closing are not sent to windows. Profiles go
    // before the workbench, because the workbench hosts their pages.
    async dispose() {
      stopListening();
      await profiles.dispose();
      await workbench.dispose();
    },
  };
}
