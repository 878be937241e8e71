/*
 * Checks, gets approval for and carries out one step on another application's element or window.
 * The check looks at the arguments alone, confirmDetail finds the target for the creator's card,
 * and call finds it again, records the answer and runs the command inside stepIn. What could be
 * read of a ref is kept in the session state, so the second search may be answered from there. A
 * pause that names no target needs no card, approval or permission.
 */
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { QUALIFIED_REF_RE, type RefMeta } from "../element-refs.ts";
import { CodedError } from "../fault.ts";
import { assertNotCovered, type Bounds, centreOf, type Point } from "../geometry-guard.ts";
import type { SemanticAction } from "../recording/recorder-helper.ts";
import { classifyElementRisk } from "../trust/element-risk.ts";
import type { ComputerTarget } from "../trust/target.ts";
import { actCommand, budgetMs, commandLimitMs, pauseMs, scrollTicks } from "./act-command.ts";
import { ACT_DESCRIPTION, ACT_SCHEMA, ACT_TO_SUBCOMMAND, type ActAction } from "./act-schema.ts";
import { type Args, refuseOption, trimmed } from "./arguments.ts";
import { stepIn } from "./headed-step.ts";
import type { SharedNeeds } from "./needs.ts";
import { waitUntilGone } from "./wait-until-gone.ts";

/**
 * Both limits count UTF-8 bytes, not letters: 4000 Chinese characters take 12,000 bytes, too many
 * to type but not to set as a value.
 */
const MAX_TYPED_BYTES = 10_000;
const MAX_VALUE_BYTES = 128 * 1024;
const MAX_CURSOR_LABEL = 48;
/** What a turn of the wheel moves, in points. */
const TICK_PT = 24;
/**
 * Finds the key as a whole word in a chord, such as "esc" or "cmd+Escape", but not inside a longer
 * word.
 */
const ESCAPE_KEY = /\besc(?:ape)?\b/i;
const WITH_TEXT = new Set(["type", "set_value", "select"]);

/** They can be done to a window, too: all others are done to an element. */
const REF_OPTIONAL_ACTIONS = new Set(["press", "wait"]);
/**
 * True where nothing is named to act on. For a wait that is allowed and makes it a mere pause; for
 * a press it is an error.
 */
const isPlainPause = ({ ref, app, windowId }: Args) => !trimmed(ref) && !app && !windowId;

/** Lets agents operate the elements of other applications. */
export function actTool(needs: SharedNeeds): LocalTool {
  const { runner, permissions, trustGate, takeover, targets, recorderService } = needs;

  /** What a step is about, with the creator's answer kept for it. */
  async function approved(
    action: ActAction,
    args: Args,
    { sessionId, ...ctx }: ToolContext,
    signal: AbortSignal,
    option?: string,
  ): Promise<Partial<RefMeta> & Pick<RefMeta, "target">> {
    const scope = args.headed === true ? "headed" : "headless";
    const ref = trimmed(args.ref);
    // Only a press or a wait gets here without a ref, as checkArguments refuses the others. There
    // is no element to classify then, so the approval is for the window or application.
    if (!ref) {
      const { target } = await targets.resolveWindowOrAppTarget(args, signal);
      trustGate.recordApproval(sessionId, target, scope, option);
      return { target };
    }
    const meta = await targets.resolveRefMeta({ ...ctx, sessionId }, ref, args, signal);
    const { kind } = classifyElementRisk(meta.element, action);
    if (kind === "high_stakes" && !option) {
      // When the card was due it couldn't be read, and passed for harmless.
      const why = "the creator hasn't been asked about this control. Call again to ask them.";
      throw new CodedError("CONFIRMATION_REQUIRED", why);
    }
    // An approval for a grave control is recorded under a scope of its own, not as one for
    // headless or headed steps.
    const granted = kind === "high_stakes" ? "high_stakes_action" : scope;
    trustGate.recordApproval(sessionId, meta.target, granted, option);
    return meta;
  }

  /** Where the real pointer would press now, if nothing protected covers the element there. */
  async function freePlace(
    ref: string,
    { appName, windowId }: ComputerTarget,
    ctx: ToolContext,
    signal: AbortSignal,
  ): Promise<Point | null> {
    const bounds = await targets.placeOf(ref, ctx, signal);
    if (!bounds) return null;
    const point = centreOf(bounds);
    // A target known only by its application has no window id, so the window at the point is
    // looked up. The search for protected windows stops at that id, since what lies behind it
    // covers nothing.
    const within = windowId ?? (await targets.windowAt(point, appName, signal));
    await assertNotCovered(point, (at) => targets.findOccludingBlockedApp(at, within));
    return point;
  }

  async function labelCursor({ cursorLabel }: Args, sessionId: string, signal: AbortSignal) {
    const label = trimmed(cursorLabel).slice(0, MAX_CURSOR_LABEL);
    if (!label || !runner.hasActiveOverlay(sessionId)) return;
    const words = ["cursor-overlay", "enable", "--label", label];
    // The label is mere decoration, so a failure to show it doesn't stop the step.
    await runner.exec(words, { sessionId, timeoutMs: 3000, signal }).catch(() => {});
  }

  return {
    name: "computer_act",
    description: ACT_DESCRIPTION,
    inputSchema: ACT_SCHEMA,
    available: () => true,

    async check(given) {
      checkArguments(asRecord(given));
    },

    async confirmDetail(given, ctx, signal) {
      const args = asRecord(given);
      const action = asText(args.action);
      // A pause touches no application, so there is nothing to ask the creator about.
      if (action === "wait" && isPlainPause(args)) return { skipConfirm: true };
      const scope = args.headed === true ? "headed" : "headless";
      const ref = trimmed(args.ref);
      if (!ref) {
        const { target } = await targets.resolveWindowOrAppTarget(args, signal);
        return trustGate.buildConfirmDetail(ctx, target, scope, { action });
      }
      const { target, element } = await targets.resolveRefMeta(ctx, ref, args, signal);
      const detail = await trustGate.buildConfirmDetail(ctx, target, scope, { element, action });
      // Only the refusal matters here, not the point: a covered element fails before the creator
      // is asked. The place is looked up again when the step is done.
      if (scope === "headed" && !REF_OPTIONAL_ACTIONS.has(action))
        await freePlace(ref, target, ctx, signal);
      return detail;
    },

    async call(given, ctx, signal, option) {
      const args = asRecord(given);
      const action = args.action as ActAction;
      const { sessionId } = ctx;
      if (action === "wait" && isPlainPause(args)) {
        const ms = pauseMs(args);
        // The command gets 3 seconds more than the pause, so a wait of 10,000 ms may run for
        // 13,000 and isn't cut off by its own limit.
        const options = { skipSession: true, timeoutMs: ms + 3000, signal };
        const { data } = await runner.exec(["wait", String(ms)], options);
        return receiptContent({ ok: true, action, result: data });
      }
      await permissions.ensureAccessibility();
      // This has to come before anything is done to the target, as it throws where a grave control
      // was never put to the creator.
      const { target, element, ...seen } = await approved(action, args, ctx, signal, option);
      const receipt = { ok: true, action, targetApp: target.appName };
      const ref = trimmed(args.ref);
      // Polled here because actCommand has no words for an element that is gone. It ends before
      // stepIn, the cursor's label and the recording.
      if (action === "wait" && ref && asRecord(args.wait).state === "gone") {
        await waitUntilGone(runner, ref, { sessionId, limitMs: budgetMs(args), signal });
        return receiptContent({ ...receipt, result: { gone: true, ref } });
      }

      const words = actCommand(action, args, target);
      await labelCursor(args, sessionId, signal);
      const headed = args.headed === true;
      const isOnElement = !REF_OPTIONAL_ACTIONS.has(action);
      // Only headless steps on an element are annotated, so a press, a wait or a headed step adds
      // nothing to the recording here.
      const isFilmed =
        !headed && isOnElement && (recorderService?.hasActiveRecording(sessionId) ?? false);
      const look = () => targets.placeOf(ref, ctx, signal).catch(() => null);
      // The place kept with the ref is used first. A new look is worth its time only for a
      // recording, and if it fails the step goes on without an annotation.
      const bounds = seen.bounds ?? (isFilmed ? await look() : null);
      const step = {
        chatId: sessionId,
        target,
        signal,
        headed,
        syntheticTarget: bounds ? centreOf(bounds) : undefined,
        sendsEscapeKey: action === "press" && ESCAPE_KEY.test(asText(args.key)),
      };
      const isTyped = action === "type" || action === "set_value";
      // Inside, all calls use the signal that stepIn hands over, not the one of the tool call, so
      // that stepIn can end them.
      const { data } = await stepIn(needs, step, async (stop) => {
        // Its window may have moved since the look, and the pill has opened.
        const now = headed && isOnElement ? await freePlace(ref, target, ctx, stop) : null;
        // The takeover has to know the new point before the command moves the pointer there.
        if (now) takeover.noteSyntheticPointerTarget(now);
        return runner.exec(words, {
          sessionId,
          headed,
          timeoutMs: commandLimitMs(action, args),
          signal: stop,
          ...(isTyped && { stdinText: asText(args.text) }),
        });
      });
      // Reached only if the command didn't throw, so a failed step leaves no annotation.
      if (isFilmed && bounds) {
        const shown = semanticAction(action, args, bounds);
        recorderService?.annotateSemanticAction(sessionId, { ...shown, role: element?.role });
      }
      return receiptContent({ ...receipt, result: data });
    },
  };
}

/**
 * The order matters: the name is checked first, since the later rules depend on it, and each
 * failure throws, so what follows can rely on what was checked before.
 */
function checkArguments(args: Args) {
  const action = asText(args.action);
  const fail = (code: string, text: string) => {
    throw new CodedError(code, text);
  };
  // Own keys only, or "toString" would pass as an action by inheritance.
  if (!Object.hasOwn(ACT_TO_SUBCOMMAND, action)) {
    fail("UNKNOWN_ACTION", `unsupported computer_act action "${action}".`);
  }
  if (!REF_OPTIONAL_ACTIONS.has(action) && !QUALIFIED_REF_RE.test(trimmed(args.ref))) {
    fail(
      "INVALID_REF",
      `action "${action}" requires a qualified ref "@<snapshotId>:e<N>" from computer_observe.`,
    );
  }
  if (action === "double_click" && args.headed !== true) {
    const why = "`double_click` requires `headed: true` for physical double-click delivery.";
    fail("HEADED_REQUIRED", why);
  }
  const { text, surface } = asRecord(args.wait);
  // Without this, call would take the plain pause and report success, though the text or surface
  // was never looked for.
  if (action === "wait" && isPlainPause(args) && (trimmed(text) || surface)) {
    fail("TARGET_REQUIRED", "`wait` for a text or surface requires `app` or `windowId`.");
  }
  if (action === "press") {
    if (!trimmed(args.key)) {
      fail("INVALID_ARGS", '`press` requires `key` (e.g. "cmd+s", "return").');
    }
    // The key goes into the command's words as it is, and so does the text of a select below.
    // Typed text goes through stdin and needs no such check.
    refuseOption(trimmed(args.key), "key");
    if (isPlainPause(args)) fail("TARGET_REQUIRED", "`press` requires `app` or `windowId`.");
  }
  if (!WITH_TEXT.has(action)) return;
  if (typeof args.text !== "string") fail("INVALID_ARGS", `\`${action}\` requires \`text\`.`);
  if (action === "select") refuseOption(args.text, "text");
  const bytes = Buffer.byteLength(asText(args.text));
  if (action === "type" && bytes > MAX_TYPED_BYTES) {
    const why = "`type` accepts at most 10,000 UTF-8 bytes; use `set_value` for larger text.";
    fail("TEXT_TOO_LONG", why);
  }
  if (action === "set_value" && bytes > MAX_VALUE_BYTES) {
    fail("TEXT_TOO_LONG", "`set_value` accepts at most 128 KiB of UTF-8 text.");
  }
}

/** The step as a recording shows it. */
function semanticAction(action: ActAction, args: Args, screenBounds: Bounds): SemanticAction {
  // Every action but a scroll is shown as one click, even typing, and only right_click uses the
  // right button.
  const isScroll = action === "scroll";
  const moved = isScroll ? scrollTicks(args) * TICK_PT : 0;
  const towards = asText(args.direction) || "down";
  // Right and up count as positive. Three ticks down are 3 * 24 = 72 points, which gives a deltaY
  // of -72 and a deltaX of 0.
  const along = (forward: string, back: string) =>
    towards === forward ? moved : towards === back ? -moved : 0;
  return {
    action: isScroll ? "scroll" : "click",
    button: action === "right_click" ? "right" : "left",
    count: 1,
    screenBounds,
    deltaX: along("right", "left"),
    deltaY: along("up", "down"),
  };
}
