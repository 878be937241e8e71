import { z } from "zod";
import { asList, asRecord, asText } from "../agents/runtimes/loosely.ts";
import type { ToolContext } from "../agents/tool-server/tool-contract.ts";
import { isRecord } from "../core/payloads/fields.ts";
import { type AgentDesktopRunner, throwIfCancelled } from "./agent-desktop.ts";
import {
  boundsOf,
  type ComputerSessionState,
  QUALIFIED_REF_RE,
  type RefMeta,
} from "./element-refs.ts";
import { CodedError } from "./fault.ts";
import { type Bounds, contains, type LiveWindow, type Point } from "./geometry-guard.ts";
import type { ComputerPermissionsManager } from "./permissions.ts";
import type { RecorderHelper, RecorderWindow } from "./recording/recorder-helper.ts";
import { type ElementFacts, visible } from "./trust/element-risk.ts";
import type { ComputerTarget } from "./trust/target.ts";
import { ComputerTrustError } from "./trust/trust-error.ts";
import type { ComputerTrustGate } from "./trust/trust-gate.ts";

/** Where nothing more is known of an element. */
export const UNKNOWN_APP = "Desktop Application";
const LIST_MS = 6000;
const LAST_LIST_MS = 7000;
const PROPERTY_MS = 4000;
/** What tells how grave a step on a control is. */
const TELLING = ["role", "text"];

type Needs = {
  runner: AgentDesktopRunner;
  recorderHelper?: RecorderHelper;
  trustGate: ComputerTrustGate;
  permissions: ComputerPermissionsManager;
  sessionState: ComputerSessionState;
};

/** How agents name a window or an application. */
export type Named = { app?: unknown; windowId?: unknown };
type Resolved = {
  target: ComputerTarget;
  /** Where exactly one window is meant. */
  resolvedWindow?: LiveWindow;
};

const NOWHERE: Bounds = { x: 0, y: 0, width: 0, height: 0 };
const Listed = z
  .looseObject({
    id: z.string(),
    app_name: z.string().catch(""),
    bundle_id: z.string().catch(""),
    pid: z.number().catch(0),
    title: z.string().catch(""),
    visible: z.unknown().optional(),
    minimized: z.unknown().optional(),
  })
  .transform(({ id, app_name, bundle_id, pid, title, bounds, visible, minimized }) => ({
    id,
    appName: app_name,
    ...(bundle_id && { bundleId: bundle_id }),
    pid,
    title,
    bounds: boundsOf(bounds) ?? NOWHERE,
    visible: visible !== false,
    minimized: minimized === true,
  }));

export type Targets = ReturnType<typeof createTargets>;

/** Finds the windows, applications and elements that agents mean, and refuses what is protected. */
export function createTargets(needs: Needs) {
  const { runner, recorderHelper, trustGate, permissions, sessionState } = needs;

  /** Null where the recorder can't tell. */
  async function recordable(): Promise<RecorderWindow[] | null> {
    if (!recorderHelper?.isAvailable()) return null;
    return recorderHelper.sources().then(
      ({ windows }) => windows,
      () => null,
    );
  }

  async function listWindows(app: string, timeoutMs: number, signal: AbortSignal) {
    const words = ["list-windows", ...(app ? ["--app", app] : [])];
    const { data } = await runner.exec(words, { skipSession: true, timeoutMs, signal });
    const found = asList(data).flatMap((one) => Listed.safeParse(one).data ?? []);
    return found.map((window, zOrder): LiveWindow => ({ ...window, zOrder }));
  }

  /** The windows that are open now, of one application or of all. */
  async function queryLiveWindows(app: string, signal: AbortSignal): Promise<LiveWindow[]> {
    const filter = app.trim();
    if (filter) {
      const found = await listWindows(filter, LIST_MS, signal).catch(() => null);
      if (found) return found;
    }
    const filmed = await recordable();
    if (!filmed) return listWindows(filter, LAST_LIST_MS, signal);
    const live = filmed.map(asLive);
    return filter ? live.filter((window) => isOf(window, filter)) : live;
  }

  /** The window of an application that lies at a point. */
  async function windowAt(point: Point, app: string, signal: AbortSignal) {
    const windows = await queryLiveWindows(app, signal);
    return windows.find(({ bounds }) => contains(bounds, point))?.id;
  }

  /** The protected application whose window lies at a point, before the one that is meant. */
  async function findOccludingBlockedApp(
    point: Point,
    windowId: string | undefined,
  ): Promise<string | null> {
    for (const window of (await recordable()) ?? []) {
      const { agentDesktopWindowId, appName, bundleId, pid, title, bounds } = window;
      if (windowId && agentDesktopWindowId === windowId) return null;
      if (!contains(bounds, point)) continue;
      const target = { appName, ...(bundleId && { bundleId }), pid, windowTitle: title };
      const { blocked } = await trustGate.isTier1Blocked(target);
      if (blocked) return appName || bundleId || "Protected Application";
    }
    return null;
  }

  async function checked(target: ComputerTarget, resolvedWindow?: LiveWindow): Promise<Resolved> {
    await trustGate.assertTargetAllowed(target, "headless");
    return { target, ...(resolvedWindow && { resolvedWindow }) };
  }

  async function resolveWindowOrAppTarget(args: Named, signal: AbortSignal): Promise<Resolved> {
    const app = asText(args.app).trim();
    const windowId = asText(args.windowId).trim();
    if (!app && !windowId) {
      const how = 'specify `app` or `windowId` (from `computer_observe({ action: "windows" })`).';
      throw new CodedError("TARGET_REQUIRED", how);
    }
    if (app) await trustGate.assertTargetAllowed({ appName: app, bundleId: app }, "headless");

    const windows = await queryLiveWindows(windowId ? "" : app, signal);
    const isNamed = ({ id }: LiveWindow) => id === windowId;
    const everyWindow = () => listWindows("", LAST_LIST_MS, signal).catch(() => []);
    // The recorder, which may have told of them, leaves out what isn't on the screen.
    const named = windowId && (windows.find(isNamed) ?? (await everyWindow()).find(isNamed));
    if (named) {
      const found = await checked(targetOf(named), named);
      const filmed = (await recordable()) ?? [];
      const isElevated = filmed.some(
        ({ agentDesktopWindowId, elevated }) => elevated && agentDesktopWindowId === windowId,
      );
      permissions.assertNotElevatedWindow(named.appName, isElevated);
      return found;
    }
    if (!app) {
      const gone = `window "${windowId}" is no longer open. Call computer_observe({ action: "windows" }).`;
      throw new CodedError("WINDOW_NOT_FOUND", gone);
    }

    const ofApp = windows.filter((window) => isOf(window, app));
    const left = await trustGate.filterWindows(ofApp);
    const [first] = left;
    const given = windowId ? { windowId } : {};
    if (!first && windows.length > 0) {
      throw new ComputerTrustError(
        "SENSITIVE_APP_BLOCKED",
        `"${app}" resolves only to protected or Tavren-managed browser windows.`,
      );
    }
    if (!first) return checked({ appName: app, ...given });
    // By the application's name the program would also reach those that were left out.
    if (left.length === 1 || left.length < ofApp.length) return checked(targetOf(first), first);
    const { appName, bundleId, pid } = first;
    return checked({ appName, ...(bundleId && { bundleId }), pid, ...given });
  }

  /**
   * Reads properties of an element; undefined for what can't be read. What a busy computer doesn't say in
   * time may still be "Pay now", and isn't taken for harmless.
   */
  function reader(ref: string, sessionId: string, signal: AbortSignal, telling = TELLING) {
    const options = { sessionId, timeoutMs: PROPERTY_MS, signal };
    return (property: string): Promise<unknown> =>
      runner.exec(["get", ref, "--property", property], options).then(
        ({ data }) => data,
        (error) => {
          if (error.code === "TIMEOUT" && telling.includes(property)) throw error;
        },
      );
  }

  /** Where an element is now. Snapshots tell of places only where they are asked to. */
  async function placeOf(
    ref: string,
    { sessionId }: ToolContext,
    signal: AbortSignal,
  ): Promise<Bounds | null> {
    return boxIn(await reader(ref, sessionId, signal, ["bounds"])("bounds"));
  }

  /** What a ref points to. What the chat hasn't seen yet is asked for. */
  async function resolveRefMeta(
    { sessionId }: ToolContext,
    ref: string,
    fallback: Named,
    signal: AbortSignal,
  ): Promise<RefMeta> {
    if (!QUALIFIED_REF_RE.test(ref)) {
      const how = `"${ref}" is not a qualified snapshot ref. Pass the full "@<snapshotId>:e<N>" ref from computer_observe.`;
      throw new CodedError("INVALID_REF", how);
    }
    const known = sessionState.getRef(sessionId, ref);
    if (known) return known;
    const { target } =
      fallback.app || fallback.windowId
        ? await resolveWindowOrAppTarget(fallback, signal)
        : { target: { appName: UNKNOWN_APP } };
    const [role, name, states, box] = await Promise.all(
      ["role", "text", "states", "bounds"].map(reader(ref, sessionId, signal)),
    );
    const bounds = boxIn(box);
    throwIfCancelled(signal);
    const meta = { target, element: elementOf(role, name, states), ...(bounds && { bounds }) };
    // What couldn't be read must not be taken for harmless from now on.
    const isRead = role !== undefined && name !== undefined;
    if (isRead) sessionState.refMap(sessionId).set(ref, meta);
    return meta;
  }

  return {
    queryLiveWindows,
    windowAt,
    findOccludingBlockedApp,
    resolveWindowOrAppTarget,
    resolveRefMeta,
    placeOf,
  };
}

function asLive(window: RecorderWindow, zOrder: number): LiveWindow {
  const { agentDesktopWindowId: id, appName, bundleId, pid, title, bounds } = window;
  const about = { id, appName, ...(bundleId && { bundleId }), pid, title, bounds };
  return { ...about, visible: true, minimized: false, zOrder };
}

/** Some names hold marks that show nothing, or letters in parts, which agents leave out or put together. */
function isOf({ appName, bundleId }: LiveWindow, app: string): boolean {
  const named = visible(app).toLowerCase();
  return [appName, bundleId].some((name) => name && visible(name).toLowerCase() === named);
}

function targetOf({ id, appName, bundleId, pid, title }: LiveWindow): ComputerTarget {
  return {
    appName,
    ...(bundleId && { bundleId }),
    pid,
    windowId: id,
    ...(title && { windowTitle: title }),
  };
}

/** The program answers either with a value itself, or with a record that has it. */
const boxIn = (answer: unknown) => boundsOf(answer) ?? boundsOf(asRecord(answer).value);

function elementOf(role: unknown, name: unknown, states: unknown): ElementFacts {
  const within = (answer: unknown) => (isRecord(answer) ? answer.value : answer);
  const [roleText, nameText] = [asText(within(role)), asText(within(name))];
  const list = within(states);
  return {
    ...(roleText && { role: roleText }),
    ...(nameText && { name: nameText }),
    ...(Array.isArray(list) && { states: list.filter((state) => typeof state === "string") }),
  };
}
