/*
 * Turns the places where Linux keeps browsers into candidates, which are paths for a caller to
 * try; the code here doesn't look whether a program is there. One way lists the common names under
 * the known folders, the other asks the desktop for its default browser and narrows the list to
 * that kind. Both build their paths through one helper and go folder by folder, so an earlier
 * folder wins over an earlier name.
 */
import {
  type BrowserCandidate,
  type BrowserKind,
  type Computer,
  candidate,
} from "./chrome-finder.ts";

const FOLDERS = ["/usr/bin", "/usr/local/bin", "/snap/bin"];
const PROGRAMS: [BrowserKind, names: string[]][] = [
  ["chrome", ["google-chrome-stable", "google-chrome"]],
  ["edge", ["microsoft-edge-stable", "microsoft-edge"]],
  ["brave", ["brave-browser"]],
  ["vivaldi", ["vivaldi-stable"]],
  ["chromium", ["chromium-browser", "chromium"]],
];
/** Further names that count only when the creator has chosen the browser. */
const WHEN_CHOSEN: Partial<Record<BrowserKind, string[]>> = {
  brave: ["brave"],
  vivaldi: ["vivaldi"],
};
/**
 * The first part found in the entry's name decides: google-chrome.desktop passes four rows and
 * gives chrome.
 */
const ENTRIES: [part: string, BrowserKind][] = [
  ["microsoft-edge", "edge"],
  ["brave", "brave"],
  ["vivaldi", "vivaldi"],
  ["chromium", "chromium"],
  ["chrome", "chrome"],
];

const programsIn = (folder: string, kind: BrowserKind, names: string[]) =>
  names.map((name) => candidate(kind, `${folder}/${name}`));

export function usualLinuxBrowsers(): BrowserCandidate[] {
  return FOLDERS.flatMap((folder) =>
    PROGRAMS.flatMap(([kind, names]) => programsIn(folder, kind, names)),
  );
}

/** Where the creator's own browser may be, when Chromium is in it. */
export async function defaultLinuxBrowsers({ execCommand }: Computer): Promise<BrowserCandidate[]> {
  const told = await execCommand("xdg-settings", ["get", "default-web-browser"]);
  const kind = classifyLinuxDesktopEntry(told ?? "");
  // A command without an answer ends here too, as its empty text has no .desktop ending.
  if (!kind) return [];
  const names = PROGRAMS.find(([one]) => one === kind)?.[1] ?? [];
  const all = [...names, ...(WHEN_CHOSEN[kind] ?? [])];
  return FOLDERS.flatMap((folder) => programsIn(folder, kind, all));
}

function classifyLinuxDesktopEntry(told: string): BrowserKind | null {
  const entry = told.trim().toLowerCase();
  if (!entry.endsWith(".desktop")) return null;
  return ENTRIES.find(([part]) => entry.includes(part))?.[1] ?? null;
}
