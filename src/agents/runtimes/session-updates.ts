import { createHash } from "node:crypto";
import { isRecord } from "../../core/payloads/fields.ts";
import type { Logger } from "../../platform/log.ts";
import { asList, asRecord, asText } from "./loosely.ts";
import type {
  AgentEventBody,
  AgentMode,
  PlanEntry,
  PlanSnapshot,
  ToolCallRecord,
} from "./records.ts";
import { contentText, mergeToolUpdate, serverCallOf } from "./tool-calls.ts";
import { decidePermission } from "./tool-permission.ts";

/** Notes that agents wrap in tags and keep among the creator's messages. */
const BEGINS_WITH_TAG = /^\s*<[a-z_-]+[\s>]/i;
/** What Claude Code goes on with, also among them, once a conversation has become too long for it. */
const SUMMARY = /^\s*This session is being continued from a previous conversation/;
/** So Codex tells the creator's pictures, in full. */
const PICTURE = /\[@image\]\(data:[^)]*\)/g;
/** What the studio writes before the creator's words, in this order: agents keep it with them. */
const STUDIO_NOTES = [
  /^The project's folder is now .*(\n\n|$)/,
  /^<active_theme .*?\n<\/active_theme>(\n\n|$)/s,
  /^(The creator picked .* for this message: .*\n?)+\n?/,
];
const PRIORITIES: string[] = ["high", "medium", "low"] satisfies PlanEntry["priority"][];
const STATUSES: string[] = ["pending", "in_progress", "completed"] satisfies PlanEntry["status"][];
/** A turn of hours makes thousands of calls, with pictures. Late reports are about the last ones. */
const MAX_ENDED_CALLS = 32;

type Heard = {
  isInTurn: boolean;
  /** The tool calls of the turn by their id: an agent reports only what is new about one. */
  tools: Map<string, ToolCallRecord>;
};

/** What an agent's update tells the creator, null for nothing. */
export function eventOfUpdate(
  update: Record<string, unknown>,
  { isInTurn, tools }: Heard,
): AgentEventBody | null {
  switch (update.sessionUpdate) {
    case "agent_message_chunk": {
      const text = contentText(update.content);
      const messageId = asText(update.messageId);
      return text ? { type: "message_delta", text, ...(messageId && { messageId }) } : null;
    }
    case "agent_thought_chunk": {
      const text = contentText(update.content);
      return text ? { type: "thought_delta", text } : null;
    }
    case "user_message_chunk": {
      const text = STUDIO_NOTES.reduce(
        (rest, note) => rest.replace(note, ""),
        contentText(update.content).replace(PICTURE, ""),
      );
      const isAgents = BEGINS_WITH_TAG.test(text) || SUMMARY.test(text);
      const isCreators = text !== "" && !isInTurn && !isAgents;
      return isCreators ? { type: "user_message", text } : null;
    }
    case "tool_call": {
      const isKnown = tools.has(asText(update.toolCallId));
      return { type: isKnown ? "tool_updated" : "tool_started", tool: noteTool(tools, update) };
    }
    case "tool_call_update": {
      const tool = noteTool(tools, update);
      return { type: hasEnded(tool) ? "tool_finished" : "tool_updated", tool };
    }
    case "plan":
      return { type: "plan_snapshot", plan: planSnapshot(asList(update.entries)) };
    case "plan_removed":
      return { type: "plan_snapshot", plan: planSnapshot([]) };
    case "current_mode_update": {
      const currentModeId = asText(update.currentModeId);
      return currentModeId ? { type: "session_metadata", meta: { currentModeId } } : null;
    }
    case "usage_update":
      return usageOf(update);
    case "session_info_update": {
      const title = asText(update.title);
      return title ? { type: "session_metadata", title } : null;
    }
    default:
      return null;
  }
}

/**
 * Answers an agent that asks whether it may use a tool, by the rules of the session's mode: the
 * creator isn't asked here. Gives the chosen option's id, null when none is right.
 */
export function answerPermission(
  { toolCall, options }: Record<string, unknown>,
  session: { mode: AgentMode; tools: Heard["tools"]; log: Pick<Logger, "info"> },
): string | null {
  if (!isRecord(toolCall) || !Array.isArray(options)) return null;
  const tool = noteTool(session.tools, toolCall);
  const serverCall = serverCallOf(tool);
  const decision = decidePermission({
    toolName: serverCall?.name ?? tool.name,
    toolKind: tool.kind,
    mode: session.mode,
    input: serverCall ? serverCall.args : tool.input,
  });
  const isAllowed = decision.action === "allow";
  if (!isAllowed) session.log.info(`refused ${tool.name ?? tool.title}: ${decision.reason}`);
  const kinds = isAllowed ? ["allow_always", "allow_once"] : ["reject_once", "reject_always"];
  const offered = options.map(asRecord);
  const option = kinds.map((kind) => offered.find((one) => one.kind === kind)).find(Boolean);
  return asText(option?.optionId) || null;
}

/** Keeps what a report adds to a call. */
function noteTool(
  tools: Map<string, ToolCallRecord>,
  report: Record<string, unknown>,
): ToolCallRecord {
  const id = asText(report.toolCallId);
  const tool = mergeToolUpdate(tools.get(id), report);
  tools.delete(id); // what was reported last stands last
  tools.set(id, tool);
  const ended = [...tools.values()].filter(hasEnded);
  if (ended.length > MAX_ENDED_CALLS) tools.delete(ended[0]?.toolCallId ?? "");
  return tool;
}

const hasEnded = ({ status }: ToolCallRecord) => status === "completed" || status === "failed";

function usageOf({ used, size, cost }: Record<string, unknown>): AgentEventBody | null {
  if (typeof used !== "number" || typeof size !== "number") return null;
  const { amount, currency } = asRecord(cost);
  const isCost = typeof amount === "number" && typeof currency === "string";
  return {
    type: "usage_updated",
    usage: { used, size, ...(isCost && { cost: { amount, currency } }) },
  };
}

export function planSnapshot(reported: unknown[]): PlanSnapshot {
  const entries = reported
    .map(asRecord)
    .filter(({ content }) => typeof content === "string")
    .map(({ content, priority, status }) => ({
      content: asText(content),
      priority: PRIORITIES.includes(asText(priority)) ? priority : "medium",
      status: STATUSES.includes(asText(status)) ? status : "pending",
    })) as PlanEntry[];
  const texts = JSON.stringify(entries.map(({ content }) => content));
  const hash = createHash("sha1").update(texts).digest("hex").slice(0, 16);
  return { entries, hash, updatedAt: Date.now() };
}
