import { randomUUID } from "node:crypto";
import { IPC } from "../../core/ipc-table.ts";
import { send } from "../../platform/browser/ipc.ts";
import type { Page } from "../../platform/browser/pages.ts";
import { type EditorAnswer, givenUp, type Patience } from "./editor-upstream.ts";
import { type RpcRequest, textResult } from "./json-rpc.ts";

type Answer = EditorAnswer | "closed" | "late";
type Pending = { owner: number; settle(answer: Answer): void };

const FAILED: Record<"closed" | "late", string> = {
  closed:
    "editor_closed: the project was closed or reloaded while this call ran. Read the project again before you retry.",
  late: "timeout: the editor did not finish this call in time. Read the project again before you retry, since part of it may have run.",
};

/** The editor pages that run agents' tools, by the project that each of them has open. */
export class EditorPages {
  /** The newest last. */
  #hosts = new Map<string, Page[]>();
  /** When a page last stopped to serve a project. */
  #left = new Map<string, number>();
  #pending = new Map<string, Pending>();
  #waiters = new Set<() => void>();
  #watched = new Set<number>();
  #isClosed = false;

  get isClosed(): boolean {
    return this.#isClosed;
  }

  /** A page begins or ends to answer tool calls on a project. */
  serve(projectId: string, page: Page, on: boolean) {
    if (on) this.#watch(page);
    const others = this.serving(projectId).filter((one) => one !== page);
    const serving = on ? [...others, page] : others;
    if (serving.length > 0) this.#hosts.set(projectId, serving);
    else this.#hosts.delete(projectId);
    if (on) this.wake();
    else this.#left.set(projectId, performance.now());
  }

  serving(projectId: string): Page[] {
    return (this.#hosts.get(projectId) ?? []).filter((page) => !page.isDestroyed);
  }

  leftAt(projectId: string): number | undefined {
    return this.#left.get(projectId);
  }

  /** Has all who wait look again. */
  wake() {
    for (const look of [...this.#waiters]) look();
  }

  /** What `look` finds when something has changed. Null when the time is over, or when it says so. */
  async next<T>(look: () => T | null | undefined, ms: number): Promise<T | null> {
    if (ms <= 0 || this.#isClosed) return null;
    const found = Promise.withResolvers<T | null>();
    const lookAgain = () => {
      const answer = this.#isClosed ? null : look();
      if (answer !== undefined) found.resolve(answer);
    };
    const timer = setTimeout(found.resolve, ms, null).unref();
    this.#waiters.add(lookAgain);
    try {
      return await found.promise;
    } finally {
      clearTimeout(timer);
      this.#waiters.delete(lookAgain);
    }
  }

  async call(
    page: Page,
    projectId: string,
    request: RpcRequest,
    { timeoutMs, sessionId, signal }: Omit<Patience, "waitMs">,
  ): Promise<EditorAnswer> {
    if (signal?.aborted) return { handled: true, response: givenUp(request) };
    const callId = randomUUID();
    const { promise, resolve } = Promise.withResolvers<Answer>();
    this.#pending.set(callId, { owner: page.id, settle: resolve });
    const timer = setTimeout(resolve, timeoutMs, "late").unref();
    send(page, IPC.agentToolCall, { callId, projectId, ...(sessionId && { sessionId }), request });
    const answer = await promise;
    clearTimeout(timer);
    this.#pending.delete(callId);
    if (typeof answer !== "string") return answer;
    return { handled: true, response: textResult(request.id, FAILED[answer], true) };
  }

  /** A page's answer to a call that it was asked. Anybody else's is ignored. */
  answer(callId: string, pageId: number, answer: EditorAnswer) {
    const call = this.#pending.get(callId);
    if (call?.owner === pageId) call.settle(answer);
  }

  /** Nobody waits for a page, or for an answer, of a studio that ends. */
  closeAll() {
    this.#isClosed = true;
    this.wake();
    for (const { settle } of [...this.#pending.values()]) settle("closed");
  }

  /** A new document knows nothing of what the last one was asked. */
  #watch(page: Page) {
    if (this.#watched.has(page.id)) return;
    this.#watched.add(page.id);
    const forget = () => this.forget(page);
    page.on("left", forget);
    page.on("process-gone", forget);
    page.once("destroyed", () => {
      this.#watched.delete(page.id);
      forget();
    });
  }

  forget(page: Page) {
    for (const [projectId, hosts] of [...this.#hosts]) {
      if (hosts.includes(page)) this.serve(projectId, page, false);
    }
    for (const { owner, settle } of [...this.#pending.values()]) {
      if (owner === page.id) settle("closed");
    }
  }
}
