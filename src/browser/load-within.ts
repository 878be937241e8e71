import { setTimeout as wait } from "node:timers/promises";
import { faultMessage } from "../core/log.ts";
import { LoadError } from "../platform/browser/page-navigation.ts";
import type { SessionPage } from "../platform/browser/session-page.ts";

/** Loads an address as far as it comes in so much time. Loading goes on after that. */
export async function loadWithin(page: SessionPage, address: string, ms: number) {
  const over = new AbortController();
  const { signal } = over;
  try {
    await Promise.race([page.load(address), wait(ms, undefined, { signal, ref: false })]);
  } catch (error) {
    // The page has chosen to show something else.
    if (faultOf(error) !== "ERR_ABORTED" || !page.getURL()) throw error;
  } finally {
    over.abort();
  }
}

/** The browser's code for a load that failed, or whatever else went wrong. */
export function faultOf(error: unknown): string {
  return error instanceof LoadError ? error.code : faultMessage(error);
}
