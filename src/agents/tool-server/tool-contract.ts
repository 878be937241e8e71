import type {
  AgentId,
  AgentMode,
  ApprovalOption,
  CardFacts,
  CardKind,
} from "../../core/answers/agents.ts";
import type { RpcRequest, RpcResponse } from "./json-rpc.ts";

/** Who calls a tool, and from where. */
export type ToolContext = {
  sessionId: string;
  projectId: string;
  mode: AgentMode;
  agentId?: AgentId;
  /** The agent's working folder. */
  workspace?: string;
  /** The agent's tool schemas may only name texts as possible values. */
  textEnums?: boolean;
  /** The session only makes media for another one, and nobody is asked anything. */
  helper?: true;
};

export type ToolContent =
  { type: "text"; text: string } | { type: "image"; data: string; mimeType: string };

/** A tool that runs in the studio itself and not in an editor page. */
export type LocalTool = {
  name: string;
  description: string;
  /** A JSON schema of the arguments. */
  inputSchema: Record<string, unknown>;
  /** Whether agents that look tools up only when they need them get this one at once. */
  upFront?: boolean | ((ctx: ToolContext) => boolean);
  available(ctx: ToolContext): boolean;
  /** Refuses a call before anybody is asked, by its error. */
  check?(args: unknown, ctx: ToolContext, signal: AbortSignal): Promise<void>;
  confirmDetail?(args: unknown, ctx: ToolContext, signal: AbortSignal): Promise<CardDetail | null>;
  /** `approvalOption` is what the creator chose, where the tool had options of its own. */
  call(
    args: unknown,
    ctx: ToolContext,
    signal: AbortSignal,
    approvalOption?: string,
  ): Promise<ToolContent[]>;
};

/** What a tool adds to the card that the creator is asked with. */
export type CardDetail = CardFacts & {
  /** This call needs no card. */
  skipConfirm?: boolean;
  options?: ApprovalOption[];
  declined?(): unknown;
};

/** A call that waits for the creator's consent. */
export type ConfirmCall = CardFacts & {
  name: string;
  args: unknown;
  kind: CardKind;
  /** Aborted when nobody waits for the call any longer. */
  signal: AbortSignal;
  options?: ApprovalOption[];
  /** The same calls at a time share what they make, and the creator's consent. */
  isShared?: boolean;
  /** What the call would cost; null when that isn't known. */
  quote?(): Promise<object | null>;
  /** "Always allow" was chosen. */
  always?(): unknown;
  declined?(): unknown;
  /** The card went with its turn, and no call had its answer. */
  dropped?(): unknown;
};

/** "unanswered" leaves the card open: the same call finds it again. */
export type Verdict = boolean | "unanswered" | { allowed: true; optionId: string };
export type Confirm = (call: ConfirmCall) => Promise<Verdict>;

/** Where studio tools are answered that aren't the main process's own. */
export type Upstream = {
  /** Null when there is nothing to answer. A call that is given up in time does nothing. */
  forward(request: RpcRequest, ctx: ToolContext, signal?: AbortSignal): Promise<RpcResponse | null>;
};

/** An answer in place of the tool's own. It reaches the agent as JSON. */
export type Receipt = { answer: unknown; isError?: boolean };

type Spend = { credits: number; provider: string; region?: string; [more: string]: unknown };
export type GenerationCheck =
  | Receipt
  | {
      approve: {
        region?: string;
        what?: string;
        model?: string;
        credits: number;
        spend?: Spend;
        proceed(): Promise<Receipt>;
        declined(): unknown;
      };
    }
  | {
      offer: {
        what: string;
        agentName: string;
        reason: string;
        answered(allowed: boolean): unknown;
        tavrenArgs?: Record<string, unknown>;
        always?(): unknown;
        [more: string]: unknown;
      };
    };

type Args = Record<string, unknown>;

/** What the generation services do around a call of a hosted generation tool. */
export type GenerationHooks = {
  resolve(name: string, args: Args, ctx: ToolContext, signal: AbortSignal): Promise<Args | null>;
  check(
    name: string,
    args: Args,
    ctx: ToolContext,
    options?: { tavren?: boolean; signal?: AbortSignal },
  ): Promise<GenerationCheck | null>;
  prepare(
    name: string,
    args: Args,
    ctx: ToolContext,
    signal: AbortSignal,
  ): Promise<Receipt | { args: Args } | null>;
  answered(name: string, response: RpcResponse, args: Args): RpcResponse | Promise<RpcResponse>;
};

/** Holds a call while the models that it needs are downloaded. */
export type ModelGate = {
  gate(
    name: string,
    args: Args,
    signal: AbortSignal,
  ): Promise<Receipt | { waitSec: number } | null>;
};

export type JobRow = { id: string; status: string; [more: string]: unknown };

/** Jobs that run on this computer. */
export type LocalJobs = {
  owns(id: string): boolean;
  /** Their rows as soon as one of them settles, when the time is over or the signal aborts. */
  wait(ids: string[], waitMs: number, ctx: ToolContext, signal: AbortSignal): Promise<JobRow[]>;
};

/** Follows hosted jobs until what they made is in the project. */
export type JobLanding = {
  observe(
    name: string,
    args: Args,
    response: RpcResponse,
    ctx: ToolContext,
  ): RpcResponse | Promise<RpcResponse>;
};
