/*
 * Puts the agent side of the desktop app together: tool windows, job runner, local MCP server,
 * session host and the IPC through which pages reach them. Calls for tools go from the server to a
 * project's editor or to the site, while events of the sessions come back through the host's sink,
 * which feeds the trackers before it tells the windows. Several parts need the host before it
 * exists, so they hold functions that look it up when called. The order of creation therefore
 * matters, and so does that of the shutdown steps registered along the way.
 */
import { tmpdir } from "node:os";
import { join } from "node:path";
import { agentKits } from "./agent-kits.ts";
import { agentPrograms } from "./agent-programs.ts";
import { agentSettings } from "./agent-settings.ts";
import { AgentHost } from "./agents/host/agent-host.ts";
import { registerAgentIpc, registerDirectGenerationIpc } from "./agents/host/agent-ipc.ts";
import { type AgentTelemetry, createAgentTelemetryTracker } from "./agents/host/agent-telemetry.ts";
import { checkpointsBeforeTurns } from "./agents/host/checkpoints-before-turns.ts";
import { directGenerations } from "./agents/host/direct-generations.ts";
import { EditorToolHosts } from "./agents/host/editor-tool-hosts.ts";
import { createEditorUpstream } from "./agents/host/editor-upstream.ts";
import { createHostedUpstream } from "./agents/host/hosted-upstream.ts";
import { JobLanding } from "./agents/host/job-landing.ts";
import { agentModelLists, agentSignIns } from "./agents/host/known-agents.ts";
import { LocalMcpServer } from "./agents/host/mcp-server.ts";
import type { ProjectTurns } from "./agents/host/project-turns.ts";
import { AgentSessionStore } from "./agents/host/session-store.ts";
import { signedInAgentToken } from "./agents/host/signed-in-token.ts";
import { ThreadFiles } from "./agents/host/thread-files.ts";
import { openToolHostWindow } from "./agents/host/tool-host-window.ts";
import { turnWork } from "./agents/host/turn-work.ts";
import { agentsFolder } from "./agents/runtimes/agent-paths.ts";
import { readAgentToken } from "./agents/runtimes/agent-token.ts";
import { TAVREN_MCP_NAME } from "./agents/runtimes/tool-permission.ts";
import { ProjectWorkspaces } from "./agents/runtimes/workspaces.ts";
import type { HostEvent } from "./core/answers/agents.ts";
import { IPC } from "./core/ipc-table.ts";
import { faultMessage, scoped } from "./core/log.ts";
import { pageLocale } from "./core/navigation.ts";
import { SITE_ORIGIN } from "./core/origins.ts";
import { reportProblem } from "./core/reports.ts";
import { onShutdown } from "./core/shutdown.ts";
import type { KitNeeds } from "./kits/kit.ts";
import { startJobRunner } from "./kits/media/running-jobs.ts";
import { send } from "./platform/ipc.ts";
import type { SessionCookies } from "./platform/session-cookies.ts";
import { allWindows } from "./platform/windows.ts";
import { getMainWindow, pageBridge } from "./shell/main-window.ts";
import type { Fetch } from "./shell/update-rule.ts";

const LIST_CACHE_MS = 3000;

const log = scoped("agents");

type Needs = Pick<
  KitNeeds,
  "projectFolder" | "projectDataFolder" | "registerMedia" | "pathForSig"
> & {
  /** Asks the product's site. */
  siteFetch: Fetch;
  /**
   * Only word of changes is needed here; it goes to the token source, which also gets the site's
   * `fetch`.
   */
  cookies: Pick<SessionCookies, "onChanged">;
  /** Hears of every turn. */
  projectTurns: ProjectTurns;
  /** Keeps a project as it is before a turn changes it. */
  checkpoint(projectId: string, turnAt: number): Promise<unknown>;
  /** Null when that can't be told. */
  knownProjects(): Promise<string[] | null>;
  /** Frees all that is held for a page. */
  releaseOwned(pageId: number): void;
  telemetry: AgentTelemetry;
};

/** Without its agents the studio goes on: then it gives null. */
export async function startAgents(needs: Needs): Promise<AgentHost | null> {
  try {
    // The `await` is needed: without it a rejected start would leave this function past the
    // `catch`, and the caller would get the error instead of null.
    return await createDesktopAgentHost(needs);
  } catch (error) {
    const failed = "agent host failed to start";
    const why = faultMessage(error);
    log.error(`${failed}: ${why}`);
    // The sentence stays the same for every failure, and the reason goes in a field of its own.
    reportProblem(failed, { error: why });
    return null;
  }
}

/** Creates the agents, their way to the studio's tools, and the host of their sessions. */
export async function createDesktopAgentHost(needs: Needs): Promise<AgentHost> {
  const { siteFetch, cookies, projectFolder, projectDataFolder, projectTurns, telemetry } = needs;
  const own = (...names: string[]) => join(agentsFolder(), ...names);
  const token = signedInAgentToken({ siteOrigin: SITE_ORIGIN, fetch: siteFetch, cookies });
  // Bridge and locale are read when a window opens, not now, so a main window that appears or
  // changes page later still counts.
  const toolHosts = new EditorToolHosts({
    open: (projectId) =>
      openToolHostWindow(projectId, {
        bridge: pageBridge(),
        locale: pageLocale(getMainWindow()?.page.getURL()),
      }),
    gone: needs.releaseOwned,
  });
  const editors = checkpointsBeforeTurns(toolHosts, {
    // `host` is a constant declared further down. Reading it before that line has run throws, so
    // nothing may ask for a turn until the host has been created. The two lookups before the
    // tracker depend on the same rule.
    turnOf: (sessionId) => host.turnOf(sessionId),
    keep: needs.checkpoint,
    log: log.warn,
  });
  const site = createHostedUpstream({
    endpoint: `${SITE_ORIGIN}/api/studio/mcp`,
    fetch: siteFetch,
  });
  // Awaited first because the kits below receive `running.jobs`.
  const running = await startJobRunner({ file: own("local-jobs.json"), log });
  const landing = new JobLanding({
    editors,
    site: siteFetch,
    origin: SITE_ORIGIN,
    storePath: own("jobs.json"),
    log,
  });
  // The start doesn't wait for the stored jobs to load.
  void landing.load();
  onShutdown("agent-jobs", () => landing.stop());
  const mcp = new LocalMcpServer({
    upstream: createEditorUpstream(editors, site),
    log,
    landing,
    ...agentKits({
      ...needs,
      editors,
      jobs: running.jobs,
      // One folder for each kit under the system's temporary one: a kit called "voice" gets
      // "tavren-voice".
      scratch: (kit) => join(tmpdir(), `tavren-${kit}`),
      log,
    }),
  });
  // A server that can't listen ends the start here, before there is a host or any handler for
  // pages.
  await mcp.listen();

  const decided = agentSettings();
  // The same object goes to the host, the IPC handlers and direct generation, so all three work
  // from one set of confirmations.
  const { confirmations } = decided;
  const markWork = turnWork((sessionId) => host.ownerOf(sessionId));
  const infoOf = (sessionId: string) =>
    host.listLive().find((info) => info.sessionId === sessionId);
  const tracker = createAgentTelemetryTracker(telemetry, infoOf);
  const workspaces = new ProjectWorkspaces({
    root: own("workspaces"),
    // Null means that no user could be told from the token, whichever step came back with nothing.
    account: async () => readAgentToken((await token.get())?.token ?? "")?.userId ?? null,
  });
  // Runs beside the rest of the start. It catches its own failures, so nothing is left unhandled
  // though nobody awaits it.
  void sweepWorkspaces(workspaces, needs.knownProjects);
  const host = new AgentHost({
    registry: agentPrograms(token.get),
    store: new AgentSessionStore(own("sessions.json")),
    signIns: agentSignIns(own("sign-in.json")),
    modelLists: agentModelLists(own("models.json")),
    mcp,
    mcpName: TAVREN_MCP_NAME,
    workspaceRoot: own("workspaces"),
    connectDir: own("connect"),
    workspaces,
    projectFolder,
    projectDataFolder,
    confirmations,
    listCacheMs: LIST_CACHE_MS,
    onAgentsChanged: () => tellAll(IPC.agentsChanged),
    // A removed project loses its tool window and its entries in the job landing; the second isn't
    // waited for.
    onProjectRemoved(projectId) {
      toolHosts.drop(projectId);
      void landing.drop(projectId);
    },
    // Sees each event of the host. The observers run before the pages are told, and all in the
    // same call, so an observer that throws would keep the event from the windows. The project is
    // null for a session that isn't among the live ones.
    sink(event) {
      markWork(event);
      tracker.observe(event);
      projectTurns.observe(event, (sessionId) => infoOf(sessionId)?.projectId ?? null);
      tellAll(IPC.agentEvent, event);
    },
    log,
  });

  // Registered once the host exists, since the handlers are given the host itself.
  registerAgentIpc({
    host,
    toolHosts,
    tracker,
    ...decided,
    telemetry,
    projectFolder,
    threads: new ThreadFiles({
      root: own("threads"),
      // Without a data folder the empty result is passed on, rather than a relative "chats" path.
      async chatsFolder(projectId) {
        const folder = await projectDataFolder(projectId);
        return folder && join(folder, "chats");
      },
    }),
  });
  // Bound because the function is handed over without its server and would otherwise lose `this`.
  const call = mcp.call.bind(mcp);
  registerDirectGenerationIpc(directGenerations({ call, confirmations, mcpName: TAVREN_MCP_NAME }));
  // The running jobs are told to end first but awaited last, so the windows close and the tracker
  // is cleared without waiting for them. Shutdown then waits for the jobs and the host together.
  onShutdown("agents", async () => {
    const jobsEnded = running.end();
    toolHosts.closeAll();
    tracker.clearAll();
    await Promise.all([jobsEnded, host.dispose()]);
  });
  return host;
}

/**
 * Goes to all windows, whatever they show. A change of agents is sent without a payload.
 */
function tellAll(channel: string, payload?: HostEvent) {
  for (const { page } of allWindows()) send(page, channel, payload);
}

/**
 * A failure is only logged: the folders stay on disk, and the next start of the host tries again.
 */
async function sweepWorkspaces(workspaces: ProjectWorkspaces, known: Needs["knownProjects"]) {
  try {
    const { length } = await workspaces.sweep(known);
    if (length > 0) {
      log.info(`[agent-host] removed ${length} workspace(s) of projects that are gone`);
    }
  } catch (error) {
    log.warn(`[agent-host] the workspaces of gone projects stay: ${faultMessage(error)}`);
  }
}
