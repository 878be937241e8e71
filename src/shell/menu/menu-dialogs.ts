/*
 * Turns an update state, version details and a language into the texts and buttons of the menu's
 * dialogs, and builds the address for feedback. It shows nothing itself: the caller opens the
 * dialog and acts on the answer. Texts come from the shell's messages, and their placeholders are
 * filled in here.
 */
import type { UpdateState } from "../../core/answers/system.ts";
import type { Locale } from "../../core/locales.ts";
import type { ShellMessageKey } from "../../core/shell-messages/en.ts";
import { shellText } from "../../core/shell-messages.ts";

export type UpdateDialog = {
  type: "info" | "warning";
  title: string;
  detail: string;
  /**
   * The caller treats the last button as the answer on cancelling, so one that changes nothing
   * belongs there.
   */
  buttons: string[];
  /** What the first button does. */
  action?: "install";
};

/**
 * The common start of two message keys: `updateCheck.ready` leads to `updateCheck.readyTitle` and
 * `updateCheck.readyDetail`, so a new wording needs both texts.
 */
type Wording = `updateCheck.${"ready" | "downloading" | "upToDate" | "disabled" | "failed"}`;

/**
 * A status without an entry, such as `checking`, gives no dialog.
 */
const WORDINGS: Partial<Record<UpdateState["status"], Wording>> = {
  downloaded: "updateCheck.ready",
  available: "updateCheck.downloading",
  downloading: "updateCheck.downloading",
  "up-to-date": "updateCheck.upToDate",
  disabled: "updateCheck.disabled",
  error: "updateCheck.failed",
};

/** What the creator is told after asking for updates; nothing while the check goes on. */
export function describeUpdateCheck(
  { status, version }: UpdateState,
  currentVersion: string,
  locale: Locale,
): UpdateDialog | null {
  const wording = WORDINGS[status];
  if (!wording) return null;
  const text = (key: ShellMessageKey) => shellText(locale, key);
  // Being up to date is said of the running version, whatever the state names. The other texts
  // name the version in the state, or the running one if it has none.
  const named = status === "up-to-date" ? currentVersion : (version ?? currentVersion);
  const canInstall = status === "downloaded";
  return {
    type: status === "error" ? "warning" : "info",
    title: text(`${wording}Title`),
    detail: text(`${wording}Detail`).replace("{version}", named),
    buttons: canInstall
      ? [text("update.restart"), text("updateCheck.later")]
      : [text("updateCheck.ok")],
    ...(canInstall && { action: "install" }),
  };
}

/** What to tell somebody who is to help. */
export function describeAboutDialog(about: {
  locale: Locale;
  name: string;
  version: string;
  uiPack: number | null;
  browserVersion: string;
  /** The operating system and processor. */
  system: string;
}): string {
  const { locale, name, version, uiPack, browserVersion, system } = about;
  // The placeholder is passed along because its name differs from message to message, and
  // `about.platform` calls the browser's version just `version`.
  const line = (key: ShellMessageKey, place: string, value: string) =>
    shellText(locale, key).replace(`{${place}}`, value);
  return [
    line("about.version", "version", version),
    ...(uiPack === null ? [] : [line("about.uiPack", "pack", String(uiPack))]),
    line("about.platform", "version", browserVersion),
    line("about.system", "system", system),
    `© ${new Date().getFullYear()} ${name}`,
  ].join("\n");
}

export function buildFeedbackUrl(
  siteOrigin: string,
  locale: Locale,
  version: string,
  system = `${process.platform}-${process.arch}`,
): string {
  // The parameters are escaped here, so the version `1.0+2` becomes `1.0%2B2`.
  const query = new URLSearchParams({ source: "desktop", version, platform: system });
  return `${siteOrigin}/${locale}/feedback?${query}`;
}
