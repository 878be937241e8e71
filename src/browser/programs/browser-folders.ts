/*
 * Works out in which folders a browser may keep its user's data, most specific first. The kind of
 * browser picks an entry from the table of the platform, and words in the program's path pick the
 * folder of a channel, such as a beta. `foldersOf` then puts these below the root that the
 * platform uses for such data. Nothing checks that the folders exist.
 */
import {
  type BrowserCandidate,
  type BrowserKind,
  type ChromeFinder,
  type Computer,
  computerOf,
} from "./chrome-finder.ts";
import { findSystemChrome } from "./find-chrome.ts";

/** Further folders of a browser, by words in its program's path: of these the first counts. */
type Channels = [word: string, folder: string][];
/**
 * The folders in `always` are given in any case, after that of a channel.
 */
type Folders = { channels?: Channels; always: string[] };

/**
 * Below "Library/Application Support". The words are in lower case because the path is lowered
 * before they are looked for.
 */
const MAC: Record<BrowserKind, Folders> = {
  chrome: {
    channels: [
      ["canary", "Google/Chrome Canary"],
      ["beta", "Google/Chrome Beta"],
      ["dev", "Google/Chrome Dev"],
    ],
    always: ["Google/Chrome"],
  },
  edge: {
    channels: [
      ["canary", "Microsoft Edge Canary"],
      ["dev", "Microsoft Edge Dev"],
      ["beta", "Microsoft Edge Beta"],
    ],
    always: ["Microsoft Edge"],
  },
  brave: {
    channels: [
      ["nightly", "BraveSoftware/Brave-Browser-Nightly"],
      ["beta", "BraveSoftware/Brave-Browser-Beta"],
    ],
    always: ["BraveSoftware/Brave-Browser"],
  },
  vivaldi: { channels: [["snapshot", "Vivaldi Snapshot"]], always: ["Vivaldi"] },
  arc: { always: ["Arc/User Data"] },
  dia: { always: ["Dia/User Data", "Dia"] },
  chromium: { always: ["Chromium"] },
};

/** Browsers that keep their things apart, though they count as Chromium. Here each word counts. */
const MAC_CHROMIUMS: Channels = [
  ["doubaowork", "DoubaoWork Browser"],
  ["doubao", "Doubao Browser"],
  ["helium", "net.imput.helium"],
  ["comet", "Comet"],
];

/**
 * Here "User Data" is added to each folder later, so it must not stand in the table.
 */
const WINDOWS: Record<BrowserKind, Folders> = {
  chrome: {
    channels: [
      ["chrome sxs", "Google\\Chrome SxS"],
      ["chrome beta", "Google\\Chrome Beta"],
      ["chrome dev", "Google\\Chrome Dev"],
    ],
    always: ["Google\\Chrome"],
  },
  edge: {
    channels: [
      ["edge sxs", "Microsoft\\Edge SxS"],
      ["edge dev", "Microsoft\\Edge Dev"],
      ["edge beta", "Microsoft\\Edge Beta"],
    ],
    always: ["Microsoft\\Edge"],
  },
  brave: {
    channels: [
      ["nightly", "BraveSoftware\\Brave-Browser-Nightly"],
      ["beta", "BraveSoftware\\Brave-Browser-Beta"],
    ],
    always: ["BraveSoftware\\Brave-Browser"],
  },
  vivaldi: { always: ["Vivaldi"] },
  arc: { always: ["Arc"] },
  dia: { always: ["Dia"] },
  chromium: { always: ["Chromium"] },
};

/**
 * Without channels, so the program's path makes no difference. An empty list means that no folder
 * is known, and the result is empty too.
 */
const LINUX: Record<BrowserKind, Folders> = {
  chrome: { always: ["google-chrome"] },
  edge: { always: ["microsoft-edge"] },
  brave: { always: ["BraveSoftware/Brave-Browser"] },
  vivaldi: { always: ["vivaldi"] },
  arc: { always: [] },
  dia: { always: [] },
  chromium: { always: ["chromium"] },
};

/** Where a browser keeps its user's things; without one, the browser that is found first. */
export async function defaultBrowserUserDataDirs(
  browser?: BrowserCandidate | null,
  finder: ChromeFinder = {},
): Promise<string[]> {
  // Null and undefined both start the search. When that finds nothing either, the result is an
  // empty list and no error.
  const found = browser ?? (await findSystemChrome(finder));
  return found ? foldersOf(found, computerOf(finder)) : [];
}

function foldersOf({ kind, executablePath }: BrowserCandidate, computer: Computer): string[] {
  const { platform, env, homeDir, join } = computer;
  const program = executablePath.toLowerCase();
  const isMeant = ([word]: [string, string]) => program.includes(word);
  // A Mac's "/Applications/Google Chrome Beta.app/…" contains "beta", so "Google/Chrome Beta"
  // comes first and "Google/Chrome" second.
  const named = ({ channels = [], always }: Folders) => {
    const channel = channels.find(isMeant)?.[1];
    return channel ? [channel, ...always] : always;
  };
  if (platform === "darwin") {
    // Several may match: a path with "doubaowork" contains "doubao" as well, and gives both
    // folders, in the table's order. The plain "Chromium" folder still follows.
    const apart = kind === "chromium" ? MAC_CHROMIUMS.filter(isMeant) : [];
    const folders = [...apart.map(([, folder]) => folder), ...named(MAC[kind])];
    return folders.map((folder) => join(homeDir, "Library/Application Support", folder));
  }
  if (platform === "win32") {
    // A variable that is set but blank counts as missing, hence `||` and not `??`.
    const root = env.LOCALAPPDATA?.trim() || join(homeDir, "AppData\\Local");
    return named(WINDOWS[kind]).map((folder) => join(root, folder, "User Data"));
  }
  // Every platform other than macOS and Windows ends up here.
  const root = env.XDG_CONFIG_HOME?.trim() || join(homeDir, ".config");
  return named(LINUX[kind]).map((folder) => join(root, folder));
}
