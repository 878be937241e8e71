/*
 * Handles a fault during start-up: it is logged and reported first, and if no main window exists,
 * a dialog gives the reason before the application shuts down and exits with code 1.
 */
import { shellLocale } from "../core/locales.ts";
import { faultMessage, faultText, log } from "../core/log.ts";
import { reportFatal } from "../core/reports.ts";
import { shellLanguage } from "../core/settings.ts";
import type { ShellMessageKey } from "../core/shell-messages/en.ts";
import { shellText } from "../core/shell-messages.ts";
import { runShutdown, SHUTDOWN_DEADLINE_MS } from "../core/shutdown.ts";
import { app } from "../platform/app.ts";
import { NoBrowser } from "../platform/browser/browser.ts";
import { messageBox } from "../platform/dialogs.ts";
import { diskRefusal } from "../platform/files/disk-faults.ts";
import { folder, systemLocale } from "../platform/identity.ts";
import { openPath } from "../platform/system.ts";
import { getMainWindow } from "./main-window.ts";

/**
 * The position of the quit button in `buttons`, also used when the dialog is dismissed.
 */
const QUIT = 1;

/** Start-up stopped at a fault. With a window open, the application goes on with what started. */
export async function startupFailed(error: unknown): Promise<void> {
  log.error(`starting failed: ${faultText(error)}`);
  await reportFatal(error, "startup");
  if (getMainWindow()) return;

  const text = (key: ShellMessageKey) => shellText(language(), key);
  // What the system refuses, the creator can mend.
  const refused = diskRefusal(error);
  // Node's system errors carry `syscall`. Other faults show no reason, and `trim` then removes the
  // blank lines left after the detail.
  const isTold = error instanceof NoBrowser || (error instanceof Error && "syscall" in error);
  const fromSystem = isTold ? faultMessage(error) : "";
  const reason = refused ? `${text(`startup.${refused.kind}`)}\n${refused.place}` : fromSystem;
  const answer = await messageBox({
    type: "error",
    message: text("startup.title"),
    detail: `${text("startup.detail")}\n\n${reason}`.trim(),
    buttons: [text("startup.logs"), text("startup.quit")],
    defaultId: QUIT,
    cancelId: QUIT,
    noLink: true,
  });
  if (answer !== QUIT) await openPath(folder("logs"));
  // Shutdown comes after the answer and the opening of the logs, since the exit ends the process.
  await runShutdown(SHUTDOWN_DEADLINE_MS);
  await app.exit(1);
}

/**
 * The fault may lie in the settings themselves, so a throw here falls back to the system's locale
 * and the dialog still appears.
 */
function language() {
  try {
    return shellLanguage();
  } catch {
    return shellLocale(systemLocale());
  }
}
