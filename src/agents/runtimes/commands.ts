import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import { stat } from "node:fs/promises";
import { eachLogLine } from "../../platform/log-lines.ts";
import { ProgramFamily } from "../../platform/program-family.ts";
import type { LoginCommand } from "./records.ts";

const PROBE_TIMEOUT_MS = 8000;
const LOGIN_TIMEOUT_MS = 10 * 60_000;
export const KILL_GRACE_MS = 3000;
const KEPT_OUTPUT_CHARS = 2000;
const MAX_ANSWER_CHARS = 1_000_000;
/** What a program left running may hold its output open for ever. */
const LAST_WORDS_MS = 200;

type Env = Record<string, string | undefined>;

export type SpawnCommand = { file: string; args: string[]; windowsVerbatimArguments: boolean };
export type VersionProbe = { ok: true; version: string } | { ok: false; error: string };

export function cancelledError(what = "operation"): Error {
  const error = new Error(`${what} was cancelled`);
  return Object.assign(error, { name: "AbortError", code: "ABORT_ERR" });
}

const withCarets = (text: string) => text.replaceAll(/[()!^"%<>&|;, ]/g, "^$&");
const onOneLine = (text: string) => text.replaceAll(/[\r\n\0]/g, " ");

export function escapeWinCmdCommand(command: string): string {
  return withCarets(onOneLine(command));
}

export function escapeWinCmdArg(argument: string, doubleEscapeMetaChars = true): string {
  const inner = onOneLine(argument)
    .replaceAll(/(\\*)"/g, '$1$1\\"')
    .replace(/(\\+)$/, "$1$1");
  const quoted = withCarets(`"${inner}"`);
  return doubleEscapeMetaChars ? withCarets(quoted) : quoted;
}

/** Windows can't start a command script itself: its interpreter runs it, and reads it twice. */
export function resolveSpawnCommand(
  program: string,
  args: string[],
  env: Env,
  platform: string = process.platform,
): SpawnCommand {
  if (platform !== "win32" || !/\.(cmd|bat)$/i.test(program)) {
    return { file: program, args: [...args], windowsVerbatimArguments: false };
  }
  const interpreter = env.ComSpec || env.COMSPEC || process.env.ComSpec || "cmd.exe";
  const quoted = args.map((argument) => escapeWinCmdArg(argument));
  const line = [escapeWinCmdCommand(program), ...quoted].join(" ");
  const given = ["/d", "/s", "/c", `"${line}"`];
  return { file: interpreter, args: given, windowsVerbatimArguments: true };
}

/** Starts a program without a window and away from the terminal. Its family can be ended whole. */
export function startProgram(
  program: string,
  args: string[],
  options: SpawnOptions & { env: Env },
): { child: ChildProcess; family: ProgramFamily } {
  const { file, windowsVerbatimArguments, ...command } = resolveSpawnCommand(
    program,
    args,
    options.env,
  );
  const family = new ProgramFamily();
  const child = spawn(file, command.args, {
    ...options,
    env: family.env(options.env),
    windowsVerbatimArguments,
    windowsHide: true,
    detached: process.platform !== "win32",
  });
  family.leader = child;
  return { child, family };
}

/** A program's exit code, once it has said its last. Null when a signal ended it. */
function endOf(child: ChildProcess): Promise<number | null> {
  return new Promise((resolve, reject) => {
    child.on("error", reject);
    child.on("close", resolve);
    child.on("exit", (code) => setTimeout(resolve, LAST_WORDS_MS, code).unref());
  });
}

/** What is being asked. Nobody waits for it any longer when this process ends. */
const asked = new Set<ProgramFamily>();
process.on("exit", () => {
  for (const family of asked) family.kill();
});

type Answer = { code: number | null; stdout: string; stderr: string; fault: string };

/** Runs a program for what it prints. Whatever goes wrong is an answer too. */
export async function ask(
  program: string,
  args: string[],
  env: Env,
  timeoutMs: number,
): Promise<Answer> {
  const answer: Answer = { code: null, stdout: "", stderr: "", fault: "" };
  try {
    const { child, family } = startProgram(program, args, {
      env,
      stdio: ["ignore", "pipe", "pipe"],
    });
    asked.add(family);
    for (const name of ["stdout", "stderr"] as const) {
      child[name]?.setEncoding("utf8").on("data", (text: string) => {
        if (answer[name].length < MAX_ANSWER_CHARS) answer[name] += text;
      });
    }
    const timer = setTimeout(() => {
      answer.fault = `${program} did not answer in time`;
      family.kill();
    }, timeoutMs);
    const code = await endOf(child).finally(() => {
      clearTimeout(timer);
      asked.delete(family);
    });
    child.stdout?.destroy();
    child.stderr?.destroy();
    if (answer.fault) return answer;
    if (code !== 0) answer.fault = `${program} exited with code ${code ?? "signal"}`;
    return { ...answer, code };
  } catch (error) {
    return { ...answer, fault: (error as Error).message };
  }
}

/** A yes or no from a program's exit code, null when it gave none. */
export async function askCli(
  program: string,
  args: string[],
  env: Env,
  timeoutMs = PROBE_TIMEOUT_MS,
): Promise<{ code: number | null; stdout: string }> {
  const { code, stdout } = await ask(program, args, env, timeoutMs);
  return { code, stdout };
}

const knownVersions = new Map<string, { signature: string; probe: Promise<VersionProbe> }>();

export function clearVersionProbeCache() {
  knownVersions.clear();
}

/** What version a program says it is. It is asked once for as long as its file stays the same. */
export async function probeVersion(
  program: string,
  args = ["--version"],
  env: Env = process.env,
  timeoutMs = PROBE_TIMEOUT_MS,
): Promise<VersionProbe> {
  const key = `${program}\0${args.join("\0")}`;
  const signature = await signatureOf(program);
  const known = knownVersions.get(key);
  if (signature && known?.signature === signature) return known.probe;

  const probe = askVersion(program, args, env, timeoutMs);
  if (signature) knownVersions.set(key, { signature, probe });
  const { ok } = await probe;
  if (!ok && knownVersions.get(key)?.probe === probe) knownVersions.delete(key);
  return probe;
}

async function askVersion(
  program: string,
  args: string[],
  env: Env,
  timeoutMs: number,
): Promise<VersionProbe> {
  const { stdout, stderr, fault } = await ask(program, args, env, timeoutMs);
  if (fault) return { ok: false, error: firstLine(stderr) || firstLine(stdout) || fault };
  return { ok: true, version: firstLine(stdout) || "unknown" };
}

async function signatureOf(program: string): Promise<string | null> {
  const file = await stat(program).catch(() => null);
  return file?.isFile() ? [file.dev, file.ino, file.size, file.mtimeMs].join(":") : null;
}

/** The first line that says something; stack traces point with their others. */
function firstLine(text: string): string {
  const lines = text.split("\n").map((line) => line.trim());
  return lines.find((line) => line && !line.startsWith("at ") && !line.startsWith("^")) ?? "";
}

/** Runs a sign-in or an install, which may wait for the creator in a browser. */
export async function runLoginCommand(
  { command, args, env }: LoginCommand,
  options: {
    timeoutMs?: number;
    what?: string;
    signal?: AbortSignal;
    /** Hears what the program says meanwhile. */
    onLine?: (line: string) => void;
  } = {},
): Promise<void> {
  const { timeoutMs = LOGIN_TIMEOUT_MS, what = "sign-in", signal, onLine } = options;
  if (signal?.aborted) throw cancelledError(what);
  const { child, family } = startProgram(command, args, { env, stdio: ["ignore", "pipe", "pipe"] });
  let output = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding("utf8").on("data", (text: string) => {
      output = (output + text).slice(-KEPT_OUTPUT_CHARS);
    });
    if (stream && onLine) eachLogLine(stream, onLine);
  }

  let stopped: Promise<Error> | undefined;
  const stop = (reason: Error) => {
    stopped ??= family.killTree(KILL_GRACE_MS).then(() => reason);
  };
  const onAbort = () => stop(cancelledError(what));
  const timer = setTimeout(() => stop(new Error(`${what} was not completed in time`)), timeoutMs);
  signal?.addEventListener("abort", onAbort);
  try {
    const code = await endOf(child);
    if (stopped) throw await stopped;
    if (code === 0) return;
    const last = output.split("\n").findLast((line) => line.trim());
    throw new Error(last?.trim() ?? `${what} exited with code ${code ?? "signal"}`);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", onAbort);
  }
}
