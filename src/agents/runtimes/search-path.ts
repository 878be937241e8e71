import { access, constants, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { ask } from "./commands.ts";

const START = "__TAVREN_PATH_START__";
const END = "__TAVREN_PATH_END__";
const TELL_PATH = `printf '\\n%s%s%s\\n' '${START}' "$PATH" '${END}'`;
/** How agents reach their services, by which keys and proxies. */
const FOR_AGENTS =
  /^((?:ANTHROPIC|CLAUDE_CODE|OPENAI|AWS)_\w+|CLOUD_ML_REGION|\w+_API_KEY|(?:https?|all|no)_proxy|(?:HTTPS?|ALL|NO)_PROXY)=(.+)$/gm;
const PROBES = [
  { flags: "-ilc", timeoutMs: 4000 },
  { flags: "-lc", timeoutMs: 2000 },
];

let known: Promise<string> | undefined;
let variables: Record<string, string> = {};

/** The search path of the creator's own terminal. An application started from a menu gets less. */
export function resolveLoginPath(): Promise<string> {
  known ??= findLoginPath();
  return known;
}

/** What else that terminal has for agents, as far as the search path was found in it. */
export const loginVariables = () => variables;

export function resetLoginPathCache() {
  known = undefined;
}

async function findLoginPath(): Promise<string> {
  const folders = wellKnownBinDirs(homedir(), process.env).join(delimiter);
  const fallback = mergePath(process.env.PATH ?? "", folders);
  if (process.platform === "win32") return fallback;
  const shell = process.env.SHELL || "/bin/zsh";
  for (const { flags, timeoutMs } of PROBES) {
    const { code, stdout } = await ask(
      shell,
      [flags, `${TELL_PATH}; /usr/bin/env || true`],
      process.env,
      timeoutMs,
    );
    const told = code === 0 && pathIn(stdout);
    if (!told) continue;
    const own = stdout.slice(stdout.lastIndexOf(END)).matchAll(FOR_AGENTS);
    variables = Object.fromEntries(Array.from(own, ([, name, value]) => [name, value]));
    // Keys for the makers' own services are mostly there for scripts: agents would take them for each request, which
    // is paid then, and no longer the creator's subscription.
    for (const maker of ["ANTHROPIC", "OPENAI", "GEMINI", "GOOGLE"]) {
      if (!variables[`${maker}_BASE_URL`]) delete variables[`${maker}_API_KEY`];
    }
    return mergePath(told, fallback);
  }
  return fallback;
}

/** Start-up files of the shell may print anything before. */
function pathIn(output: string): string {
  const start = output.lastIndexOf(START);
  const end = output.indexOf(END, start);
  return start < 0 || end < 0 ? "" : output.slice(start + START.length, end).trim();
}

/** Where command-line tools get installed. */
export function wellKnownBinDirs(home: string, env: NodeJS.ProcessEnv): string[] {
  const inHome = [
    ".local/bin",
    "Library/pnpm",
    ".local/share/pnpm",
    ".antigravity/antigravity/bin",
    ".npm-global/bin",
    ".bun/bin",
    ".deno/bin",
    ".cargo/bin",
    ".volta/bin",
    ".asdf/shims",
    ".local/share/mise/shims",
  ];
  const onWindows = process.platform === "win32";
  return [
    env.PNPM_HOME,
    env.NPM_CONFIG_PREFIX && join(env.NPM_CONFIG_PREFIX, "bin"),
    ...inHome.map((folder) => join(home, folder)),
    "/opt/homebrew/bin",
    "/opt/homebrew/sbin",
    "/usr/local/bin",
    onWindows && env.APPDATA && join(env.APPDATA, "npm"),
    onWindows && env.LOCALAPPDATA && join(env.LOCALAPPDATA, "pnpm"),
  ].filter((folder) => typeof folder === "string" && folder !== "") as string[];
}

/** Both search paths in one, each folder where it first stands. */
export function mergePath(primary: string, extra: string): string {
  const folders = [primary, extra].flatMap((path) => path.split(delimiter)).filter(Boolean);
  return [...new Set(folders)].join(delimiter);
}

/** The full path of a program, null when no folder of the search path has it. */
export async function findOnPath(name: string, searchPath: string): Promise<string | null> {
  const names = process.platform === "win32" ? [`${name}.exe`, `${name}.cmd`, name] : [name];
  for (const folder of searchPath.split(delimiter).filter(Boolean)) {
    for (const file of names.map((one) => join(folder, one))) {
      if (await isProgram(file)) return file;
    }
  }
  return null;
}

async function isProgram(file: string): Promise<boolean> {
  try {
    await access(file, constants.X_OK);
    return (await stat(file)).isFile(); // a folder may be "executable" too
  } catch {
    return false;
  }
}
