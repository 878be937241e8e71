/*
 * Turns the checked arguments of a step into the words and time limits for agent-desktop. Most
 * actions share one form: subcommand, ref, their own options, then the time budget. A press and a
 * wait are built apart, since they can be aimed at a window or an application instead of an
 * element.
 */
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import type { ComputerTarget } from "../trust/target.ts";
import { ACT_TO_SUBCOMMAND, type ActAction } from "./act-schema.ts";
import { type Args, trimmed, wholeWithin } from "./arguments.ts";

/** How long an element may take until it can be acted on. */
export const budgetMs = ({ timeoutMs }: Args) => wholeWithin(timeoutMs, 500, 15_000, 5000);

export const pauseMs = ({ wait }: Args) => wholeWithin(asRecord(wait).ms, 50, 10_000, 500);

export const scrollTicks = ({ amount }: Args) => wholeWithin(amount, 1, 50, 3);

/** The command of agent-desktop for an action. */
export function actCommand(action: ActAction, args: Args, target: ComputerTarget): string[] {
  if (action === "press") return ["press", trimmed(args.key), ...scopeOf(target)];
  if (action === "wait") return ["wait", ...waitFor(args, target)];
  return [
    ACT_TO_SUBCOMMAND[action],
    trimmed(args.ref),
    ...ownWords(action, args),
    "--timeout-ms",
    String(budgetMs(args)),
    ...cadence(action, args),
  ];
}

function ownWords(action: ActAction, args: Args): string[] {
  // The text itself stays out of the command's words: computer_act hands it over through stdin.
  if (action === "type" || action === "set_value") return ["--stdin"];
  if (action === "select") return [asText(args.text)];
  if (action !== "scroll") return [];
  const direction = asText(args.direction) || "down";
  return ["--direction", direction, "--amount", String(scrollTicks(args))];
}

/** How long after another each letter is typed; 0 where they come at once. */
const letterMs = (action: ActAction, { intervalMs }: Args) =>
  action === "type" ? wholeWithin(intervalMs, 10, 500, 0) : 0;

function cadence(action: ActAction, args: Args): string[] {
  const everyMs = letterMs(action, args);
  return everyMs ? ["--interval-ms", String(everyMs)] : [];
}

/** How long the command may run. A text isn't cut off because it is typed slowly. */
export function commandLimitMs(action: ActAction, args: Args): number {
  // With a budget of 5000, 200 letters at 45 ms get 12,000 + 9000 = 21,000 ms. A budget of 15,000
  // raises the first part to 19,000.
  const typingMs = letterMs(action, args) * asText(args.text).length;
  return Math.max(budgetMs(args) + 4000, 12_000) + typingMs;
}

export function scopeOf({ windowId, appName }: ComputerTarget): string[] {
  // The window's id goes first because an application's name can fit several windows.
  return windowId ? ["--window-id", windowId] : ["--app", appName];
}

function waitFor(args: Args, target: ComputerTarget): string[] {
  const { text, surface, state } = asRecord(args.wait);
  const isGone = state === "gone";
  const within = ["--timeout", String(budgetMs(args))];
  const ref = trimmed(args.ref);
  if (ref) {
    // A "gone" for a ref doesn't get here: computer_act polls for that itself.
    const predicate = state === "visible" ? "visible" : "actionable";
    return ["--element", ref, "--predicate", predicate, ...within];
  }
  const awaited = trimmed(text);
  const there = [...within, ...scopeOf(target)];
  // A text is gone once it is found zero times, hence the count.
  if (awaited) return ["--text", awaited, ...there, ...(isGone ? ["--count", "0"] : [])];
  const kind = asText(surface);
  if (!kind || kind === "window") return [String(pauseMs(args))];
  if (!isGone) return ["--surface", kind, ...there];
  // A closed menu has a flag of its own; other surfaces are awaited through the event of their
  // dismissal.
  return [...(kind === "menu" ? ["--menu-closed"] : ["--event", "surface-dismissed"]), ...there];
}
