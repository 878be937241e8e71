import { setTimeout as pause } from "node:timers/promises";
import { deadline } from "../../platform/deadline.ts";
import type { GuestPage } from "../../platform/guests/guest-page.ts";
import { FACTS_SCRIPT, type PageFacts } from "../page-facts.ts";

export const TAB_GONE = "that tab is no longer open in the app's browser";
const SILENT = "the page stopped answering";
const LOOK_EVERY_MS = 200;
const FACTS_MS = 15_000;
const PICTURE_MS = 20_000;

export type ReadOptions = {
  /** The longest wait for the page to finish loading. It is then read as far as it has come. */
  waitMs: number;
  /** An empty page is waited out too. */
  expectPage?: boolean;
  /** A further pause after loading. */
  settleMs?: number;
  picture?: boolean;
};

/** Reads what a tab shows, and what it looks like if that is wanted: a PNG, or null. */
export async function readGuest(
  guest: GuestPage,
  { waitMs, expectPage = false, settleMs = 0, picture = false }: ReadOptions,
  sleep: (ms: number) => Promise<unknown> = pause,
): Promise<{ facts: PageFacts; picture: Buffer | null }> {
  const { page } = guest;
  const isBusy = async () => {
    if (expectPage && ["", "about:blank"].includes(page.getURL())) return true;
    const state = guest.runApart("document.readyState").catch(() => "loading");
    return (await Promise.race([state, sleep(LOOK_EVERY_MS)])) !== "complete";
  };
  const until = performance.now() + waitMs;
  while (!page.isDestroyed && performance.now() < until && (await isBusy())) {
    await sleep(LOOK_EVERY_MS);
  }
  if (settleMs && !page.isDestroyed) await sleep(settleMs);
  if (page.isDestroyed) throw new Error(TAB_GONE);
  const facts = await deadline(guest.runApart(FACTS_SCRIPT), FACTS_MS, SILENT);
  if (typeof facts !== "object" || facts === null) throw new Error("the page could not be read");
  const isSeen = picture && !page.isDestroyed;
  const taken = isSeen ? await deadline(guest.capture(), PICTURE_MS, SILENT) : null;
  return { facts: facts as PageFacts, picture: taken?.length ? taken : null };
}
