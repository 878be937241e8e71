/*
 * Answers `computer_observe` calls with one function for each action. `check` judges the arguments
 * by themselves, `confirmDetail` names the target to the trust gate, and `call` looks the action
 * up and runs it. Apart from `status`, each action records its approval before it asks for the
 * content it returns. `snapshot` and `find` also put the refs they receive into the session's ref
 * map, which the other tools share.
 */
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { boundsOf, collectRefsFromPayload, stripNodeBoundsInPlace } from "../element-refs.ts";
import { CodedError } from "../fault.ts";
import type { Bounds } from "../geometry-guard.ts";
import { UNKNOWN_APP } from "../targets.ts";
import type { ComputerTarget } from "../trust/target.ts";
import { type Args, trimmed } from "./arguments.ts";
import type { SharedNeeds } from "./needs.ts";
import { OBSERVE_DESCRIPTION, OBSERVE_SCHEMA } from "./observe-schema.ts";
import { displayIndex, takeScreenshot } from "./screenshot.ts";

/**
 * Stands for every application at once when a listing names none. `confirmDetail` and
 * `approveApps` both use it, so the approval recorded is for the same target that was asked about.
 */
const ALL_APPS: ComputerTarget = { appName: "Desktop Applications" };

type Display = {
  index: number;
  id: unknown;
  bounds: Bounds | null;
  scaleFactor: unknown;
  isPrimary: unknown;
};
type Call = { args: Args; ctx: ToolContext; signal: AbortSignal; option: string | undefined };

/** Lets agents look at other applications. It moves and focuses nothing. */
export function observeTool(needs: SharedNeeds): LocalTool {
  const { runner, permissions, trustGate, targets, sessionState } = needs;
  const { recorderHelper, recorderService } = needs;

  // `index` is the place in the runner's list. `screen` picks a display by that same place, so the
  // list must not be sorted or filtered here.
  async function displays(signal: AbortSignal): Promise<Display[]> {
    const options = { skipSession: true, timeoutMs: 5000, signal };
    const { data } = await runner.exec(["list-displays"], options);
    return asList(data)
      .map(asRecord)
      .map(({ id, bounds, scale, is_primary }, index) => ({
        index,
        id,
        bounds: boundsOf(bounds),
        scaleFactor: scale,
        isPrimary: is_primary,
      }));
  }

  // Serves `confirmDetail` as well as the actions, so that the question and the deed find their
  // target by the same rules.
  async function targetOf({ args, ctx, signal }: Omit<Call, "option">): Promise<ComputerTarget> {
    const rootRef = trimmed(args.rootRef);
    // A snapshot below a ref shows the ref's own application, whatever else the call names.
    const isByRef = rootRef && (args.action === "snapshot" || (!args.app && !args.windowId));
    // A `find` with both `app` and `rootRef` goes by `app`; a `snapshot` with both goes by the
    // ref.
    const found = isByRef
      ? await targets.resolveRefMeta(ctx, rootRef, args, signal)
      : await targets.resolveWindowOrAppTarget(args, signal);
    return found.target;
  }

  function approve({ ctx, option }: Call, target: ComputerTarget) {
    trustGate.recordApproval(ctx.sessionId, target, "headless", option);
  }

  async function approveApps(call: Call) {
    const { args, signal } = call;
    const isOne = trimmed(args.app) !== "";
    const named = isOne && (await targets.resolveWindowOrAppTarget(args, signal));
    approve(call, named ? named.target : ALL_APPS);
  }

  // A missing runner or a failing `list-displays` leaves `displays` empty instead of failing the
  // call, so an agent can still read which permissions are granted.
  async function status({ signal }: Call) {
    const { platform, ...granted } = await permissions.status();
    return receiptContent({
      ok: true,
      platform,
      helperAvailable: runner.isAvailable(),
      recorderAvailable: recorderHelper?.isAvailable() ?? false,
      permissions: granted,
      displays: runner.isAvailable() ? await displays(signal).catch(() => []) : [],
    });
  }

  async function apps(call: Call) {
    await approveApps(call);
    await permissions.ensureAccessibility();
    const { args, signal } = call;
    const app = trimmed(args.app);
    const words = ["list-apps", ...(app ? ["--app", app] : [])];
    const { data } = await runner.exec(words, { skipSession: true, timeoutMs: 7000, signal });
    const found = asList(data).map(asRecord);
    // The runner's answer is untyped, so `pid` is passed on only when it really is a number.
    const shown = await unblocked(found, ({ name, bundle_id, pid }) => ({
      appName: asText(name),
      bundleId: asText(bundle_id),
      ...(typeof pid === "number" && { pid }),
    }));
    return receiptContent({ ok: true, apps: shown });
  }

  async function windows(call: Call) {
    await approveApps(call);
    const found = await targets.queryLiveWindows(asText(call.args.app), call.signal);
    // The trust gate sifts twice: first the windows as a list, then each one by its application
    // and title.
    const known = await trustGate.filterWindows(found);
    const shown = await unblocked(known, ({ title, appName, bundleId, pid }) => ({
      appName,
      ...(bundleId && { bundleId }),
      pid,
      windowTitle: title,
    }));
    return receiptContent({ ok: true, windows: shown });
  }

  // `Promise.all` keeps the order, so `found[i]` belongs to `all[i]`. One check that rejects fails
  // the whole listing, and no unchecked entry is shown.
  async function unblocked<One>(all: One[], asTarget: (one: One) => ComputerTarget) {
    const found = await Promise.all(all.map((one) => trustGate.isTier1Blocked(asTarget(one))));
    return all.filter((_, i) => !found[i]?.blocked);
  }

  async function snapshot(call: Call) {
    const { args, ctx, signal } = call;
    const { sessionId } = ctx;
    await permissions.ensureAccessibility();
    const target = await targetOf(call);
    approve(call, target);
    const wantsBounds = args.includeBounds === true;
    // Bounds are also fetched while a recording runs, so that they are in the payload when its
    // refs are collected.
    const hasBounds = wantsBounds || (recorderService?.hasActiveRecording(sessionId) ?? false);
    const rootRef = trimmed(args.rootRef);
    // A root ref takes the place of the window or application. With a target that has no window
    // ID, `{ app: "Notes" }` becomes `snapshot --app Notes --interactive-only --compact`.
    const words = [
      "snapshot",
      ...(rootRef ? ["--root", rootRef] : scopeOf(target, args)),
      ...surfaceOf(args),
      ...(args.interactiveOnly === false ? [] : ["--interactive-only"]),
      ...(args.compact === false ? [] : ["--compact"]),
      ...(args.skeleton === true ? ["--skeleton"] : []),
      ...(hasBounds ? ["--include-bounds"] : []),
    ];
    const { data } = await runner.exec(words, { sessionId, timeoutMs: 12_000, signal });
    collectRefsFromPayload(data, target, sessionState.refMap(sessionId));
    // Has to come after the refs are collected, because it changes `data` itself. The agent then
    // sees only bounds it asked for.
    if (!wantsBounds) stripNodeBoundsInPlace(data);
    return receiptContent({ ok: true, ...shown(target), snapshot: data });
  }

  async function find(call: Call) {
    const { args, ctx, signal } = call;
    const { sessionId } = ctx;
    await permissions.ensureAccessibility();
    const target = await targetOf(call);
    // `check` lets a call through that has only a `rootRef`, and its target may still turn out
    // unknown. There would be no application to search, so it ends before an approval is recorded.
    if (target.appName === UNKNOWN_APP) throw targetRequired("find", "`app` or `windowId`");
    approve(call, target);
    const query = asRecord(args.query);
    const [role, text] = [trimmed(query.role), trimmed(query.text)];
    const words = [
      "find",
      ...scopeOf(target, args),
      ...surfaceOf(args),
      ...(role ? ["--role", role] : []),
      ...(text ? ["--text", text] : []),
      ...(query.exact === true ? ["--exact"] : []),
    ];
    const { data } = await runner.exec(words, { sessionId, timeoutMs: 10_000, signal });
    collectRefsFromPayload(data, target, sessionState.refMap(sessionId));
    return receiptContent({ ok: true, ...shown(target), results: data });
  }

  async function screenshot(call: Call) {
    const { args, signal, ctx } = call;
    await permissions.ensureScreenRecording();
    const index = displayIndex(args);
    if (index !== null) {
      const target = displayTarget(index);
      approve(call, target);
      // An index past the end and a display without readable bounds end the same way below. Unlike
      // in `status`, a failing `list-displays` fails the call here.
      const bounds = (await displays(signal))[index]?.bounds;
      if (!bounds) {
        const missing = `screen index ${index} was not found in list-displays.`;
        throw new CodedError("DISPLAY_NOT_FOUND", missing);
      }
      return takeScreenshot(needs, { args, ctx, signal }, { target, bounds, screenIndex: index });
    }
    const { target, resolvedWindow } = await targets.resolveWindowOrAppTarget(args, signal);
    approve(call, target);
    // When only the application is known, the first of its windows that passes the trust gate
    // stands in. None at all is reported as not visible, just like a minimized one.
    const window = resolvedWindow ?? (await firstWindow(target, signal));
    if (!window?.visible || window.minimized) {
      const hidden = `window for "${target.appName}" is not visible on screen.`;
      throw new CodedError("WINDOW_NOT_VISIBLE", hidden);
    }
    return takeScreenshot(needs, { args, ctx, signal }, { target, bounds: window.bounds, window });
  }

  async function firstWindow({ appName }: ComputerTarget, signal: AbortSignal) {
    const [first] = await trustGate.filterWindows(await targets.queryLiveWindows(appName, signal));
    return first;
  }

  const actions = { status, apps, windows, snapshot, find, screenshot };

  return {
    name: "computer_observe",
    description: OBSERVE_DESCRIPTION,
    inputSchema: OBSERVE_SCHEMA,
    available: () => true,

    async check(given) {
      const { action, screen, app, windowId, rootRef } = asRecord(given);
      if (action === "screenshot") {
        // Compares with undefined, so even an empty `app` next to `screen` is refused.
        if (screen !== undefined && (app !== undefined || windowId !== undefined)) {
          const why = "`screen` cannot be combined with `app` or `windowId` in `screenshot`.";
          throw new CodedError("INVALID_ARGS", why);
        }
        // `screen: 0` is a proper display, which is why it is not tested for truth as the other
        // two are.
        if (screen === undefined && !app && !windowId) {
          throw targetRequired(action, "`windowId`, `app`, or `screen`");
        }
      }
      const needsTarget = action === "snapshot" || action === "find";
      if (needsTarget && !app && !windowId && !rootRef) {
        throw targetRequired(action, "`app`, `windowId`, or `rootRef`");
      }
    },

    async confirmDetail(given, ctx, signal) {
      const args = asRecord(given);
      const action = asText(args.action);
      // `status` tells of permissions and displays and reads no application, so there is nothing
      // to confirm.
      if (action === "status") return { skipConfirm: true };
      const about = (target: ComputerTarget) =>
        trustGate.buildConfirmDetail(ctx, target, "headless", { action });
      const isList = action === "apps" || action === "windows";
      if (isList && !trimmed(args.app)) return about(ALL_APPS);
      // `screen` counts for screenshots alone; with another action it must not turn the question
      // into one about a display.
      const index = action === "screenshot" ? displayIndex(args) : null;
      if (index !== null) return about(displayTarget(index));
      return about(await targetOf({ args, ctx, signal }));
    },

    async call(given, ctx, signal, option) {
      const args = asRecord(given);
      const action = asText(args.action);
      // `hasOwn` keeps inherited names such as "toString" from being taken for actions.
      if (!Object.hasOwn(actions, action)) {
        const unknown = `unsupported computer_observe action "${action}".`;
        throw new CodedError("UNKNOWN_ACTION", unknown);
      }
      return actions[action as keyof typeof actions]({ args, ctx, signal, option });
    },
  };
}

const targetRequired = (action: string, what: string) =>
  new CodedError("TARGET_REQUIRED", `\`${action}\` requires ${what}.`);

/**
 * A display passes the trust gate like an application, under a name such as "Display 0". Question
 * and approval both build it here, so they agree.
 */
const displayTarget = (index: number): ComputerTarget => ({
  appName: `Display ${index}`,
  isDisplay: true,
});

function scopeOf({ windowId, appName }: ComputerTarget, { app }: Args): string[] {
  // The window ID is the narrower scope and wins. Otherwise the agent's own wording goes before
  // the resolved name.
  return windowId ? ["--window-id", windowId] : ["--app", trimmed(app) || appName];
}

function surfaceOf({ surface }: Args): string[] {
  const named = asText(surface);
  return named ? ["--surface", named] : [];
}

const shown = ({ appName, windowId }: ComputerTarget) => ({
  targetApp: appName,
  ...(windowId && { windowId }),
});
