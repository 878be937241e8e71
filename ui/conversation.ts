/*
 * Turns the events of an agent's session into one list of messages, tool lines, notes and approval
 * cards. `hear` takes the events in order and hands each to the method for its kind; lines are
 * appended through `#add`, which also ends the message being written. Two maps find tool lines and
 * cards by id, so that later events change what is already there. A press on a card goes out
 * through the `Answer` callback, and the card changes only when `approval_resolved` comes in.
 */
import type { ApprovalCard, HostEvent, ToolCallRecord } from "../src/core/answers/agents.ts";
import { skillFacts } from "./skill-facts.ts";

type Answer = (approvalId: string, optionId: string) => void;

const SIGNS = { pending: "…", in_progress: "…", completed: "✓", failed: "✗" };
/**
 * Each text completes "The agent wants to …". The Record type makes the compiler demand one for
 * every kind of card.
 */
const QUESTIONS: Record<ApprovalCard["kind"], string> = {
  load_external_skill: "load a skill from outside",
  delete_for_good: "delete something for good",
  publish_video: "publish a video",
  browser_control: "control a browser",
  computer_use: "control this computer",
  save_to_account: "save to your account",
  spend_credits: "spend credits",
  dreamina_credits: "spend credits of your own account",
  account_credits: "spend credits of your own account",
  use_tavren: "make this with Tavren",
};

/** Why somebody else is offered. */
function whyInstead(instead: object): string {
  const { agentName, model, reason, asked, made, can } = instead as Record<string, string>;
  const who = model ? `${agentName} (${model})` : agentName;
  if (reason === "not_connected") return `${who} is not connected`;
  if (reason === "shape") return `${who} makes ${can}, not ${asked}`;
  // Any reason not named above ends up as "failed last time".
  return reason === "mismatch" ? `${who} made ${made}, not ${asked}` : `${who} failed last time`;
}

/** What Claude Code keeps in the creator's name when they press Stop. */
const STOPPED = /^\[Request interrupted by user/;

/**
 * A scope that isn't listed here gives undefined and is left out of the card.
 */
const SCOPES: Record<string, string> = {
  headless: "in the background",
  headed: "with your mouse and keyboard",
  record_screen: "filming it",
  high_stakes_action: "with consequences",
};

/** Which application a card is about, and what is to happen there. */
function whereOnComputer(computerUse: object): string {
  // With the label "Publish now", the app Notebook, the window Shopping, the scope
  // `high_stakes_action` and a high risk, this gives: "Publish now" in Notebook (Shopping), with
  // consequences, take care.
  const { targetApp, windowTitle, actionLabel, scope, highRisk, externalSkill } =
    computerUse as Record<string, string>;
  const what = actionLabel ? `"${actionLabel}" in ${targetApp}` : targetApp;
  // `Object` turns a missing skill into an empty object, so reading its name doesn't throw.
  const skill = Object(externalSkill).name;
  return [
    windowTitle ? `${what} (${windowTitle})` : what,
    SCOPES[scope ?? ""],
    highRisk && "take care",
    skill && `may follow the skill ${skill}`,
  ]
    .filter(Boolean)
    .join(", ");
}

/** Shows what is said and done in a session. */
export class Conversation {
  #list: HTMLElement;
  #answer: Answer;
  /** What the next piece of the same message is added to. */
  #saying: { key: string; text: Text } | null = null;
  #tools = new Map<string, HTMLElement>();
  #cards = new Map<string, HTMLElement>();
  #scrolling = 0;
  /** Whether the creator pressed Stop in this turn. An agent may end one by itself. */
  isStopped = false;
  /**
   * True from a user message until the turn is completed, cancelled or failed.
   */
  #isTurn = false;

  constructor(list: HTMLElement, answer: Answer) {
    this.#list = list;
    this.#answer = answer;
  }

  clear() {
    this.#list.replaceChildren();
    this.#saying = null;
    // The maps go with the list: an id heard again would otherwise change a line that is no longer
    // on the page.
    this.#tools.clear();
    this.#cards.clear();
  }

  hear(event: HostEvent) {
    const isLate = event.type === "cancelled" && !this.#isTurn; // Stop pressed once more
    if (isLate) return;
    if (event.type === "user_message") this.#isTurn = true;
    // Must come after the check for lateness. The other way round, every `cancelled` would end the
    // turn first and then be dropped as late.
    if (["completed", "cancelled", "failed"].includes(event.type)) this.#isTurn = false;
    switch (event.type) {
      case "user_message":
        // Only a replayed message is read this way; a creator who types these words now sees them
        // as their own.
        if (event.replayed && STOPPED.test(event.text)) this.#add("note", "You stopped the agent.");
        else this.#add("creator", event.text);
        // This class only clears the flag. Whoever handles the Stop button sets it, before
        // `cancelled` arrives.
        this.isStopped = false;
        break;
      case "message_delta":
      case "thought_delta": {
        const kind = event.type === "message_delta" ? "agent" : "thought";
        // Thoughts carry no message id here, so those of one turn share a key.
        const id = event.type === "message_delta" ? event.messageId : "";
        this.#say(kind, `${kind} ${event.turnId} ${id}`, event.text);
        break;
      }
      case "tool_started":
      case "tool_updated":
      case "tool_finished":
        this.#showTool(event.tool);
        break;
      case "approval_requested":
        this.#showCard(event.request);
        break;
      case "approval_resolved":
        this.#settleCard(event.approvalId, event.optionId);
        break;
      case "cancelled":
        this.#add("note", this.isStopped ? "You stopped the agent." : "The agent stopped.");
        break;
      case "completed":
        // `end_turn` is the ordinary end and needs no note.
        if (event.stopReason !== "end_turn") this.#add("note", `It ended: ${event.stopReason}`);
        break;
      case "helper_failed":
        this.#add("fault", `${event.agentName} made no ${event.what}: ${event.error}`);
        break;
      case "failed":
        this.#add("fault", event.error);
    }
  }

  #say(kind: string, key: string, text: string) {
    // The first piece of a message makes a paragraph with an empty text node, and further pieces
    // with the same key are added to that node. With nothing being said the key is undefined, so a
    // new paragraph starts.
    if (this.#saying?.key !== key) {
      const node = document.createTextNode("");
      this.#add(kind, node);
      // Set after `#add`, which has just cleared it.
      this.#saying = { key, text: node };
    }
    this.#saying.text.appendData(text);
    this.#keepInView();
  }

  #showTool({ toolCallId, title, status }: ToolCallRecord) {
    // An update whose start was never heard gets a line of its own. A known line stays at its
    // place, even when other lines have followed.
    const line = this.#tools.get(toolCallId) ?? this.#add("tool", "");
    this.#tools.set(toolCallId, line);
    line.textContent = `${SIGNS[status]} ${title}`;
  }

  #showCard(request: ApprovalCard) {
    const { approvalId, kind, toolCall, options, quote, dreamina, instead, computerUse } = request;
    const card = this.#add("card", `The agent wants to ${QUESTIONS[kind]}: ${toolCall.title}`);
    if (instead) card.append(` — ${whyInstead(instead)}`);
    if (computerUse) card.append(` — ${whereOnComputer(computerUse)}`);
    // A quote comes first, even one of 0 credits: `??` then doesn't turn to `dreamina`, and the
    // card names no price.
    const credits = Object(quote).credits ?? Object(dreamina).credits;
    if (credits) card.append(` (${credits} credits)`);
    if (request.externalSkill) card.append(skillFacts(request.externalSkill));
    // Shows only the texts at the top level of the input: from { prompt: "a cat", seconds: 5 } the
    // card gets "a cat". Cards about the computer have said their part above.
    const about = Object.values(Object(toolCall.input)).filter((one) => typeof one === "string");
    if (!computerUse && about.length) card.append(`\n${about.join(", ")}`);
    const row = document.createElement("div");
    for (const { id, label } of options) {
      const button = document.createElement("button");
      button.textContent = label;
      if (id.startsWith("reject")) button.className = "quiet";
      button.addEventListener("click", () => this.#answer(approvalId, id));
      row.append(button);
    }
    card.append(row);
    this.#cards.set(approvalId, card);
  }

  #settleCard(approvalId: string, optionId: string | null) {
    // An id without a card, such as one from before `clear`, is passed over. Null means that
    // nobody answered; otherwise the option's id is shown, not its label.
    const card = this.#cards.get(approvalId);
    card?.querySelector("div")?.replaceWith(optionId ? ` — ${optionId}` : " — not answered");
  }

  #add(kind: string, content: string | Node): HTMLElement {
    const line = document.createElement("p");
    line.className = kind;
    // `append` takes a string as text, so markup in what an agent says is shown as written.
    line.append(content);
    this.#list.append(line);
    // Text that goes on after a tool line or a card thus starts a new paragraph below it, even
    // with the same message id.
    this.#saying = null;
    this.#keepInView();
    return line;
  }

  /** Once a frame: a layout for every piece of a long answer would hold up the page. */
  #keepInView() {
    cancelAnimationFrame(this.#scrolling);
    // A new request replaces the one still waiting, so ten pieces within one frame scroll once.
    this.#scrolling = requestAnimationFrame(() => {
      this.#list.scrollTop = this.#list.scrollHeight;
    });
  }
}
