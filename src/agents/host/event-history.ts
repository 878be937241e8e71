/*
 * Keeps a session's events in order within a limit on their number and one on their weight. A new
 * event is first joined to the last one, put in place of an earlier report on the same tool call,
 * or appended. Only then are the limits applied: images and outputs go from the oldest events
 * first, and whole events go from the front if that is not enough. The running total stays right
 * because each replacement adds only the difference in weight.
 */
import type { HostEvent } from "../../core/answers/agents.ts";
import type { ToolCallRecord } from "../runtimes/records.ts";

const MAX_EVENTS = 5000;
/**
 * Weights count string characters, not bytes, so this is an estimate of size.
 */
const MAX_WEIGHT = 24 * 1024 * 1024;
const EVENT_WEIGHT = 200;

type Kept = { event: HostEvent; weight: number };

/**
 * What a session has told so far, for pages that open later. When it is too long, what its first calls gave
 * goes, then its beginning.
 */
export class EventHistory {
  #kept: Kept[] = [];
  #weight = 0;

  all(): HostEvent[] {
    return this.#kept.map(({ event }) => event);
  }

  keepEvent(event: HostEvent) {
    this.#place(event);
    // A hundred pictures weigh more than all that was ever said.
    for (let index = 0; this.#weight > MAX_WEIGHT && index < this.#kept.length - 1; index++) {
      const { event } = this.#kept[index] as Kept;
      if (!("tool" in event) || !(event.tool.images || event.tool.output)) continue;
      const { images, output, ...tool } = event.tool;
      const lighter = { ...event, tool };
      this.#put(index, { event: lighter, weight: weigh(lighter) });
    }
    // The last event stays even if it alone is over the weight limit.
    while (this.#kept.length > MAX_EVENTS || (this.#weight > MAX_WEIGHT && this.#kept.length > 1)) {
      this.#weight -= this.#kept.shift()?.weight ?? 0;
    }
  }

  #place(event: HostEvent) {
    const last = this.#kept.at(-1);
    const joined = last && joinPieces(last.event, event);
    if (joined) {
      const length = "text" in event ? event.text.length : 0;
      // Only the new text is added: a piece of 10 characters on an event of weight 250 gives 260,
      // without a second `EVENT_WEIGHT`.
      this.#put(this.#kept.length - 1, { event: joined, weight: last.weight + length });
      return;
    }
    const kept = { event, weight: weigh(event) };
    // A newer report takes the old one's index, so a call keeps its place among the messages
    // around it.
    const earlier = isReport(event)
      ? this.#kept.findLastIndex(
          (one) => isReport(one.event) && one.event.tool.toolCallId === event.tool.toolCallId,
        )
      : -1;
    this.#put(earlier < 0 ? this.#kept.length : earlier, kept);
  }

  #put(index: number, kept: Kept) {
    // At an index past the end there is no old weight, so the full weight is added.
    this.#weight += kept.weight - (this.#kept[index]?.weight ?? 0);
    this.#kept[index] = kept;
  }
}

type Report = HostEvent & { type: "tool_updated" | "tool_finished"; tool: ToolCallRecord };

function isReport(event: HostEvent): event is Report {
  return event.type === "tool_updated" || event.type === "tool_finished";
}

/** A message comes in many pieces: one event tells them all. */
function joinPieces(last: HostEvent, next: HostEvent): HostEvent | null {
  // Pieces of different turns, or a replayed and a live one, stay apart.
  if (last.turnId !== next.turnId || last.replayed !== next.replayed) return null;
  const isSameMessage =
    last.type === "message_delta" &&
    next.type === "message_delta" &&
    last.messageId === next.messageId;
  const isSameThought = last.type === "thought_delta" && next.type === "thought_delta";
  if (!isSameMessage && !isSameThought) return null;
  return { ...last, text: last.text + next.text };
}

function weigh(event: HostEvent): number {
  return (
    EVENT_WEIGHT +
    ("text" in event ? event.text.length : 0) +
    ("tool" in event ? weighTool(event.tool) : 0) +
    (event.type === "approval_requested" ? weighTool(event.request.toolCall) : 0) +
    (event.type === "failed" || event.type === "helper_failed" ? event.error.length : 0)
  );
}

function weighTool({ text = "", input, output, images = [] }: ToolCallRecord): number {
  const pictures = images.reduce((sum, { data }) => sum + data.length, 0);
  return text.length + sizeOf(input) + sizeOf(output) + pictures;
}

function sizeOf(value: unknown): number {
  if (typeof value === "string") return value.length;
  try {
    // `JSON.stringify` gives undefined for undefined, which counts as 0.
    return JSON.stringify(value)?.length ?? 0;
  } catch {
    // A value that cannot be written as JSON, such as a cyclic one, counts as 0 and does not stop
    // the event from being kept.
    return 0;
  }
}
