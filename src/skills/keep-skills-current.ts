/*
 * Runs the store's sync shortly after the start, at a fixed interval and after a sign-in cookie
 * changes, then tells the listeners. The three triggers share one function that logs its failures,
 * since no caller waits for it. Each call of keepSkillsCurrent sets up its own timers and cookie
 * listener, so one call per store is enough.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { faultMessage } from "../core/log.ts";
import { isSignInCookie } from "../core/sign-in-cookie.ts";
import type { SessionCookies } from "../platform/browser/session-cookies.ts";
import { removeUnfinished } from "../platform/files/unfinished.ts";
import type { Logger } from "../platform/log.ts";
import type { SkillStore } from "./skill-store.ts";

const FIRST_SYNC_MS = 20_000;
const SYNC_INTERVAL_MS = 6 * 60 * 60_000;
/** A sign-in changes several cookies at once. */
const SETTLE_MS = 2000;
/** Earlier versions kept the packages locked. */
const OLD_KEYS = ["key", "key.dev"];

type Needs = {
  /** Where the store keeps its packages. */
  dir: string;
  siteOrigin: string;
  cookies: Pick<SessionCookies, "onChanged">;
  report(problem: string, extra: { error: string }): void;
  log: Pick<Logger, "info" | "warn">;
};

/** Follows the site's packages for as long as the application runs, and tells when skills have changed. */
export function keepSkillsCurrent(store: SkillStore, needs: Needs) {
  const { dir, siteOrigin, cookies, report, log } = needs;
  const listeners = new Set<() => void>();
  const changed = () => {
    // Walks a copy, so a listener added during the round is first called in the next one.
    for (const listener of [...listeners]) listener();
  };

  async function sync() {
    try {
      const outcome = await store.sync();
      if (outcome.status === "offline") {
        const { error } = outcome;
        log.warn(`sync: ${error}`);
        // This depends on the wording of the store's error; other offline errors are logged but
        // not reported.
        if (error.includes("checksum")) report("skills package failed its checksum", { error });
        return;
      }
      const updated = "updated" in outcome ? outcome.updated : [];
      log.info(`sync: ${outcome.status}${updated.length > 0 ? ` (${updated.join(", ")})` : ""}`);
      // Listeners hear of any outcome that gets here except signed-out, even when no updated names
      // came with it.
      if (outcome.status !== "signed-out") changed();
    } catch (error) {
      log.warn(`sync failed: ${faultMessage(error)}`);
    }
  }

  // unref lets the process end while a timer is still waiting.
  setTimeout(sync, FIRST_SYNC_MS).unref();
  setInterval(sync, SYNC_INTERVAL_MS).unref();
  let settling: NodeJS.Timeout | undefined;
  cookies.onChanged((cookie) => {
    if (!isSignInCookie(siteOrigin, cookie)) return;
    // Each change restarts the wait: cookies at 0, 0.5 and 1 second lead to one sync at about 3
    // seconds.
    clearTimeout(settling);
    settling = setTimeout(sync, SETTLE_MS).unref();
  });
  // This clean-up isn't awaited. With force a missing file is no error, and other failures are
  // ignored.
  for (const name of OLD_KEYS) rm(join(dir, name), { force: true }).catch(() => {});
  void removeUnfinished(dir, performance.timeOrigin, false);

  return { onChanged: (listener: () => void) => void listeners.add(listener), changed };
}
