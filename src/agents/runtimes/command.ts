/** `npm run agent`: the agents of this computer from a terminal, for development. */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdir } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join, resolve } from "node:path";
import { createInterface } from "node:readline";
import { json } from "node:stream/consumers";
import { faultMessage } from "../../core/log.ts";
import { application, folder } from "../../platform/identity.ts";
import { setLogLevels } from "../../platform/log.ts";
import { AcpAdapter } from "./acp-adapter.ts";
import type { AgentPaths } from "./agent-env.ts";
import { claudeSpec } from "./claude-spec.ts";
import { codexSpec } from "./codex-spec.ts";
import { workerLauncher } from "./launchers.ts";
import { asRecord } from "./loosely.ts";
import { antigravitySpec, geminiSpec, workbuddySpec } from "./native-agents.ts";
import type { AgentEvent, AgentListing, AgentMode } from "./records.ts";
import { TAVREN_MCP_NAME } from "./tool-permission.ts";

const HELP = `npm run agent                            lists the agents
npm run agent install AGENT
npm run agent sign-in AGENT [WAY]        without a way, lists them
npm run agent open AGENT [FOLDER] [plan] opens a session and sends it what you type

In a session, /plan and /edit change its mode. Ctrl+C cancels the turn, or ends the session.`;

const script = (name: string) =>
  join(folder("application"), "node_modules", "@agentclientprotocol", name, "dist", "index.js");
const paths: AgentPaths = {
  homesRoot: join(folder("userData"), "agents"),
  codexAcpScript: script("codex-acp"),
  claudeAcpScript: script("claude-agent-acp"),
};
const specs = [codexSpec, claudeSpec, workbuddySpec, geminiSpec, antigravitySpec].map((specOf) =>
  specOf(paths),
);

function adapterOf(id: string | undefined, cwd?: string): AcpAdapter {
  const spec = specs.find((one) => one.id === id);
  if (!spec) throw new Error(`name one of the agents ${specs.map((one) => one.id).join(", ")}`);
  const clientInfo = { name: application.name, version: application.version };
  return new AcpAdapter({ spec, launcher: workerLauncher(), clientInfo, cwd });
}

function inALine({ id, name, installed, version, signedIn, reason }: AgentListing): string {
  const signIn = { true: ", signed in", false: ", signed out" }[String(signedIn)] ?? "";
  return `${id.padEnd(12)} ${name}: ${installed ? `${version ?? "installed"}${signIn}` : reason}`;
}

async function signIn(id: string | undefined, way: string | undefined) {
  await using stack = new AsyncDisposableStack();
  const agent = stack.adopt(adapterOf(id), (adapter) => adapter.dispose());
  if (way) await agent.authenticate(way);
  else for (const method of await agent.authMethods()) console.log(`${method.id}: ${method.name}`);
}

async function openSession(id: string | undefined, place = ".", mode = "edit") {
  const cwd = resolve(place);
  await using stack = new AsyncDisposableStack();
  const { endpoint } = stack.use(await serveNoTools());
  const agent = stack.adopt(adapterOf(id, cwd), (adapter) => adapter.dispose());
  const sessionId = randomUUID();
  const about = { sessionId, projectId: "terminal", cwd, mcp: endpoint };
  const info = await agent.createSession({ ...about, mode: modeOf(mode) }, printer());

  const terminal = createInterface({ input: process.stdin, output: process.stdout, prompt: "> " });
  const interrupt = () => {
    if (agent.idle()) terminal.close();
    else agent.cancel(sessionId).catch(() => {});
  };
  terminal.on("SIGINT", interrupt);
  terminal.prompt();
  for await (const line of terminal) {
    const asked = /^\/(plan|edit)$/.exec(line)?.[1];
    try {
      if (asked) await agent.setConfig(sessionId, { mode: modeOf(asked) });
      else if (line.trim()) await agent.prompt(sessionId, line);
    } catch (error) {
      console.error(faultMessage(error));
    }
    if (info.status === "closed") break;
    terminal.prompt();
  }
}

const modeOf = (text: string): AgentMode => (text === "plan" ? "plan" : "edit");

/** Writes down what a session tells: words as they come, and a line for each change of a tool. */
function printer() {
  const shown = new Map<string, string>();
  return (event: AgentEvent) => {
    if (event.type === "message_delta") process.stdout.write(event.text);
    if (event.type === "session_metadata" && event.mode) console.log(`[${event.mode} mode]`);
    if (event.type === "state_changed") {
      console.log(`\n[${[event.status, event.error].filter(Boolean).join(": ")}]`);
    }
    if (!("tool" in event)) return;
    const { toolCallId, name = "tool", title, status, text = "" } = event.tool;
    const said = text.split("\n").find((line) => /\w/.test(line)) ?? "";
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
    if (id === undefined)
      return void response.writeHead(request.method === "POST" ? 202 : 405).end();
    const { protocolVersion } = asRecord(params);
    const serverInfo = { name: application.name, version: application.version };
    const result =
      method === "initialize"
        ? { protocolVersion, capabilities: { tools: {} }, serverInfo }
        : { tools: [] };
    response.writeHead(200, { "content-type": "application/json" });
    response.end(JSON.stringify({ jsonrpc: "2.0", id, result }));
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  return {
    endpoint: { name: TAVREN_MCP_NAME, url: `http://127.0.0.1:${port}/mcp`, headers: {} },
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      server.close();
    },
  };
}

setLogLevels({ console: "warn" });
const [order, ...about] = process.argv.slice(2);
try {
  await mkdir(paths.homesRoot, { recursive: true });
  if (!order) {
    for (const listing of await Promise.all(specs.map((spec) => spec.detect()))) {
      console.log(inALine(listing));
    }
  } else if (order === "install") await adapterOf(about[0]).install();
  else if (order === "sign-in") await signIn(about[0], about[1]);
  else if (order === "open") await openSession(about[0], about[1], about[2]);
  else console.log(HELP);
} catch (error) {
  console.error(faultMessage(error));
  process.exitCode = 1;
}
