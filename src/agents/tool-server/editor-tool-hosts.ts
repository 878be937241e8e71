import { randomUUID } from "node:crypto";
import { faultMessage, scoped } from "../../core/log.ts";
import type { Page } from "../../platform/browser/pages.ts";
import { EditorPages } from "./editor-pages.ts";
import type { EditorAnswer, EditorBridge, Patience } from "./editor-upstream.ts";
import type { RpcRequest } from "./json-rpc.ts";

const RELEASE_MS = 30_000;

const log = scoped("tool-host");

export type ToolHostWindow = { page: Page; close(): void };

type Options = {
  /** Opens a project in a window that nobody sees. Without it only the creator's editors serve. */
  open?(projectId: string): ToolHostWindow;
  /** Frees what is held for the page of such a window. */
  gone?(pageId: number): void;
  /** How long an editor that left may take to come back, as it does when it is reloaded. */
  settleMs?: number;
  /** How long a hidden window stays without a call. */
  idleMs?: number;
  /** How long an editor that is opening a project has a right to it. */
  claimMs?: number;
  /** How long a hidden window may take to serve. */
  loadMs?: number;
};

type Hidden = {
  window: ToolHostWindow;
  /** Calls that run there. */
  busy: number;
  idle?: NodeJS.Timeout;
  closing?: Promise<void>;
};

/**
 * Studio tools run in the project's editor page. While nobody has the project open, they run in a
 * hidden window, which leaves as soon as an editor wants the project: two would undo each other's work.
 */
export class EditorToolHosts implements EditorBridge {
  #options: Required<Omit<Options, "open">> & Pick<Options, "open">;
  #pages = new EditorPages();
  /** By project. */
  #hidden = new Map<string, Hidden>();
  /** Until when an editor that is opening a project has a right to it. */
  #claimed = new Map<string, number>();
  /** Projects that no hidden window may open: it would bring them back. */
  #dropped = new Set<string>();

  constructor(options: Options = {}) {
    this.#options = {
      gone() {},
      settleMs: 1500,
      idleMs: 10 * 60_000,
      claimMs: 60_000,
      loadMs: 90_000,
      ...options,
    };
  }

  /** A page begins or ends to answer tool calls on a project. */
  serve(projectId: string, page: Page, on: boolean) {
    if (on && page.isDestroyed) return; // its last words
    this.#pages.serve(projectId, page, on);
    if (!on || this.#hiddenOf(page)) return;
    this.#dropped.delete(projectId);
    this.#claimed.delete(projectId);
    void this.#release(projectId);
  }

  /** An editor is about to open a project: calls wait for it. Settles when it has the project alone. */
  async claim(projectId: string, page: Page) {
    if (this.#hiddenOf(page)) return;
    this.#dropped.delete(projectId);
    this.#claimed.set(projectId, performance.now() + this.#options.claimMs);
    await this.#release(projectId);
  }

  /** A page's answer to a call that it was asked. Anybody else's is ignored. */
  answer(callId: string, pageId: number, answer: EditorAnswer) {
    this.#pages.answer(callId, pageId, answer);
  }

  async ask(
    projectId: string,
    request: RpcRequest,
    patience: Patience,
  ): Promise<EditorAnswer | null> {
    const page = await this.#pageFor(projectId, patience);
    if (!page) return null;
    const answer = await this.#call(page, projectId, request, patience);
    // A page that closed the project just before the call came has done nothing.
    const hasLeft = !answer.handled && !this.#pages.serving(projectId).includes(page);
    return hasLeft ? this.ask(projectId, request, patience) : answer;
  }

  async #pageFor(projectId: string, patience: Patience): Promise<Page | null> {
    await this.#hidden.get(projectId)?.closing;
    const { waitMs } = patience;
    const { claimMs, loadMs, open } = this.#options;

    if (this.#claimedNow(projectId)) {
      const own = () => this.#current(projectId, { own: true });
      return own() ?? (await this.#pages.next(own, Math.max(waitMs, claimMs)));
    }

    const current = () => this.#current(projectId);
    let page: Page | null | undefined = current();
    if (!page && open) {
      const hidden = await this.#openHidden(projectId);
      const isLost = () => this.#hidden.get(projectId) !== hidden;
      const look = () => current() ?? (isLost() ? null : undefined);
      page = current() ?? (hidden && (await this.#pages.next(look, loadMs)));
      if (!page && (!hidden || isLost())) {
        if (this.#claimedNow(projectId)) return this.#pageFor(projectId, patience);
        if (hidden) return null;
      }
    }
    return page ?? (await this.#pages.next(current, waitMs));
  }

  /** The project has been removed. Only the creator can open it again. */
  drop(projectId: string) {
    this.#dropped.add(projectId);
    const hidden = this.#hidden.get(projectId);
    if (hidden) this.#closeHidden(projectId, hidden);
  }

  /** Nobody waits for an answer of a studio that ends. */
  closeAll() {
    this.#pages.closeAll();
    for (const [projectId, hidden] of [...this.#hidden]) this.#closeHidden(projectId, hidden);
  }

  /** The newest page that serves. `own` leaves out those that nobody sees. */
  #current(projectId: string, { own = false } = {}): Page | undefined {
    return this.#pages.serving(projectId).findLast((page) => {
      const hidden = this.#hiddenOf(page);
      return !hidden || (!own && !hidden.closing);
    });
  }

  #hiddenOf(page: Page): Hidden | undefined {
    return [...this.#hidden.values()].find(({ window }) => window.page === page);
  }

  #claimedNow(projectId: string): boolean {
    const isClaimed = (this.#claimed.get(projectId) ?? 0) > performance.now();
    if (!isClaimed) this.#claimed.delete(projectId);
    return isClaimed;
  }

  async #call(page: Page, projectId: string, request: RpcRequest, patience: Patience) {
    const hidden = this.#hiddenOf(page);
    if (!hidden) return this.#pages.call(page, projectId, request, patience);
    hidden.busy++;
    clearTimeout(hidden.idle);
    try {
      return await this.#pages.call(page, projectId, request, patience);
    } finally {
      hidden.busy--;
      this.#idleLater(projectId, hidden);
    }
  }

  // Windows that nobody sees

  /** Gives the project's hidden window, unless an editor has come meanwhile. */
  async #openHidden(projectId: string): Promise<Hidden | undefined> {
    const { open, gone, settleMs } = this.#options;
    const settlesIn = () =>
      (this.#pages.leftAt(projectId) ?? -Infinity) + settleMs - performance.now();
    const current = () => this.#current(projectId);
    const isOver = () => this.#pages.isClosed || this.#dropped.has(projectId);
    while (!isOver() && !current() && !this.#hidden.has(projectId) && settlesIn() > 0) {
      await this.#pages.next(current, settlesIn());
    }
    const isTaken = current() || this.#claimedNow(projectId);
    if (this.#hidden.has(projectId) || isTaken || isOver() || !open) {
      return this.#hidden.get(projectId);
    }

    let window: ToolHostWindow;
    try {
      window = open(projectId);
    } catch (error) {
      log.warn(`could not open ${projectId}: ${faultMessage(error)}`);
      return;
    }
    const hidden: Hidden = { window, busy: 0 };
    const { page } = window;
    this.#hidden.set(projectId, hidden);
    page.once("destroyed", () => {
      if (this.#hidden.get(projectId) === hidden) this.#hidden.delete(projectId);
      clearTimeout(hidden.idle);
      gone(page.id);
      this.#pages.wake();
    });
    this.#idleLater(projectId, hidden);
    return hidden;
  }

  #idleLater(projectId: string, hidden: Hidden) {
    clearTimeout(hidden.idle);
    if (hidden.busy > 0 || this.#hidden.get(projectId) !== hidden) return;
    hidden.idle = setTimeout(() => void this.#release(projectId), this.#options.idleMs).unref();
  }

  /** Closes a project's hidden window when its page has put down its work. */
  async #release(projectId: string): Promise<void> {
    const hidden = this.#hidden.get(projectId);
    if (!hidden) return;
    hidden.closing ??= this.#putDown(projectId, hidden);
    await hidden.closing;
  }

  async #putDown(projectId: string, hidden: Hidden) {
    const { page } = hidden.window;
    if (this.#pages.serving(projectId).includes(page)) {
      const id = `release-${randomUUID()}`;
      const request = { jsonrpc: "2.0", id, method: "tavren/release" };
      await this.#call(page, projectId, request, { waitMs: 0, timeoutMs: RELEASE_MS });
    }
    this.#closeHidden(projectId, hidden);
  }

  #closeHidden(projectId: string, hidden: Hidden) {
    if (this.#hidden.get(projectId) !== hidden) return;
    this.#hidden.delete(projectId);
    clearTimeout(hidden.idle);
    hidden.window.close();
    this.#pages.forget(hidden.window.page);
    this.#pages.wake();
  }
}
