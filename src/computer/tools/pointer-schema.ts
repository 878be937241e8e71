/*
 * Tells agents how to point by pixels and which arguments that takes. `pointerTool` hands out both
 * constants, and the rules that a schema of single fields leaves open are enforced by its `check`
 * and by the mapping of the point.
 */
import { say } from "../../studio/tool-schemas/builders.ts";

/**
 * Besides the cases named here, a `click` with `modifiers` needs `headed: true`, since `check`
 * counts a click as headless only without them.
 */
export const POINTER_DESCRIPTION = say(
  "Pixel-coordinate pointer fallback for custom-drawn canvases that expose no accessibility refs.",
  'Every call MUST pass a recent `screenshotId` from `computer_observe({ action: "screenshot" })` and `(x, y)` in that screenshot\'s pixel dimensions.',
  "Automatically rejects with `WINDOW_GEOMETRY_CHANGED` (sending nothing) if the target window moved, resized, minimized, or was covered by a sensitive window since `screenshotId` was captured.",
  "Single left `click` inside a window runs headless via window-relative targeting when `headed` is omitted; `double_click`, `right_click`, `hover`, `move`, `drag`, `scroll`, and full-screen `screenshotId` targets require `headed: true`.",
);

/**
 * Coordinates are pixels of the returned image, so the upper limit of `x` and `y` differs by
 * picture and only the lower one is stated. `required` can't say that `drag` needs `toX` and
 * `toY`; `check` does. The range and default of `durationMs` are repeated in `pointerCommand` and
 * have to change together with it.
 */
export const POINTER_SCHEMA = {
  type: "object",
  properties: {
    action: {
      type: "string",
      enum: ["click", "double_click", "right_click", "hover", "move", "drag", "scroll"],
    },
    screenshotId: {
      type: "string",
      description: '`ss_...` token from `computer_observe({ action: "screenshot" })`.',
    },
    x: {
      type: "number",
      minimum: 0,
      description:
        "Horizontal pixel coordinate in the returned screenshot image (`0..imageWidth`).",
    },
    y: {
      type: "number",
      minimum: 0,
      description: "Vertical pixel coordinate in the returned screenshot image (`0..imageHeight`).",
    },
    toX: {
      type: "number",
      minimum: 0,
      description: "Destination X in the same screenshot for `drag`.",
    },
    toY: {
      type: "number",
      minimum: 0,
      description: "Destination Y in the same screenshot for `drag`.",
    },
    deltaX: { type: "number", description: "Horizontal wheel delta for `scroll` (default: 0)." },
    deltaY: {
      type: "number",
      description: "Vertical wheel delta for `scroll` (negative scrolls down/content up).",
    },
    modifiers: {
      type: "array",
      maxItems: 4,
      items: { type: "string", enum: ["shift", "ctrl", "alt", "meta"] },
    },
    durationMs: {
      type: "integer",
      minimum: 100,
      maximum: 5000,
      description: "For `drag`: movement duration in ms (default: 350).",
    },
    headed: {
      type: "boolean",
      description:
        "Permit moving the real cursor and focusing the window. Required for all actions except single window-relative `click`.",
    },
  },
  required: ["action", "screenshotId", "x", "y"],
  additionalProperties: false,
};
