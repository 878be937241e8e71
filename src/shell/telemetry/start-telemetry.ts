/*
 * Connects telemetry to the running application and follows the signed-in account. Starting it
 * builds the manager, starts its timers, registers its shutdown and answers the telemetry calls of
 * the pages; power and focus events then drive its clock. The account watcher takes the manager
 * that this returns, so telemetry has to be started first. Each profile it learns goes to fault
 * reports and to telemetry, unless these are switched off or locked.
 */
import { join } from "node:path";
import { handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { scoped } from "../../core/log.ts";
import { SITE_ORIGIN } from "../../core/origins.ts";
import { reportAs, reportsOn } from "../../core/reports.ts";
import { appLanguage, settings } from "../../core/settings.ts";
import { onShutdown } from "../../core/shutdown.ts";
import { send } from "../../platform/browser/ipc.ts";
import type { SessionCookies } from "../../platform/browser/session-cookies.ts";
import { userPresence } from "../../platform/browser/user-presence.ts";
import { allWindows } from "../../platform/browser/windows.ts";
import { application, folder } from "../../platform/identity.ts";
import { power, watchPower } from "../../platform/power-events.ts";
import { getMainWindow } from "../main-window.ts";
import type { Fetch } from "../update-rule.ts";
import { watchReportAccount } from "./account-watch.ts";
import { TelemetryManager } from "./telemetry.ts";

/** Counts how the application is used, and tells the site until it ends. */
export function startTelemetry(siteFetch: Fetch): TelemetryManager {
  const telemetry = new TelemetryManager({
    stored: () => settings().get().telemetry,
    store: (telemetry) => settings().update({ telemetry }),
    queueFile: join(folder("userData"), "telemetry-queue.jsonl"),
    version: application.version,
    locale: () => appLanguage().get(),
    siteOrigin: SITE_ORIGIN,
    fetch: siteFetch,
    idleSeconds: () => userPresence.idleSeconds,
    log: scoped("telemetry"),
  });
  telemetry.start();
  onShutdown("telemetry", () => telemetry.shutdown());

  handle(IPC.telemetryTrack, (_call, { event, properties }) => telemetry.track(event, properties));
  handle(IPC.telemetryGet, () => telemetry.state);
  handle(IPC.telemetrySet, (_call, { enabled }) => telemetry.setEnabled(enabled));
  // Each open window is told, so a switch flipped in one shows in the others.
  telemetry.onChange((state) => {
    for (const { page } of allWindows()) send(page, IPC.telemetryChanged, state);
  });

  watchPower();
  // Locking the screen stops the clock just as sleep does. When both happen, the second call
  // changes nothing, because the clock ignores a state it already has.
  for (const event of ["suspend", "lock"] as const) {
    power.on(event, () => telemetry.setSuspended(true));
  }
  for (const event of ["resume", "unlock"] as const) {
    power.on(event, () => telemetry.setSuspended(false));
  }
  userPresence.on("focus", (page) => {
    // Focus on another window, or on none, counts as unfocused: only the main window's page makes
    // the creator active.
    telemetry.setFocused(page !== undefined && page === getMainWindow()?.page);
  });
  return telemetry;
}

/** Learns who is signed in, for reports and telemetry, and tells of it when somebody signs in. */
export function watchAccount(needs: {
  siteFetch: Fetch;
  cookies: Pick<SessionCookies, "onChanged">;
  telemetry: TelemetryManager;
  signedIn(): void;
}): { isSignedIn(): boolean; ask(): Promise<void> } {
  const { siteFetch, cookies, telemetry, signedIn } = needs;
  let isSignedIn = false;
  const ask = watchReportAccount({
    siteOrigin: SITE_ORIGIN,
    fetch: siteFetch,
    cookies,
    onProfile(profile) {
      if (reportsOn()) reportAs(profile.userId);
      // Remembered before the update, so the callback runs on the step from signed out to signed
      // in. A second profile of a signed-in user, or a direct change from one user to another,
      // doesn't call it again.
      const wasSignedIn = isSignedIn;
      isSignedIn = profile.userId !== null;
      if (isSignedIn && !wasSignedIn) signedIn();
      if (!telemetry.state.lockedByEnv) telemetry.setAccount(profile);
    },
  });
  return { isSignedIn: () => isSignedIn, ask };
}
