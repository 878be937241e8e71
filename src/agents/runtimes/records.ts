import type {
  AgentEffort,
  AgentEvent,
  AgentId,
  AgentListing,
  AgentMode,
  AgentSessionInfo,
  AuthMethod,
  ModelList,
  PromptImage,
} from "../../core/answers/agents.ts";

export type {
  AgentEffort,
  AgentEvent,
  AgentEventBody,
  AgentId,
  AgentListing,
  AgentMode,
  AgentSessionInfo,
  AgentSessionMeta,
  AgentSessionStatus,
  AgentUsage,
  AuthMethod,
  ModelList,
  ModelOption,
  PlanEntry,
  PlanSnapshot,
  PromptImage,
  ToolCallRecord,
  ToolCallStatus,
  ToolImage,
} from "../../core/answers/agents.ts";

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

export type RuntimeSource = "override" | "bundled" | "path" | "vendor-app";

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
