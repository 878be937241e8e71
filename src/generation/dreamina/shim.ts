/**
 * What agents run as "dreamina-canvas". It asks the studio before it signs in, finds the project's
 * canvas or spends credits, and only then runs the service's own program.
 *
 * It is installed by itself, beside its settings: it imports nothing of ours.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

export const DREAMINA_SHIM_CONFIG = "dreamina-canvas.json";

const SIGN_IN_EXIT = 11;
const MISUSE_EXIT = 2;
const HELP_FLAGS = new Set(["--help", "-h", "--version", "-v"]);
const HELP_WORDS = new Set(["help", "version", "completion"]);
const CREDIT_FLAGS = new Set(["--credit-ceiling", "--max-credits"]);
/** Whose account and region it is, the studio says. */
const STUDIOS_FLAGS = new Set(["--profile", "--region"]);
const FLAGS_WITH_VALUE = new Set([...STUDIOS_FLAGS, "--format"]);
const PASSED_SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"] as const;

const SIGNED_OUT =
  "Jimeng is not signed in in Tavren. Nothing was run or charged. The creator signs in to Jimeng in Tavren; dreamina-canvas auth login opens Tavren's sign-in for them.";
const YES_REFUSED =
  "--yes is not accepted here. Nothing was run or charged. Instead, give a command that can spend credits --credit-ceiling <credits> (--max-credits <credits> for workflow confirm): Tavren then shows the creator the amount and runs it only if they allow.";
const SIGN_OUT_IN_APP =
  "Signing out of Jimeng is done by the creator in Tavren, not here. Nothing was changed.";
const SIGN_IN_UNFINISHED = "Jimeng was not signed in in Tavren. Nothing was charged.";
const NOT_ALLOWED = "The creator did not allow these credits. Nothing was run or charged.";

type Env = Record<string, string | undefined>;
type Json = Record<string, unknown>;

/** An environment without what is the studio's alone, for the program's state in a folder. */
export function dreaminaEnv(env: Env, stateDir: string): Env {
  const isForeign = ([name, value]: [string, string | undefined]) =>
    value !== undefined &&
    !/^(TAVREN_.*|DREAMINA_.*|NODE_OPTIONS|NODE_COMPILE_CACHE|UV_THREADPOOL_SIZE)$/s.test(name);
  const kept = Object.fromEntries(Object.entries(env).filter(isForeign));
  return { ...kept, DREAMINA_CANVAS_STATE_DIR: stateDir };
}

/** Says why nothing was run. */
class Refusal extends Error {
  readonly code: string;
  readonly exitCode: number;

  constructor(code: string, message: string, exitCode = 1) {
    super(message);
    this.code = code;
    this.exitCode = exitCode;
  }
}

const signedOut = () => new Refusal("tavren_not_signed_in", SIGNED_OUT, SIGN_IN_EXIT);
const unavailable = (why: string) =>
  new Refusal(
    "tavren_unavailable",
    `Tavren could not be asked about this command (${why}). Nothing was run or charged. Run it again while Tavren is open.`,
  );

type Plan = {
  kind: "help" | "sign-in" | "command";
  args: string[];
  /** What the command is called. */
  words: string[];
  /** The most that it may spend. */
  credits?: number;
};

/** What an agent's command line asks for. */
export function planOf(given: string[]): Plan {
  const { args, credits, badFlag, hasYes, asksHelp } = readArguments(given);
  const words = commandWords(args);
  const isHelp = asksHelp || words.length === 0 || HELP_WORDS.has(words[0] ?? "");
  if (isHelp && credits.length === 0 && !badFlag) return { kind: "help", args, words };
  if (hasYes) throw new Refusal("tavren_yes_refused", YES_REFUSED, MISUSE_EXIT);
  if (badFlag) {
    const message = `${badFlag} needs a whole number of credits, such as ${badFlag} 120. Nothing was run or charged.`;
    throw new Refusal("tavren_bad_credits", message, MISUSE_EXIT);
  }
  // Flags may stand between a command's words.
  const isAuth = (what: string) => words[0] === "auth" && args.includes(what);
  if (isAuth("login")) {
    return { kind: "sign-in", args: ["auth", "status", ...formatIn(args)], words };
  }
  if (isAuth("logout")) {
    throw new Refusal("tavren_sign_out_in_app", SIGN_OUT_IN_APP);
  }
  const most = credits.length > 0 ? { credits: Math.max(...credits) } : {};
  return { kind: "command", args, words, ...most };
}

function readArguments(given: string[]) {
  const rest = [...given];
  const args: string[] = [];
  const credits: number[] = [];
  const found = { badFlag: "", hasYes: false, asksHelp: false };
  for (let argument = rest.shift(); argument !== undefined; argument = rest.shift()) {
    const [flag, value] = splitFlag(argument);
    // After a flag it may only be that flag's value, and then the next ones count.
    if (flag === "--" && !args.at(-1)?.startsWith("-")) {
      args.push(argument, ...rest.splice(0));
    } else if (STUDIOS_FLAGS.has(flag)) {
      if (value === undefined) rest.shift();
    } else if (flag === "--yes") {
      found.hasYes = true;
    } else if (CREDIT_FLAGS.has(flag)) {
      args.push(argument);
      if (value === undefined) args.push(...rest.slice(0, 1));
      const amount = value ?? rest.shift() ?? "";
      if (/^\s*\d+\s*$/.test(amount)) credits.push(Number(amount));
      else found.badFlag = flag;
    } else if (flag !== "--non-interactive") {
      // With a value it may say no, and it may be one itself: then the command would run.
      found.asksHelp ||= HELP_FLAGS.has(argument) && args.at(-1) !== "--format";
      args.push(argument);
    }
  }
  return { ...found, credits, args };
}

function splitFlag(argument: string): [flag: string, value?: string] {
  const at = argument.indexOf("=");
  return at > 0 ? [argument.slice(0, at), argument.slice(at + 1)] : [argument];
}

function commandWords(args: string[]): string[] {
  let first = 0;
  while (args[first]?.startsWith("-")) {
    first += FLAGS_WITH_VALUE.has(args[first] ?? "") ? 2 : 1;
  }
  const from = args.slice(first);
  const end = from.findIndex((argument) => argument.startsWith("-"));
  return end < 0 ? from : from.slice(0, end);
}

function formatIn(args: string[]): string[] {
  const at = args.findIndex((argument) => splitFlag(argument)[0] === "--format");
  if (at < 0) return [];
  return args.slice(at, args[at] === "--format" ? at + 2 : at + 1);
}

type Program = { binary: string; stateDir: string };

/** Where the program is, as somebody said it. */
function programIn({ binary, stateDir }: Json): Program | null {
  const isNamed = (value: unknown): value is string => typeof value === "string" && value !== "";
  return isNamed(binary) && isNamed(stateDir) ? { binary, stateDir } : null;
}

/** Asks the studio, and then runs the program. Gives its end. */
async function launch(given: string[], folder: string) {
  const plan = planOf(given);
  const config = readConfig(folder);
  const gate = asJson(config?.gate);
  if (!config || !gate) throw unavailable("Tavren has not set up Jimeng for agents yet");
  const cwd = process.cwd();

  if (plan.kind === "sign-in") {
    const answer = await ask(gate, "/dreamina/sign-in", { cwd });
    const { code, message } = refusalIn(answer, "tavren_not_signed_in", SIGN_IN_UNFINISHED);
    if (answer.ok !== true) throw new Refusal(code, message, SIGN_IN_EXIT);
  }
  if (plan.kind !== "command") {
    const program = programIn(readConfig(folder) ?? config);
    if (!program) throw signedOut();
    return run(program, plan.args);
  }

  const place = await ask(gate, "/dreamina/where", { cwd });
  if (place.ok !== true) {
    const { code, message } = refusalIn(place, "tavren_not_signed_in", SIGNED_OUT);
    throw new Refusal(code, message, code === "tavren_not_signed_in" ? SIGN_IN_EXIT : 1);
  }
  const program = programIn(place);
  if (!program) throw unavailable("it named no project folder");
  if (plan.credits !== undefined) {
    const { credits, words, args } = plan;
    const verdict = await ask(gate, "/dreamina/spend", { cwd, credits, command: words, args });
    const { code, message } = refusalIn(verdict, "tavren_declined", NOT_ALLOWED);
    if (verdict.ok !== true) throw new Refusal(code, message);
  }
  return run(program, plan.args);
}

/** Why the studio refuses, in its own words where it gives any. */
function refusalIn({ code, message }: Json, usualCode: string, usualMessage: string) {
  const said = (value: unknown) => (typeof value === "string" ? value : "");
  return { code: said(code) || usualCode, message: said(message) || usualMessage };
}

function readConfig(folder: string): Json | null {
  try {
    return asJson(JSON.parse(readFileSync(join(folder, DREAMINA_SHIM_CONFIG), "utf8")));
  } catch {
    return null;
  }
}

function asJson(value: unknown): Json | null {
  return typeof value === "object" && value !== null && !Array.isArray(value)
    ? (value as Json)
    : null;
}

/** The creator may take a quarter of an hour to answer, for which `fetch` would not wait. */
async function ask({ url, token }: Json, path: string, question: Json): Promise<Json> {
  const address = URL.parse(path, String(url));
  if (!address) throw unavailable("no address");
  const body = Buffer.from(JSON.stringify(question));
  const headers = {
    "content-type": "application/json",
    "content-length": body.length,
    authorization: `Bearer ${token}`,
  };
  const { request } = await import("node:http"); // help needs none of it
  const { status, text } = await new Promise<{ status?: number | undefined; text: string }>(
    (resolve, reject) => {
      const asked = request(address, { method: "POST", headers }, (response) => {
        let text = "";
        response.setEncoding("utf8");
        response.on("data", (piece) => {
          text += piece;
        });
        response.on("error", reject);
        response.on("end", () => resolve({ status: response.statusCode, text }));
      });
      asked.on("error", reject);
      asked.end(body);
    },
  ).catch((error: Error) => {
    throw unavailable(error.message);
  });
  try {
    const answer = asJson(JSON.parse(text));
    if (answer) return answer;
  } catch {}
  throw unavailable(`HTTP ${status}`);
}

/** Runs the program in this one's place: with its streams, its signals and its end. */
async function run({ binary, stateDir }: Program, args: string[]) {
  const all = ["--profile", "tavren", "--non-interactive", ...args];
  const env = dreaminaEnv(process.env, stateDir);
  // Listened for first: who is ended while the program starts would leave it behind.
  for (const name of PASSED_SIGNALS) process.on(name, () => child.kill(name));
  const child = spawn(binary, all, { env, stdio: "inherit", windowsHide: true });
  const [code, signal] = await endOf(child);
  if (signal) {
    for (const name of PASSED_SIGNALS) process.removeAllListeners(name);
    process.kill(process.pid, signal);
    return 1; // where a signal ends nobody
  }
  return code ?? 1;
}

function endOf(
  child: ChildProcess,
): Promise<[code: number | null, signal?: NodeJS.Signals | null]> {
  return new Promise((resolve) => {
    child.on("exit", (code, signal) => resolve([code, signal]));
    child.on("error", ({ message }) => {
      process.stderr.write(`dreamina-canvas could not start: ${message}\n`);
      resolve([1]);
    });
  });
}

if (import.meta.main) {
  try {
    process.exitCode = await launch(process.argv.slice(2), dirname(fileURLToPath(import.meta.url)));
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const { code, message, exitCode } = error;
    const envelope = { schemaVersion: "2", ok: false, error: { code, message } };
    process.stdout.write(`${JSON.stringify(envelope)}\n`);
    process.exitCode = exitCode;
  }
}
