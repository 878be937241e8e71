/*
 * Describes agent sessions as pages see them: what each agent channel answers, and the events and
 * approval cards that a session sends. Events share one envelope, AgentEvent, around a body that
 * its type field tells apart; HostEventBody widens the agent's bodies with those for approvals and
 * helpers. AgentAnswers ties the shapes to their channels. There is no runtime code here, so
 * nothing checks a value against these types.
 */
import type { IPC } from "../ipc-table.ts";
import type { AgentPrompt, AgentSessionCreate } from "../payloads/agents.ts";
import type { ExternalSkillApproval } from "./skills.ts";

/**
 * Taken from the request payload, as are the types below it, so a value added there is accepted
 * here too. NonNullable drops the undefined of optional fields.
 */
export type AgentId = AgentSessionCreate["agentId"];
export type AgentMode = NonNullable<AgentSessionCreate["mode"]>;
export type AgentEffort = NonNullable<AgentSessionCreate["effort"]>;
export type PromptImage = NonNullable<AgentPrompt["images"]>[number];

export type AuthMethod = { id: string; name: string; description?: string };

export type ModelOption = { id: string; name: string; description?: string };
export type ModelList = { options: ModelOption[]; current?: string };

export type AgentSessionStatus =
  "starting" | "ready" | "running" | "awaiting_approval" | "auth_required" | "error" | "closed";

export type AgentSessionMeta = {
  /** An earlier conversation was brought back. */
  resumed?: boolean;
  providerSessionId?: string;
  availableModes?: string[];
  currentModeId?: string;
  configOptions?: string[];
};

/** A live session. The adapter keeps this record current, the host adds to it. */
export type AgentSessionInfo = {
  sessionId: string;
  agentId: AgentId;
  projectId: string;
  mode: AgentMode;
  model?: string;
  status: AgentSessionStatus;
  createdAt: number;
  meta?: AgentSessionMeta;
  chatId?: string;
};

/**
 * Only installed and embeddable are certain to be there besides the id and name. A reader must
 * treat a missing signedIn as unknown and not as false.
 */
export type AgentListing = {
  id: AgentId;
  name: string;
  installed: boolean;
  embeddable: boolean;
  version?: string;
  /** Absent when unknown. */
  signedIn?: boolean;
  /** Why the agent is not installed or doesn't run. */
  reason?: string;
  installable?: boolean;
  models?: ModelOption[];
  model?: string;
};

export type ToolCallStatus = "pending" | "in_progress" | "completed" | "failed";
export type ToolImage = { data: string; mimeType: string };

/**
 * Tool events carry this whole record and not a difference; toolCallId links the events of one
 * call. Input and output are unknown, so they must be narrowed before use.
 */
export type ToolCallRecord = {
  toolCallId: string;
  title: string;
  name?: string;
  kind?: string;
  status: ToolCallStatus;
  input?: unknown;
  output?: unknown;
  text?: string;
  /** Never empty. */
  images?: ToolImage[];
};

export type PlanEntry = {
  content: string;
  priority: "high" | "medium" | "low";
  status: "pending" | "in_progress" | "completed";
};
/**
 * Holds the whole list of entries, so a newer snapshot can replace the one before.
 */
export type PlanSnapshot = { entries: PlanEntry[]; hash: string; updatedAt: number };

export type AgentUsage = {
  used: number;
  size: number;
  cost?: { amount: number; currency: string };
};

/** What the creator is asked before a call runs. */
export type ConfirmationKind =
  | "load_external_skill"
  | "delete_for_good"
  | "publish_video"
  | "browser_control"
  | "computer_use"
  | "save_to_account"
  | "spend_credits";
/**
 * Has three kinds more than ConfirmationKind, so a card's kind can't be passed on as a
 * ConfirmationKind without a check.
 */
export type CardKind = ConfirmationKind | "dreamina_credits" | "account_credits" | "use_tavren";

/**
 * The kind is no unique key: the options for computer use include two of kind "allow_once".
 * Answers have to be told apart by id.
 */
export type ApprovalOption = { id: string; label: string; kind: string };

/** What a card shows of a call, by the kind of the call. */
export type CardFacts = {
  /**
   * The fields typed as object accept anything that isn't a primitive but reveal no properties, so
   * readers must narrow or cast them.
   */
  instead?: object;
  dreamina?: object;
  accountSpend?: object;
  externalSkill?: ExternalSkillApproval;
  browserControl?: object;
  publishVideo?: object;
  computerUse?: object;
};

/**
 * approvalId comes back in the "approval_resolved" event, which is how a page finds the card to
 * settle.
 */
export type ApprovalCard = CardFacts & {
  approvalId: string;
  kind: CardKind;
  toolCall: ToolCallRecord;
  options: ApprovalOption[];
  /** What the call would cost, where that is known. */
  quote?: object;
};

/** What an event says, by its type. */
export type AgentEventBody =
  | { type: "state_changed"; status: AgentSessionStatus; error?: string }
  | {
      /**
       * Everything but the type is optional, so one event may bring a new title and leave out the
       * model. A missing field is no order to clear it.
       */
      type: "session_metadata";
      mode?: AgentMode;
      model?: string;
      meta?: AgentSessionMeta;
      title?: string;
    }
  | { type: "user_message"; text: string; skills?: string[] }
  | { type: "message_delta"; text: string; messageId?: string }
  | { type: "thought_delta"; text: string }
  | { type: "tool_started" | "tool_updated" | "tool_finished"; tool: ToolCallRecord }
  | { type: "plan_snapshot"; plan: PlanSnapshot }
  | { type: "usage_updated"; usage: AgentUsage }
  | { type: "completed"; stopReason: string }
  | { type: "cancelled" }
  | { type: "failed"; error: string };

/**
 * Joining the envelope to a union keeps the union, so checking type narrows the rest: after
 * "failed", error is there. The parameter lets HostEvent reuse the envelope with more bodies.
 */
export type AgentEvent<Body = AgentEventBody> = {
  sessionId: string;
  /** Null outside a turn. */
  turnId: string | null;
  at: number;
  /** Part of an earlier conversation that is being brought back. */
  replayed?: true;
} & Body;

/** With what only the host tells of a session. */
export type HostEventBody =
  | AgentEventBody
  | { type: "approval_requested"; request: ApprovalCard }
  | { type: "approval_resolved"; approvalId: string; optionId: string | null; auto: false }
  | { type: "helper_failed"; agentId: string; agentName: string; what: string; error: string };

/** Whatever a page hears of a session. */
export type HostEvent = AgentEvent<HostEventBody>;

/**
 * The marker tavren is true or missing, never false.
 */
export type ListedSkill = {
  name: string;
  description: string;
  tavren?: true;
  externalId?: string;
};

/** A conversation as the page keeps it. Without a chat it is the project's main one. */
export type Thread = { chatId: string | null; text: string; updatedAt: number };

export type GenerationResult = { text: string; isError: boolean; declined?: true };

type Confirmations = { spendCredits: "ask" | "allow" };
type SkillSettings = { fromTerminal: boolean };
/**
 * Only a "document" has a path; check kind before reading it.
 */
type FoundFile = { kind: "document"; path: string } | { kind: "revealed" } | { kind: "missing" };
type GenerationModels = {
  imageModelId?: string;
  videoModelId?: string;
  speechModelId?: string;
  speechVoiceId?: string;
  musicModelId?: string;
};

/**
 * The keys are computed from IPC, so each must have a literal type there. A channel that sets
 * something may answer with the same type as the one that reads it, as the two for confirmations
 * do.
 */
export type AgentAnswers = {
  [IPC.agentsList]: AgentListing[];
  [IPC.agentAuthMethods]: AuthMethod[];
  [IPC.agentAuthenticate]: void;
  [IPC.agentConnect]: { status: "connected" | "signed-out" };
  [IPC.agentInstall]: void;
  [IPC.agentCancelSetup]: void;
  [IPC.agentRefreshModels]: void;

  [IPC.agentSessionCreate]: AgentSessionInfo;
  [IPC.agentPrompt]: void;
  [IPC.agentCancel]: void;
  [IPC.agentApprove]: void;
  [IPC.agentSetModel]: void;
  [IPC.agentSetEffort]: void;
  [IPC.agentClose]: void;
  [IPC.agentSessions]: AgentSessionInfo[];
  /**
   * The same type as live events, so one reader can handle both.
   */
  [IPC.agentHistory]: HostEvent[];
  [IPC.agentConversations]: { agentId: AgentId; createdAt: number }[];
  [IPC.agentSkills]: ListedSkill[];
  [IPC.agentOpenFile]: FoundFile;

  [IPC.agentConfirmations]: Confirmations;
  [IPC.agentSetConfirmations]: Confirmations;
  [IPC.agentGenerationModels]: GenerationModels;
  [IPC.agentSetGenerationModels]: GenerationModels;
  [IPC.agentSkillSettings]: SkillSettings;
  [IPC.agentSetSkillSettings]: SkillSettings;

  [IPC.agentThreadRead]: string | null;
  [IPC.agentThreadSave]: void;
  [IPC.agentThreadList]: Thread[];

  [IPC.agentToolsServe]: void;
  [IPC.agentProjectClaim]: void;
  [IPC.agentToolAnswer]: void;

  [IPC.agentGenerate]: GenerationResult;
  [IPC.agentGenerateAnswer]: void;
  [IPC.agentGenerateStop]: void;
};
