import { mkdir, mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { AcpAdapter } from "../../src/agents/runtimes/acp-adapter.ts";
import type { AgentPaths } from "../../src/agents/runtimes/agent-env.ts";
import { workerLauncher } from "../../src/agents/runtimes/launchers.ts";
import type { AgentEvent, AgentMode, AgentSpec } from "../../src/agents/runtimes/records.ts";
import { type Step, startRelay } from "./relay.ts";

const ADAPTERS = join(import.meta.dirname, "../../node_modules/@agentclientprotocol");
const TEMP = tmpdir();
const adapterScript = (name: string) => join(ADAPTERS, name, "dist", "index.js");

/**
 * A home folder in which real agent programs work for a studio, with a stand-in for the service
 * behind them. It changes the environment of the test's process.
 */
export async function studioHome() {
  await using steps = new AsyncDisposableStack();
  const { path: home } = steps.use(await mkdtempDisposable(join(TEMP, "tavren-agents-")));
  const relay = steps.use(await startRelay());
  Object.assign(process.env, {
    HOME: home,
    XDG_CONFIG_HOME: join(home, ".config"),
    ANTHROPIC_BASE_URL: relay.url,
    ANTHROPIC_AUTH_TOKEN: "stand-in",
    TMPDIR: home, // what the programs leave behind goes with it
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
    // Whatever else the programs ask of the network, nobody answers.
    HTTPS_PROXY: "http://127.0.0.1:9",
    NO_PROXY: "127.0.0.1",
    // As root, Claude Code works without questions only where it can do no harm.
    IS_SANDBOX: "1",
  });

  const userData = join(home, ".config", "Tavren");
  const cwd = join(userData, "agents", "workspaces", "signed-out", "p1");
  await mkdir(cwd, { recursive: true });
  const paths: AgentPaths = {
    homesRoot: join(userData, "agents"),
    codexAcpScript: adapterScript("codex-acp"),
    claudeAcpScript: adapterScript("claude-agent-acp"),
  };

  const owned = steps.move();
  function start(spec: AgentSpec) {
    const clientInfo = { name: "test", version: "1" };
    const adapter = new AcpAdapter({ spec, launcher: workerLauncher(), clientInfo });
    owned.defer(() => adapter.dispose());
    let sessions = 0;

    /** Opens a session. What it gives lets the model use one tool, and tells the tool's answer. */
    async function open(mode: AgentMode, events: AgentEvent[] = []) {
      const sessionId = `s${++sessions}`;
      const mcp = { name: "tavren_desktop", url: `${relay.url}/mcp`, headers: {} };
      await adapter.createSession({ sessionId, projectId: "p1", cwd, mode, mcp }, (event) =>
        events.push(event),
      );
      return async (step: Step) => {
        relay.steps.push(step);
        await adapter.prompt(sessionId, "go on");
        return relay.toolResults.at(-1) ?? "";
      };
    }
    return { adapter, open };
  }

  return {
    home,
    userData,
    cwd,
    paths,
    relay,
    start,
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  };
}
