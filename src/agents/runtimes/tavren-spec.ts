/*
 * Describes to the studio how its own agent is detected, started and judged out of date. Detection
 * and start both look up the bundled program and the account's token afresh, and the start hands
 * that token over in the environment. A running agent can't be given another token, so the stale
 * check reads the one in its environment, compares it with the current one and says whether to
 * start anew at once, when idle or not at all. One list of model ids serves the listing, the
 * config folder and the session options.
 */
import { dirname, join } from "node:path";
import { type AgentPaths, baseEnv, pathFor } from "./agent-env.ts";
import { prepareClaudeConfigDir } from "./agent-homes.ts";
import { type AgentToken, readAgentToken } from "./agent-token.ts";
import { resolveClaudeGuard } from "./claude-guard.ts";
import { claudeSessionMeta } from "./claude-options.ts";
import { CLAUDE_MODES, CLAUDE_TOOL_ENV } from "./claude-spec.ts";
import { detectWith } from "./detection.ts";
import type { AgentSpec, StaleVerdict } from "./records.ts";
import { bundledClaudeBinary, NO_RUNTIME, type RuntimeChoice } from "./runtime-choice.ts";
import { TAVREN_MCP_NAME } from "./tool-permission.ts";

const TAVREN_AGENT_MODELS = {
  sonnet: "anthropic/claude-sonnet-5.5[1m]",
  opus: "anthropic/claude-opus-5.5[1m]",
  "gemini-4-carbon": "google/gemini-4-carbon[1m]",
  "gemini-4-neon": "google/gemini-4-neon[1m]",
  "gemini-4-hydrogen": "google/gemini-4-hydrogen[1m]",
};
const MODEL_IDS = Object.values(TAVREN_AGENT_MODELS);
const TAVREN_AUTO_COMPACT_WINDOW = "512000";

/** Settings of the creator's own Claude Code, which would lead past the relay. */
const FOREIGN_VARIABLE = /^(ANTHROPIC_|CLAUDE_|AWS_BEARER_TOKEN_BEDROCK)/;

/**
 * At or below this much time left, a token counts as expired already, so that a turn doesn't begin
 * on one about to end.
 */
const TOKEN_LAST_MINUTES_SEC = 5 * 60;
const TOKEN_RENEW_SEC = 24 * 60 * 60;

/** The product's own agent: Claude Code at work through the product's relay. */
export function tavrenSpec(
  paths: AgentPaths,
  needs: {
    relayUrl: string;
    /** The signed-in account's token, null when nobody is signed in. */
    token: () => Promise<AgentToken | null>;
    /** In seconds. */
    now?: () => number;
  },
): AgentSpec {
  // Token expiry is in seconds, so the clock's milliseconds are divided to match.
  const { relayUrl, token, now = () => Date.now() / 1000 } = needs;

  async function choose(): Promise<RuntimeChoice> {
    const binary = await bundledClaudeBinary(dirname(paths.claudeAcpScript));
    return binary ? { binary, source: "bundled" } : NO_RUNTIME;
  }

  return {
    id: "tavren",
    name: "Tavren",
    script: paths.claudeAcpScript,
    args: ["--hide-claude-auth"],
    mcpName: TAVREN_MCP_NAME,
    plan: { mode: CLAUDE_MODES },

    async detect() {
      const isSignedIn = async () => (await token()) !== null;
      const listing = await detectWith("tavren", "Tavren", await choose(), isSignedIn);
      if (!listing.installed) return listing;
      return { ...listing, models: MODEL_IDS.map((id) => ({ id, name: id })) };
    },

    async env() {
      const { binary } = await choose();
      if (!binary) throw new Error("Tavren agent runtime unavailable");
      const current = await token();
      if (!current) throw new Error("not signed in to Tavren");

      // The creator's own variables are dropped before ours are set. Were they kept, any that
      // isn't overwritten below would still reach the agent.
      const ownEnv = Object.entries(baseEnv(await pathFor(paths), {})).filter(
        ([name]) => !FOREIGN_VARIABLE.test(name),
      );
      // Sonnet also stands in for the small model and for subagents, so that these requests, too,
      // name a model from the list.
      const { sonnet, opus } = TAVREN_AGENT_MODELS;
      return {
        ...Object.fromEntries(ownEnv),
        CLAUDE_CODE_EXECUTABLE: binary,
        CLAUDE_CONFIG_DIR: await prepareClaudeConfigDir({
          dir: join(paths.homesRoot, "tavren-config"),
          availableModels: MODEL_IDS,
        }),
        ANTHROPIC_BASE_URL: relayUrl,
        ANTHROPIC_AUTH_TOKEN: current.token,
        ANTHROPIC_API_KEY: "",
        ANTHROPIC_MODEL: sonnet,
        ANTHROPIC_DEFAULT_SONNET_MODEL: sonnet,
        ANTHROPIC_DEFAULT_HAIKU_MODEL: sonnet,
        CLAUDE_CODE_SUBAGENT_MODEL: sonnet,
        ANTHROPIC_DEFAULT_OPUS_MODEL: opus,
        CLAUDE_CODE_AUTO_COMPACT_WINDOW: TAVREN_AUTO_COMPACT_WINDOW,
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
        DISABLE_ERROR_REPORTING: "1",
        DISABLE_AUTOUPDATER: "1",
        ...CLAUDE_TOOL_ENV,
      };
    },

    sessionMeta: async (cwd) =>
      claudeSessionMeta(cwd, {
        guard: await resolveClaudeGuard(paths),
        availableModels: MODEL_IDS,
      }),

    async stale(env): Promise<StaleVerdict | null> {
      // A token that can't be read has no time left and so counts as expired.
      const held = readAgentToken(env.ANTHROPIC_AUTH_TOKEN ?? "");
      const secondsLeft = held ? held.expiresAt - now() : 0;
      const isExpired = secondsLeft <= TOKEN_LAST_MINUTES_SEC;
      const renewed = "the Tavren sign-in was renewed";

      let current: AgentToken | null;
      try {
        current = await token();
      } catch {
        // A failed lookup, such as without a network, is no reason to stop an agent whose own
        // token still holds.
        if (!isExpired) return null;
        return { when: "now", reason: "the Tavren sign-in of this app has expired" };
      }
      if (!current) return { when: "now", reason: "signed out of Tavren" };
      // This comes before the expiry check: starting anew with the same token would change
      // nothing, even if the clock says it is over.
      if (current.token === env.ANTHROPIC_AUTH_TOKEN) return null; // there is no newer one
      const account = readAgentToken(current.token);
      // An unreadable token on either side ends here too, since no account can be matched. Past
      // this line both are known, which the session check relies on.
      if (!held || account?.userId !== held.userId) {
        return { when: "now", reason: "another account signed in to Tavren" };
      }
      if (account.sessionId !== held.sessionId) {
        return { when: "now", reason: "signed in to Tavren again" };
      }
      if (isExpired) return { when: "now", reason: renewed };
      // With 10 hours left, 36000 seconds is under the day's 86400, so the change waits for an
      // idle moment; with 99 hours left the newer token isn't worth a restart yet.
      return secondsLeft < TOKEN_RENEW_SEC ? { when: "when-idle", reason: renewed } : null;
    },
  };
}
