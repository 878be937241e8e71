import { readdirSync, readFileSync, rmSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, isAbsolute, join } from "node:path";
import { fileURLToPath } from "node:url";

const APPLICATION_FOLDER = dirname(dirname(dirname(fileURLToPath(import.meta.url))));

type Package = { productName: string; version: string; packaged?: boolean };
const described: Package = JSON.parse(
  readFileSync(join(APPLICATION_FOLDER, "package.json"), "utf8"),
);

/** What the application is. A packaged build says so in its package file. */
export const application = {
  name: described.productName,
  version: described.version,
  isPackaged: described.packaged === true,
  /** The colour of its windows until their pages have painted. */
  background: "#0c0c0e",
};

let macLocale: string | undefined;

/** The language tag that the system asks programs to speak, such as "en-US". */
export function systemLocale(): string {
  if (process.platform === "darwin") {
    macLocale ??= firstLanguageOfMac();
    if (macLocale) return macLocale;
  }
  if (process.platform !== "linux") return Intl.DateTimeFormat().resolvedOptions().locale;
  // `Intl` takes a variable that is there but empty for a language of its own.
  const { LANGUAGE = "", LC_ALL, LC_MESSAGES, LANG } = process.env;
  const [locale = ""] = (LC_ALL || LC_MESSAGES || LANG || "").split(/[.@]/);
  // Desktops name a language apart where their dates and figures are those of another one.
  const [apart = ""] = LANGUAGE.split(/[.@:]/);
  const isPlain = /^(C|POSIX)?$/.test(locale);
  const named = isPlain || locale.startsWith(apart) ? locale : apart;
  try {
    const [tag] = Intl.getCanonicalLocales(named.replaceAll("_", "-"));
    return tag && tag !== "posix" ? tag : "en-US";
  } catch {
    return "en-US"; // such as "C"
  }
}

/** `Intl` goes by variables there, which programs that are opened from the Dock don't have. */
function firstLanguageOfMac(): string {
  const { execFileSync } = process.getBuiltinModule("node:child_process"); // loaded only where it is needed
  try {
    const listed = execFileSync("defaults", ["read", "-g", "AppleLanguages"], { encoding: "utf8" });
    return /[\w-]+/.exec(listed)?.[0] ?? "";
  } catch {
    return "";
  }
}

let chosenLanguage: () => string | undefined = () => undefined;

/** Sets what tells the language that the user has chosen here, where the system speaks another. */
export function setChosenLanguage(choice: typeof chosenLanguage) {
  chosenLanguage = choice;
}

/** The language and country of the user, as other programs and sites are told them: "es" and "MX". */
export function userLanguage(): { language: string; region: string } {
  const tag = chosenLanguage() ?? systemLocale();
  const { language, region = "" } = new Intl.Locale(tag).maximize();
  return { language, region };
}

/** In what older files and sites of the user's country are written, which don't say so themselves. */
export function olderCharset(): string | undefined {
  const { language, region } = userLanguage();
  const chinese = ["TW", "HK", "MO"].includes(region) ? "Big5" : "GBK";
  return { zh: chinese, ja: "Shift_JIS", ko: "EUC-KR" }[language];
}

export type FolderName =
  | "application"
  | "resources"
  | "userData"
  | "caches"
  | "logs"
  | "home"
  | "temp"
  | "videos"
  | "downloads";

/** Where the application and its user keep things. The folder may not exist yet. */
export function folder(name: FolderName): string {
  switch (name) {
    case "application":
      return APPLICATION_FOLDER;
    case "resources":
      return join(APPLICATION_FOLDER, "resources");
    case "userData":
      return join(settingsFolder(), application.name);
    case "caches":
      return cachesFolder();
    case "logs":
      return join(settingsFolder(), application.name, "logs");
    case "home":
      return homedir();
    case "temp":
      return tmpdir();
    case "videos":
      return userFolder("VIDEOS", process.platform === "darwin" ? "Movies" : "Videos");
    case "downloads":
      return userFolder("DOWNLOAD", "Downloads");
  }
}

function settingsFolder(): string {
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support");
  if (process.platform === "win32") {
    return process.env.APPDATA || join(homedir(), "AppData", "Roaming");
  }
  const named = process.env.XDG_CONFIG_HOME;
  return named && isAbsolute(named) ? named : join(homedir(), ".config");
}

/** Of all applications. */
function cachesFolder(): string {
  if (process.platform === "darwin") return join(homedir(), "Library", "Caches");
  if (process.platform === "win32") return settingsFolder();
  const named = process.env.XDG_CACHE_HOME;
  return named && isAbsolute(named) ? named : join(homedir(), ".cache");
}

/** What Windows calls the folders that its users may move, to a larger disk or into a cloud. */
const SHELL_FOLDERS: Record<string, string> = {
  VIDEOS: '"My Video"=',
  DOWNLOAD: '"{374DE290-123F-4565-9164-39C4925E467B}"=',
};
const movedFolders = new Map<string, string | undefined>();

function movedFolder(key: string): string | undefined {
  if (!movedFolders.has(key)) movedFolders.set(key, fromRegistry(SHELL_FOLDERS[key] ?? ""));
  return movedFolders.get(key);
}

/** What was moved may leave an empty folder behind. */
function isLeft(folder: string): boolean {
  try {
    return readdirSync(folder).every((name) => name === "desktop.ini");
  } catch {
    return true;
  }
}

/** By a file, as what the program prints lacks many letters. */
function fromRegistry(name: string): string | undefined {
  const { execFileSync } = process.getBuiltinModule("node:child_process");
  const place = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Explorer\Shell Folders`;
  const file = join(tmpdir(), `folders-${process.pid}.reg`);
  try {
    const quietly = { stdio: "ignore", windowsHide: true } as const;
    execFileSync("reg", ["export", place, file, "/y"], quietly);
    const lines = readFileSync(file, "utf16le").split(/\r?\n/);
    const line = lines.find((one) => one.startsWith(name));
    return line && JSON.parse(line.slice(name.length));
  } catch {
    return; // then it is taken to be where it usually is
  } finally {
    rmSync(file, { force: true });
  }
}

/** Linux desktops may name these folders in the user's language or put them elsewhere. */
function userFolder(key: string, usual: string): string {
  const fallback = join(homedir(), usual);
  if (process.platform === "win32" && isLeft(fallback)) return movedFolder(key) ?? fallback;
  if (process.platform !== "linux") return fallback;
  try {
    const text = readFileSync(join(settingsFolder(), "user-dirs.dirs"), "utf8");
    const value = new RegExp(`^XDG_${key}_DIR="(.*)"$`, "m").exec(text)?.[1];
    const path = value?.replace(/^\$HOME(?=\/|$)/, homedir);
    return path && isAbsolute(path) && path !== homedir() ? path : fallback;
  } catch {
    return fallback;
  }
}
