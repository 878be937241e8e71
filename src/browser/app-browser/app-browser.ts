import { handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { scoped } from "../../core/log.ts";
import { BROWSER_PARTITION } from "../../core/schemes.ts";
import { send } from "../../platform/browser/ipc.ts";
import { pages as allPages, type Page } from "../../platform/browser/pages.ts";
import { windowOf } from "../../platform/browser/windows.ts";
import { messageBox } from "../../platform/dialogs.ts";
import { type GuestWish, hostGuests } from "../../platform/guests/guest-elements.ts";
import type { GuestPage } from "../../platform/guests/guest-page.ts";
import { askToLeave } from "../../shell/leave-question.ts";
import { ownText } from "../../shell/own-text.ts";
import { guardGuest } from "../guard-guest.ts";
import { guestMayNavigate, schemeOf } from "../guest-policy.ts";
import { prepareGuardedPageSession } from "../profiles/guarded-pages.ts";
import { BrowserTabs } from "./browser-tabs.ts";
import { type ReadOptions, readGuest, TAB_GONE } from "./read-guest.ts";

const log = scoped("browser");

/** The editor that shows the browser's tabs now: the main window's page. */
let host: Page | undefined;
const guests = new Map<number, { guest: GuestPage; host: Page }>();

/** Every project's tabs in the application's own browser. */
export const tabs = new BrowserTabs((request) => {
  if (!host || host.isDestroyed) return false;
  send(host, IPC.browserNavigate, request);
  return true;
});

const browserSession = () =>
  prepareGuardedPageSession({
    partition: BROWSER_PARTITION,
    tier: "workspace-browser",
    allowDownloads: true,
  });

/** Whether an element of the editor gets the page that it asks for. */
function attachWebview({ partition, src }: GuestWish): boolean {
  if (partition !== BROWSER_PARTITION) {
    log.info("refused a page outside the built-in browser profile");
    return false;
  }
  if (!src || guestMayNavigate(src)) return true;
  log.info(`refused a page that starts at a ${schemeOf(src)} address`);
  return false;
}

/** Lets the main window's page show the browser's tabs. */
export function hostBrowser(page: Page) {
  const { mayNavigate } = browserSession();
  host = page;
  page.once("destroyed", () => {
    if (host !== page) return;
    host = undefined;
    tabs.windowGone();
  });
  page.on("did-navigate", () => host === page && tabs.windowGone());
  hostGuests(page, {
    mayShow: attachWebview,
    async answer({ message, isConfirm }) {
      const buttons = [
        ownText("updateCheck.ok"),
        ...(isConfirm ? [ownText("workbench.cancel")] : []),
      ];
      const [type, cancelId] = isConfirm ? (["question", 1] as const) : (["info", 0] as const);
      const asked = { parent: windowOf(page), type, message, buttons, defaultId: 0, cancelId };
      return (await messageBox(asked)) === 0;
    },
    opened(guest) {
      const { id } = guest.page;
      guests.set(id, { guest, host: page });
      guest.page.once("destroyed", () => guests.delete(id));
      guardGuest(
        guest,
        (address) => {
          if (mayNavigate(address)) return true;
          log.info(`kept a page from opening a ${schemeOf(address)} address`);
          return false;
        },
        // What the creator has begun there is asked about. Agents leave other pages as they like.
        () => guest.usedAt === 0 || askToLeave(windowOf(page)),
      );
    },
  });
}

function checkGuest(pageId: number): GuestPage {
  const found = guests.get(pageId);
  if (found && found.host === host) return found.guest;
  const isPage = !found && allPages.byId(pageId) !== undefined;
  if (!host || !(found || isPage)) throw new Error(TAB_GONE);
  log.warn(`refused to read page #${pageId}: ${found ? "other_host" : "not_webview"}`);
  throw new Error("that tab is not a page of the app's browser");
}

export type AppBrowser = ReturnType<typeof startBrowser>;

/** Hears what the editor says of its tabs, and gives what agents have of them. */
export function startBrowser() {
  handle(IPC.browserNavigated, ({ sender }, { requestId, result }) => {
    if (sender === host) tabs.navigated(requestId, result);
  });
  handle(IPC.browserTabs, ({ sender }, report) => {
    if (sender === host) tabs.report(report.projectId, report.tabs, report.shown);
  });
  return {
    navigate: (projectId: string, url: string, newTab: boolean) =>
      tabs.navigate(projectId, url, newTab),
    tabs: (projectId: string) => tabs.tabsOf(projectId),
    async read(pageId: number, options: ReadOptions) {
      const guest = checkGuest(pageId);
      return guest.read(() => readGuest(guest, options));
    },
  };
}
