/*
 * Decides which installed browser is used. `candidateBrowserPaths` lists the places in order: a
 * path from the environment, then what the system names as the default, then the usual places.
 * `findSystemChrome` takes the first that exists and gives null without one, where
 * `requireSystemChrome` throws. What differs between systems is left to a module for each.
 */
import {
  type BrowserCandidate,
  type ChromeFinder,
  type Computer,
  candidate,
  computerOf,
} from "./chrome-finder.ts";
import { defaultLinuxBrowsers, usualLinuxBrowsers } from "./linux-browsers.ts";
import { defaultMacBrowsers, usualMacBrowsers } from "./mac-browsers.ts";
import { defaultWindowsBrowsers, usualWindowsBrowsers } from "./windows-browsers.ts";

/** This computer has no browser that can be driven. */
export class ChromeNotFoundError extends Error {
  override readonly name = "ChromeNotFoundError";
  readonly code = "chrome_not_installed";
  constructor() {
    const needed = "Google Chrome or Microsoft Edge is required on this computer";
    super(`chrome_not_installed: ${needed} for external browser sign-in.`);
  }
}

/** The first browser that is installed: the one that is named, the creator's own, or a usual one. */
export async function findSystemChrome(
  finder: ChromeFinder = {},
): Promise<BrowserCandidate | null> {
  const { exists } = computerOf(finder);
  const all = await candidateBrowserPaths(finder);
  // A named path that doesn't exist is passed over without a word, and the search goes on with the
  // next.
  return all.find(({ executablePath }) => exists(executablePath)) ?? null;
}

export async function requireSystemChrome(finder: ChromeFinder = {}): Promise<BrowserCandidate> {
  const found = await findSystemChrome(finder);
  if (!found) throw new ChromeNotFoundError();
  return found;
}

/** Where a browser may be, in the order to try. The programs need not exist. */
export async function candidateBrowserPaths(
  finder: ChromeFinder = {},
): Promise<BrowserCandidate[]> {
  const computer = computerOf(finder);
  // Blank counts as not set. Whatever program it names is treated as Chrome, also when its data
  // folder is looked up.
  const named = computer.env.TAVREN_CHROME_PATH?.trim();
  const all = [
    ...(named ? [candidate("chrome", named)] : []),
    ...(await detectDefaultChromiumCandidates(computer)),
    ...usualBrowsers(computer),
  ];
  const seen = new Set<string>();
  return all.filter(({ executablePath: path }) => {
    const key = computer.platform === "win32" ? path.toLowerCase() : path;
    // `add` returns the set, which is truthy, so the first of equal paths stays and keeps its
    // rank. On Windows "C:\A.exe" and "c:\a.exe" are equal.
    return !seen.has(key) && seen.add(key);
  });
}

async function detectDefaultChromiumCandidates(computer: Computer): Promise<BrowserCandidate[]> {
  if (computer.platform === "darwin") return defaultMacBrowsers(computer);
  if (computer.platform === "win32") return defaultWindowsBrowsers(computer);
  // Other systems name no default here, but `usualBrowsers` still tries the places of Linux for
  // them.
  return computer.platform === "linux" ? defaultLinuxBrowsers(computer) : [];
}

function usualBrowsers(computer: Computer): BrowserCandidate[] {
  if (computer.platform === "darwin") return usualMacBrowsers(computer);
  return computer.platform === "win32" ? usualWindowsBrowsers(computer) : usualLinuxBrowsers();
}
