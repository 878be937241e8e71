/*
 * Links an editor page with the application's browser in both directions. Pushes that ask to open
 * or navigate are rebuilt from named fields before a listener sees them. The page reports how a
 * navigation ended, under its requestId, and which tabs it has, and waits for no answer to either.
 */
import { IPC } from "../core/ipc-table.ts";
import type { BrowserNavigated, BrowserTabs } from "../core/payloads/browser.ts";
import { BROWSER_PARTITION } from "../core/schemes.ts";
import { on } from "../platform/page-side/bridge-world.ts";
import { forget } from "./invoke.ts";

type Opening = { url: string; from?: number };
type Navigation = { requestId: string; projectId: string; url: string; newTab: boolean };
type Tab = BrowserTabs["tabs"][number];

/** Editors have two names for the number of the page that shows a tab. */
const pageIdOf = (tab: Partial<Tab> & { guestPageId?: number }) =>
  tab.webContentsId ?? tab.guestPageId ?? null;

/** The application's own browser, which an editor page shows. */
export const browser = {
  partition: BROWSER_PARTITION,

  onOpen: (listener: (opening: Opening) => void) =>
    on(IPC.browserOpen, (push) => {
      const { url, from } = push as Opening;
      // `from` is passed on only when it is a number, 0 included; otherwise the key is absent.
      listener({ url, ...(typeof from === "number" && { from }) });
    }),

  onNavigate: (listener: (navigation: Navigation) => void) =>
    on(IPC.browserNavigate, (push) => {
      const { requestId, projectId, url, newTab } = push as Navigation;
      // Anything but true, a missing value included, becomes false.
      listener({ requestId, projectId, url, newTab: newTab === true });
    }),

  navigated(requestId: string, result: BrowserNavigated["result"]) {
    // A non-empty error is reported alone, without any of the tab's fields.
    const { error } = result;
    const { tabId, ...tab } = result as Tab;
    forget(IPC.browserNavigated, {
      requestId,
      result: error ? { error } : { tabId, webContentsId: Number(pageIdOf(tab)) },
    });
  },

  tabs(projectId: string, tabs: BrowserTabs["tabs"], shown: boolean) {
    const reported = tabs.map((tab) => {
      const { tabId, url, title, active } = tab;
      // Other fields of a tab are not sent. A tab without either page number is reported with
      // null.
      return { tabId, webContentsId: pageIdOf(tab), url, title, active };
    });
    forget(IPC.browserTabs, { projectId, tabs: reported, shown });
  },
};
