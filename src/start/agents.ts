/*
 * Starts the agents' host and ties it to tools, skills, account, workspaces and windows. These
 * parts need each other in a circle, which is broken by passing arrow functions that look up
 * `host`, `workspaces` and `account` when called, not when passed. Events from sessions come in at
 * the host's `sink`, which feeds work marks, telemetry and project turns before telling the
 * windows. A failure while starting is logged and reported, and the caller gets null. On shutdown
 * the parts are closed in a fixed order.
 */
import { join } from "node:path";
import { AgentHost } from "../agents/host/agent-host.ts";
import {
  eventForCreator,
  registerAgentIpc,
  registerDirectGenerationIpc,
} from "../agents/host/agent-ipc.ts";
import { agentPrograms } from "../agents/host/agent-programs.ts";
import { agentSettings } from "../agents/host/agent-settings.ts";
import { createAgentTelemetryTracker } from "../agents/host/agent-telemetry.ts";
import { directGenerations } from "../agents/host/direct-generations.ts";
import { agentModelLists, agentSignIns } from "../agents/host/known-agents.ts";
import type { ProjectTurns } from "../agents/host/project-turns.ts";
import { AgentSessionStore } from "../agents/host/session-store.ts";
import { signedInAgentToken } from "../agents/host/signed-in-token.ts";
import { ThreadFiles } from "../agents/host/thread-files.ts";
import { turnWork } from "../agents/host/turn-work.ts";
import { agentsFolder } from "../agents/runtimes/agent-paths.ts";
import { readAgentToken } from "../agents/runtimes/agent-token.ts";
import { TAVREN_MCP_NAME } from "../agents/runtimes/tool-permission.ts";
import { ProjectWorkspaces } from "../agents/runtimes/workspaces.ts";
import { BrowserSessionGrantStore, PublishSessionGrantStore } from "../browser/session-grants.ts";
import type { HostEvent } from "../core/answers/agents.ts";
import { IPC } from "../core/ipc-table.ts";
import { faultMessage, scoped } from "../core/log.ts";
import { SITE_ORIGIN } from "../core/origins.ts";
import { reportProblem } from "../core/reports.ts";
import { onShutdown } from "../core/shutdown.ts";
import { PICK_KEYS } from "../generation/picks.ts";
import { agentsVideoPath } from "../kits/web/start-video-downloader.ts";
import { send } from "../platform/browser/ipc.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { allWindows } from "../platform/browser/windows.ts";
import { appNode } from "../shell/app-tools.ts";
import { startAgentAccount } from "./agent-account.ts";
import { startAgentSkills } from "./agent-skills.ts";
import { startAgentTools, type ToolNeeds } from "./agent-tools.ts";
import type { Dreamina } from "./dreamina.ts";

const LIST_CACHE_MS = 3000;

const log = scoped("agents");

/**
 * Extends the tools' needs, because the same object is handed on whole to `startAgentTools`.
 */
type Needs = ToolNeeds & {
  dreamina: Dreamina;
  /** Hears of every turn. */
  projectTurns: ProjectTurns;
};

/** Without its agents the studio goes on: then it gives null. */
export async function startAgents(needs: Needs): Promise<AgentHost | null> {
  try {
    // The `await` matters: with a bare `return`, a rejected promise would leave this function
    // without passing the `catch`, and the caller would get the error where it expects null.
    return await createDesktopAgentHost(needs);
  } catch (error) {
    // The fixed text is kept apart from the cause, so reports carry the same title whatever went
    // wrong, with the cause as a detail.
    const failed = "agent host failed to start";
    const why = faultMessage(error);
    log.error(`${failed}: ${why}`);
    reportProblem(failed, { error: why });
    return null;
  }
}

/** Creates the agents, their way to the studio's tools, and the host of their sessions. */
async function createDesktopAgentHost(needs: Needs): Promise<AgentHost> {
  const { site, storage, projectTurns } = needs;
  const { telemetry } = site;
  const { projects, projectFolder } = storage;
  const own = (...names: string[]) => join(agentsFolder(), ...names);
  const token = signedInAgentToken({
    siteOrigin: SITE_ORIGIN,
    fetch: site.appRule.fetch,
    cookies: defaultSession.cookies,
  });
  // Without a token, or with one that no user id can be read from, this gives null. `workspaces`
  // uses it to learn whose folders to use.
  const userId = async () => readAgentToken((await token.get())?.token ?? "")?.userId ?? null;
  const decided = agentSettings();
  const { confirmations, generationModels } = decided;
  // `account`, `workspaces` and `host` are declared further down. The arrows may only be called
  // once those lines have run; before that, reading the names throws.
  const agentSkills = startAgentSkills({
    skills: needs.skills,
    settings: decided.skillSettings,
    accountSkill: () => account.skill(),
    workspaces: () => workspaces.all(),
    known: () => projects.known(),
    live: () =>
      host
        .listLive()
        .map(({ sessionId, projectId }) => ({ workspace: host.workspaceOf(sessionId), projectId })),
  });
  const { skills, themes, skillTaint } = agentSkills;
  // Comes after the skills because it needs `refresh`, while the skills reach back to it through
  // `account.skill()`.
  const account = startAgentAccount({
    dreamina: needs.dreamina,
    settings: decided,
    skillChanged: agentSkills.refresh,
  });
  // This is the last `await` before `host` is returned. The tool server is listening once it is
  // done, yet its callbacks need `workspaces` and `host`, made below. As the rest runs in one go,
  // no incoming call can be handled in between; another `await` placed before `host` would open
  // that gap.
  const tools = await startAgentTools(needs, {
    turnOf: (sessionId) => host.turnOf(sessionId),
    imported: (sessionId, media) => host.helpers.imported(sessionId, media),
    account: () => workspaces.account(),
    skillTaint,
    workspaceSkills: skills,
    dreamina: account.operations,
    models: generationModels.get,
    // The brackets compute the key: the object has one entry, the pick that belongs to this kind,
    // set to null.
    forget: (kind) => generationModels.set({ [PICK_KEYS[kind]]: null }),
    ownGeneration: {
      agent: (agentId) => host.helpers.ownGenerator(agentId),
      delegate: (order) => host.helpers.delegate(order),
      failed: (sessionId, about) => host.helperFailed(sessionId, about),
    },
  });

  // What the creator has allowed a chat to do on sites and with accounts.
  const granted = [new BrowserSessionGrantStore(), new PublishSessionGrantStore()];
  const markWork = turnWork((sessionId) => host.ownerOf(sessionId));
  // Searches the live sessions only, so a session that has closed gives undefined. Callers have to
  // allow for that.
  const infoOf = (sessionId: string) =>
    host.listLive().find((info) => info.sessionId === sessionId);
  const tracker = createAgentTelemetryTracker(telemetry, infoOf);
  const workspaces = new ProjectWorkspaces({
    root: own("workspaces"),
    account: userId,
    removing: agentSkills.removing,
  });
  // Not awaited, so a slow sweep doesn't hold up the agents. It catches its own errors, so the
  // dropped promise can't end in an unhandled rejection.
  void sweepWorkspaces(workspaces, () => projects.known());
  const host = new AgentHost({
    registry: agentPrograms({
      token: token.get,
      frontBin: account.frontBin,
      ...(appNode() && { fallbackBin: agentsVideoPath() }),
      codexHiddenSkills: agentSkills.codexHiddenSkills,
    }),
    store: new AgentSessionStore(own("sessions.json")),
    signIns: agentSignIns(own("sign-in.json")),
    modelLists: agentModelLists(own("models.json")),
    mcp: tools.server,
    mcpName: TAVREN_MCP_NAME,
    workspaceRoot: own("workspaces"),
    connectDir: own("connect"),
    workspaces,
    skills,
    themes,
    skillTaint,
    projectFolder,
    projectDataFolder: storage.projectDataFolder,
    confirmations,
    jimengCli: () => account.isInstalled(),
    listCacheMs: LIST_CACHE_MS,
    // The host isn't kept waiting for this cleanup; a failure ends as a warning in the log.
    onTurnSettled(sessionId, reason) {
      const tidied = tools.computer.onTurnSettled(sessionId, reason);
      tidied.catch(untidied(`turn settle cleanup failed for ${sessionId}`));
    },
    // The permissions are cleared first and without waiting, so they are gone even when the slower
    // cleanup of computer use fails.
    onSessionClosed(sessionId) {
      for (const grants of granted) grants.clearSession(sessionId);
      const tidied = tools.computer.onSessionClosed(sessionId);
      tidied.catch(untidied(`session cleanup failed for ${sessionId}`));
    },
    onAgentsChanged: () => tellAll(IPC.agentsChanged),
    // The tool host is dropped first; landing and running jobs are then told without waiting for
    // either.
    onProjectRemoved(projectId) {
      tools.toolHosts.drop(projectId);
      void tools.landing.drop(projectId);
      void tools.jobs.cancelAll(projectId);
    },
    // The order is fixed: the studio's own records are brought up to date before any window hears
    // of the event. Windows get what `eventForCreator` makes of it, not the raw event. If the
    // session is no longer live, `projectTurns` is given null as its project.
    sink(event) {
      markWork(event);
      tracker.observe(event);
      projectTurns.observe(event, (sessionId) => infoOf(sessionId)?.projectId ?? null);
      tellAll(IPC.agentEvent, eventForCreator(event));
    },
    log,
  });

  projects.on("moved", (projectId, folder) => host.projectMoved(projectId, folder));

  registerAgentIpc({
    host,
    toolHosts: tools.toolHosts,
    tracker,
    ...decided,
    telemetry,
    projectFolder,
    closeWorkFolders: (sessionId) => storage.workFolders.close(sessionId),
    threads: new ThreadFiles({
      root: own("threads"),
      async chatsFolder(projectId) {
        const folder = await storage.projectDataFolder(projectId);
        // A project without a data folder passes its empty answer on, so that `join` is never
        // called without a folder.
        return folder && join(folder, "chats");
      },
    }),
  });
  void account.serve(tools.server, (sessionId) => host.turnRunning(sessionId));
  // Bound because it is passed on as a bare function, which would otherwise lose its `this`.
  const call = tools.server.call.bind(tools.server);
  registerDirectGenerationIpc(directGenerations({ call, confirmations, mcpName: TAVREN_MCP_NAME }));
  // Ending the jobs is begun first but awaited last, so it runs alongside the other steps. A
  // failed shutdown of computer use is only logged, because `host.dispose()` must still run after
  // it.
  onShutdown("agents", async () => {
    const jobsEnded = tools.endJobs();
    tools.toolHosts.closeAll();
    tracker.clearAll();
    await tools.computer.shutdown().catch(untidied("shutdown failed"));
    await Promise.all([jobsEnded, host.dispose()]);
  });
  return host;
}

/** Nobody waits for what is tidied up after agents in other applications. */
const untidied = (what: string) => (error: unknown) =>
  log.warn(`computer: ${what}: ${faultMessage(error)}`);

/**
 * The payload is left out when the channel alone says enough, as with `agentsChanged`.
 */
function tellAll(channel: string, payload?: HostEvent) {
  for (const { page } of allWindows()) send(page, channel, payload);
}

/** `known` gives null when it can't be told which projects there are. */
async function sweepWorkspaces(
  workspaces: ProjectWorkspaces,
  known: () => Promise<string[] | null>,
) {
  try {
    const { length } = await workspaces.sweep(known);
    // Nothing is logged when the sweep removed nothing, which keeps ordinary starts quiet.
    if (length > 0) {
      log.info(`[agent-host] removed ${length} workspace(s) of projects that are gone`);
    }
  } catch (error) {
    log.warn(`[agent-host] the workspaces of gone projects stay: ${faultMessage(error)}`);
  }
}
