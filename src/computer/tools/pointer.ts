/*
 * Maps a point in an earlier screenshot to the window and screen as they are now, and sends it to
 * the runner as a pointer command. `check` refuses what lacks `headed` or an end point,
 * `confirmDetail` names the target from the screenshot's record, and `call` does the work. The
 * mapping is repeated at each stage where windows may have moved. Headed actions run under a lease
 * from `stepIn`, which lets the creator take back the pointer.
 */
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import { CodedError } from "../fault.ts";
import type { MappedPointer, ScreenshotRecord } from "../geometry-guard.ts";
import type { ComputerTarget } from "../trust/target.ts";
import { type Args, rounded, trimmed, wholeWithin } from "./arguments.ts";
import { stepIn } from "./headed-step.ts";
import type { SharedNeeds } from "./needs.ts";
import { POINTER_DESCRIPTION, POINTER_SCHEMA } from "./pointer-schema.ts";

const LIMIT_MS = 8000;
/** What a click covers in a recording. */
const SPOT_PT = 12;

/** Lets agents point at what they see in a screenshot, where an application tells of no elements. */
export function pointerTool(needs: SharedNeeds): LocalTool {
  const { runner, permissions, geometryGuard, trustGate, takeover } = needs;
  const { targets, recorderService } = needs;

  // The guard gets live lookups along with the point, so it can hold the record against the
  // windows of this moment. The window query runs under the signal of whichever step asked.
  function mapped(args: Args, sessionId: string, signal: AbortSignal): Promise<MappedPointer> {
    const { x, y, toX, toY } = args;
    // An end that isn't numeric is left out, not passed on as NaN.
    const end = {
      ...(typeof toX === "number" && { toX }),
      ...(typeof toY === "number" && { toY }),
    };
    const step = { x: Number(x), y: Number(y), ...end };
    return geometryGuard.verifyAndMapPointer(sessionId, trimmed(args.screenshotId), step, {
      queryLiveWindows: (app) => targets.queryLiveWindows(app, signal),
      findOccludingBlockedApp: targets.findOccludingBlockedApp,
    });
  }

  return {
    name: "computer_pointer",
    description: POINTER_DESCRIPTION,
    inputSchema: POINTER_SCHEMA,
    available: () => true,

    async check(given, { sessionId }, signal) {
      const args = asRecord(given);
      const action = asText(args.action);
      const record = geometryGuard.peek(sessionId, trimmed(args.screenshotId));
      // The one case that can do without the real pointer: a plain click in a window's picture.
      // The same click with `["shift"]`, or on a display's picture, needs `headed: true`.
      const isHeadless =
        action === "click" && record.windowId !== undefined && modifiersOf(args).length === 0;
      if (!isHeadless && args.headed !== true) {
        const where = record.targetKind === "screen" ? " on a display screenshot" : "";
        const why = `computer_pointer "${action}"${where} requires \`headed: true\`.`;
        throw new CodedError("HEADED_REQUIRED", why);
      }
      const hasEnd = typeof args.toX === "number" && typeof args.toY === "number";
      if (action === "drag" && !hasEnd) {
        const why = "`drag` requires numeric `toX` and `toY` in screenshot pixels.";
        throw new CodedError("INVALID_ARGS", why);
      }
      // The result is dropped. The mapping runs here for its rejections, and `call` does it
      // afresh.
      await mapped(args, sessionId, signal);
    },

    async confirmDetail(given, ctx) {
      const { screenshotId, headed, action } = asRecord(given);
      // The target comes from the record, not from the arguments, so the question names the
      // application that was pictured.
      const record = geometryGuard.peek(ctx.sessionId, trimmed(screenshotId));
      const scope = headed === true ? "headed" : "headless";
      const about = { action: asText(action) || "click" };
      return trustGate.buildConfirmDetail(ctx, targetOf(record), scope, about);
    },

    async call(given, { sessionId }, signal, option) {
      const args = asRecord(given);
      const action = asText(args.action);
      const headed = args.headed === true;
      await permissions.ensureAccessibility();
      let found = await mapped(args, sessionId, signal);
      const { record } = found;
      const target = targetOf(record);
      trustGate.recordApproval(sessionId, target, headed ? "headed" : "headless", option);

      // Comes from the first mapping, because the lease is opened with this point before the
      // window is focused.
      const syntheticTarget = { x: found.absX, y: found.absY };
      const step = { chatId: sessionId, target, signal, headed, syntheticTarget };
      const { data } = await stepIn(needs, step, async (stop) => {
        const options = { sessionId, headed, signal: stop };
        if (headed && record.windowId) {
          const focus = ["focus-window", "--window-id", record.windowId];
          // Focusing is only an attempt. If it fails, the mapping that follows still decides
          // whether the point holds.
          await runner.exec(focus, { ...options, timeoutMs: 5000 }).catch(() => {});
        }
        // The pill has opened since, and windows have come to the front.
        if (headed) found = await mapped(args, sessionId, stop);
        const { toAbsX = 0, toAbsY = 0 } = found;
        // The lease knows only where the drag starts, so the monitor is told the end before the
        // pointer travels there.
        if (action === "drag") takeover.noteSyntheticPointerTarget({ x: toAbsX, y: toAbsY });
        const { words, limitMs } = pointerCommand(action, args, found);
        return runner.exec(words, { ...options, timeoutMs: limitMs });
      });
      const { winX, winY, absX, absY } = found;
      // Without `headed`, `check` lets only a plain left click through, so the annotation can name
      // that action outright.
      if (!headed && recorderService?.hasActiveRecording(sessionId)) {
        // Centres the spot on the click: a click at 300, 200 gives a square from 294, 194 that is
        // 12 wide and high.
        const [x, y] = [absX - SPOT_PT / 2, absY - SPOT_PT / 2];
        recorderService.annotateSemanticAction(sessionId, {
          action: "click",
          button: "left",
          count: 1,
          screenBounds: { x, y, width: SPOT_PT, height: SPOT_PT },
        });
      }
      const mappedPoint = { winX, winY, absX, absY };
      return receiptContent({ ok: true, action, mappedPoint, result: data });
    },
  };
}

/**
 * What the record lacks is left out of the target, not set to undefined.
 */
function targetOf(record: ScreenshotRecord): ComputerTarget {
  const { app, bundleId, pid, windowId, windowTitle, targetKind } = record;
  return {
    appName: app,
    ...(bundleId && { bundleId }),
    ...(pid !== undefined && { pid }),
    ...(windowId && { windowId }),
    ...(windowTitle && { windowTitle }),
    ...(targetKind === "screen" && { isDisplay: true }),
  };
}

const modifiersOf = ({ modifiers }: Args) => asList(modifiers);

function pointerCommand(
  action: string,
  args: Args,
  { record, winX, winY, absX, absY, toAbsX, toAbsY }: MappedPointer,
): { words: string[]; limitMs: number } {
  const pair = (x: unknown, y: unknown) => `${rounded(x)},${rounded(y)}`;
  // Written as one word with `=`, so a negative coordinate, as in `--xy=-120,40`, stays attached
  // to its option.
  const at = `--xy=${pair(absX, absY)}`;
  const held = modifiersOf(args)
    .filter((one) => typeof one === "string")
    .flatMap((one) => ["--modifiers", one]);
  const plain = (...words: string[]) => ({ words, limitMs: LIMIT_MS });
  switch (action) {
    case "click":
    case "double_click":
    case "right_click": {
      // Window-relative, so the click needs neither focus nor the real pointer. It carries no
      // modifiers, as `check` admits none without `headed`.
      if (args.headed !== true && action === "click" && record.windowId) {
        const within = `--window-xy=${pair(winX, winY)}`;
        return plain("mouse-click", "--window-id", record.windowId, within);
      }
      const button = action === "right_click" ? "right" : "left";
      const count = action === "double_click" ? "2" : "1";
      return plain("mouse-click", at, "--button", button, "--count", count, ...held);
    }
    case "hover":
      return plain("hover", at);
    case "move":
      return plain("mouse-move", at);
    case "drag": {
      const durationMs = wholeWithin(args.durationMs, 100, 5000, 350);
      const way = [`--from-xy=${pair(absX, absY)}`, `--to-xy=${pair(toAbsX, toAbsY)}`];
      // The command's own timeout must run out before the runner's. With 350 ms they are 2850 and
      // 8000; with 5000 ms they are 7500 and 9000.
      const times = ["--duration", String(durationMs), "--timeout-ms", String(durationMs + 2500)];
      return { words: ["drag", ...way, ...times], limitMs: Math.max(LIMIT_MS, durationMs + 4000) };
    }
    case "scroll": {
      const { deltaX, deltaY } = args;
      const dx = typeof deltaX === "number" ? deltaX : 0;
      // A missing `deltaY` becomes -3, while an explicit 0 stays 0, which a purely sideways scroll
      // needs.
      const dy = typeof deltaY === "number" ? deltaY : -3;
      const place = [`--x=${rounded(absX)}`, `--y=${rounded(absY)}`];
      const turned = [`--dx=${rounded(dx)}`, `--dy=${rounded(dy)}`];
      return plain("mouse-wheel", ...place, ...turned, ...held);
    }
    default: {
      const unknown = `unsupported computer_pointer action "${action}".`;
      throw new CodedError("UNKNOWN_ACTION", unknown);
    }
  }
}
