import type { Page } from "../platform/browser/pages.ts";

type Ask = { stop: AbortController; ticket?: string };

/** The long work that each page waits for, by the page's number. */
const asking = new Map<number, Set<Ask>>();

/**
 * Long work that stops when its page leaves its document, crashes, goes away, or asks for that under
 * its ticket. Stopped work gives null and never fails.
 */
export async function whilePageAsks<T>(
  page: Page,
  ticket: string | undefined,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T | null> {
  const ask: Ask = { stop: new AbortController(), ticket };
  const asks = asksOf(page).add(ask);
  try {
    return await work(ask.stop.signal);
  } catch (error) {
    if (ask.stop.signal.aborted) return null;
    throw error;
  } finally {
    asks.delete(ask);
  }
}

/** Stops all that a page asked for under one ticket. */
export function stopPageAsk(pageId: number, ticket: string) {
  for (const ask of asking.get(pageId) ?? []) if (ask.ticket === ticket) ask.stop.abort();
}

function asksOf(page: Page): Set<Ask> {
  const known = asking.get(page.id);
  if (known) return known;
  const asks = new Set<Ask>();
  const stopAll = () => {
    for (const { stop } of asks) stop.abort();
  };
  asking.set(page.id, asks);
  page.on("process-gone", stopAll);
  page.on("left", () => {
    stopAll();
    if (page.isDestroyed) asking.delete(page.id);
  });
  return asks;
}
