import { randomUUID } from "node:crypto";
import type { BrowserNavigated, BrowserTabs as Report } from "../../core/payloads/browser.ts";

export const NAVIGATE_TIMEOUT_MS = 10_000;

export type TabReport = Report["tabs"][number];
export type NavigateRequest = {
  requestId: string;
  projectId: string;
  url: string;
  newTab: boolean;
};
export type NavigateResult = BrowserNavigated["result"];

type Shown = { tabs: TabReport[]; shown: boolean };
type Waiting = PromiseWithResolvers<NavigateResult> & { timer: NodeJS.Timeout };

/** What the editor says of each project's tabs, and what it is asked to open there. */
export class BrowserTabs {
  #send: (request: NavigateRequest) => boolean;
  #newId: () => string;
  #reports = new Map<string, Shown>();
  #waiting = new Map<string, Waiting>();

  /** `send` gives false when there is no editor to ask. */
  constructor(send: (request: NavigateRequest) => boolean, newId: () => string = randomUUID) {
    this.#send = send;
    this.#newId = newId;
  }

  report(projectId: string, tabs: TabReport[], shown: boolean) {
    if (tabs.length > 0) this.#reports.set(projectId, structuredClone({ tabs, shown }));
    else this.#reports.delete(projectId);
  }

  tabsOf(projectId: string): Shown {
    return structuredClone(this.#reports.get(projectId) ?? { tabs: [], shown: false });
  }

  /** Without a tab's id, the one in front. */
  find(projectId: string, tabId?: string): TabReport | null {
    const { tabs } = this.tabsOf(projectId);
    return tabs.find((tab) => (tabId ? tab.tabId === tabId : tab.active)) ?? null;
  }

  async navigate(
    projectId: string,
    url: string,
    newTab: boolean,
    { timeoutMs = NAVIGATE_TIMEOUT_MS } = {},
  ): Promise<NavigateResult> {
    const requestId = this.#newId();
    const late = () => this.#take(requestId)?.reject(new Error("the app's browser did not answer"));
    const timer = setTimeout(late, timeoutMs).unref();
    const answer = { ...Promise.withResolvers<NavigateResult>(), timer };
    this.#waiting.set(requestId, answer);
    const isSent = this.#send({ requestId, projectId, url, newTab });
    if (!isSent) this.navigated(requestId, { error: "no_browser" });
    return answer.promise;
  }

  /** The editor's answer. False when nobody waits for it any longer. */
  navigated(requestId: string, result: NavigateResult): boolean {
    const waiting = this.#take(requestId);
    waiting?.resolve(result);
    return waiting !== undefined;
  }

  /** The editor's document has gone, with all its tabs. */
  windowGone() {
    this.#reports.clear();
    const gone = "the app's window closed or reloaded before the browser answered";
    for (const id of [...this.#waiting.keys()]) this.#take(id)?.reject(new Error(gone));
  }

  #take(requestId: string): Waiting | undefined {
    const waiting = this.#waiting.get(requestId);
    this.#waiting.delete(requestId);
    clearTimeout(waiting?.timer);
    return waiting;
  }
}
