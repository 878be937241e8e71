/*
 * Describes computer_act to the model: which actions there are, what they take and when to use
 * them. The table of subcommands is the source for the action type, for the schema's enum and for
 * the check of the action's name, so the three can't drift apart. What one action needs beyond its
 * name is enforced in act.ts.
 */
import { say } from "../../studio/tool-schemas/builders.ts";

/** The actions on other applications' elements, with the commands of agent-desktop that do them. */
export const ACT_TO_SUBCOMMAND = {
  click: "click",
  double_click: "double-click",
  right_click: "right-click",
  type: "type",
  set_value: "set-value",
  clear: "clear",
  select: "select",
  toggle: "toggle",
  check: "check",
  uncheck: "uncheck",
  expand: "expand",
  collapse: "collapse",
  focus: "focus",
  scroll: "scroll",
  scroll_to: "scroll-to",
  press: "press",
  wait: "wait",
};
/**
 * A new key in the table widens this type at once. Unless act.ts lists the action among those
 * where a ref is optional, it will demand a ref.
 */
export type ActAction = keyof typeof ACT_TO_SUBCOMMAND;

/**
 * Of these rules, the code holds to the headless default by taking nothing but a literal true for
 * `headed`, and it refuses a double_click without it. Observing again after an `unsafe` answer is
 * left to the model.
 */
export const ACT_DESCRIPTION = say(
  "Act on a qualified `@<snapshotId>:e<N>` ref from `computer_observe`, or send a scoped shortcut/wait to a target app.",
  "Runs headless by default without moving the creator's mouse or stealing window focus.",
  "Set `headed: true` ONLY when physical pointer/focus interaction is required (such as opening a popup menu, double-clicking without AXOpen, or recording a live demo) and never retry an `unsafe` disposition blindly — observe again with `computer_observe` first.",
);

/**
 * Only `action` is required, because the rest depends on which action it is. The ranges and
 * defaults are repeated as numbers in act-command.ts, and the label's 48 in act.ts, so change them
 * together. The limit on `text` counts characters, whereas act.ts counts UTF-8 bytes: 5000 Chinese
 * characters fit the schema, but at 15,000 bytes they are too long for `type`.
 */
export const ACT_SCHEMA = {
  type: "object",
  properties: {
    action: { type: "string", enum: Object.keys(ACT_TO_SUBCOMMAND) },
    ref: {
      type: "string",
      description:
        "Qualified ref `@<snapshotId>:e<N>`. Required for all actions except `press` and non-element `wait`.",
    },
    text: {
      type: "string",
      maxLength: 32_768,
      description:
        "Text for `type` (inserts at caret), `set_value` (replaces whole field), or option display label for `select`. Piped securely via stdin.",
    },
    intervalMs: {
      type: "integer",
      minimum: 10,
      maximum: 500,
      description:
        "For `type`: optional per-character typing cadence in ms (e.g. 45 ms when recording a product demo).",
    },
    key: {
      type: "string",
      description:
        'For `press`: key chord such as "cmd+s", "ctrl+z", "return", "escape", "tab". Requires `app` or `windowId`.',
    },
    direction: {
      type: "string",
      enum: ["up", "down", "left", "right"],
      description: 'For `scroll` (default: "down").',
    },
    amount: {
      type: "integer",
      minimum: 1,
      maximum: 50,
      description: "For `scroll`: scroll ticks (default: 3).",
    },
    app: {
      type: "string",
      description:
        "Target app name or bundle ID (required for `press` or app-scoped `wait` without `windowId`).",
    },
    windowId: { type: "string", description: "Target window ID `w-...`." },
    wait: {
      type: "object",
      properties: {
        ms: { type: "integer", minimum: 50, maximum: 10_000 },
        text: { type: "string" },
        surface: { type: "string", enum: ["window", "menu", "sheet", "popover", "alert"] },
        state: { type: "string", enum: ["actionable", "visible", "gone"] },
      },
      additionalProperties: false,
      description:
        "For `wait`: pause `ms` (<= 10000) or poll until `ref` / `text` / `surface` reaches `state`.",
    },
    headed: {
      type: "boolean",
      description: "Permit physical focus/cursor input (`--headed`). Default false.",
    },
    cursorLabel: {
      type: "string",
      maxLength: 48,
      description:
        "Optional 1–5 word intent pill shown beside the cursor overlay during demo recordings.",
    },
    timeoutMs: {
      type: "integer",
      minimum: 500,
      maximum: 15_000,
      description: "Actionability budget in ms (default: 5000).",
    },
  },
  required: ["action"],
  additionalProperties: false,
};
