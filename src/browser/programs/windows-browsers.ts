/*
 * Finds Chromium browsers on Windows, as paths under the folders for programs or from the
 * registry's choice for links. For the second way, the chosen handler's identifier leads to its
 * open command, the command to a program, and both together to a kind of browser. That kind then
 * selects the standard paths, which follow the registered program in the result. The parsers work
 * on the text that reg.exe prints and give null where it doesn't fit.
 */
import {
  type BrowserCandidate,
  type BrowserKind,
  type Computer,
  candidate,
} from "./chrome-finder.ts";

const CHOICE = "HKCU\\Software\\Microsoft\\Windows\\Shell\\Associations\\UrlAssociations";

/** Where each browser lies under the folders for programs. */
const STANDARD_PATHS: Record<BrowserKind, string[]> = {
  chrome: ["Chrome", "Chrome Beta", "Chrome Dev", "Chrome SxS"].map(
    (name) => `Google\\${name}\\Application\\chrome.exe`,
  ),
  edge: ["Edge", "Edge Beta", "Edge Dev", "Edge SxS"].map(
    (name) => `Microsoft\\${name}\\Application\\msedge.exe`,
  ),
  brave: ["Brave-Browser", "Brave-Browser-Beta", "Brave-Browser-Nightly"].map(
    (name) => `BraveSoftware\\${name}\\Application\\brave.exe`,
  ),
  vivaldi: ["Vivaldi\\Application\\vivaldi.exe", "Programs\\Vivaldi\\Application\\vivaldi.exe"],
  arc: ["Arc\\Arc.exe"],
  dia: ["Dia\\Application\\dia.exe"],
  chromium: ["Chromium\\Application\\chrome.exe"],
};

/** Tried under each folder in this order when the creator's own browser isn't one of these. */
const USUAL: [BrowserKind, paths: number][] = [
  ["chrome", 1],
  ["edge", 1],
  ["brave", 1],
  ["vivaldi", 2],
  ["arc", 1],
  ["chromium", 1],
];

/** By how the name of a link's handler begins, or its program's name. The first that fits decides. */
const KNOWN: [BrowserKind | null, name: RegExp, program: RegExp][] = [
  [null, /^(firefox|ie\.|safari)/, /^(firefox|iexplore)\.exe$/],
  ["edge", /^msedge/, /^msedge\.exe$/],
  ["brave", /^brave/, /^brave\.exe$/],
  ["vivaldi", /^vivaldi/, /^vivaldi\.exe$/],
  ["arc", /^arc/, /^arc\.exe$/],
  ["dia", /^dia/, /^dia\.exe$/],
];

/**
 * The number beside a kind cuts its list of paths, so of Chrome's four folders the first alone is
 * tried, but both places for Vivaldi.
 */
export function usualWindowsBrowsers(computer: Computer): BrowserCandidate[] {
  return windowsRootsOf(computer).flatMap((root) =>
    USUAL.flatMap(([kind, paths]) =>
      STANDARD_PATHS[kind]
        .slice(0, paths)
        .map((path) => candidate(kind, computer.join(root, path))),
    ),
  );
}

function windowsRootsOf({ env }: Computer): string[] {
  const given = ["PROGRAMFILES", "PROGRAMFILES(X86)", "LOCALAPPDATA"].map((name) =>
    variable(env, name)?.trim(),
  );
  // The fixed folders stand in for variables that aren't set; where both are there, the filter
  // below drops the repeated one.
  const roots = [...given, "C:\\Program Files", "C:\\Program Files (x86)"].filter((one) => !!one);
  // Keeps the first of several spellings, since Windows paths ignore case: C:\PROGRAM FILES and
  // C:\Program Files are one folder.
  const isFirst = (root: string, at: number) =>
    roots.findIndex((one) => one?.toLowerCase() === root.toLowerCase()) === at;
  return roots.filter((root) => root !== undefined).filter(isFirst);
}

/** Where the creator's own browser may be, when Chromium is in it. */
export async function defaultWindowsBrowsers(computer: Computer): Promise<BrowserCandidate[]> {
  const { execCommand, env, join } = computer;
  const ask = async (...query: string[]) =>
    (await execCommand("reg.exe", ["query", ...query])) ?? "";
  const chosen = async (scheme: string) =>
    parseWindowsRegProgId(await ask(`${CHOICE}\\${scheme}\\UserChoice`, "/v", "ProgId"));
  // The choice for http is asked for when the one for https is missing or has an unusable
  // identifier.
  const id = (await chosen("https")) ?? (await chosen("http"));
  if (!id) return [];
  const command = await ask(`HKCR\\${id}\\shell\\open\\command`, "/ve");
  const program = parseWindowsRegOpenCommandExe(command, env);
  const kind = classifyWindowsChromium(id, program, computer);
  if (!kind) return [];
  const paths = windowsRootsOf(computer).flatMap((root) =>
    STANDARD_PATHS[kind].map((path) => join(root, path)),
  );
  // The registered program goes first, as it may lie outside the standard folders.
  return [...(program ? [program] : []), ...paths].map((path) => candidate(kind, path));
}

export function parseWindowsRegProgId(answer: string): string | null {
  const id = /ProgId\s+REG_SZ\s+(.*)/i.exec(answer)?.[1]?.trim() ?? "";
  // The identifier becomes part of the next registry path, so a backslash or a space in it isn't
  // accepted.
  return /^[\w.-]+$/.test(id) ? id : null;
}

export function parseWindowsRegOpenCommandExe(
  answer: string,
  env: NodeJS.ProcessEnv,
): string | null {
  const command = /\b(?:REG_SZ|REG_EXPAND_SZ)\b\s+(.*)/i.exec(answer)?.[1]?.trim() ?? "";
  // A bare command runs to the first .exe that a space or the end follows, so spaces in folders
  // survive: C:\Program Files\Arc\Arc.exe --single gives C:\Program Files\Arc\Arc.exe.
  const [, quoted, bare] = /^(?:"([^"]*\.exe)"|([^"]*?\.exe)(?=\s|$))/i.exec(command) ?? [];
  return expandWindowsEnvVars((quoted ?? bare ?? "").trim(), env) || null;
}

export function expandWindowsEnvVars(text: string, env: NodeJS.ProcessEnv): string {
  // A variable that isn't set stays as written, percent signs included.
  return text.replace(/%([^%]+)%/g, (written, name) => variable(env, name) ?? written);
}

/**
 * Windows ignores case in these names, but a plain object made from the environment doesn't, hence
 * the search.
 */
function variable(env: NodeJS.ProcessEnv, name: string): string | undefined {
  const found = Object.entries(env).find(([one]) => one.toUpperCase() === name.toUpperCase());
  return found?.[1];
}

function classifyWindowsChromium(
  id: string,
  path: string | null,
  { exists, join }: Computer,
): BrowserKind | null {
  const name = id.toLowerCase();
  const place = path?.toLowerCase() ?? "";
  const program = place.split("\\").at(-1) ?? "";
  for (const [kind, names, programs] of KNOWN) {
    // A null kind is an answer as well: it ends the search for Firefox and its like before the
    // checks below.
    if (names.test(name) || programs.test(program)) return kind;
  }
  const isChrome = program === "chrome.exe";
  // Chromium's program is called chrome.exe too, so its folder has to be looked at before that
  // name is taken for Chrome.
  if (name.startsWith("chromium") || (isChrome && place.includes("\\chromium\\"))) {
    return "chromium";
  }
  if (name.startsWith("chrome") || isChrome) return "chrome";
  const libraries = ["chrome_elf.dll", "msedge_elf.dll"];
  // An unknown browser is accepted when one of these libraries lies beside its program.
  const isBuiltOnIt = path && libraries.some((file) => exists(join(path, "..", file)));
  return isBuiltOnIt ? "chromium" : null;
}
