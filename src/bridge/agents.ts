/*
 * Passes an editor page's requests about agents, from setup and sessions to prompts, generation,
 * settings and threads, to the main process over IPC. Tools run the other way: serveTools stores
 * an answering function for a project and then announces the project to the main process. A pushed
 * tool call reaches answerCall, which finds the function by projectId and sends its answer back
 * under the same callId. The map of functions and the listening flag belong to the whole page, so
 * one listener serves all its projects.
 */
import type { AgentId, HostEvent } from "../core/answers/agents.ts";
import { IPC } from "../core/ipc-table.ts";
import type { Sent } from "../core/payloads/payloads.ts";
import { on } from "../platform/page-side/bridge-world.ts";
import { forget, given, invoke } from "./invoke.ts";

type Message = Sent<typeof IPC.agentPrompt>;
/**
 * An answering function leaves out the callId; answerCall adds it when it replies.
 */
type Answer = Omit<Sent<typeof IPC.agentToolAnswer>, "callId">;
type ToolRequest = { id?: string | number | null; method: string; params?: unknown };
/**
 * projectId picks the function that answers, while callId only ties the reply to this call.
 */
type ToolCall = { callId: string; projectId: string; sessionId?: string; request: ToolRequest };

/** Answers a tool call; `handled` is false for one that isn't the editor's. */
type AnswerTool = (
  request: ToolRequest,
  context: { sessionId?: string },
) => Promise<Answer> | Answer;

/**
 * Goes out in place of a result that could not be sent. The tool may already have changed the
 * project by then, hence the advice to read before a retry.
 */
const CANT_HAND_BACK =
  "The editor could not hand back this result. Read the project again before you retry.";

/** How this page answers tools, by the project that it has open. */
const served = new Map<string, AnswerTool>();
/**
 * Turns true with the first serveTools call and stays true after projects are withdrawn, because a
 * second listener would run each tool call twice.
 */
let isListening = false;

export const agents = {
  list: (options?: { fresh?: boolean }) => invoke(IPC.agentsList, options),
  authMethods: (agentId: AgentId) => invoke(IPC.agentAuthMethods, { agentId }),
  authenticate: (agentId: AgentId, methodId: string) =>
    invoke(IPC.agentAuthenticate, { agentId, methodId }),
  connect: (agentId: AgentId) => invoke(IPC.agentConnect, { agentId }),
  install: (agentId: AgentId) => invoke(IPC.agentInstall, { agentId }),
  cancelSetup: (agentId: AgentId) => invoke(IPC.agentCancelSetup, { agentId }),
  refreshModels: (agentId: AgentId) => invoke(IPC.agentRefreshModels, { agentId }),

  createSession: (options: Sent<typeof IPC.agentSessionCreate>) =>
    invoke(IPC.agentSessionCreate, options),
  // Empty lists are left out like absent ones: with images [] and no skills, only sessionId and
  // text are sent.
  prompt: (
    sessionId: string,
    text: string,
    images?: Message["images"],
    skills?: Message["skills"],
  ) => invoke(IPC.agentPrompt, { sessionId, text, ...given({ images, skills }) }),
  cancel: (sessionId: string) => invoke(IPC.agentCancel, { sessionId }),
  // A null optionId is sent as null, because these fields don't pass through given, which would
  // drop it.
  respondApproval: (sessionId: string, approvalId: string, optionId: string | null) =>
    invoke(IPC.agentApprove, { sessionId, approvalId, optionId }),
  setModel: (sessionId: string, model: string) => invoke(IPC.agentSetModel, { sessionId, model }),
  setEffort: (sessionId: string, effort: Sent<typeof IPC.agentSetEffort>["effort"]) =>
    invoke(IPC.agentSetEffort, { sessionId, effort }),
  closeSession: (sessionId: string) => invoke(IPC.agentClose, { sessionId }),
  // An empty projectId counts as none: the channel is then invoked without any payload.
  listSessions: (projectId?: string) =>
    projectId ? invoke(IPC.agentSessions, { projectId }) : invoke(IPC.agentSessions),
  history: (sessionId: string) => invoke(IPC.agentHistory, { sessionId }),
  conversations: (projectId: string) => invoke(IPC.agentConversations, { projectId }),
  skills: (projectId: string, agentId: AgentId) => invoke(IPC.agentSkills, { projectId, agentId }),
  openFile: (projectId: string, path: string) => invoke(IPC.agentOpenFile, { projectId, path }),

  generate: (request: Sent<typeof IPC.agentGenerate>) => invoke(IPC.agentGenerate, request),
  answerGeneration: (requestId: string, approvalId: string, optionId: string | null) =>
    invoke(IPC.agentGenerateAnswer, { requestId, approvalId, optionId }),
  stopGeneration: (requestId: string) => invoke(IPC.agentGenerateStop, { requestId }),

  confirmations: () => invoke(IPC.agentConfirmations),
  setConfirmations: (next: Sent<typeof IPC.agentSetConfirmations>) =>
    invoke(IPC.agentSetConfirmations, next),
  generationModels: () => invoke(IPC.agentGenerationModels),
  setGenerationModels: (next: Sent<typeof IPC.agentSetGenerationModels>) =>
    invoke(IPC.agentSetGenerationModels, next),
  skillSettings: () => invoke(IPC.agentSkillSettings),
  setSkillSettings: (next: Sent<typeof IPC.agentSetSkillSettings>) =>
    invoke(IPC.agentSetSkillSettings, next),

  readThread: (projectId: string, chatId?: string) =>
    invoke(IPC.agentThreadRead, { projectId, ...given({ chatId }) }),
  // Only chatId can be left out here; an empty text is still sent, so a thread can be saved as
  // empty.
  saveThread: (projectId: string, text: string, chatId?: string) =>
    invoke(IPC.agentThreadSave, { projectId, text, ...given({ chatId }) }),
  listThreads: (projectId: string) => invoke(IPC.agentThreadList, { projectId }),

  // The push is cast, not checked, so the listener gets it in whatever shape it came.
  onEvent: (listener: (event: HostEvent) => void) =>
    on(IPC.agentEvent, (event) => listener(event as HostEvent)),
  // The listener gets no arguments and has to ask, for instance through list, to learn what
  // changed.
  onChanged: (listener: () => void) => on(IPC.agentsChanged, () => listener()),

  claimProject: (projectId: string) => invoke(IPC.agentProjectClaim, { projectId }),
  /** Runs agents' tools on a project for as long as the page has it open. */
  serveTools(projectId: string, answer: AnswerTool): () => void {
    // The promise can be dropped here because answerCall turns failures of the tool and of the
    // reply into results itself.
    if (!isListening) on(IPC.agentToolCall, (push) => void answerCall(push as ToolCall));
    isListening = true;
    // Stored before the main process is told, so that a call that follows at once finds its
    // function. Serving the same project again replaces the earlier function.
    served.set(projectId, answer);
    forget(IPC.agentToolsServe, { projectId, on: true });
    return () => {
      // A late withdrawal must not remove a newer function: if a project was served with A and
      // then with B, the function returned for A does nothing here, and B stays in place.
      if (served.get(projectId) !== answer) return;
      served.delete(projectId);
      forget(IPC.agentToolsServe, { projectId, on: false });
    };
  },
};

/**
 * Takes one tool call through two stages, each with its own catch: first the answer is worked out,
 * then it is sent. An error in the first becomes an error result that still goes through the
 * second.
 */
async function answerCall({ callId, projectId, request, sessionId }: ToolCall) {
  // Wraps the text as a JSON-RPC result marked isError, not as a JSON-RPC error, so the failure
  // arrives as the tool's output. An id of 0 or "" is kept; only a missing one becomes null.
  const failed = (text: string) => ({
    handled: true as const,
    response: {
      jsonrpc: "2.0" as const,
      id: request.id ?? null,
      result: { isError: true, content: [{ type: "text", text }] },
    },
  });
  // Inside this function `given` means the answer and hides the imported helper, so a false
  // `handled` is sent and not filtered out.
  const reply = (given: Answer) =>
    invoke(IPC.agentToolAnswer, { callId, ...given } as Sent<typeof IPC.agentToolAnswer>);
  const answer = served.get(projectId);
  let given: Answer = { handled: false }; // the project was closed here just before the call came
  try {
    // The await takes plain answers and promises alike, so a thrown error and a rejected promise
    // both end in the catch below.
    if (answer) given = await answer(request, sessionId ? { sessionId } : {});
  } catch (error) {
    given = failed(error instanceof Error ? error.message : String(error));
  }
  try {
    await reply(given);
  } catch {
    // The substitute holds just a fixed text and the request's id, so it can get through where the
    // content of the real result was the obstacle. If it fails too, nothing more is tried.
    await reply(failed(CANT_HAND_BACK)).catch(() => {});
  }
}
