/** `npm run agent`: the agents of this computer from a terminal, for development. */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdir, stat } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { resolve } from "node:path";
import { createInterface } from "node:readline";
import { json } from "node:stream/consumers";
import { faultMessage } from "../../core/log.ts";
import { application } from "../../platform/identity.ts";
import { setLogLevels } from "../../platform/log.ts";
import { AcpAdapter } from "./acp-adapter.ts";
import { agentPaths } from "./agent-paths.ts";
import { claudeSpec } from "./claude-spec.ts";
import { codexSpec } from "./codex-spec.ts";
import { runLoginCommand } from "./commands.ts";
import { workerLauncher } from "./launchers.ts";
import { asRecord } from "./loosely.ts";
import { antigravitySpec, geminiSpec, workbuddySpec } from "./native-agents.ts";
import type { AgentEvent, AgentListing, AgentMode } from "./records.ts";
import { TAVREN_MCP_NAME } from "./tool-permission.ts";

const HELP = `npm run agent                             lists the agents of this computer
npm run agent install AGENT               installs one with its vendor's script
npm run agent sign-in AGENT [WAY]         signs in; without a way, tells which there are
npm run agent open AGENT [FOLDER] [plan]  opens a session in a folder, else in this one

What you type in a session goes to the agent. /plan and /edit change the session's mode. Ctrl+C stops
the agent while it works, and else ends the session.

TAVREN_CODEX_PATH, TAVREN_CLAUDE_PATH, TAVREN_WORKBUDDY_PATH, TAVREN_GEMINI_PATH and
TAVREN_ANTIGRAVITY_PATH name the program to run in place of the one that is found.`;

const paths = agentPaths();
/**
 * The order here is the order in which the agents are listed.
 */
const specs = [codexSpec, claudeSpec, workbuddySpec, geminiSpec, antigravitySpec].map((specOf) =>
  specOf(paths),
);

/**
 * Makes an adapter for one agent. An id that is left out fails like an unknown one, with the ids
 * to choose from.
 */
function adapterOf(id: string | undefined, cwd?: string): AcpAdapter {
  const spec = specs.find((one) => one.id === id);
  if (!spec) throw new Error(`name one of the agents ${specs.map((one) => one.id).join(", ")}`);
  const clientInfo = { name: application.name, version: application.version };
  // The adapter's own options go first, so its time limit and signal stay in force and only the
  // listener for lines is replaced.
  const runLogin: typeof runLoginCommand = (command, options) =>
    runLoginCommand(command, { ...options, onLine: (line) => console.log(line) });
  return new AcpAdapter({ spec, launcher: workerLauncher(), clientInfo, cwd, runLogin });
}

async function list() {
  // The agents are asked at the same time, yet printed in the order of the specs, since
  // Promise.all keeps it. Nothing is printed before the slowest has answered.
  for (const listing of await Promise.all(specs.map((spec) => spec.detect()))) {
    console.log(inALine(listing));
  }
  console.log('\n"npm run agent help" tells how to install one, sign in and open a session.');
}

/**
 * One line for a listing: codex with version 1.2.3 and signedIn true gives "codex", padded to 12
 * characters, then "Codex: 1.2.3, signed in". The reason is shown only for an agent that isn't
 * installed.
 */
function inALine({ id, name, installed, installable, ...more }: AgentListing): string {
  const { version = "installed", signedIn, reason } = more;
  // An unknown sign-in turns into the key "undefined", which has no entry here, so the line says
  // nothing about it.
  const signIn = { true: ", signed in", false: ", signed out" }[String(signedIn)] ?? "";
  const state = installed ? version + signIn : reason + (installable ? " (can be installed)" : "");
  return `${id.padEnd(12)} ${name}: ${state}`;
}

/** Whatever ends this command ends the program that installs or signs in too. */
function interrupted(): AbortSignal {
  const controller = new AbortController();
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    // Listening for a signal takes away its default of ending the process at once. The command
    // lives on until the aborted work rejects, so what it started can be stopped first.
    process.once(signal, () => controller.abort());
  }
  return controller.signal;
}

async function install(id?: string) {
  const agent = adapterOf(id);
  await agent.install(interrupted());
  // Detects anew, so the line tells what is found after the install and not merely that the script
  // ended well.
  console.log(inALine(await agent.detect()));
}

async function signIn(id?: string, way?: string) {
  await using stack = new AsyncDisposableStack();
  // The adapter is disposed however this function ends: after a mere listing, after an error or
  // after the sign-in. That must happen before the process.exit at the end of the file, which
  // waits for no pending work.
  const agent = stack.adopt(adapterOf(id), (adapter) => adapter.dispose());
  const ways = await agent.authMethods();
  const list = ways.map((method) => `${method.id}: ${method.name}`).join("\n");
  if (!way) return console.log(list);
  // Checked before anything is asked of the agent, so that a mistyped way is answered with those
  // that exist.
  if (!ways.some((method) => method.id === way)) {
    throw new Error(`${agent.name} has no way "${way}" to sign in, but these:\n${list}`);
  }
  console.log("Sign in where your browser opens. This waits for it; Ctrl+C gives up.");
  await agent.authenticate(way, interrupted());
  console.log(`signed in to ${agent.name}`);
}

/**
 * Takes an optional folder and an optional last word "plan". "open claude ../site plan" plans in
 * ../site, and "open claude plan" plans in the current folder, so a folder of that name has to be
 * given as ./plan. With two folders, the second is reported as unknown.
 */
async function openSession(id?: string, ...where: string[]) {
  const mode = where.at(-1) === "plan" ? "plan" : "edit";
  const [place = ".", unknown] = mode === "plan" ? where.slice(0, -1) : where;
  // An absolute folder wins over INIT_CWD. Without INIT_CWD, resolve starts from the process's own
  // working directory.
  const cwd = resolve(process.env.INIT_CWD ?? "", place); // npm itself works in the package's folder
  const isFolder = await stat(cwd)
    .then((found) => found.isDirectory())
    .catch(() => false);
  if (unknown || !isFolder) throw new Error(`no such folder: ${unknown ?? cwd}`);

  // The stack disposes in reverse order: first the adapter, then the tool server that its session
  // was given.
  await using stack = new AsyncDisposableStack();
  const { endpoint } = stack.use(await serveNoTools());
  const agent = stack.adopt(adapterOf(id, cwd), (adapter) => adapter.dispose());
  const sessionId = randomUUID();
  const about = { sessionId, projectId: "terminal", cwd, mode, mcp: endpoint } as const;
  // Carries the end of the session from the event callback to the reading loop below.
  const closed = new AbortController();
  const print = printer();
  // Events may come before createSession has settled, so the printer and the controller have to
  // exist by now.
  await agent.createSession(about, (event) => {
    print(event);
    if (event.type !== "state_changed") return;
    if (event.status === "closed") closed.abort();
    if (event.status === "auth_required") console.log(`first: npm run agent sign-in ${id}\n`);
    if (event.status === "error" && event.error?.includes("cannot be used with root")) {
      console.log(`${agent.name} doesn't work for root: run this as an ordinary user\n`);
    }
  });

  const terminal = createInterface({ input: process.stdin, output: process.stdout, prompt: "> " });
  // Closing the interface ends the for-await loop, even while it waits for a line.
  closed.signal.addEventListener("abort", () => terminal.close());
  // The interface hands Ctrl+C to this listener in place of ending the process. When the agent is
  // idle, the loop ends and the stack is disposed; otherwise only the running turn is cancelled
  // and the session stays open.
  terminal.on("SIGINT", () => {
    if (agent.idle()) terminal.close();
    else agent.cancel(sessionId).catch(() => {});
  });
  terminal.prompt();
  // Each line is awaited before the next is taken, so what is typed during a turn waits in the
  // interface until that turn has settled.
  for await (const line of terminal) {
    // Only the bare word counts: "/plan" changes the mode, while "/plan the menu" goes to the
    // agent as a prompt.
    const asked = /^\/(plan|edit)$/.exec(line)?.[1] as AgentMode | undefined;
    try {
      if (asked) await agent.setConfig(sessionId, { mode: asked });
      else if (line.trim()) await agent.prompt(sessionId, line);
    } catch (error) {
      if (asked) console.error(faultMessage(error)); // of a turn, the events have told
    }
    // The session may have closed during the turn. Its terminal is closed by then too and must not
    // be prompted again.
    if (closed.signal.aborted) break;
    terminal.prompt();
  }
}

/** Writes down what a session tells: words as they come, and a line for each change of a tool. */
function printer() {
  // The line last printed for each tool call. An update that changes neither name nor title prints
  // nothing, so a call that starts, reports twice and finishes shows its heading once and then its
  // result.
  const shown = new Map<string, string>();
  return (event: AgentEvent) => {
    // These are pieces of a text, so they are written without line breaks of their own.
    if (event.type === "message_delta") process.stdout.write(event.text);
    if (event.type === "session_metadata" && event.mode) console.log(`[${event.mode} mode]`);
    if (event.type === "cancelled") process.stdout.write("\n[cancelled]");
    if (event.type === "state_changed") {
      console.log(`\n[${[event.status, event.error].filter(Boolean).join(": ")}]`);
    }
    if (!("tool" in event)) return;
    const { toolCallId, name = "tool", title, status, text = "" } = event.tool;
    // The first line that has a word character with no backtick before it. Of a fenced block that
    // opens with ```ts and goes on with "3 passed", it takes "3 passed".
    const said = text.split("\n").find((line) => /^[^`]*\w/.test(line)) ?? "";
    const end = event.type === "tool_finished" ? `\n    ${status}: ${said}\n` : "";
    const line = `\n  ${name}: ${title}`;
    if (shown.get(toolCallId) !== line) process.stdout.write(line);
    process.stdout.write(end);
    shown.set(toolCallId, line);
  };
}

/** Agents are always given a tool server. From a terminal there is no studio with tools. */
async function serveNoTools() {
  const server = createServer(async (request, response) => {
    const { id, method, params } = asRecord(await json(request).catch(() => null));
    // In JSON-RPC a message without an id is a notification and gets no result, so a POST is only
    // accepted with 202. Other requests, such as a GET that asks for a stream, get 405.
    if (id === undefined)
      return void response.writeHead(request.method === "POST" ? 202 : 405).end();
    const { protocolVersion } = asRecord(params);
    const serverInfo = { name: application.name, version: application.version };
    // The handshake returns the version that the client named, so the two agree on it. Any other
    // method that carries an id gets an empty list of tools.
    const result =
      method === "initialize"
        ? { protocolVersion, capabilities: { tools: {} }, serverInfo }
        : { tools: [] };
    response.writeHead(200, { "content-type": "application/json" });
    response.end(JSON.stringify({ jsonrpc: "2.0", id, result }));
  });
  // Port 0 lets the system pick a free one, so several sessions can run side by side, and the
  // loopback address keeps the server to this computer. The port is known only once the server
  // listens.
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  return {
    endpoint: { name: TAVREN_MCP_NAME, url: `http://127.0.0.1:${port}/mcp`, headers: {} },
    async [Symbol.asyncDispose]() {
      // A connection that is kept alive would hold the server open, so all are cut.
      server.closeAllConnections();
      server.close();
    },
  };
}

/**
 * Each order gets the remaining words as its arguments, and those left out are undefined. The
 * three spellings of help share one function.
 */
const orders = new Map<string, (...about: string[]) => unknown>([
  ["list", list],
  ["install", install],
  ["sign-in", signIn],
  ["open", openSession],
  ...["help", "--help", "-h"].map((name) => [name, () => console.log(HELP)] as const),
]);

setLogLevels({ console: "warn" });
/**
 * The first two entries are Node and this script. Without further words, the agents are listed.
 */
const [name = "list", ...about] = process.argv.slice(2);
try {
  const order = orders.get(name);
  if (!order) throw new Error(`there is no "${name}" here\n\n${HELP}`);
  // Made before any order runs, since the agents' own homes lie in it. A folder that exists
  // already is no error.
  await mkdir(paths.homesRoot, { recursive: true });
  await order(...about);
} catch (error) {
  console.error(faultMessage(error));
  // The process.exit below is called without a code, so it uses this one.
  process.exitCode = 1;
}
process.exit(); // a browser that a sign-in has opened may hold on to its output
