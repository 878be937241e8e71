import type { Page } from "../platform/browser/pages.ts";
import { ENDS_WITH_PAGE, type WorkKind, workEnded, workStarted } from "./running-work.ts";
import { onShutdown } from "./shutdown.ts";

type Ask = { stop: AbortController; ticket?: string | undefined; outlivesDocument: boolean };

/** Why work was stopped whose page has left the document that asked for it. */
export const PAGE_LEFT = new Error("the page has left");

/** The long work that each page waits for, by the page's number. */
const asking = new Map<number, Set<Ask>>();
/** What the creator would lose. */
const losable = new Set<Promise<unknown>>();

onShutdown("work for pages", () => {
  for (const asks of asking.values()) stopAll(asks);
  return Promise.allSettled(losable);
});

/**
 * Long work that stops when its page leaves its document, crashes, goes away, or asks for that under
 * its ticket. Stopped work gives null and never fails.
 */
export async function whilePageAsks<T>(
  page: Page,
  ticket: string | undefined,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T | null> {
  const ask: Ask = { stop: new AbortController(), ticket, outlivesDocument: false };
  try {
    return await run(page, ask, work);
  } catch (error) {
    if (ask.stop.signal.aborted) return null;
    throw error;
  }
}

/**
 * Long work that the creator is asked about before it is lost. It stops when its page asks for that
 * under its ticket or goes away, and some kinds also when the page leaves its document. Stopped work
 * fails.
 */
export async function whilePageWorks<T>(
  page: Page,
  kind: WorkKind,
  ticket: string,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const id = workId(kind, ticket);
  const outlivesDocument = !ENDS_WITH_PAGE.has(kind);
  workStarted(page.id, id, kind);
  const job = run(page, { stop: new AbortController(), ticket: id, outlivesDocument }, work);
  losable.add(job);
  try {
    return await job;
  } finally {
    losable.delete(job);
    workEnded(page.id, id);
  }
}

/** Stops all that a page asked for under one ticket. */
export function stopPageAsk(pageId: number, ticket: string) {
  for (const ask of asking.get(pageId) ?? []) if (ask.ticket === ticket) ask.stop.abort();
}

export function stopPageWork(pageId: number, kind: WorkKind, ticket: string) {
  stopPageAsk(pageId, workId(kind, ticket));
}

const workId = (kind: WorkKind, ticket: string) => `${kind}:${ticket}`;

async function run<T>(page: Page, ask: Ask, work: (signal: AbortSignal) => Promise<T>) {
  const asks = asksOf(page).add(ask);
  try {
    return await work(ask.stop.signal);
  } finally {
    asks.delete(ask);
  }
}

function asksOf(page: Page): Set<Ask> {
  const known = asking.get(page.id);
  if (known) return known;
  const asks = new Set<Ask>();
  asking.set(page.id, asks);
  const left = () => stopAll([...asks].filter((ask) => page.isDestroyed || !ask.outlivesDocument));
  page.on("process-gone", left);
  page.on("left", () => {
    left();
    if (page.isDestroyed) asking.delete(page.id);
  });
  return asks;
}

function stopAll(asks: Iterable<Ask>) {
  for (const { stop } of asks) stop.abort(PAGE_LEFT);
}
