/*
 * Turns one request of an agent into one agent-desktop command and returns its answer as a
 * receipt. The check method refuses wrong arguments, confirmDetail builds what the creator is
 * asked, and call works out the target anew, records the approval and runs the command. Two
 * actions leave the common path: cursor_overlay belongs to no application, and launch takes its
 * target from the given name, as there may be no window yet to resolve. For the others and launch,
 * isHeaded gives the scope in both confirmDetail and call, so that what is asked and what is
 * recorded agree.
 */
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { CodedError } from "../fault.ts";
import type { ComputerTarget } from "../trust/target.ts";
import { scopeOf } from "./act-command.ts";
import { type Args, rounded, trimmed } from "./arguments.ts";
import type { SharedNeeds } from "./needs.ts";
import { WINDOW_DESCRIPTION, WINDOW_SCHEMA } from "./window-schema.ts";

/**
 * Shared by confirmDetail and switchOverlay, because the approval has to be recorded for the same
 * target that the creator was asked about.
 */
const OVERLAY: ComputerTarget = { appName: "Desktop Cursor Overlay" };
const MAX_LABEL = 48;

/** What each action on a window is for agent-desktop, and the numbers that it needs. */
const WINDOW_ACTIONS: Record<string, { command: string; numbers?: [string, string] }> = {
  focus: { command: "focus-window" },
  resize: { command: "resize-window", numbers: ["width", "height"] },
  move: { command: "move-window", numbers: ["x", "y"] },
  minimize: { command: "minimize" },
  maximize: { command: "maximize" },
  restore: { command: "restore" },
  close_app: { command: "close-app" },
};

/** Whether a step takes the focus or the real pointer. */
function isHeaded({ action, headed, activate }: Args): boolean {
  // Focusing and an activating launch count as headed even without the flag. A plain minimize is
  // headless unless `headed: true` is given.
  return headed === true || action === "focus" || (action === "launch" && activate === true);
}

/** Lets agents launch applications and set up their windows. */
export function windowTool(needs: SharedNeeds): LocalTool {
  const { runner, permissions, trustGate, targets } = needs;

  function approve(
    { sessionId }: ToolContext,
    target: ComputerTarget,
    headed: boolean,
    option?: string,
  ) {
    trustGate.recordApproval(sessionId, target, headed ? "headed" : "headless", option);
  }

  async function switchOverlay(args: Args, ctx: ToolContext, signal: AbortSignal, option?: string) {
    const { sessionId } = ctx;
    const overlay = asRecord(args.overlay);
    const isOn = overlay.enabled === true;
    // Switching off records no approval, in line with confirmDetail, which skips the card unless
    // enabled is true.
    if (isOn) approve(ctx, OVERLAY, true, option);
    const words = isOn ? ["enable", ...overlayLook(overlay)] : ["disable"];
    const options = { sessionId, timeoutMs: isOn ? 6000 : 5000, signal };
    const { data } = await runner.exec(["cursor-overlay", ...words], options);
    // Comes after exec, so a command that fails throws first and no new state is noted.
    runner.noteOverlayState(sessionId, isOn);
    return receiptContent({ ok: true, action: args.action, overlay: data });
  }

  async function launched(args: Args): Promise<ComputerTarget> {
    const app = trimmed(args.app);
    // Reached from check, confirmDetail and call alike, so a refused application is stopped at
    // whichever step comes first.
    await trustGate.assertLaunchAllowed(app);
    // The agent may give a name or a bundle ID, and nothing here tells which. The same string
    // fills both fields, so it can be matched as either.
    return { appName: app, bundleId: app };
  }

  return {
    name: "computer_window",
    description: WINDOW_DESCRIPTION,
    inputSchema: WINDOW_SCHEMA,
    available: () => true,

    async check(given) {
      const args = asRecord(given);
      const action = asText(args.action);
      if (action === "launch") {
        await launched(args);
        if (args.activate !== true || args.headed === true) return;
        const why =
          "`launch` with `activate: true` steals window focus and requires `headed: true`.";
        throw new CodedError("HEADED_REQUIRED", why);
      }
      if (action === "cursor_overlay") {
        // The type is tested and not the truth, so that `enabled: false` passes as a request to
        // switch off.
        if (typeof asRecord(args.overlay).enabled === "boolean") return;
        const why = "`cursor_overlay` requires `overlay: { enabled: boolean }`.";
        throw new CodedError("INVALID_ARGS", why);
      }
      if (action === "focus" && args.headed !== true) {
        const why = "`focus` brings a window to the front and requires `headed: true`.";
        throw new CodedError("HEADED_REQUIRED", why);
      }
      // An action that isn't in the table needs no numbers here; call refuses it later.
      const { numbers = [] } = WINDOW_ACTIONS[action] ?? {};
      if (numbers.some((name) => typeof args[name] !== "number")) {
        const [first, second] = numbers;
        const why = `\`${action}\` requires numeric \`${first}\` and \`${second}\`.`;
        throw new CodedError("INVALID_ARGS", why);
      }
      if (!args.app && !args.windowId) {
        throw new CodedError("TARGET_REQUIRED", `\`${action}\` requires \`app\` or \`windowId\`.`);
      }
    },

    async confirmDetail(given, ctx, signal) {
      const args = asRecord(given);
      const action = asText(args.action);
      if (action === "cursor_overlay") {
        if (asRecord(args.overlay).enabled !== true) return { skipConfirm: true };
        return trustGate.buildConfirmDetail(ctx, OVERLAY, "headed", { action });
      }
      const target =
        action === "launch"
          ? await launched(args)
          : (await targets.resolveWindowOrAppTarget(args, signal)).target;
      const scope = isHeaded(args) ? "headed" : "headless";
      return trustGate.buildConfirmDetail(ctx, target, scope, { action });
    },

    async call(given, ctx, signal, option) {
      const args = asRecord(given);
      const action = asText(args.action);
      const headed = isHeaded(args);
      const { sessionId } = ctx;
      if (action === "cursor_overlay") return switchOverlay(args, ctx, signal, option);
      if (action === "launch") {
        const target = await launched(args);
        approve(ctx, target, headed, option);
        const words = ["launch", target.appName, ...(args.activate === true ? ["--activate"] : [])];
        const { data } = await runner.exec(words, { sessionId, headed, timeoutMs: 15_000, signal });
        return receiptContent({ ok: true, action, targetApp: target.appName, result: data });
      }
      // Object.hasOwn keeps out what objects inherit: "toString" would otherwise find a function
      // and pass for a known action.
      const known = Object.hasOwn(WINDOW_ACTIONS, action) && WINDOW_ACTIONS[action];
      if (!known) {
        const unknown = `unsupported computer_window action "${action}".`;
        throw new CodedError("UNKNOWN_ACTION", unknown);
      }
      // By now launch and cursor_overlay have returned, so only steps on existing windows ask for
      // this permission.
      await permissions.ensureAccessibility();
      const { target } = await targets.resolveWindowOrAppTarget(args, signal);
      // Recorded before exec, whether or not the command then succeeds.
      approve(ctx, target, headed, option);
      const words = [known.command, ...scopeOf(target), ...numbersOf(action, args)];
      const { data } = await runner.exec(words, { sessionId, headed, timeoutMs: 10_000, signal });
      return receiptContent({ ok: true, action, targetApp: target.appName, result: data });
    },
  };
}

function numbersOf(action: string, { width, height, x, y }: Args): string[] {
  if (action === "resize") return ["--width", rounded(width), "--height", rounded(height)];
  // A coordinate may be negative on a second display. Written with "=", -40 stays part of one
  // word, "--x=-40", and can't be read as an option of its own.
  return action === "move" ? [`--x=${rounded(x)}`, `--y=${rounded(y)}`] : [];
}

/** How agent-desktop's own cursor looks. */
function overlayLook({ accent, size, label, ripple, highlight }: Args): string[] {
  const named = trimmed(label).slice(0, MAX_LABEL);
  // Only valid or deviating wishes become words; for the rest agent-desktop keeps its own look.
  // The accent "#38BDF8" is passed on while "#fff" is dropped, a size of 5 becomes 3, and ripple
  // is mentioned only when it is false.
  return [
    ...(/^#[0-9a-f]{6}$/i.test(asText(accent)) ? ["--accent", asText(accent)] : []),
    ...(typeof size === "number" && Number.isFinite(size)
      ? ["--size", String(Math.min(3, Math.max(0.5, size)))]
      : []),
    ...(named ? ["--label", named] : []),
    ...(ripple === false ? ["--no-ripple"] : []),
    ...(highlight === false ? ["--no-highlight"] : []),
  ];
}
