/*
 * Finds Chromium browsers on a Mac, either from a fixed list of usual ones or from the system's
 * own setting for links. The setting gives a lower-case bundle identifier. A known identifier
 * leads to the usual application folders first and to a Spotlight search after that; an unknown
 * one is searched for at once, and what turns up must show Chromium's parts inside before it
 * counts. Identifiers are compared in lower case throughout, so the table's keys, the prefixes and
 * the parsed setting have to stay that way.
 */
import { readdir } from "node:fs/promises";
import { z } from "zod";
import { parse } from "../../platform/files/read-files.ts";
import {
  type BrowserCandidate,
  type BrowserKind,
  type Computer,
  candidate,
} from "./chrome-finder.ts";

type MacBrowser = {
  kind: BrowserKind;
  /**
   * Keeps its capitals, because the search for a known browser compares them exactly.
   */
  canonicalBundleId: string;
  appName: string;
  binName: string;
};

/**
 * Makes one entry of the table, keyed by the lower-case identifier. The bundle is named after its
 * program unless told otherwise: "Arc" gives Arc.app, while a browser nested in another
 * application passes the whole path below the applications folder.
 */
const browser = (
  kind: BrowserKind,
  canonicalBundleId: string,
  binName: string,
  appName = `${binName}.app`,
): [string, MacBrowser] => [
  canonicalBundleId.toLowerCase(),
  { kind, canonicalBundleId, appName, binName },
];

/** Known browsers by their identifiers, which the system tells in lower case. */
export const MAC_CHROMIUM_BUNDLES = new Map([
  browser("chrome", "com.google.Chrome", "Google Chrome"),
  browser("chrome", "com.google.Chrome.canary", "Google Chrome Canary"),
  browser("chrome", "com.google.Chrome.beta", "Google Chrome Beta"),
  browser("chrome", "com.google.Chrome.dev", "Google Chrome Dev"),
  browser("edge", "com.microsoft.edgemac", "Microsoft Edge"),
  browser("edge", "com.microsoft.edgemac.Beta", "Microsoft Edge Beta"),
  browser("edge", "com.microsoft.edgemac.Dev", "Microsoft Edge Dev"),
  browser("edge", "com.microsoft.edgemac.Canary", "Microsoft Edge Canary"),
  browser("brave", "com.brave.Browser", "Brave Browser"),
  browser("brave", "com.brave.Browser.beta", "Brave Browser Beta"),
  browser("brave", "com.brave.Browser.nightly", "Brave Browser Nightly"),
  browser("vivaldi", "com.vivaldi.Vivaldi", "Vivaldi"),
  browser("vivaldi", "com.vivaldi.Vivaldi.snapshot", "Vivaldi Snapshot"),
  browser("arc", "company.thebrowser.Browser", "Arc"),
  browser("dia", "company.thebrowser.dia", "Dia"),
  browser("chromium", "org.chromium.Chromium", "Chromium"),
  browser(
    "chromium",
    "com.work.pc.doubao.browser",
    "DoubaoWork Browser",
    "DoubaoWork.app/Contents/Helpers/DoubaoWork Browser.app",
  ),
  browser("chromium", "com.bytedance.doubao.browser", "Doubao Browser"),
  browser("chromium", "net.imput.helium", "Helium"),
  browser("chromium", "ai.perplexity.comet", "Comet"),
]);

/**
 * Compared with the start of a lower-case identifier. Without a dot at its end a prefix covers
 * longer names as well: com.apple.safari also fits com.apple.safaritechnologypreview.
 */
const NON_CHROMIUM_MAC_BUNDLE_PREFIXES = [
  "com.apple.safari",
  "org.mozilla.",
  "org.webkit.",
  "app.zen-browser.",
  "org.waterfoxproject.",
  "io.gitlab.librewolf",
  "com.kagi.",
];

/** Tried in this order when the creator's own browser isn't one of these. */
const USUAL = [
  "com.google.chrome",
  "com.microsoft.edgemac",
  "com.brave.browser",
  "com.vivaldi.vivaldi",
  "company.thebrowser.browser",
  "company.thebrowser.dia",
  "org.chromium.chromium",
  "com.google.chrome.canary",
];

/** Other applications are made with Chromium's parts, too, and are no browsers. */
const SHELL_FRAMEWORK = /^electron framework\.framework$/i;

/**
 * The shared folder goes before the creator's own, and candidates keep that order.
 */
const roots = ({ homeDir, join }: Computer) => ["/Applications", join(homeDir, "Applications")];
/**
 * A search that gave nothing becomes an empty list, and lines that aren't application bundles are
 * dropped.
 */
const appsIn = (found: string | null) =>
  (found ?? "")
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line.endsWith(".app"));

function programIn(root: string, { kind, appName, binName }: MacBrowser, { join }: Computer) {
  return candidate(kind, join(root, appName, "Contents/MacOS", binName));
}

/**
 * Goes through the whole list in the shared folder before it turns to the home folder, so a less
 * usual browser there comes ahead of Chrome at home.
 */
export function usualMacBrowsers(computer: Computer): BrowserCandidate[] {
  return roots(computer).flatMap((root) =>
    USUAL.flatMap((id) => {
      const known = MAC_CHROMIUM_BUNDLES.get(id);
      return known ? [programIn(root, known, computer)] : [];
    }),
  );
}

/** Where the creator's own browser may be, when Chromium is in it. */
export async function defaultMacBrowsers(computer: Computer): Promise<BrowserCandidate[]> {
  const { homeDir, join, execCommand, exists } = computer;
  const settings = join(
    homeDir,
    "Library/Preferences/com.apple.LaunchServices/com.apple.launchservices.secure.plist",
  );
  // The settings are a property list; plutil writes them to standard output as JSON, which can be
  // parsed here.
  const told = await execCommand("plutil", ["-convert", "json", "-o", "-", settings]);
  const id = parseMacLaunchServicesDefaultBrowser(told ?? "");
  if (!id) return [];
  const known = MAC_CHROMIUM_BUNDLES.get(id);
  if (known) {
    const usual = roots(computer).map((root) => programIn(root, known, computer));
    // One hit is enough to spare the search. Both paths are returned then, also the one that isn't
    // there.
    if (usual.some(({ executablePath }) => exists(executablePath))) return usual;
    const query = `kMDItemCFBundleIdentifier == "${known.canonicalBundleId}"`;
    const elsewhere = appsIn(await execCommand("mdfind", [query])).map((app) =>
      candidate(known.kind, join(app, "Contents/MacOS", known.binName)),
    );
    // What the search found goes ahead of the usual paths, with its last hit first.
    return [...elsewhere.reverse(), ...usual];
  }
  // The identifier goes between quotes into the query below, so one with a quote or a space in it
  // would change what is asked.
  if (isNonChromiumMacBundle(id) || !/^[a-z0-9._-]+$/i.test(id)) return [];
  // The [c] makes the comparison ignore case, which is needed because the identifier has lost its
  // capitals by now.
  const query = `kMDItemCFBundleIdentifier ==[c] "${id}"`;
  const apps = appsIn(await execCommand("mdfind", [query]));
  const probed = await Promise.all(apps.map((app) => probeCustomMacChromiumApp(app, computer)));
  return probed.filter((found) => found !== null);
}

const isNonChromiumMacBundle = (id: string) =>
  NON_CHROMIUM_MAC_BUNDLE_PREFIXES.some((prefix) => id.startsWith(prefix));

const LaunchServices = z.object({ LSHandlers: z.array(z.record(z.string(), z.unknown())) });

/** The identifier of the browser that opens links. */
export function parseMacLaunchServicesDefaultBrowser(text: string): string | null {
  // Text of another shape leaves data undefined; the list of handlers is then empty and the answer
  // null.
  const { data } = LaunchServices.safeParse(parse(text));
  const handlers = (data?.LSHandlers ?? []).flatMap((handler) => {
    const roles = [handler.LSHandlerRoleAll, handler.LSHandlerRoleViewer];
    // A dash stands in a role that names no application. With "-" for all roles and
    // com.google.Chrome for the viewer, the result is com.google.chrome.
    const role = roles.map(plain).find((name) => name && name !== "-");
    const changed = handler.LSHandlerModificationDate;
    // A handler without a date counts as the oldest, so a dated one for the same scheme wins.
    return role ? [{ handler, role, changed: typeof changed === "number" ? changed : 0 }] : [];
  });
  const opens = [
    ({ LSHandlerURLScheme: scheme }: Record<string, unknown>) => scheme === "https",
    ({ LSHandlerURLScheme: scheme }: Record<string, unknown>) => scheme === "http",
    ({ LSHandlerContentType: type }: Record<string, unknown>) =>
      ["public.html", "public.xhtml"].includes(plain(type)),
  ];
  // The order of the tests matters more than the dates: a handler for https beats a newer one for
  // http, and web page types are asked last.
  for (const isMeant of opens) {
    const found = handlers.filter(({ handler }) => isMeant(handler));
    const [newest] = found.sort((a, b) => b.changed - a.changed);
    if (newest) return newest.role;
  }
  return null;
}

const plain = (value: unknown) => (typeof value === "string" ? value.trim().toLowerCase() : "");

/** A browser that isn't known, by what lies in it. */
async function probeCustomMacChromiumApp(
  app: string,
  { join, exists, execCommand }: Computer,
): Promise<BrowserCandidate | null> {
  const folder = join(app, "Contents/Frameworks");
  // A bundle without this folder, or one that can't be read, can still pass by its own Helpers
  // folder.
  const frameworks = await readdir(folder).catch(() => []);
  if (frameworks.some((name) => SHELL_FRAMEWORK.test(name))) return null;
  const helpers = [
    join(app, "Contents/Helpers"),
    ...frameworks
      .filter((name) => name.endsWith(".framework"))
      .flatMap((name) =>
        ["Helpers", "Versions/Current/Helpers"].map((at) => join(folder, name, at)),
      ),
  ];
  // Chromium's crash handler is the sign that is looked for, in the bundle's own helpers and in
  // those of its frameworks, with or without a version folder between.
  if (!helpers.some((at) => exists(join(at, "chrome_crashpad_handler")))) return null;
  const description = join(app, "Contents/Info.plist");
  const told = await execCommand("plutil", ["-convert", "json", "-o", "-", description]);
  // The bundle's name needn't be its program's name, so the program is read from its description.
  const { data } = z.object({ CFBundleExecutable: z.string() }).safeParse(parse(told));
  const program = data?.CFBundleExecutable.trim();
  return program ? candidate("chromium", join(app, "Contents/MacOS", program)) : null;
}
