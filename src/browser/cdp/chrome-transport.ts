/*
 * Attaches to one page of a browser and carries commands and events for it, for its child sessions
 * and for the browser over a single wire. Outgoing calls get a session by their method name, and
 * incoming messages are either answers to pending calls or events for listeners. The transport
 * ends once, whether by close, by the wire closing or by the page's session going away, and that
 * fails the pending calls and tells the listeners why.
 */
import type { Protocol } from "devtools-protocol";
import { collectProcessTreePids } from "../programs/chrome-process.ts";
import { Listeners } from "./listeners.ts";
import type { CdpCallOptions, CdpEvent, CdpTransport, Commands, WindowMode } from "./transport.ts";
import { type CdpWire, isRecord, type WireMessage } from "./wire.ts";
import { WireCommands } from "./wire-commands.ts";

export const STARTUP_TIMEOUT_MS = 20_000;
const WINDOW_MS = 5000;
const LOOK_EVERY_MS = 3000;
const WINDOW_SIZE = { width: 1440, height: 900 };
/**
 * Developer tools and extension pages are also listed as pages, but are not to be driven.
 */
const BROWSERS_OWN = /^(devtools|chrome-extension):\/\//;

/** Drives one page of a browser, and the browser itself, over one wire. */
export async function createMultiplexedChromeTransport(needs: {
  wire: CdpWire;
  rootPid?: number | undefined;
  initialWindowMode?: WindowMode | undefined;
  /** What ends the browser. */
  onShutdown?: () => Promise<void>;
  signal?: AbortSignal | undefined;
}): Promise<CdpTransport> {
  const { wire, rootPid, signal } = needs;
  const commands = new WireCommands(wire);
  const messages = new Listeners<[CdpEvent]>();
  const ends = new Listeners<[string]>();
  // The set is refilled in place and handed out by managedPids, so a caller that keeps it sees
  // later changes.
  const pids = new Set(rootPid ? [rootPid] : []);
  // Both stay empty until the start-up below has attached to a page.
  const page = { targetId: "", sessionId: "" };
  let isConnected = true;

  async function look() {
    const found = await collectProcessTreePids(rootPid);
    // The transport may have ended while the processes were being collected. The last known ids
    // then stay as they are.
    if (!isConnected) return;
    pids.clear();
    for (const pid of found) pids.add(pid);
  }
  if (rootPid) void look();
  // The timer is unreferenced, so it does not keep the studio's process alive.
  const timer = rootPid ? setInterval(look, LOOK_EVERY_MS).unref() : undefined;

  // The flag is cleared before anything else, so the first reason wins and a later or nested call
  // does nothing. Both wire listeners are removed before pending calls fail and the end is
  // announced.
  function detach(reason: string) {
    if (!isConnected) return;
    isConnected = false;
    clearInterval(timer);
    stopHearing();
    stopWatching();
    commands.end(reason);
    ends.tell(reason);
  }

  function hear(message: WireMessage) {
    if (commands.answer(message) || typeof message.method !== "string") return;
    const { method } = message;
    const params = isRecord(message.params) ? message.params : {};
    // Only the end of the page's own session ends the transport. When a child session detaches,
    // that is passed on as an event like others.
    if (method === "Target.detachedFromTarget" && params.sessionId === page.sessionId) {
      detach("root_target_detached");
      return;
    }
    const { sessionId } = message;
    // Events of the page itself are passed on without a session id, so a listener can tell a
    // child's event by its having one.
    const isChild = typeof sessionId === "string" && sessionId && sessionId !== page.sessionId;
    messages.tell({ method, params, ...(isChild && { sessionId }) });
  }
  const stopHearing = wire.onPayload(hear);
  const stopWatching = wire.onClose(detach);

  async function send<M extends keyof Commands>(
    method: M,
    params?: Commands[M]["paramsType"][0],
    options: CdpCallOptions = {},
  ): Promise<Commands[M]["returnType"]> {
    if (!isConnected || !wire.isOpen) {
      throw new Error(`target_closed: cannot send ${method} to closed Chrome transport`);
    }
    // Target.getTargets goes to the browser, Page.enable to the page, and either to a child when
    // its session id is given, except that Browser calls never carry one. Target.setAutoAttach
    // goes to the page by default, because it is meant for the targets under that page.
    const isForTargets = method.startsWith("Target.") && method !== "Target.setAutoAttach";
    const isForBrowser = method.startsWith("Browser.") || (isForTargets && !options.sessionId);
    const sessionId = isForBrowser ? undefined : options.sessionId || page.sessionId;
    return commands.send(method, params, { ...options, sessionId });
  }

  /** A browser without windows stays as it is. */
  async function setWindowMode(mode: WindowMode) {
    if (mode === "headless-new") return;
    const options = { timeoutMs: WINDOW_MS };
    const { targetId } = page;
    try {
      const { windowId } = await send("Browser.getWindowForTarget", { targetId }, options);
      if (typeof windowId !== "number") return;
      const change = (bounds: Protocol.Browser.Bounds) =>
        send("Browser.setWindowBounds", { windowId, bounds }, options);
      if (mode === "background-window") {
        await change({ windowState: "minimized" });
        return;
      }
      // The state is restored before the size is set, and the page comes to the front last.
      await change({ windowState: "normal" });
      await change(WINDOW_SIZE); // a minimised window ignores it
      await send("Page.bringToFront", undefined, options);
    } catch {
      // it has no windows, or is going
    }
  }

  try {
    const starting = { timeoutMs: STARTUP_TIMEOUT_MS, signal };
    const { targetInfos = [] } = await send("Target.getTargets", undefined, starting);
    const shown = targetInfos.find(({ type, url }) => type === "page" && !BROWSERS_OWN.test(url));
    const made = async () => {
      return (await send("Target.createTarget", { url: "about:blank" }, starting)).targetId;
    };
    page.targetId = shown?.targetId ?? (await made());
    // Flat sessions put their session id on ordinary messages, which is what lets hear and send
    // share the one wire.
    const attaching = { targetId: page.targetId, flatten: true };
    page.sessionId = (await send("Target.attachToTarget", attaching, starting)).sessionId;
    if (needs.initialWindowMode === "background-window") await setWindowMode("background-window");
  } catch (error) {
    // A start that fails stops the timer and the wire listeners before the error goes on.
    detach("closed");
    throw error;
  }

  return {
    transportKind: "chrome-cdp",
    get isConnected() {
      return isConnected && wire.isOpen;
    },
    rootPid,
    managedPids: () => pids,
    send,
    onMessage: (listener) => messages.add(listener),
    onDetached: (listener) => ends.add(listener),
    setWindowMode,
    // Detaching comes first, so listeners hear "closed" and not a reason from the wire. On a
    // second call detach does nothing, but onShutdown is called again and must bear it.
    async close() {
      detach("closed");
      wire.close();
      await needs.onShutdown?.();
    },
  };
}
