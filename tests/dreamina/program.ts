/**
 * Stands in for "dreamina-canvas", the program with which the service lets others reach an account.
 * It speaks its envelopes and exit codes and takes no command or flag that it doesn't know. A sign-in
 * holds for a region, the current canvas for a state folder.
 *
 * `stand-in.ts` makes a program of it, and puts the region and the folder of the "service" in.
 */
import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { parseArgs } from "node:util";

/**
 * The transform replaces both names with string literals; nothing defines them at run time.
 */
declare const REGION: string;
/** All that the service knows; a test reads and changes it. */
declare const SERVICE: string;

type Json = Record<string, unknown>;
type User = { id: string; credits: number; isVip?: boolean };
/**
 * `token` comes from "node confirm"; `submitId` and `readyAt` are set when the node is run, so a
 * node without them has not been started.
 */
type Node = { kind: string; flags: Flags; token?: string; submitId?: string; readyAt?: number };
/**
 * Each canvas is one JSON file, read whole and written back whole by the commands that change it.
 * Uploads are kept under a random id, made things under the id of their node.
 */
type Canvas = {
  id: string;
  owner: string;
  nodes: Record<string, Node>;
  resources: Record<string, object>;
};
type Flags = Record<string, string | string[] | boolean | undefined>;
/**
 * `flags` lists names separated by spaces: "?" at the end marks a switch, "*" one that may be
 * repeated, and a bare name takes one string. `words` is the exact number of words after the
 * command's own two, none if left out.
 */
type Command = { flags?: string; words?: number; run(flags: Flags, words: string[]): Json };

class Failure extends Error {
  exitCode: number;
  error: Json;
  constructor(exitCode: number, error: Json) {
    super(String(error.message));
    this.exitCode = exitCode;
    this.error = error;
  }
}
/**
 * Being `never`, it can stand to the right of `??`. The reported code is the exit code unless a
 * third argument sets it apart: `fail(12, "expired", 40012)` exits with 12 and reports 40012.
 */
const fail = (exitCode: number, message: string, code = exitCode): never => {
  throw new Failure(exitCode, { code, message });
};

const at = (...names: string[]) => join(SERVICE, ...names);
const read = <T extends object>(path: string, otherwise: T): T =>
  existsSync(path) ? JSON.parse(readFileSync(path, "utf8")) : otherwise;
function write(path: string, value: Json) {
  mkdirSync(join(path, ".."), { recursive: true });
  // The value is written aside and renamed into place, so another process reads either the old
  // file or the new one, never half of it. The process id keeps two writers from sharing a part
  // file.
  const part = `${path}.${process.pid}`;
  writeFileSync(part, JSON.stringify(value));
  renameSync(part, path);
}
/**
 * Nobody wakes this cell, so the wait lasts the full time. It blocks the whole thread, which lets
 * commands wait without being asynchronous.
 */
const sleep = (ms: number) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);

const account = () => read<{ user?: User }>(at("account.json"), {});
const pace = () => read<{ makingMs?: number; shape?: string }>(at("pace.json"), {});
/**
 * Reads the file anew at each call, so a sign-in or sign-out by a test counts from the next call
 * on.
 */
function signedIn(): User {
  const { user } = account();
  return user ?? fail(11, "sign in again");
}

const stateFile = () =>
  join(process.env.DREAMINA_CANVAS_STATE_DIR ?? fail(2, "no state"), "now.json");
const canvasFile = (id: string) => at("canvases", `${id}.json`);
function canvasOf(flags: Flags): Canvas {
  const { id: owner } = signedIn();
  // The flag goes before the canvas kept by "canvas use". The state folder is looked up only when
  // the flag is missing, so a command with a project id works without one.
  const id =
    flags["project-id"] ??
    read<{ canvas?: string }>(stateFile(), {}).canvas ??
    fail(2, "no current canvas");
  // A missing file reads as an empty object without an owner, so an unknown canvas and somebody
  // else's fail alike with 3.
  const canvas = read<Partial<Canvas>>(canvasFile(String(id)), {});
  return canvas.owner === owner ? (canvas as Canvas) : fail(3, `no canvas ${id}`);
}
function nodeOf(canvas: Canvas, flags: Flags): Node {
  return canvas.nodes[String(flags["node-id"])] ?? fail(3, "no such node");
}
/**
 * Two credits for each second where there is a duration, else four: a duration of 5 costs 10.
 */
const priceOf = ({ flags }: Node) => (flags.duration ? Number(flags.duration) * 2 : 4);

function start(canvas: Canvas, node: Node, submitId: string) {
  const user = signedIn();
  const price = priceOf(node);
  // Checked before anything is written, so a refused start changes neither credits nor canvas.
  // Credits equal to the price are enough and leave 0.
  if (user.credits < price) fail(13, "not enough credits");
  write(at("account.json"), { user: { ...user, credits: user.credits - price } });
  node.submitId = submitId;
  node.readyAt = Date.now() + (pace().makingMs ?? 0);
  write(canvasFile(canvas.id), canvas);
  return { items: [{ state: "accepted", submitId }] };
}

const SIZES: Record<string, string> = { "16:9": "320x180", "9:16": "180x320", "1:1": "240x240" };

/** A small real file of the asked kind and shape. */
function make({ kind, flags }: Node, path: string): string {
  // The shape from pace.json wins over the asked ratio. One that `SIZES` doesn't know, or none at
  // all, gives 320x180.
  const shape = String(pace().shape ?? flags.ratio);
  const source = `testsrc2=s=${SIZES[shape] ?? "320x180"}:r=10:d=1`;
  const sound = `sine=d=${flags.duration ?? 1}`;
  // The formats are named with `-f` because the file is called "made", without an ending for
  // ffmpeg to go by. Another kind finds no entry, and taking undefined apart throws.
  const [args, type] = {
    image: [["-i", source, "-frames:v", "1", "-f", "image2", "-c:v", "png"], "image/png; q=1"],
    video: [["-i", source, "-pix_fmt", "yuv420p", "-f", "mp4"], "video/mp4"],
    audio: [["-i", sound, "-f", "mp3"], "audio/mpeg"],
  }[kind as "image"] as [string[], string];
  execFileSync("ffmpeg", ["-v", "error", "-y", "-f", "lavfi", ...args, path]);
  return type;
}

const flag = (name: string, values: Json = {}) => ({ flag: `--${name}`, ...values });
const pictures = [
  flag("ratio", { values: ["16:9", "1:1", "9:16"] }),
  flag("prompt", { maxLength: 800 }),
];
const MODELS: Json[] = [
  {
    model: "seedream-4",
    displayName: "Seedream 4",
    type: "image",
    modes: [
      { name: "t2i", flags: [...pictures, flag("resolution", { values: ["1K", "2K"] })] },
      {
        name: "i2i",
        flags: pictures,
        references: { min: 1, max: 2, types: [{ mediaType: "image", min: 1, max: 2 }] },
      },
    ],
  },
  {
    model: "seedance-2",
    displayName: "Seedance 2",
    type: "video",
    modes: [{ name: "t2v", flags: [...pictures, flag("duration", { min: 4, max: 12 })] }],
  },
  {
    model: "speaker",
    type: "audio",
    modes: [{ name: "tts", flags: [flag("voice-id"), flag("prompt", { maxLength: 40 })] }],
  },
  {
    model: "band",
    type: "audio",
    modes: [{ name: "music", flags: [flag("duration", { min: 10, max: 120 })] }],
  },
];
const VOICES = Array.from({ length: 130 }, (_, n) => ({
  voiceId: n + 1,
  voiceName: `Voice ${n + 1}`,
}));

const commands: Record<string, Command> = {
  "auth status": { run: () => ({ loggedIn: Boolean(account().user) }) },
  "auth login": {
    flags: "no-browser?",
    run() {
      // Somebody signed in gets no challenge. Otherwise the new code replaces the last one, so
      // only the latest login can be waited for.
      if (account().user) return { status: "reused" };
      const deviceCode = randomUUID();
      write(at("challenge.json"), { deviceCode });
      const verificationUriComplete = `https://${REGION}.service.example/device?code=${deviceCode}`;
      const expiresAt = new Date(Date.now() + 600_000).toISOString();
      return {
        status: "authorization_required",
        challenge: { deviceCode, verificationUriComplete, expiresAt },
      };
    },
  },
  "auth wait": {
    flags: "device-code timeout",
    run(flags) {
      // Both failures exit with 12; the code tells a challenge that no longer counts, 40012, from
      // one not yet answered, 40011.
      if (
        read<{ deviceCode?: string }>(at("challenge.json"), {}).deviceCode !== flags["device-code"]
      )
        fail(12, "expired", 40012);
      // Looks every 20 ms for about a second, whatever the timeout says, so a caller has to ask
      // again while it is pending.
      for (const end = Date.now() + 1000; Date.now() < end; sleep(20)) {
        if (account().user) return { status: "logged_in" };
      }
      return fail(12, "authorization pending", 40011);
    },
  },
  "auth account": {
    run() {
      const { id, credits, isVip = false } = signedIn();
      return { userId: id, displayName: `User ${id}`, isVip, credits: { available: `${credits}` } };
    },
  },
  "auth logout": {
    run() {
      write(at("account.json"), {});
      return {};
    },
  },
  "model ls": {
    flags: "type refresh?",
    run: ({ type }) => ({ items: signedIn() && MODELS.filter((model) => model.type === type) }),
  },
  "voice ls": {
    flags: "model count offset",
    run({ model, count, offset = "0" }) {
      signedIn();
      // With a count of 100 the first page has voices 1 to 100 and `nextOffset` 100; the second
      // has the last 30 and `hasMore` false, as 200 is past 130.
      const next = Number(offset) + Number(count);
      const items = VOICES.slice(Number(offset), next);
      return {
        models: { [`${model}`]: { items, hasMore: next < VOICES.length, nextOffset: next } },
      };
    },
  },
  "canvas create": {
    flags: "project-id",
    words: 1,
    run(flags, [name]) {
      const { id: owner } = signedIn();
      const id = String(flags["project-id"]);
      // Creating a canvas again under the same id keeps its nodes and resources.
      const known = read<Canvas>(canvasFile(id), { id, owner, nodes: {}, resources: {} });
      if (known.owner !== owner) fail(3, "somebody else's canvas");
      write(canvasFile(id), known);
      return { project: { name, webUrl: `https://${REGION}.service.example/canvas/${id}` } };
    },
  },
  "canvas use": {
    words: 1,
    run(_flags, [id = ""]) {
      // Called for its checks alone: a canvas that is unknown or somebody else's fails before it
      // can become the current one.
      canvasOf({ "project-id": id });
      write(stateFile(), { canvas: id });
      return {};
    },
  },
  "canvas show": { flags: "project-id", run: (flags) => ({ canvas: canvasOf(flags).id }) },
  "resource upload": {
    flags: "project-id file source-url",
    run(flags) {
      const canvas = canvasOf(flags);
      const from = String(flags.file ?? flags["source-url"] ?? fail(2, "nothing to upload"));
      // Only a file is looked for; an address is noted without being fetched.
      if (flags.file && !existsSync(from)) fail(3, `no file ${from}`);
      const resourceId = randomUUID();
      canvas.resources[resourceId] = { from };
      write(canvasFile(canvas.id), canvas);
      return { resourceId };
    },
  },
  "node create": {
    flags:
      "project-id title mode prompt model ratio resolution duration count voice-id scenario ref*",
    words: 1,
    run(flags, [kind = ""]) {
      const canvas = canvasOf(flags);
      // `flat` makes a list of no ref, or of several. They are checked before the node is made, so
      // a wrong one leaves the canvas as it was.
      for (const ref of [flags.ref ?? []].flat()) {
        if (!canvas.resources[String(ref).replace(/^res:/, "")]) fail(3, `no resource ${ref}`);
      }
      const nodeId = randomUUID();
      canvas.nodes[nodeId] = { kind, flags };
      write(canvasFile(canvas.id), canvas);
      return { node: { nodeId } };
    },
  },
  "node quote": {
    flags: "project-id node-id",
    run(flags) {
      const totalMaxCredits = priceOf(nodeOf(canvasOf(flags), flags));
      return { totalMaxCredits, confirmationRequired: true };
    },
  },
  "node confirm": {
    flags: "project-id node-id credit-ceiling",
    run(flags) {
      const canvas = canvasOf(flags);
      const node = nodeOf(canvas, flags);
      if (Number(flags["credit-ceiling"]) < priceOf(node)) fail(10, "it costs more than that");
      // A new token replaces the last, which "node run" then no longer takes.
      node.token = randomUUID();
      write(canvasFile(canvas.id), canvas);
      return { creditConfirmationToken: node.token };
    },
  },
  "node run": {
    flags: "project-id node-id submit-id credit-token credit-ceiling",
    run(flags) {
      const canvas = canvasOf(flags);
      const node = nodeOf(canvas, flags);
      // Either a ceiling that covers the price or the node's own token will do. The test for
      // `node.token` matters: without it, an unconfirmed node run without a token would compare
      // undefined with undefined and pass.
      const isConfirmed =
        Number(flags["credit-ceiling"]) >= priceOf(node) ||
        (node.token && node.token === flags["credit-token"]);
      if (!isConfirmed) fail(10, "confirm the credits first");
      return start(canvas, node, String(flags["submit-id"] ?? randomUUID()));
    },
  },
  "operation wait": {
    flags: "project-id timeout interval",
    words: 1,
    run(flags, [submitId]) {
      const canvas = canvasOf(flags);
      const [nodeId, node] =
        Object.entries(canvas.nodes).find(([, node]) => node.submitId === submitId) ??
        fail(3, "no such operation");
      // `parseInt` reads the leading number, so "30s" gives 30000 ms.
      const end = Date.now() + Number.parseInt(String(flags.timeout), 10) * 1000;
      // Something already finished is answered even with a timeout of 0. Running out of time
      // changes nothing, so the same operation can be waited for again.
      while (Date.now() < (node.readyAt ?? 0)) {
        if (Date.now() > end) fail(20, "not finished yet");
        sleep(20);
      }
      if (node.flags.prompt === "forbidden") {
        // A refusal is still an ok envelope with exit code 0; only `state` tells it from a
        // success.
        return { state: "failed", submissionError: { message: "the words are not allowed" } };
      }
      // Taking the node's id for the resource is what lets "resource download" find the node to
      // make. The file itself is made there, not here.
      canvas.resources[nodeId] = { nodeId };
      write(canvasFile(canvas.id), canvas);
      return { state: "success", resources: [{ resourceId: nodeId, state: "SUCCESS" }] };
    },
  },
  "resource download": {
    flags: "project-id output",
    words: 1,
    run(flags, [id = ""]) {
      const canvas = canvasOf(flags);
      const path = join(String(flags.output), "made");
      const contentType = make(canvas.nodes[id] ?? fail(3, "no such resource"), path);
      return { path, contentType, size: readFileSync(path).length };
    },
  },
};

function main(given: string[]): Json {
  const { name, command } = commandIn(given);
  // A test may have a command hang, or answer as it says.
  type Odd = { hangs?: true; exitCode: number; error: Json };
  const { [name]: odd } = read<Record<string, Odd>>(at("odd.json"), {});
  // With a handler set, SIGTERM no longer ends the process, and the blocked thread sleeps on for
  // ten minutes unless it is killed outright.
  if (odd?.hangs) {
    process.on("SIGTERM", () => {}); // it doesn't hear
    sleep(600_000);
  }
  if (odd) throw new Failure(odd.exitCode, odd.error);
  // "ref*" becomes a repeatable string and "refresh?" a boolean. `trim` drops the space left by a
  // command without flags, which would add an option with an empty name. `parseArgs` is strict by
  // default and throws on a flag that isn't listed.
  const options = Object.fromEntries(
    `format profile non-interactive? ${command.flags ?? ""}`
      .trim()
      .split(" ")
      .map((flag) => {
        const type = flag.endsWith("?") ? ("boolean" as const) : ("string" as const);
        return [flag.replace(/[?*]$/, ""), { type, multiple: flag.endsWith("*") }];
      }),
  );
  const { values, positionals } = parseArgs({ args: given, options, allowPositionals: true });
  const words = positionals.slice(2);
  if (words.length !== (command.words ?? 0)) fail(2, `${name} takes no such words: ${words}`);
  return command.run(values as Flags, words);
}

/**
 * The flags allowed depend on the command, so its two words are found before real parsing. The
 * values of --format and --profile are stepped over: "--format json canvas use x" gives "canvas
 * use".
 */
function commandIn(given: string[]) {
  const words: string[] = [];
  for (let at = 0; at < given.length && words.length < 2; at++) {
    const word = given[at] ?? "";
    if (!word.startsWith("-")) words.push(word);
    else if (["--format", "--profile"].includes(word)) at++;
  }
  const name = words.join(" ");
  return { name, command: commands[name] ?? fail(2, `unknown command "${name}"`) };
}

const given = process.argv.slice(2);
if (given.some((word) => ["--help", "--version", "help"].includes(word))) {
  console.log(`dreamina-canvas for ${REGION}: ${Object.keys(commands).join(", ")}`);
} else {
  try {
    // Fails if the caller let its own variables through to the program. Help and version are
    // answered before this check.
    const foreign = Object.keys(process.env).find((name) => /^(TAVREN_|NODE_OPTIONS)/.test(name));
    if (foreign) fail(2, `${foreign} is none of its business`);
    const data = main(given);
    console.log(JSON.stringify({ schemaVersion: "2", ok: true, data }));
  } catch (error) {
    // A `Failure` brings its own code and error; anything else thrown, such as by `parseArgs`, is
    // reported with code 2.
    const { exitCode = 2, error: told = { code: 2, message: (error as Error).message } } =
      error as Failure;
    console.log(JSON.stringify({ schemaVersion: "2", ok: false, error: told }));
    // Setting the code instead of calling `process.exit` lets the printed envelope be written out
    // first.
    process.exitCode = exitCode;
  }
}
