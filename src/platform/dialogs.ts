import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { isVirtual } from "./display.ts";
import { application, folder, userLanguage } from "./identity.ts";
import { logger } from "./log.ts";
import { askOnMac, chooseOnMac } from "./mac-panels.ts";
import { endingWithUs, findProgram } from "./programs.ts";
import { utf8Env } from "./utf8-env.ts";
import { chooseOnWindows, tellOnWindows } from "./windows-panels.ts";

const log = logger("dialogs");

/** The window that a dialog stands before. */
type Parent = { displayId(): Promise<string | undefined> };

export type Question = {
  parent?: Parent | undefined;
  type: "none" | "info" | "question" | "warning" | "error";
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultId: number;
  /** The answer when the box is closed without one. */
  cancelId: number;
  /** Plain buttons on Windows, which else makes links of some. */
  noLink?: boolean;
  /** Closes the box. */
  signal?: AbortSignal;
};

/** Extensions come without their dot. */
export type FileFilter = { name: string; extensions: string[] };

export type OpenRequest = {
  parent?: Parent | undefined;
  files?: boolean;
  folders?: boolean;
  multi?: boolean;
  filters?: FileFilter[];
};

export type SaveRequest = { parent?: Parent | undefined; defaultPath: string; filter?: FileFilter };

/** Systems that have panels for all programs. */
const PANELS: { [platform: string]: typeof chooseOnMac } = {
  darwin: chooseOnMac,
  win32: chooseOnWindows,
};

/** Where something was chosen last. */
let lastFolder: string | undefined;

const system = {
  async messageBox(question: Question): Promise<number> {
    const { message, detail = "", cancelId } = question;
    if (isVirtual()) {
      log.warn(`nobody can answer: ${message}\n${detail}`.trim());
      return cancelId;
    }
    if (findProgram("zenity")) return askWithZenity(question);
    return fallbackBox(question).catch((error) => {
      if (process.platform === "darwin") return askOnMac(question);
      if (process.platform === "win32") return tellOnWindows(question, application.name);
      throw error;
    });
  },

  async openDialog({ parent, files, folders, multi, filters = [] }: OpenRequest) {
    const first = lastFolder ?? folder("videos");
    const kinds = { files: files || !folders, folders: folders ?? false, multi: multi ?? false };
    const paths = await (PANELS[process.platform]?.({
      isSaving: false,
      folder: first,
      filters,
      ...kinds,
    }) ??
      choosePaths(parent, [
        // Else it begins with what was used lately, where no folder can be chosen.
        `--filename=${join(first, "/")}`,
        ...(folders && !files ? ["--directory"] : []),
        ...(multi ? ["--multiple"] : []),
        ...filters.map(filterOption),
      ]));
    if (paths?.[0]) lastFolder = dirname(paths[0]);
    return paths;
  },

  async saveDialog({ parent, defaultPath, filter }: SaveRequest): Promise<string | undefined> {
    const { extensions = [] } = filter ?? {};
    const [place, name] = [dirname(defaultPath), basename(defaultPath)];
    const filters = filter ? [filter] : [];
    const paths = await (PANELS[process.platform]?.({
      isSaving: true,
      folder: place,
      name,
      filters,
    }) ??
      choosePaths(parent, [
        "--save",
        "--confirm-overwrite",
        `--filename=${defaultPath}`,
        ...(filter ? [filterOption(filter)] : []),
      ]));
    const path = paths?.[0];
    const isKnown = extensions.some((one) => path?.toLowerCase().endsWith(`.${one}`));
    if (!path || extensions.length === 0 || isKnown) return path;
    // Who writes another name may leave the extension out, by which programs know the file.
    const whole = `${path}.${extensions[0]}`;
    const isTaken = existsSync(whole); // nobody was asked about that one
    return isTaken ? system.saveDialog({ parent, defaultPath: whole, filter }) : whole;
  },
};

let current = system;

/** Asks the user and gives the index of the chosen button. */
export function messageBox(question: Question): Promise<number> {
  return current.messageBox(question);
}

/** Lets the user choose files or folders; gives nothing when they cancel. */
export function openDialog(request: OpenRequest): Promise<string[] | undefined> {
  return current.openDialog(request);
}

/** Lets the user choose where to save; gives nothing when they cancel. */
export function saveDialog(request: SaveRequest): Promise<string | undefined> {
  return current.saveDialog(request);
}

/** Answers in the user's place, for tests. Gives what brings the real dialogs back. */
export function replaceDialogs(others: Partial<typeof system>): () => void {
  const before = current;
  current = { ...current, ...others };
  return () => {
    current = before;
  };
}

let fallbackBox = async ({ message }: Question): Promise<number> => {
  throw new Error(`there is no program here to ask with (install zenity): ${message}`);
};

/** Sets what asks where the system has no message boxes for us. */
export function setFallbackBox(box: typeof fallbackBox) {
  fallbackBox = box;
}

async function askWithZenity(question: Question): Promise<number> {
  const { type, title, message, detail, buttons, defaultId, cancelId, signal } = question;
  const ids = [...buttons.keys()];
  // Enter presses either the first or the cancelling button, so the default one is made the first.
  const okId = defaultId === cancelId ? (ids.find((id) => id !== cancelId) ?? 0) : defaultId;
  const extraIds = ids.filter((id) => id !== okId && id !== cancelId);
  const label = (id: number) => buttons[id]?.replaceAll("_", "__"); // one alone marks a short cut
  const { code, printed } = await zenity(
    question.parent,
    [
      buttons.length > 1 ? "--question" : "--info",
      "--no-markup",
      `--icon-name=dialog-${type === "none" || type === "info" ? "information" : type}`,
      `--title=${title ?? application.name}`,
      `--text=${inLines(detail ? `${message}\n\n${detail}` : message)}`,
      `--ok-label=${label(okId)}`,
      ...(buttons.length > 1 ? [`--cancel-label=${label(cancelId)}`] : []),
      ...(buttons.length > 1 && defaultId === cancelId ? ["--default-cancel"] : []),
      ...extraIds.map((id) => `--extra-button=${label(id)}`),
    ],
    signal,
  );
  if (code === 0) return okId;
  return extraIds.find((id) => label(id) === printed) ?? cancelId;
}

/** A line as long as a paragraph would make the box as wide as the screen. */
function inLines(paragraphs: string): string {
  return paragraphs.replaceAll(/(.{60,}?) /g, "$1\n");
}

async function choosePaths(
  parent: Parent | undefined,
  options: string[],
): Promise<string[] | undefined> {
  if (isVirtual()) {
    log.warn("nobody can choose a file on a virtual display: taken as cancelled");
    return;
  }
  if (!findProgram("zenity")) throw new Error("choosing files needs zenity: install it first");
  // A path may hold any character, but never two of these in a row.
  const { code, printed } = await zenity(parent, [
    "--file-selection",
    `--title=${application.name}`,
    "--separator=//",
    ...options,
  ]);
  return code === 0 ? printed.split("//") : undefined;
}

function filterOption({ name, extensions }: FileFilter): string {
  const patterns = extensions.flatMap((extension) => {
    const safe = extension.replaceAll(/[^\p{L}\p{N}_-]/gu, "?");
    return [`*.${safe.toLowerCase()}`, `*.${safe.toUpperCase()}`];
  });
  return `--file-filter=${name} | ${patterns.join(" ")}`;
}

async function zenity(parent: Parent | undefined, args: string[], signal?: AbortSignal) {
  // Else it may open behind the window.
  const id = await parent?.displayId().catch(() => undefined);
  const before = id ? ["--modal", `--attach=${id}`] : [];
  const child = spawn(...endingWithUs("zenity", [...args, ...before]), {
    env: await shownEnv(),
    signal,
    stdio: ["ignore", "pipe", "ignore"],
  });
  child.on("error", () => {}); // "close" follows
  const closed = new Promise<number | null>((resolve) => child.on("close", resolve));
  const [code, printed] = await Promise.all([closed, text(child.stdout)]);
  const isAnswer = code === 0 || code === 1 || signal?.aborted;
  if (!isAnswer) throw new Error(`zenity, which asks the user, failed (exit code ${code})`);
  return { code, printed: printed.replace(/\n$/, "") };
}

/** What lets zenity speak the user's language. */
async function shownEnv(): Promise<NodeJS.ProcessEnv> {
  const { language, region } = userLanguage();
  return { ...process.env, LANGUAGE: `${language}_${region}`, ...(await utf8Env()) };
}
