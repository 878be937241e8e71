import type { AgentPrompt, AgentSessionCreate } from "../../core/payloads/agents.ts";

export type AgentId = AgentSessionCreate["agentId"];
export type AgentMode = NonNullable<AgentSessionCreate["mode"]>;
export type AgentEffort = NonNullable<AgentSessionCreate["effort"]>;
export type PromptImage = NonNullable<AgentPrompt["images"]>[number];

/** The effort of a session that was opened without one. */
export const DEFAULT_AGENT_EFFORT: AgentEffort = "high";

/** One agent, whatever program is behind it. What fails rejects with a short sentence. */
export type AgentAdapter = {
  readonly id: AgentId;
  readonly name: string;
  detect(): Promise<AgentListing>;
  authMethods(): Promise<AuthMethod[]>;
  authenticate(methodId: string, signal?: AbortSignal): Promise<void>;
  install?(signal?: AbortSignal): Promise<void>;
  /** Opens and closes a session to try. */
  connect(cwd: string, signal?: AbortSignal): Promise<"connected" | "signed-out">;
  /** Makes the agent report its models, so that `models` can answer. */
  learnModels?(cwd: string, options?: { fresh?: boolean; signedIn?: boolean }): Promise<void>;
  models?(): ModelList | null;
  /** Starts the agent's process ahead of need. */
  warm?(): Promise<void>;
  createSession(options: AgentSessionOptions, sink: AgentEventSink): Promise<AgentSessionInfo>;
  /** One turn, to its end: resolves with the reason why it stopped. */
  prompt(sessionId: string, text: string, images?: PromptImage[]): Promise<string>;
  cancel(sessionId: string): Promise<void>;
  setConfig(sessionId: string, patch: ConfigPatch): Promise<void>;
  closeSession(sessionId: string): Promise<void>;
  dispose(): Promise<void>;
  /** Whether no session has a running turn. */
  idle?(): boolean;
};

export type AgentSessionOptions = {
  sessionId: string;
  projectId: string;
  cwd: string;
  additionalDirectories?: string[];
  mode: AgentMode;
  model?: string;
  /** The model of last time in this project; given only without `model`. */
  preferredModel?: string;
  effort?: AgentEffort;
  mcp: McpEndpoint;
  /** The agent's own id of an earlier conversation to bring back. */
  resumeProviderSessionId?: string;
  systemPrompt?: string;
};

/** Where a session's tools are, and the key to them. */
export type McpEndpoint = { name: string; url: string; headers: Record<string, string> };

export type ConfigPatch = { mode?: AgentMode; model?: string; effort?: AgentEffort };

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

export type RuntimeSource = "override" | "bundled" | "path" | "vendor-app";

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
export type PlanSnapshot = { entries: PlanEntry[]; hash: string; updatedAt: number };

export type AgentUsage = {
  used: number;
  size: number;
  cost?: { amount: number; currency: string };
};

/** What an event says, by its type. The host adds kinds of its own to these. */
export type AgentEventBody =
  | { type: "state_changed"; status: AgentSessionStatus; error?: string }
  | {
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

export type AgentEvent<Body = AgentEventBody> = {
  sessionId: string;
  /** Null outside a turn. */
  turnId: string | null;
  at: number;
  /** Part of an earlier conversation that is being brought back. */
  replayed?: true;
} & Body;

export type AgentEventSink = (event: AgentEvent) => void;

export function makeEvent<Body extends { type: string }>(
  sessionId: string,
  turnId: string | null,
  body: Body,
): AgentEvent<Body> {
  return { sessionId, turnId, at: Date.now(), ...body };
}

/** A program to run to its end, for a sign-in or an install. */
export type LoginCommand = { command: string; args: string[]; env: Record<string, string> };

/** All in which one agent differs from another. */
export type AgentSpec = {
  id: AgentId;
  name: string;
  /** The protocol adapter's script; "" when the agent's own program speaks the protocol. */
  script: string;
  /** The agent's own program, to run in place of a script. */
  command?(): Promise<string>;
  args?: string[];
  /** The name of the studio's tool server in this agent's sessions. */
  mcpName: string;
  plan: {
    /** The agent's mode ids. */
    mode?: Record<AgentMode, string>;
    /** An option of the agent's sessions, and its values. */
    config?: { id: string } & Record<AgentMode, string>;
  };
  detect(): Promise<AgentListing>;
  /** The whole environment of the agent's process. */
  env(): Promise<Record<string, string>>;
  /** The `_meta` record of a session in this folder. */
  sessionMeta?(cwd: string): Promise<Record<string, unknown>>;
  /** When present, its command signs in, in place of the protocol's own request. */
  login?: { methods: AuthMethod[]; command(methodId: string): Promise<LoginCommand> };
  install?(): Promise<LoginCommand>;
  filterAuthMethods?(methods: AuthMethod[], env: Record<string, string>): AuthMethod[];
  /** Every session needs a process of its own. */
  isolateSessions?: boolean;
  /** The agent signs in by itself when it starts. */
  signInOnStart?: boolean;
  /** The file in the working folder that carries the session's instructions. */
  instructionFile?: string;
  /** Whether a process that runs with this environment must be replaced. */
  stale?(env: Record<string, string>): Promise<StaleVerdict | null>;
};

export type StaleVerdict = { when: "now" | "when-idle"; reason: string };
