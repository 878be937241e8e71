/*
 * Holds the text and the JSON schema by which a model learns what the window tool takes; window.ts
 * hands both on as description and inputSchema. The schema demands nothing but `action`, so what a
 * single action needs besides is tested in the tool's check method.
 */
import { say } from "../../studio/tool-schemas/builders.ts";

export const WINDOW_DESCRIPTION = say(
  "Launch or stage a GUI application window (focus, resize, move, minimize, maximize, restore, graceful close), or enable/disable the live on-screen agent cursor overlay.",
  "For demo recordings, use `resize` and `move` to frame the target window cleanly before calling `record_screen`.",
  "`launch` accepts only GUI application names or bundle IDs (no shell arguments or terminal interpreters).",
);

/**
 * A new action needs an entry in this enum and either a row in WINDOW_ACTIONS or a branch of its
 * own in call, which else throws UNKNOWN_ACTION. The limits of the overlay are applied once more
 * in overlayLook, which clamps size to 0.5 to 3 and cuts label at 48, so both places must change
 * together.
 */
export const WINDOW_SCHEMA = {
  type: "object",
  properties: {
    action: {
      type: "string",
      enum: [
        "launch",
        "focus",
        "resize",
        "move",
        "minimize",
        "maximize",
        "restore",
        "close_app",
        "cursor_overlay",
      ],
    },
    app: { type: "string", description: "GUI application name or bundle ID." },
    windowId: { type: "string", description: "Window ID `w-...` from `computer_observe`." },
    activate: {
      type: "boolean",
      description: "For `launch`: bring the app forward and wait for its window (default: false).",
    },
    x: { type: "number", description: "For `move`: screen X coordinate." },
    y: { type: "number", description: "For `move`: screen Y coordinate." },
    width: {
      type: "number",
      minimum: 200,
      maximum: 7680,
      description: "For `resize`: window width.",
    },
    height: {
      type: "number",
      minimum: 200,
      maximum: 4320,
      description: "For `resize`: window height.",
    },
    headed: {
      type: "boolean",
      description:
        "Required for `focus`, `launch` with `activate: true`, minimizing the focused window, or restoring a minimized window.",
    },
    overlay: {
      type: "object",
      properties: {
        enabled: { type: "boolean" },
        accent: { type: "string", description: 'Hex color such as "#38BDF8".' },
        size: { type: "number", minimum: 0.5, maximum: 3 },
        label: { type: "string", maxLength: 48 },
        ripple: { type: "boolean" },
        highlight: { type: "boolean" },
      },
      required: ["enabled"],
      additionalProperties: false,
      description:
        'For `cursor_overlay`: configure on-screen presentation cursor (automatically excluded from `record_screen` when `cursor: "hide"`).',
    },
  },
  required: ["action"],
  additionalProperties: false,
};
