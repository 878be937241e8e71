import { randomUUID } from "node:crypto";
import { IPC } from "../../core/ipc-table.ts";
import { send } from "../../platform/ipc.ts";
import type { Page } from "../../platform/pages.ts";
import type { EditorAnswer, EditorBridge } from "./editor-upstream.ts";
import { type RpcRequest, textResult } from "./json-rpc.ts";

const CLAIM_MS = 60_000;

type Answer = EditorAnswer | "closed" | "late";
type Pending = { owner: number; settle(answer: Answer): void };

const FAILED: Record<"closed" | "late", string> = {
  closed:
    "editor_closed: the project was closed or reloaded while this call ran. Read the project again before you retry.",
  late: "timeout: the editor did not finish this call in time. Read the project again before you retry, since part of it may have run.",
};

/** The editor pages that run agents' tools, by the project that each of them has open. */
export class EditorToolHosts implements EditorBridge {
  #claimMs: number;
  /** Serving pages by project, the newest last. */
  #hosts = new Map<string, Page[]>();
  #pending = new Map<string, Pending>();
  /** Called whenever another page serves. */
  #waiters = new Set<() => void>();
  #watched = new Set<number>();
  /** Until when an editor that is opening a project has a right to it. */
  #claimed = new Map<string, number>();

  constructor({ claimMs = CLAIM_MS } = {}) {
    this.#claimMs = claimMs;
  }

  /** A page begins or ends to answer tool calls on a project. */
  serve(projectId: string, page: Page, on: boolean) {
    if (on) this.#watch(page);
    const others = (this.#hosts.get(projectId) ?? []).filter(
      (one) => one !== page && !one.isDestroyed,
    );
    const serving = on ? [...others, page] : others;
    if (serving.length > 0) this.#hosts.set(projectId, serving);
    else this.#hosts.delete(projectId);
    if (!on) return;
    this.#claimed.delete(projectId);
    for (const wake of [...this.#waiters]) wake();
  }

  /** An editor is about to open a project: calls wait for it. */
  claim(projectId: string) {
    this.#claimed.set(projectId, Date.now() + this.#claimMs);
  }

  /** A page's answer to a call that it was asked. Anybody else's is ignored. */
  answer(callId: string, pageId: number, answer: EditorAnswer) {
    const call = this.#pending.get(callId);
    if (call?.owner === pageId) call.settle(answer);
  }

  async ask(
    projectId: string,
    request: RpcRequest,
    patience: { waitMs: number; timeoutMs: number; sessionId?: string },
  ): Promise<EditorAnswer | null> {
    const { waitMs, timeoutMs, sessionId } = patience;
    const isClaimed = (this.#claimed.get(projectId) ?? 0) > Date.now();
    const patienceMs = isClaimed ? Math.max(waitMs, this.#claimMs) : waitMs;
    const page = this.#current(projectId) ?? (await this.#waitFor(projectId, patienceMs));
    return page && this.#call(page, projectId, request, timeoutMs, sessionId);
  }

  /** Nobody waits for an answer of a studio that ends. */
  closeAll() {
    for (const { settle } of [...this.#pending.values()]) settle("closed");
  }

  #current(projectId: string): Page | null {
    return this.#hosts.get(projectId)?.findLast((page) => !page.isDestroyed) ?? null;
  }

  async #waitFor(projectId: string, ms: number): Promise<Page | null> {
    if (ms <= 0) return null;
    const found = Promise.withResolvers<Page | null>();
    const look = () => {
      const page = this.#current(projectId);
      if (page) found.resolve(page);
    };
    const timer = setTimeout(found.resolve, ms, null).unref();
    this.#waiters.add(look);
    try {
      return await found.promise;
    } finally {
      clearTimeout(timer);
      this.#waiters.delete(look);
    }
  }

  async #call(
    page: Page,
    projectId: string,
    request: RpcRequest,
    timeoutMs: number,
    sessionId?: string,
  ): Promise<EditorAnswer> {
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

  /** A new document knows nothing of what the last one was asked. */
  #watch(page: Page) {
    if (this.#watched.has(page.id)) return;
    this.#watched.add(page.id);
    const forget = () => this.#forget(page);
    page.on("left", forget);
    page.on("process-gone", forget);
    page.once("destroyed", () => {
      this.#watched.delete(page.id);
      forget();
    });
  }

  #forget(page: Page) {
    for (const projectId of [...this.#hosts.keys()]) this.serve(projectId, page, false);
    for (const { owner, settle } of [...this.#pending.values()]) {
      if (owner === page.id) settle("closed");
    }
  }
}
