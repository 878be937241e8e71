import { tmpdir } from "node:os";
import { join } from "node:path";
import { agentKits } from "./agent-kits.ts";
import { AgentHost } from "./agents/host/agent-host.ts";
import { registerAgentIpc, registerDirectGenerationIpc } from "./agents/host/agent-ipc.ts";
import { AgentRegistry } from "./agents/host/agent-registry.ts";
import { createAgentTelemetryTracker } from "./agents/host/agent-telemetry.ts";
import { directGenerations } from "./agents/host/direct-generations.ts";
import { EditorToolHosts } from "./agents/host/editor-tool-hosts.ts";
import { createEditorUpstream } from "./agents/host/editor-upstream.ts";
import { modelSetting, spendSetting } from "./agents/host/generation-settings.ts";
import { createHostedUpstream } from "./agents/host/hosted-upstream.ts";
import { agentModelLists, agentSignIns } from "./agents/host/known-agents.ts";
import { LocalMcpServer } from "./agents/host/mcp-server.ts";
import { AgentSessionStore } from "./agents/host/session-store.ts";
import { signedInAgentToken } from "./agents/host/signed-in-token.ts";
import { ThreadFiles } from "./agents/host/thread-files.ts";
import { turnWork } from "./agents/host/turn-work.ts";
import { AcpAdapter } from "./agents/runtimes/acp-adapter.ts";
import { agentPaths, agentsFolder } from "./agents/runtimes/agent-paths.ts";
import { type AgentToken, readAgentToken } from "./agents/runtimes/agent-token.ts";
import { claudeSpec } from "./agents/runtimes/claude-spec.ts";
import { codexSpec } from "./agents/runtimes/codex-spec.ts";
import { workerLauncher } from "./agents/runtimes/launchers.ts";
import { antigravitySpec, geminiSpec, workbuddySpec } from "./agents/runtimes/native-agents.ts";
import { PerFolderAdapter } from "./agents/runtimes/per-folder-adapter.ts";
import type { AgentSpec } from "./agents/runtimes/records.ts";
import { tavrenSpec } from "./agents/runtimes/tavren-spec.ts";
import { TAVREN_MCP_NAME } from "./agents/runtimes/tool-permission.ts";
import { ProjectWorkspaces } from "./agents/runtimes/workspaces.ts";
import type { HostEvent } from "./core/answers/agents.ts";
import { IPC } from "./core/ipc-table.ts";
import { faultMessage, scoped } from "./core/log.ts";
import { SITE_ORIGIN } from "./core/origins.ts";
import { reportFault } from "./core/reports.ts";
import { settings } from "./core/settings.ts";
import { onShutdown } from "./core/shutdown.ts";
import type { KitNeeds } from "./kits/kit.ts";
import { startJobRunner } from "./kits/media/running-jobs.ts";
import { application } from "./platform/identity.ts";
import { send } from "./platform/ipc.ts";
import type { SessionCookies } from "./platform/session-cookies.ts";
import { allWindows } from "./platform/windows.ts";
import { appToolsBin } from "./shell/app-tools.ts";
import type { Fetch } from "./shell/update-rule.ts";

const LIST_CACHE_MS = 3000;

const log = scoped("agents");

type Needs = Pick<
  KitNeeds,
  "projectFolder" | "projectDataFolder" | "registerMedia" | "pathForSig"
> & {
  /** Asks the product's site. */
  siteFetch: Fetch;
  cookies: Pick<SessionCookies, "onChanged">;
};

/** Without its agents the studio goes on: then it gives null. */
export async function startAgents(needs: Needs): Promise<AgentHost | null> {
  try {
    return await createDesktopAgentHost(needs);
  } catch (error) {
    log.error(`agent host failed to start: ${faultMessage(error)}`);
    reportFault(error, "agents");
    return null;
  }
}

/** Creates the agents, their way to the studio's tools, and the host of their sessions. */
export async function createDesktopAgentHost(needs: Needs): Promise<AgentHost> {
  const { siteFetch, cookies, projectFolder, projectDataFolder } = needs;
  const own = (...names: string[]) => join(agentsFolder(), ...names);
  const token = signedInAgentToken({ siteOrigin: SITE_ORIGIN, fetch: siteFetch, cookies });
  const toolHosts = new EditorToolHosts();
  const site = createHostedUpstream({
    endpoint: `${SITE_ORIGIN}/api/studio/mcp`,
    fetch: siteFetch,
  });
  const running = await startJobRunner({ file: own("local-jobs.json"), log });
  const mcp = new LocalMcpServer({
    upstream: createEditorUpstream(toolHosts, site),
    log,
    ...agentKits({
      ...needs,
      editors: toolHosts,
      jobs: running.jobs,
      scratch: (kit) => join(tmpdir(), `tavren-${kit}`),
      log,
    }),
  });
  await mcp.listen();

  const confirmations = spendSetting({
    read: () => settings().get().agentConfirm?.sealed,
    write: (sealed) => settings().update({ agentConfirm: sealed ? { sealed } : {} }),
    sealer: NO_SEALER,
  });
  const markWork = turnWork((sessionId) => host.ownerOf(sessionId));
  const tracker = createAgentTelemetryTracker(undefined, (sessionId) =>
    host.listLive().find((info) => info.sessionId === sessionId),
  );
  const host = new AgentHost({
    registry: createAgents(token.get),
    store: new AgentSessionStore(own("sessions.json")),
    signIns: agentSignIns(own("sign-in.json")),
    modelLists: agentModelLists(own("models.json")),
    mcp,
    mcpName: TAVREN_MCP_NAME,
    workspaceRoot: own("workspaces"),
    connectDir: own("connect"),
    workspaces: new ProjectWorkspaces({
      root: own("workspaces"),
      account: async () => readAgentToken((await token.get())?.token ?? "")?.userId ?? null,
    }),
    projectFolder,
    projectDataFolder,
    confirmations,
    listCacheMs: LIST_CACHE_MS,
    onAgentsChanged: () => tellAll(IPC.agentsChanged),
    sink(event) {
      markWork(event);
      tracker.observe(event);
      tellAll(IPC.agentEvent, event);
    },
    log,
  });

  registerAgentIpc({
    host,
    toolHosts,
    tracker,
    confirmations,
    projectFolder,
    threads: new ThreadFiles({
      root: own("threads"),
      async chatsFolder(projectId) {
        const folder = await projectDataFolder(projectId);
        return folder && join(folder, "chats");
      },
    }),
    generationModels: modelSetting({
      read: () => settings().get().agentModels,
      write: (agentModels) => settings().update({ agentModels }),
    }),
    skillSettings: {
      get: skillSettings,
      set(next) {
        settings().update({ agentSkills: { ...skillSettings(), ...next } });
        return skillSettings();
      },
    },
  });
  const call = mcp.call.bind(mcp);
  registerDirectGenerationIpc(directGenerations({ call, confirmations, mcpName: TAVREN_MCP_NAME }));
  host.agents.listAgents().catch(() => {}); // the first page need not wait for it
  onShutdown("agents", async () => {
    const jobsEnded = running.end();
    toolHosts.closeAll();
    tracker.clearAll();
    await Promise.all([jobsEnded, host.dispose()]);
  });
  return host;
}

/** What is allowed for good then lasts for this run. */
const NO_SEALER = { available: () => false, seal: String, open: String };

const skillSettings = () => ({ fromTerminal: false, ...settings().get().agentSkills });

function tellAll(channel: string, payload?: HostEvent) {
  for (const { page } of allWindows()) send(page, channel, payload);
}

function createAgents(token: () => Promise<AgentToken | null>): AgentRegistry {
  const toolsBin = appToolsBin() ?? undefined;
  if (!toolsBin) {
    log.warn("the app has no runtime or ffmpeg of its own: agents use what the computer has");
  }
  const paths = agentPaths({ toolsBin, log });
  const launcher = workerLauncher();
  const clientInfo = { name: "tavren-desktop", version: application.version };
  const adapter = (spec: AgentSpec, cwd?: string) =>
    new AcpAdapter({ spec, launcher, clientInfo, log, cwd });

  const workbuddy = workbuddySpec(paths);
  const agents = new AgentRegistry()
    .register(adapter(codexSpec(paths)))
    .register(adapter(claudeSpec(paths)))
    .register(adapter(tavrenSpec(paths, { relayUrl: `${SITE_ORIGIN}/api/agent/anthropic`, token })))
    .register(new PerFolderAdapter((cwd) => adapter(workbuddy, cwd ?? undefined)));
  if (process.platform === "darwin" || process.env.TAVREN_GEMINI_PATH) {
    agents.register(adapter(geminiSpec(paths)));
  }
  return agents.register(adapter(antigravitySpec(paths)));
}
