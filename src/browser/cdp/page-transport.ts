/*
 * Wraps the debugger of one of the application's pages as a CDP transport. Events of the debugger
 * are passed to listeners, and whatever ends the page first, be it a detached debugger, a
 * destroyed page, a lost process or a close, goes through one function that works once. It stops
 * the listening, rejects the calls that still wait and tells the reason.
 */
import { IN_APP } from "../../core/payloads/browser.ts";
import type { PageDebugger } from "../../platform/browser/page-debugger.ts";
import type { Page } from "../../platform/browser/pages.ts";
import { deadline } from "../../platform/deadline.ts";
import { Listeners } from "./listeners.ts";
import {
  type CdpCallOptions,
  type CdpEvent,
  type CdpTransport,
  type Commands,
  DEFAULT_COMMAND_TIMEOUT_MS,
} from "./transport.ts";
import { isRecord } from "./wire.ts";

/** Reaches a page of the application by its own debugger. */
export async function createPageDebuggerCdpTransport(page: Page): Promise<CdpTransport> {
  if (page.isDestroyed) throw new Error("target_closed: page is already destroyed");
  const own: PageDebugger = page.debugger;
  const messages = new Listeners<[CdpEvent]>();
  const ends = new Listeners<[string]>();
  // Only ever rejects. The empty catch keeps it from counting as unhandled when no call is
  // waiting.
  const ended = Promise.withResolvers<never>();
  ended.promise.catch(() => {});
  let isConnected = true;

  const hear = (method: string, params: unknown, sessionId?: string) => {
    const event = { method, params: isRecord(params) ? params : {} };
    messages.tell(sessionId ? { ...event, sessionId } : event);
  };
  const detached = (reason: string) => end(reason || "debugger_detached");
  const destroyed = () => end("page_destroyed");
  const gone = ({ reason }: { reason: string }) =>
    end(reason ? `renderer_gone:${reason}` : "renderer_gone");

  function end(reason: string) {
    if (!isConnected) return;
    isConnected = false;
    own.off("event", hear);
    own.off("detached", detached);
    page.off("destroyed", destroyed);
    page.off("process-gone", gone);
    ended.reject(new Error(`target_closed: ${reason}`));
    ends.tell(reason);
  }

  // Listening begins before the debugger is attached, so that a page which goes meanwhile is
  // noticed.
  own.on("event", hear);
  own.on("detached", detached);
  page.on("destroyed", destroyed);
  page.on("process-gone", gone);
  // Someone else may have attached the debugger already; then close leaves it attached.
  let isOurs = !own.isAttached;
  try {
    if (isOurs) await own.attach();
    // Once the debugger has been detached it is no longer ours. Without this, close could detach
    // one that somebody attached later.
    own.once("detached", () => {
      isOurs = false;
    });
  } catch (error) {
    // Takes the listeners off the page again when attaching fails.
    end("closed");
    throw error;
  }

  const transport: CdpTransport = {
    transportKind: IN_APP,
    get isConnected() {
      return isConnected && !page.isDestroyed && own.isAttached;
    },
    async send<M extends keyof Commands>(
      method: M,
      params: Commands[M]["paramsType"][0] = {},
      { sessionId, timeoutMs = DEFAULT_COMMAND_TIMEOUT_MS, signal }: CdpCallOptions = {},
    ): Promise<Commands[M]["returnType"]> {
      if (!this.isConnected) {
        throw new Error(`target_closed: cannot send ${method} to detached page`);
      }
      const answer = own.send(method, params, sessionId).catch((error) => {
        // What ends the page ends its commands first, and says less.
        if (own.isAttached) throw error;
        return ended.promise;
      });
      answer.catch(() => {}); // nobody may be waiting any longer
      const aborted = Promise.withResolvers<never>();
      const abort = () => aborted.reject(new Error("cancelled: CDP command aborted"));
      // A signal that has aborted already fires no further event, so it is asked first. Aborting
      // ends the waiting only; the command has been sent by then.
      if (signal?.aborted) abort();
      signal?.addEventListener("abort", abort);
      const late = `cdp_timeout: ${method} timed out after ${timeoutMs}ms`;
      try {
        const first = Promise.race([aborted.promise, ended.promise, answer]);
        // A command without a result gives an empty object.
        return (await deadline(first, timeoutMs, late)) ?? {};
      } finally {
        signal?.removeEventListener("abort", abort);
      }
    },
    onMessage: (listener) => messages.add(listener),
    onDetached: (listener) => ends.add(listener),
    async close() {
      end("closed");
      if (isOurs) await own.detach().catch(() => {});
    },
  };
  return transport;
}
