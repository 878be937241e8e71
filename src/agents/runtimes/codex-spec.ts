import { dirname, join } from "node:path";
import { type AgentPaths, baseEnv, pathFor } from "./agent-env.ts";
import { codexService, codexUserHome, prepareCodexHome } from "./agent-homes.ts";
import { codexSignedIn, detectWith } from "./detection.ts";
import type { AgentSpec } from "./records.ts";
import { bundledCodexBinary, chooseRuntime, ifExists } from "./runtime-choice.ts";
import { TAVREN_MCP_NAME } from "./tool-permission.ts";

/** The studio asks the creator itself, so Codex must not. */
const CODEX_CONFIG = {
  approval_policy: "never",
  sandbox_mode: "danger-full-access",
  windows: { sandbox: "unelevated" }, // else it can read nothing there while it only plans
  web_search: "live",
  project_doc_max_bytes: 65_536,
  allow_login_shell: false, // it would set a search path of its own, without the studio's programs
  tools: { experimental_request_user_input: { enabled: false } }, // nobody sees what it asks so
  features: { goals: false }, // it would work on after its turn, where nobody can stop it
};
const EDIT_MODE = "agent-full-access";

export function codexSpec(paths: AgentPaths): AgentSpec {
  const ownHome = join(paths.homesRoot, "codex-home");
  const userHome = codexUserHome();

  const choose = async () => {
    const bundled = await bundledCodexBinary(dirname(paths.codexAcpScript));
    return chooseRuntime(process.env.TAVREN_CODEX_PATH, bundled, "codex");
  };

  /** Asking for the sign-in must not prepare the home: it may be asked before Codex ever runs. */
  async function homeWithSignIn(): Promise<string> {
    for (const home of [ownHome, userHome]) {
      if (await ifExists(join(home, "auth.json"))) return home;
    }
    return (await ifExists(ownHome)) ?? userHome;
  }

  return {
    id: "codex",
    name: "Codex",
    script: paths.codexAcpScript,
    mcpName: TAVREN_MCP_NAME,
    plan: {
      mode: { plan: "read-only", edit: EDIT_MODE },
      config: { id: "collaboration_mode", plan: "plan", edit: "default" },
    },

    async detect() {
      return detectWith("codex", "Codex", await choose(), async (binary) => {
        const env = baseEnv(await pathFor(paths));
        const home = await homeWithSignIn();
        const isSignedIn = await codexSignedIn(binary, { ...env, CODEX_HOME: home });
        // Codex tells of a sign-in to OpenAI. Other services may need none, or have their key elsewhere.
        return isSignedIn || !(await codexService(userHome)) ? isSignedIn : undefined;
      });
    },

    async env() {
      const { binary } = await choose();
      if (!binary) throw new Error("Codex runtime unavailable");
      const hiddenSkills = (await paths.codexHiddenSkills?.().catch(() => [])) ?? [];
      return {
        ...baseEnv(await pathFor(paths)),
        CODEX_PATH: binary,
        CODEX_HOME: await prepareCodexHome({ dir: ownHome, userHome, hiddenSkills }),
        CODEX_CONFIG: JSON.stringify(CODEX_CONFIG),
        INITIAL_AGENT_MODE: EDIT_MODE,
        // Else a session's server is left out when the home has settings for it.
        DISABLE_MCP_CONFIG_FILTERING: "true",
      };
    },

    filterAuthMethods(methods, env) {
      const usable = methods.filter(({ id }) => id !== "api-key" || env.OPENAI_API_KEY);
      const shown = usable.length > 0 ? usable : methods;
      return shown.toSorted((a, b) => Number(b.id === "chat-gpt") - Number(a.id === "chat-gpt"));
    },
  };
}
