/*
 * Builds the record by which the studio detects Claude Code, signs in to it and opens its
 * sessions. Sessions and the login command share one path: wait for the earlier chats to be moved,
 * choose the binary, then build the environment around it. Detection chooses the binary in the
 * same way but moves nothing. Settings and guard are looked up again for each session, while the
 * move happens once for a spec.
 */
import { dirname, join } from "node:path";
import { faultMessage } from "../../core/log.ts";
import { type AgentPaths, baseEnv, pathFor } from "./agent-env.ts";
import { resolveClaudeGuard } from "./claude-guard.ts";
import { claudeSessionMeta, creatorsService } from "./claude-options.ts";
import { claudeSignedIn, detectWith } from "./detection.ts";
import { claudeConfigHome, keepClaudeChats, moveEarlierClaudeSessions } from "./earlier-chats.ts";
import type { AgentSpec } from "./records.ts";
import { bundledClaudeBinary, chooseRuntime } from "./runtime-choice.ts";
import { TAVREN_MCP_NAME } from "./tool-permission.ts";

const EARLIER_CLAUDE_CONFIG = "claude-config";

/**
 * Editing asks for no permission, so what holds the program back there are the deny rules and the
 * guard hook of the session options.
 */
export const CLAUDE_MODES = { plan: "plan", edit: "bypassPermissions" };
/** There are too many studio tools to load them all at once, and some of them render for long. */
const CLAUDE_TOOL_SEARCH = "true";
/**
 * 30 × 60,000 = 1,800,000 milliseconds, as a string because it goes into the environment.
 */
const CLAUDE_MCP_TOOL_TIMEOUT_MS = String(30 * 60_000);
export const CLAUDE_TOOL_ENV = {
  ENABLE_TOOL_SEARCH: CLAUDE_TOOL_SEARCH,
  MCP_TOOL_TIMEOUT: CLAUDE_MCP_TOOL_TIMEOUT_MS,
  /** They say nothing while they wait. */
  CLAUDE_CODE_MCP_TOOL_IDLE_TIMEOUT: "0",
  /** Commands begin in the workspace, where the studio's tools look for what they make. */
  CLAUDE_BASH_MAINTAIN_PROJECT_WORKING_DIR: "1",
};

export function claudeSpec(paths: AgentPaths): AgentSpec {
  const choose = async () => {
    const bundled = await bundledClaudeBinary(dirname(paths.claudeAcpScript));
    return chooseRuntime(process.env.TAVREN_CLAUDE_PATH, bundled, "claude");
  };

  let moved: Promise<unknown> | undefined;
  function moveEarlierChats() {
    const from = join(paths.homesRoot, EARLIER_CLAUDE_CONFIG);
    // The promise is kept, so callers at the same time wait for one move. A failed move is only
    // warned about and the chats are still looked after; this promise never rejects, so it can't
    // keep a session from opening, and it isn't tried again.
    moved ??= moveEarlierClaudeSessions(from, claudeConfigHome())
      .catch((error) =>
        paths.log?.warn(
          `claude: the chats kept for the app could not be moved to Claude Code's own folder: ${faultMessage(error)}`,
        ),
      )
      .then(() => keepClaudeChats(claudeConfigHome(), join(paths.homesRoot, "workspaces")))
      .catch(() => {}); // they rest on
    return moved;
  }

  async function envWithProgram() {
    await moveEarlierChats();
    const { binary } = await choose();
    if (!binary) throw new Error("Claude Code runtime unavailable");
    const env = baseEnv(await pathFor(paths));
    // The later entries win, so the studio's timeouts hold over whatever the base environment
    // brings.
    return { binary, env: { ...env, CLAUDE_CODE_EXECUTABLE: binary, ...CLAUDE_TOOL_ENV } };
  }

  return {
    id: "claude",
    name: "Claude Code",
    script: paths.claudeAcpScript,
    mcpName: TAVREN_MCP_NAME,
    plan: { mode: CLAUDE_MODES },

    async detect() {
      return detectWith("claude", "Claude Code", await choose(), async (binary) =>
        claudeSignedIn(binary, baseEnv(await pathFor(paths))),
      );
    },

    env: async () => (await envWithProgram()).env,
    async sessionMeta(cwd) {
      // Settings that can't be read count as none: the session opens without them.
      const service = await creatorsService(claudeConfigHome()).catch(() => ({}));
      return claudeSessionMeta(cwd, { guard: await resolveClaudeGuard(paths), service });
    },

    login: {
      methods: [
        { id: "claude-ai-login", name: "Claude subscription" },
        { id: "console-login", name: "Anthropic Console (API usage billing)" },
      ],
      async command(methodId) {
        const { binary, env } = await envWithProgram();
        // Any other id falls back to the subscription.
        const account = methodId === "console-login" ? "--console" : "--claudeai";
        return { command: binary, args: ["auth", "login", account], env };
      },
    },
  };
}
