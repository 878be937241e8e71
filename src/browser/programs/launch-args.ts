/*
 * Builds the command line for a Chromium browser. All modes share the profile folder, the quiet
 * first start and the language, and only a browser that is to be driven gets the switches for
 * debugging and for work in the background. The address comes last.
 */
import type { WindowMode } from "../cdp/transport.ts";

export type ChromeLaunchOptions = {
  userDataDir: string;
  /** Driven over a pipe or a port, or not at all: then the creator signs in there. */
  mode: "cdp-pipe" | "cdp-port" | "unattached-auth";
  windowMode?: WindowMode | undefined;
  /** A language tag, such as "zh-CN". */
  locale?: string | undefined;
  initialUrl?: string | undefined;
};

export function buildChromeLaunchArgs(options: ChromeLaunchOptions): string[] {
  const { userDataDir, mode, windowMode, locale, initialUrl = "about:blank" } = options;
  const common = [
    `--user-data-dir=${userDataDir}`,
    "--no-first-run",
    "--no-default-browser-check",
    ...(locale ? languages(locale) : []),
  ];
  // Returns early, so `windowMode` has no effect on a sign-in and no way to drive the browser is
  // opened.
  if (mode === "unattached-auth") return [...common, "--new-window", initialUrl];
  // Port 0 lets the system pick a free one.
  return [
    ...common,
    "--disable-background-timer-throttling",
    "--disable-backgrounding-occluded-windows",
    "--disable-renderer-backgrounding",
    "--window-size=1440,900",
    ...(windowMode === "headless-new" ? ["--headless=new"] : []),
    mode === "cdp-pipe" ? "--remote-debugging-pipe" : "--remote-debugging-port=0",
    initialUrl,
  ];
}

function languages(locale: string): string[] {
  const [primary = ""] = locale.split("-", 1);
  // "zh-CN" accepts "zh-CN,zh", while "de" has no shorter form and stays "de".
  const accepted = primary && primary !== locale ? `${locale},${primary}` : locale;
  return [`--lang=${locale}`, `--accept-lang=${accepted}`];
}
