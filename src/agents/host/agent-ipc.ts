/*
 * Connects the channels that pages call to the agent host, tool hosts, settings, thread files and
 * generations that a page runs itself. Every handler is registered through one local wrapper,
 * which rewords thrown faults for creators who don't use English. Errors inside events are
 * reworded separately, when an event is prepared for a page. Sessions and their state stay with
 * the host; handlers here mostly unpack a call, pass it on and add telemetry or cleanup around it.
 */
import { homedir } from "node:os";
import type { HostEvent } from "../../core/answers/agents.ts";
import * as calls from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { faultMessage, scoped } from "../../core/log.ts";
import { faultForCreator } from "../../core/mendable-faults.ts";
import { whilePageAsks } from "../../core/page-asks.ts";
import { shellLanguage } from "../../core/settings.ts";
import { send } from "../../platform/browser/ipc.ts";
import { showInFolder } from "../../platform/system.ts";
import { explainAgentFault } from "../runtimes/agent-faults.ts";
import { resolveAgentFile } from "../runtimes/agent-file.ts";
import type { EditorToolHosts } from "../tool-server/editor-tool-hosts.ts";
import type { AgentHost } from "./agent-host.ts";
import {
  type AgentTelemetry,
  type AgentTelemetryTracker,
  classifyAgentError,
} from "./agent-telemetry.ts";
import type { directGenerations } from "./direct-generations.ts";
import type { modelSetting, SpendSetting } from "./generation-settings.ts";
import type { ThreadFiles } from "./thread-files.ts";

const log = scoped("agents");

type Needs = {
  host: AgentHost;
  threads: ThreadFiles;
  toolHosts: EditorToolHosts;
  tracker: AgentTelemetryTracker;
  telemetry?: AgentTelemetry;
  confirmations: SpendSetting;
  generationModels: ReturnType<typeof modelSetting>;
  skillSettings: {
    get(): { fromTerminal: boolean };
    /**
     * Takes a partial change and gives back the whole setting.
     */
    set(next: { fromTerminal?: boolean }): { fromTerminal: boolean };
  };
  projectFolder(projectId: string): Promise<string | null>;
  /** Frees the work folders that a session had. */
  closeWorkFolders(sessionId: string): void;
};

/** In English pages know agents' faults by their words. Others are told what can be done about them, too. */
const forPages = (said: string) => (shellLanguage() === "en" ? said : explainAgentFault(said));

/** Answers a channel as all others are, but explains what agents say of their faults. */
const handle: typeof calls.handle = (channel, fn) =>
  calls.handle(channel, async (call, payload) => {
    try {
      // The await is needed: without it a rejected promise would leave this function without
      // passing the catch.
      return await fn(call, payload);
    } catch (error) {
      const message = forPages(faultMessage(error));
      // If the words stay the same, the original error goes on with its type and stack. Otherwise
      // it is kept as the cause of the new one.
      throw message === faultMessage(error) ? error : new Error(message, { cause: error });
    }
  });

/** Answers what pages ask of agents. */
export function registerAgentIpc(needs: Needs) {
  // Included here, so a caller of registerAgentIpc doesn't register the tool channels again.
  answerTools(needs);
  answerSetup(needs);
  answerSessions(needs);
  answerSettings(needs);
  answerThreads(needs);
}

/** Answers editor pages that run agents' tools. */
export function answerTools({ toolHosts }: Pick<Needs, "toolHosts">) {
  handle(IPC.agentToolsServe, ({ sender, ownerId }, { projectId, on }) => {
    const begins = on ? "runs" : "stopped running";
    log.info(`editor #${ownerId} ${begins} agents' tools for ${projectId}`);
    toolHosts.serve(projectId, sender, on);
  });
  handle(IPC.agentProjectClaim, ({ sender }, { projectId }) => toolHosts.claim(projectId, sender));
  // The owner id comes from the call itself and not from the payload, so a page can't name another
  // page as the one that answers.
  handle(IPC.agentToolAnswer, ({ ownerId }, { callId, ...answer }) =>
    toolHosts.answer(callId, ownerId, answer),
  );
}

function answerSetup({ host, telemetry }: Needs) {
  const { agents } = host;
  // Tracks how an attempt to connect ended without changing its outcome. Work that resolves to
  // "signed-out" is tracked as a failed connection, yet still returned as a normal answer; a
  // thrown error is classified, tracked and thrown on.
  const connecting = async <T>(provider: string, mode: string, work: () => Promise<T>) => {
    try {
      const done = await work();
      if (done !== "signed-out") telemetry?.track("agent_connected", { provider, mode });
      else telemetry?.track("agent_connection_failed", { provider, error_code: "signed_out" });
      return done;
    } catch (error) {
      const error_code = classifyAgentError(error);
      telemetry?.track("agent_connection_failed", { provider, error_code });
      throw error;
    }
  };

  handle(IPC.agentsList, (_call, options) => agents.listAgents(options));
  handle(IPC.agentAuthMethods, (_call, { agentId }) => agents.authMethods(agentId));
  handle(IPC.agentAuthenticate, (_call, { agentId, methodId }) =>
    connecting(agentId, "authenticate", () => agents.authenticate(agentId, methodId)),
  );
  handle(IPC.agentConnect, async (_call, { agentId }) => ({
    status: await connecting(agentId, "connect", () => agents.connect(agentId)),
  }));
  handle(IPC.agentInstall, (_call, { agentId }) => agents.install(agentId));
  handle(IPC.agentCancelSetup, (_call, { agentId }) => agents.cancelSetup(agentId));
  handle(IPC.agentRefreshModels, (_call, { agentId }) => agents.refreshModels(agentId));
}

function answerSessions({ host, tracker, closeWorkFolders, projectFolder }: Needs) {
  // The calling page becomes the owner, and the session is closed when closeOwnedBy is called for
  // that page.
  handle(IPC.agentSessionCreate, ({ ownerId }, options) => host.createSession(options, ownerId));
  handle(IPC.agentPrompt, (_call, { sessionId, text, images, skills }) => {
    // Throws for an unknown session before anything is sent or counted.
    const { agentId, model } = host.take(sessionId).info;
    host.prompt(sessionId, text, images, skills);
    // Comes after prompt, which throws if a turn is already running, so a refused message isn't
    // counted.
    tracker.notePrompt(sessionId, agentId, model);
  });
  handle(IPC.agentCancel, (_call, { sessionId }) => host.cancel(sessionId));
  handle(IPC.agentApprove, (_call, { sessionId, approvalId, optionId }) =>
    host.approvals.respondApproval(sessionId, approvalId, optionId),
  );
  handle(IPC.agentSetModel, (_call, { sessionId, model }) => host.setModel(sessionId, model));
  handle(IPC.agentSetEffort, (_call, { sessionId, effort }) => host.setEffort(sessionId, effort));
  // The tracker and work folders are cleared first, because closing waits for the agent, which may
  // take long.
  handle(IPC.agentClose, async (_call, { sessionId }) => {
    tracker.clearSession(sessionId);
    closeWorkFolders(sessionId);
    await host.closeSession(sessionId);
  });
  handle(IPC.agentSessions, (_call, about) => host.listLive(about?.projectId));
  // The history keeps the original words and they are reworded at each reading, so a change of
  // language also shows in older faults.
  handle(IPC.agentHistory, (_call, { sessionId }) => host.history(sessionId).map(eventForCreator));
  handle(IPC.agentConversations, (_call, { projectId }) => host.conversations(projectId));
  handle(IPC.agentSkills, (_call, { projectId, agentId }) =>
    host.workspaces.installedSkills(projectId, agentId),
  );
  handle(IPC.agentOpenFile, async (_call, { projectId, path }) => {
    // A lookup that fails gives null, so the file can still be looked for in the other places.
    const [folder, workspace] = await Promise.all([
      projectFolder(projectId).catch(() => null),
      host.workspaces.workspaceFor(projectId).catch(() => null),
    ]);
    // Sessions may run in folders of their own, so the working folder of each live one is a base
    // too.
    const live = host.listLive(projectId).map(({ sessionId }) => host.workspaceOf(sessionId));
    const bases = [folder, ...live, workspace];
    const found = await resolveAgentFile(path, { bases, documents: folder, home: homedir() });
    // Other results go to the page as they are. For "reveal" the file is shown in its folder here,
    // and the page only hears that this was done.
    if (found.kind !== "reveal") return found;
    await showInFolder(found.full);
    return { kind: "revealed" as const };
  });
}

function answerSettings({ confirmations, generationModels, skillSettings }: Needs) {
  handle(IPC.agentConfirmations, () => confirmations.get());
  handle(IPC.agentSetConfirmations, (_call, next) => confirmations.set(next));
  handle(IPC.agentGenerationModels, () => generationModels.get());
  handle(IPC.agentSetGenerationModels, (_call, next) => generationModels.set(next));
  handle(IPC.agentSkillSettings, () => skillSettings.get());
  handle(IPC.agentSetSkillSettings, (_call, next) => skillSettings.set(next));
}

function answerThreads({ threads }: Needs) {
  handle(IPC.agentThreadRead, (_call, { projectId, chatId }) => threads.read(projectId, chatId));
  handle(IPC.agentThreadSave, (_call, { projectId, text, chatId }) =>
    threads.save(projectId, text, chatId),
  );
  handle(IPC.agentThreadList, (_call, { projectId }) => threads.list(projectId));
}

/** An event as pages hear it: what failed is told in the creator's language. */
export function eventForCreator(event: HostEvent): HostEvent {
  // Goes by the field and not the type, so "helper_failed" events are covered as well as "failed"
  // ones. Events without an error, or with an empty one, come back as the same object.
  if (!("error" in event) || !event.error) return event;
  // A copy, because the event may be the one that the host keeps in its history.
  return { ...event, error: faultForCreator(forPages(event.error)) };
}

/** Answers pages that run a generation themselves. */
export function registerDirectGenerationIpc(generations: ReturnType<typeof directGenerations>) {
  handle(IPC.agentGenerate, async ({ sender }, request) => {
    // These events go straight to the page that asked, past the host and its histories.
    const tell = (event: HostEvent) => send(sender, IPC.agentEvent, event);
    const run = (left: AbortSignal) => generations.run(request, tell, left);
    // If whilePageAsks gives no result, the answer is an empty one marked as an error, so the
    // channel's answer has one shape.
    return (await whilePageAsks(sender, undefined, run)) ?? { text: "", isError: true };
  });
  handle(IPC.agentGenerateAnswer, (_call, { requestId, approvalId, optionId }) =>
    generations.answer(requestId, approvalId, optionId),
  );
  handle(IPC.agentGenerateStop, (_call, { requestId }) => generations.stop(requestId));
}
