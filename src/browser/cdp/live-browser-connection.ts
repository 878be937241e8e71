/*
 * Drives tabs in a browser that is already running, over one WebSocket that they share. The
 * address is checked first, then a Connection sends commands and sorts what comes in: answers go
 * to the command that waits for them, events go by their session id to the tab that owns the
 * session. Each tab is a transport of its own and can end without the others. When the wire ends,
 * the pending commands end first, then the tabs, and last the connection's own listeners are told.
 */
import { STARTUP_TIMEOUT_MS } from "./chrome-transport.ts";
import { Listeners } from "./listeners.ts";
import type { CdpCallOptions, CdpEvent, CdpTransport, Commands } from "./transport.ts";
import { createCdpWebSocketChannel } from "./websocket-channel.ts";
import { type CdpWire, isRecord, type WireMessage } from "./wire.ts";
import { WireCommands } from "./wire-commands.ts";

/** The creator may be asked first whether they allow it. */
export const DEFAULT_LIVE_BROWSER_APPROVAL_TIMEOUT_MS = 120_000;
const CLOSE_FAILED_MS = 3000;
const TAB_MS = 5000;
const LOOPBACK = ["127.0.0.1", "localhost", "::1"];

/**
 * Replaces the usual way of opening the wire. It is handed the address after the loopback check,
 * in its normalized form.
 */
export type ConnectWire = (
  wsUrl: string,
  signal: AbortSignal | undefined,
  options: { handshakeTimeoutMs: number },
) => Promise<CdpWire>;

export type OpenedLiveTab = {
  targetId: string;
  sessionId: string;
  transport: CdpTransport;
  /** Brings the tab forward in the creator's browser. */
  activateTab(): Promise<void>;
};

type OpenTab = {
  /** It has been checked already. */
  initialUrl?: string;
  background?: boolean;
  /**
   * Limits only the creation of this tab; without it the connection's own limit holds.
   */
  approvalTimeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
};

export type LiveBrowserConnection = {
  readonly wsUrl: string;
  readonly isOpen: boolean;
  onClose(listener: (reason: string) => void): () => void;
  openTab(options?: OpenTab): Promise<OpenedLiveTab>;
  close(): void;
};

/** Only a browser of this computer is spoken to. */
export function assertLoopbackBrowserWebSocketUrl(address: string): string {
  // Gives the error instead of throwing it, so that the throw stands at each check and the
  // compiler knows that url exists after the first one.
  const refuse = (why: string) => new Error(`live_browser_invalid_endpoint: ${why}`);
  const url = URL.parse(address);
  if (!url) throw refuse("malformed DevToolsActivePort WebSocket URL");
  if (url.protocol !== "ws:") throw refuse("DevToolsActivePort endpoint must use ws://");
  if (!LOOPBACK.includes(url.hostname.replace(/^\[|\]$/g, "").toLowerCase())) {
    throw refuse("DevToolsActivePort endpoint must target loopback");
  }
  // A missing port is an empty string, which counts as 0 and is refused. Port 80 is refused as
  // well, because URL drops the default port of ws.
  if (!(Number(url.port) > 0)) throw refuse("DevToolsActivePort endpoint requires a valid port");
  return url.href;
}

/** Connects to the creator's own running browser, in which many tabs then share the connection. */
export async function connectLiveUserChromeBrowser(options: {
  wsUrl: string;
  approvalTimeoutMs?: number | undefined;
  connectWire?: ConnectWire | undefined;
  signal?: AbortSignal | undefined;
}): Promise<LiveBrowserConnection> {
  const { approvalTimeoutMs = DEFAULT_LIVE_BROWSER_APPROVAL_TIMEOUT_MS, signal } = options;
  const wsUrl = assertLoopbackBrowserWebSocketUrl(options.wsUrl);
  const handshake = { handshakeTimeoutMs: approvalTimeoutMs };
  // The approval limit covers the handshake here and, by default, the creation of each tab later.
  const wire = options.connectWire
    ? await options.connectWire(wsUrl, signal, handshake)
    : await createCdpWebSocketChannel(wsUrl, signal, {
        ...handshake,
        errorPrefix: "live_browser_approval_denied",
      });
  return new Connection(wsUrl, wire, approvalTimeoutMs);
}

type Sending = CdpCallOptions & {
  /** The creator may still have to allow it. */
  needsApproval?: boolean;
};

class Connection implements LiveBrowserConnection {
  readonly wsUrl: string;
  #wire: CdpWire;
  #approvalMs: number;
  #commands: WireCommands;
  /**
   * By the session id of the tab's own page. A tab takes itself out through the callback it was
   * given when it detaches.
   */
  #tabs = new Map<string, LiveTab>();
  #closings = new Listeners<[string]>();
  #isOpen = true;
  /**
   * Becomes true with the first answer to a command that needed approval. From then on failures
   * keep their own wording.
   */
  #isApproved = false;
  #stopListening: () => void;

  constructor(wsUrl: string, wire: CdpWire, approvalMs: number) {
    this.wsUrl = wsUrl;
    this.#wire = wire;
    this.#approvalMs = approvalMs;
    this.#commands = new WireCommands(wire);
    const ends = [
      wire.onPayload((message) => this.#hear(message)),
      wire.onClose((reason) => this.#end(reason)),
    ];
    // Ends both subscriptions, so that nothing of the wire is heard after #end.
    this.#stopListening = () => {
      for (const end of ends) end();
    };
  }

  /**
   * The wire may have closed already without its close having been told here, so both are asked.
   */
  get isOpen(): boolean {
    return this.#isOpen && this.#wire.isOpen;
  }

  onClose(listener: (reason: string) => void): () => void {
    return this.#closings.add(listener);
  }

  async send<M extends keyof Commands>(
    method: M,
    params?: Commands[M]["paramsType"][0],
    { needsApproval, ...options }: Sending = {},
  ): Promise<Commands[M]["returnType"]> {
    if (!this.isOpen) {
      throw new Error(
        `live_browser_disconnected: cannot send ${method} to closed live browser WebSocket`,
      );
    }
    try {
      const answer = await this.#commands.send(method, params, options);
      if (needsApproval) this.#isApproved = true;
      return answer;
    } catch (error) {
      // Only failures before the first approval are reworded. A later failed Target.createTarget
      // is an ordinary error.
      throw needsApproval && !this.#isApproved ? asRefusal(error as Error) : error;
    }
  }

  async openTab(options: OpenTab = {}): Promise<OpenedLiveTab> {
    const { initialUrl: url = "about:blank", background, signal } = options;
    const timeoutMs = options.approvalTimeoutMs ?? this.#approvalMs;
    // Goes out without a session id, which addresses the browser itself.
    const { targetId } = await this.send(
      "Target.createTarget",
      { url, ...(background && { background }) },
      { timeoutMs, signal, needsApproval: true },
    );
    if (!targetId) {
      const failed = "Target.createTarget returned no targetId";
      throw new Error(`live_browser_create_target_failed: ${failed}`);
    }
    // From here on the browser has a new tab. If attaching fails or is cancelled, the tab is
    // closed again; that command has a limit of its own and no signal, so an abort does not stop
    // it as well.
    try {
      const attaching = { timeoutMs: STARTUP_TIMEOUT_MS, signal };
      // Flattened sessions share the socket and mark their messages with a sessionId, by which
      // #hear finds the tab.
      const how = { targetId, flatten: true };
      const { sessionId } = await this.send("Target.attachToTarget", how, attaching);
      if (!sessionId) {
        const failed = "Target.attachToTarget returned no sessionId";
        throw new Error(`live_browser_attach_failed: ${failed}`);
      }
      const tab = new LiveTab(this, targetId, sessionId, () => this.#tabs.delete(sessionId));
      this.#tabs.set(sessionId, tab);
      return { targetId, sessionId, transport: tab, activateTab: () => tab.activate() };
    } catch (error) {
      const options = { timeoutMs: CLOSE_FAILED_MS };
      await this.send("Target.closeTarget", { targetId }, options).catch(() => {});
      throw error;
    }
  }

  #hear(message: WireMessage) {
    // Answers are taken out first. What remains without a method is no event and is dropped.
    if (this.#commands.answer(message) || typeof message.method !== "string") return;
    const { method, sessionId } = message;
    const params = isRecord(message.params) ? message.params : {};
    // A copy, because a tab that detaches deletes itself from the map while the loops below run.
    const tabs = [...this.#tabs.values()];
    if (method === "Target.detachedFromTarget") {
      const root = this.#tabs.get(String(params.sessionId));
      // The end of a tab's own session ends the tab, whose listeners get the reason instead of
      // this event. A child's session is only struck from the lists, and the event goes on to the
      // tab below.
      if (root) return root.detach("root_target_detached");
      for (const tab of tabs) tab.children.delete(String(params.sessionId));
    }
    if (method === "Target.targetDestroyed") {
      for (const tab of tabs) if (tab.targetId === params.targetId) tab.detach("target_destroyed");
    }
    if (typeof sessionId === "string" && sessionId) {
      const root = this.#tabs.get(sessionId);
      // Either the tab's own session or one of a frame within it. An event of an unknown session
      // finds no tab and is dropped.
      const tab = root ?? tabs.find(({ children }) => children.has(sessionId));
      const child = params.sessionId;
      if (method === "Target.attachedToTarget" && typeof child === "string") {
        // Nested frames are all filed under the same tab. If session A is the tab's own, A
        // announces B and B announces C, then B and C both stand among the children of A's tab.
        if (child !== tab?.sessionId) tab?.children.add(child);
      }
      // The id is left out for the tab's own session and kept for a frame's, so that the listener
      // can tell the page itself from its frames.
      tab?.hear({ method, params, ...(!root && { sessionId }) });
    } else if (method.startsWith("Browser.")) {
      for (const tab of tabs) tab.hear({ method, params });
    }
  }

  #end(reason: string) {
    // Closing the wire may lead here a second time; the first reason stands.
    if (!this.#isOpen) return;
    this.#isOpen = false;
    this.#stopListening();
    this.#commands.end(reason);
    // Copied for the same reason as in #hear: each detach deletes an entry.
    for (const tab of [...this.#tabs.values()]) tab.detach(reason);
    this.#closings.tell(reason);
  }

  close() {
    // Comes before the wire is closed, so that tabs and listeners hear this reason and not the
    // wire's.
    this.#end("disconnected");
    this.#wire.close();
  }
}

/** What goes wrong before the creator has allowed anything is taken for their refusal. */
function asRefusal({ message }: Error): Error {
  // Turns "cdp_timeout: late" into "live_browser_approval_timeout: late", and "cdp_error(5): no"
  // or "target_closed: no" into "live_browser_approval_denied: no". The s flag lets the text run
  // over several lines.
  const [, kind, text] =
    /^(cdp_timeout|cdp_error\([^)]*\)|target_closed): (.*)$/s.exec(message) ?? [];
  // Other messages, such as one for a cancelled call, keep their words.
  if (!kind) return new Error(message);
  const refusal =
    kind === "cdp_timeout" ? "live_browser_approval_timeout" : "live_browser_approval_denied";
  return new Error(`${refusal}: ${text}`);
}

/** One tab that was opened in the creator's browser. It knows of no other. */
class LiveTab implements CdpTransport {
  readonly transportKind = "live-user-chrome";
  readonly targetId: string;
  readonly sessionId: string;
  readonly children = new Set<string>();
  #connection: Connection;
  #forget: () => void;
  #messages = new Listeners<[CdpEvent]>();
  #ends = new Listeners<[string]>();
  #isAttached = true;
  /**
   * Never resolves, only rejects when the tab ends. Every send races against it, so no caller is
   * left waiting for a tab that is gone.
   */
  #gone = Promise.withResolvers<never>();

  constructor(connection: Connection, targetId: string, sessionId: string, forget: () => void) {
    this.#connection = connection;
    this.targetId = targetId;
    this.sessionId = sessionId;
    this.#forget = forget;
    // A tab may end while no command is pending; without this the rejection would count as
    // unhandled.
    this.#gone.promise.catch(() => {});
  }

  get isConnected(): boolean {
    return this.#isAttached && this.#connection.isOpen;
  }

  /** The browser is the creator's own. */
  managedPids(): ReadonlySet<number> {
    return new Set();
  }

  send: CdpTransport["send"] = async (method, params, options = {}) => {
    if (!this.#isAttached) {
      throw new Error(`target_closed: cannot send ${method} to closed live-user-chrome tab`);
    }
    // It would end the creator's whole browser, with all tabs that are not ours.
    if (method === "Browser.close") {
      throw new Error("forbidden_command: Browser.close is forbidden on live-user-chrome");
    }
    // Browser commands lose any session id. Target commands go to the browser unless a session is
    // given, except Target.setAutoAttach, which concerns the tab's own frames. So
    // Target.getTargets goes out without a session, and Page.enable gets the tab's.
    const isForTargets = method.startsWith("Target.") && method !== "Target.setAutoAttach";
    const isForBrowser = method.startsWith("Browser.") || (isForTargets && !options.sessionId);
    const sessionId = isForBrowser ? undefined : options.sessionId || this.sessionId;
    const answer = this.#connection.send(method, params, { ...options, sessionId });
    answer.catch(() => {}); // the tab may go first
    return Promise.race([answer, this.#gone.promise]);
  };

  hear(event: CdpEvent) {
    this.#messages.tell(event);
  }

  onMessage = (listener: (event: CdpEvent) => void) => this.#messages.add(listener);
  onDetached = (listener: (reason: string) => void) => this.#ends.add(listener);

  detach(reason: string) {
    if (!this.#isAttached) return;
    this.#isAttached = false;
    // Leaves the map before anyone is told, so that no further event reaches the tab.
    this.#forget();
    this.children.clear();
    this.#gone.reject(new Error(`target_closed: ${reason}`));
    this.#ends.tell(reason);
  }

  /** Closes the tab, and nothing else of the browser. */
  async close(): Promise<void> {
    // Has to be read before detach, after which it is false.
    const wasConnected = this.isConnected;
    this.detach("closed");
    if (!wasConnected) return;
    const { targetId } = this;
    // Sent by the connection itself, because the tab's own send refuses once it is detached.
    await this.#connection
      .send("Target.closeTarget", { targetId }, { timeoutMs: TAB_MS })
      .catch(() => {});
  }

  async activate(): Promise<void> {
    if (!this.isConnected) return;
    const { targetId, sessionId } = this;
    const timeoutMs = TAB_MS;
    // First the browser is asked to activate the tab, then the page to come to the front. Either
    // may fail without keeping the other from being tried.
    await this.#connection
      .send("Target.activateTarget", { targetId }, { timeoutMs })
      .catch(() => {});
    const front = this.#connection.send("Page.bringToFront", undefined, { sessionId, timeoutMs });
    await front.catch(() => {});
  }
}
