/*
 * Builds the four tools from one set of needs, so that they share the same targets and session
 * state, and widens what can stop a running call.
 */
import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import { ComputerSessionState } from "../element-refs.ts";
import { createTargets } from "../targets.ts";
import { actTool } from "./act.ts";
import type { ComputerToolNeeds } from "./needs.ts";
import { observeTool } from "./observe.ts";
import { pointerTool } from "./pointer.ts";
import { windowTool } from "./window.ts";

/** The tools by which agents see and operate other applications. */
export function computerTools(
  needs: ComputerToolNeeds,
  sessionState = new ComputerSessionState(),
): LocalTool[] {
  const targets = createTargets({ ...needs, sessionState });
  const shared = { ...needs, targets, sessionState };
  const tools = [observeTool(shared), actTool(shared), pointerTool(shared), windowTool(shared)];
  return tools.map((tool) => ({
    ...tool,
    call(given, ctx, signal, option) {
      // Whichever signal fires first ends the call. `check` and `confirmDetail` are passed through
      // unchanged, with the caller's signal alone.
      const stop = AbortSignal.any([signal, needs.runner.stopSignal(ctx.sessionId)]);
      return tool.call(given, ctx, stop, option);
    },
  }));
}
