import type { WindowMode } from "../cdp/transport.ts";
import { waitForCreator } from "./creator-wait.ts";
import type { HandoffSurface } from "./handoff-surface.ts";

/** Shows a launched browser's own window. The creator can answer only by what they do in it. */
export function createExternalChromeSurface(
  getWindowMode: () => WindowMode,
  switchMode: (mode: WindowMode) => Promise<void>,
): HandoffSurface {
  return {
    isVisible: () => getWindowMode() === "headed",
    async showForHandoff() {
      if (getWindowMode() !== "headed") await switchMode("headed");
    },
    async hideToBackground() {
      if (getWindowMode() === "headed") await switchMode("background-window");
    },
    waitForCreatorResolution: (options) => waitForCreator(options),
  };
}
