/*
 * Drives one page through a transport, whichever kind that is. Two sources keep its picture of the
 * page up to date: events, which tell of navigations and of frames with sessions of their own, and
 * reads of the frame trees, which are joined into one list. Navigating, evaluating and finding the
 * main frame rely on that shared state. Listening starts in the constructor and prepare then
 * switches the events on, so it has to finish before the session is used; detach drops the state
 * and closes the transport.
 */
import type { Protocol } from "devtools-protocol";
import { deadline } from "../../platform/deadline.ts";
import { checkPublicUrl, webAddress } from "../../platform/public-address.ts";
import { assertUrlAllowedByDomains, matchesDomainAllowlist } from "./allowed-domains.ts";
import {
  type CdpSession,
  type CdpSessionOptions,
  DEFAULT_EVAL_TIMEOUT_MS,
  DEFAULT_NAVIGATE_TIMEOUT_MS,
  type EvaluateOptions,
  type FrameInfo,
  type Navigated,
  type NavigateOptions,
  type ScreenshotOptions,
} from "./cdp-session.ts";
import { flattenFrameTree, joinFrames } from "./frame-tree.ts";
import { type FrameDocument, IsolatedWorlds } from "./isolated-worlds.ts";
import { Listeners } from "./listeners.ts";
import type { CdpEvent, CdpSend, CdpTransport, Events } from "./transport.ts";

const READ_MS = 10_000;
const SHORT_MS = 5000;
const SCREENSHOT_MS = 20_000;
/** How long a look at the page waits for a frame that has just been silent. */
const SILENT_MS = 100;
const JPEG_QUALITY = 82;
/**
 * Request bodies up to this size are sent along with the network events.
 */
const MAX_POST_DATA_BYTES = 65_536;
/**
 * New frames run on without waiting for us, and flattened sessions arrive over the same transport,
 * marked by a session id.
 */
const ATTACHING = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };
const EMPTY_PAGE = "about:blank";

type Handlers = Listeners<[params: object, sessionId?: string]>;

/** Makes a page ready to be driven. When that fails, the transport is the caller's to close. */
export async function createCdpSessionFromTransport(
  targetId: string,
  transport: CdpTransport,
  options: CdpSessionOptions = {},
): Promise<CdpSession> {
  const session = new TransportSession(targetId, transport, options);
  await session.prepare();
  return session;
}

class TransportSession implements CdpSession {
  readonly targetId: string;
  readonly send: CdpSend;
  #transport: CdpTransport;
  #options: CdpSessionOptions;
  #stopListening: () => void;
  #handlers = new Map<string, Handlers>();
  #navigations = new Listeners<[epoch: number, url: string]>();
  /** The sessions of other sites' frames, by the frame. */
  #frameSessions = new Map<string, string>();
  /**
   * The parent of a frame by the frame's id, as told when it was attached. It places a frame whose
   * own tree does not name a parent.
   */
  #parents = new Map<string, string>();
  /** Sessions of frames that owe an answer: their processes are busy, or have crashed. */
  #silent = new Set<string>();
  #worlds: IsolatedWorlds;
  /**
   * Goes up by one with each new document of the main frame that is heard of, and never down.
   */
  #epoch = 0;
  /**
   * What is known of the main frame. Its frameId is empty until a frame tree or a navigation has
   * told it.
   */
  #main = { frameId: "", loaderId: "", url: EMPTY_PAGE };

  constructor(targetId: string, transport: CdpTransport, options: CdpSessionOptions) {
    this.targetId = targetId;
    this.#transport = transport;
    this.#options = options;
    this.send = (method, params, how) => transport.send(method, params, how);
    this.#worlds = new IsolatedWorlds(this.send);
    this.#stopListening = transport.onMessage((event) => this.#hear(event));
  }

  get transportKind() {
    return this.#transport.transportKind;
  }

  get isConnected(): boolean {
    return this.#transport.isConnected;
  }

  /**
   * The page cannot be driven without the Page, DOM, Accessibility and Network domains, so their
   * failure rejects. Lifecycle events, auto-attaching, the locale and the first look at the frames
   * may fail without harm to the rest.
   */
  async prepare() {
    const { localeOverride: locale } = this.#options;
    const enabled = { timeoutMs: READ_MS };
    await this.send("Page.enable", undefined, enabled);
    const lifecycle = { enabled: true };
    await this.#try(
      this.send("Page.setLifecycleEventsEnabled", lifecycle, { timeoutMs: SHORT_MS }),
    );
    await this.send("DOM.enable", undefined, enabled);
    await this.send("Accessibility.enable", undefined, enabled);
    await this.send("Network.enable", { maxPostDataSize: MAX_POST_DATA_BYTES }, enabled);
    await this.#try(this.send("Target.setAutoAttach", ATTACHING, { timeoutMs: SHORT_MS }));
    if (locale) {
      const reported = this.send(
        "Emulation.setLocaleOverride",
        { locale },
        { timeoutMs: SHORT_MS },
      );
      await this.#try(reported);
    }
    // Learns the main frame early. If that fails, mainFrameId reads again when it is asked.
    await this.#try(this.frames());
  }

  async #try(work: Promise<unknown>) {
    await work.catch(() => {});
  }

  #hear({ method, params, sessionId }: CdpEvent) {
    if (method === "Target.attachedToTarget") {
      this.#attached(params as Protocol.Target.AttachedToTargetEvent);
    } else if (method === "Target.detachedFromTarget") {
      this.#detached(params as Protocol.Target.DetachedFromTargetEvent);
    } else if (method === "Page.frameNavigated") {
      this.#navigated((params as Protocol.Page.FrameNavigatedEvent).frame, sessionId);
    }
    // Handlers are told after the session's own state has changed, so that what they ask of it is
    // up to date.
    this.#handlers.get(method)?.tell(params, sessionId);
  }

  #attached({ sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent) {
    const { targetId, type, parentFrameId } = targetInfo ?? {};
    // Workers and other kinds have no frames and are passed over. A page is a window that this one
    // opened; its session is kept, but its frames are left out when frames are read.
    if (!sessionId || !targetId || !["iframe", "page"].includes(type)) return;
    this.#frameSessions.set(targetId, sessionId);
    if (parentFrameId) this.#parents.set(targetId, parentFrameId);
    const options = { sessionId, timeoutMs: SHORT_MS };
    const posted = { maxPostDataSize: MAX_POST_DATA_BYTES };
    // Nobody waits for these, since they start while an event is being handled. The frame may be
    // gone before they are answered, and that is no error.
    void this.#try(this.send("Page.enable", undefined, options));
    void this.#try(this.send("DOM.enable", undefined, options));
    void this.#try(this.send("Accessibility.enable", undefined, options));
    void this.#try(this.send("Network.enable", posted, options));
    void this.#try(this.send("Target.setAutoAttach", ATTACHING, options)); // it has frames, too
  }

  #detached({ sessionId }: Protocol.Target.DetachedFromTargetEvent) {
    // The map goes from frame to session, but the event names only the session, so the entries
    // have to be searched.
    for (const [frameId, session] of this.#frameSessions) {
      if (session !== sessionId) continue;
      this.#frameSessions.delete(frameId);
      this.#parents.delete(frameId);
    }
    this.#silent.delete(sessionId);
    this.#worlds.forget((world) => world.sessionId === sessionId);
  }

  #navigated(frame: Protocol.Page.Frame | undefined, sessionId?: string) {
    if (!frame?.id) return;
    // The frame has a new document, and the worlds made in the old one are gone with it.
    this.#worlds.forget(({ frameId }) => frameId === frame.id);
    // An event with a session id comes from a frame with a process of its own, and one with a
    // parentId from a frame within the page. Neither changes the main document, so the epoch
    // stays.
    if (sessionId || frame.parentId) return;
    const { id: frameId, loaderId = "", url = this.#main.url } = frame;
    this.#main = { frameId, loaderId, url };
    this.#epoch++;
    // A new main document takes all frames with it, so every world is dropped.
    this.#worlds.forget();
    // A link or a redirect can lead off the list without passing #judge. The page is then sent to
    // the empty page, which nobody waits for, and listeners still hear of the address it had
    // reached.
    if (!this.#mayShow(url)) {
      const away = this.send("Page.navigate", { url: EMPTY_PAGE }, { timeoutMs: SHORT_MS });
      void this.#try(away);
    }
    this.#navigations.tell(this.#epoch, url);
  }

  /** Whether the page may stay where it went by itself. */
  #mayShow(address: string): boolean {
    const { allowedDomains = [] } = this.#options;
    const url = URL.parse(address);
    // Without a list everything may stay, and so may what is no http or https address, such as
    // about:blank.
    if (!allowedDomains.length || !url || !/^https?:$/.test(url.protocol)) return true;
    return matchesDomainAllowlist(url.hostname, allowedDomains);
  }

  on<E extends keyof Events>(
    event: E,
    handler: (params: Events[E][0], sessionId?: string) => void,
  ): () => void {
    const handlers: Handlers = this.#handlers.get(event) ?? new Listeners();
    this.#handlers.set(event, handlers);
    const stop = handlers.add(handler as (params: object, sessionId?: string) => void);
    return () => {
      stop();
      // The list may have been replaced under the same event name, for instance when stop is
      // called again after new handlers have come. Only the very list that this handler was in may
      // be deleted.
      if (handlers.isEmpty && this.#handlers.get(event) === handlers) this.#handlers.delete(event);
    };
  }

  waitForEvent<E extends keyof Events>(
    event: E,
    predicate: (params: Events[E][0], sessionId?: string) => boolean = () => true,
    options: { timeoutMs?: number | undefined; signal?: AbortSignal | undefined } = {},
  ): Promise<Events[E][0]> {
    const { timeoutMs = DEFAULT_EVAL_TIMEOUT_MS, signal } = options;
    const aborted = () => new Error(`cancelled: waiting for ${event} aborted`);
    if (signal?.aborted) return Promise.reject(aborted());
    const came = Promise.withResolvers<Events[E][0]>();
    const late = `cdp_event_timeout: ${event} did not fire within ${timeoutMs}ms`;
    // Does not keep the process alive by itself.
    const timer = setTimeout(() => came.reject(new Error(late)), timeoutMs).unref();
    const abort = () => came.reject(aborted());
    signal?.addEventListener("abort", abort);
    // Whatever settles the promise first, all four are undone in the end, so that no timer or
    // listener stays behind.
    const stops = [
      () => clearTimeout(timer),
      () => signal?.removeEventListener("abort", abort),
      this.onDetached((reason) => came.reject(new Error(`target_closed: ${reason}`))),
      this.on(event, (params, sessionId) => {
        // An event that the predicate turns down leaves the wait and its timer as they are.
        if (predicate(params, sessionId)) came.resolve(params);
      }),
    ];
    return came.promise.finally(() => {
      for (const stop of stops) stop();
    });
  }

  async navigate(address: string, options: NavigateOptions = {}): Promise<Navigated> {
    const { waitUntil = "load", timeoutMs = DEFAULT_NAVIGATE_TIMEOUT_MS, signal } = options;
    // Comes before anything is listened to or sent, so a refused address leaves nothing to undo.
    const url = await this.#judge(address);
    let status: number | undefined;
    // Listens before the command goes out, because the response may arrive before the command's
    // answer.
    const stop = this.on("Network.responseReceived", ({ type, response }) => {
      if (type === "Document" && typeof response?.status === "number") status = response.status;
    });
    // It may be over before the command's answer is here. A page that never gets so far is there, too.
    const reached = this.#reaches(waitUntil, { timeoutMs, signal });
    try {
      const answer = await this.send("Page.navigate", { url }, { timeoutMs, signal });
      const { errorText, frameId, loaderId } = answer;
      // Chrome reports ERR_ABORTED also when a navigation became a download or gave way to another
      // one, so it does not count as a failure.
      if (errorText && errorText !== "net::ERR_ABORTED") {
        throw new Error(`navigation_failed: ${errorText}`);
      }
      if (frameId) this.#main.frameId = frameId;
      if (loaderId) this.#main.loaderId = loaderId;
      if (loaderId) await reached; // else it has only moved within its document
      // Redirects may have changed the address since, so it is read once more. If that fails, the
      // last known state is given.
      await this.#try(this.frames());
      const main = this.#main;
      return {
        frameId: frameId || main.frameId,
        loaderId: loaderId || main.loaderId,
        url: main.url || url,
        ...(status !== undefined && { status }),
      };
    } finally {
      stop();
    }
  }

  async #reaches(
    stage: NonNullable<NavigateOptions["waitUntil"]>,
    options: { timeoutMs: number; signal: AbortSignal | undefined },
  ): Promise<void> {
    // While the main frame is unknown, or the event names no frame, the stage alone decides.
    // Otherwise the event has to be the main frame's, as other frames become idle on their own.
    const isIdle = ({ name, frameId }: Protocol.Page.LifecycleEventEvent) =>
      name === stage && (!this.#main.frameId || !frameId || frameId === this.#main.frameId);
    // Functions, so that only the wait for the wanted stage is started. A commit needs none,
    // because the answer to Page.navigate is enough.
    const events = {
      commit: undefined,
      domcontentloaded: () => this.waitForEvent("Page.domContentEventFired", undefined, options),
      load: () => this.waitForEvent("Page.loadEventFired", undefined, options),
      networkAlmostIdle: () => this.waitForEvent("Page.lifecycleEvent", isIdle, options),
    };
    await events[stage]?.().catch(() => {});
  }

  /** The address to open, if it may be opened. */
  async #judge(address: string): Promise<string> {
    if (address === EMPTY_PAGE) return address;
    const { allowedDomains = [], checkUrl } = this.#options;
    // With ["example.com"] only the form of the address is checked before the list decides. An
    // empty list, or one with "*", goes to checkPublicUrl. A checkUrl of the caller's takes the
    // place of both, and the list is applied to its result as well.
    const isStrict = allowedDomains.length > 0 && !allowedDomains.includes("*");
    // A strict list names the hosts: nobody has to be asked where they are.
    const check = checkUrl ?? (isStrict ? webAddress : checkPublicUrl);
    const url = await check(address);
    assertUrlAllowedByDomains(url, allowedDomains);
    return url.href;
  }

  async currentUrl(): Promise<string> {
    // A failed read is no error here; the last known address is given.
    await this.#try(this.frames());
    return this.#main.url;
  }

  async currentTitle(): Promise<string> {
    const options = { timeoutMs: SHORT_MS };
    // A page that cannot be asked in time, or whose title is no string, has an empty title.
    const title = await this.evaluateInIsolatedWorld("document.title", options).catch(() => "");
    return typeof title === "string" ? title : "";
  }

  frames(): Promise<FrameInfo[]> {
    return this.#readFrames();
  }

  async #readFrames(signal?: AbortSignal): Promise<FrameInfo[]> {
    // Taken once at the start, and each session only once, even if several frames share it.
    const sessions = [...new Set(this.#frameSessions.values())];
    const read = async (sessionId?: string) => {
      const options = { sessionId, timeoutMs: READ_MS, signal };
      const { frameTree } = await this.send("Page.getFrameTree", undefined, options);
      return flattenFrameTree(frameTree, this.#frameSessions, sessionId);
    };
    const readOther = async (sessionId: string) => {
      // A late answer still counts: it clears the mark although the look that asked has gone on
      // without it.
      const answer = read(sessionId).then((found) => {
        this.#silent.delete(sessionId);
        return found;
      });
      // The first look waits up to 5000 ms for a frame. If that passes, the frame is marked and
      // later looks wait only 100 ms for it, until one of its answers comes and the full limit
      // holds again. One stuck frame thus slows down one look and not all of them.
      const limitMs = this.#silent.has(sessionId) ? SILENT_MS : SHORT_MS;
      return deadline(answer, limitMs, "silent").catch((error) => {
        if (error.message === "silent") this.#silent.add(sessionId);
        return []; // else it has gone meanwhile
      });
    };
    // The page's own tree is required, and its failure rejects the whole read. The other frames
    // give an empty list instead of failing.
    const [own, ...others] = await Promise.all([read(), ...sessions.map(readOther)]);
    const [main] = own;
    if (main) {
      const { frameId, loaderId, url } = main;
      // Refreshes the main frame without touching the epoch, which belongs to navigation events
      // alone.
      this.#main = { frameId, loaderId, url: url || this.#main.url };
    }
    const placed = others.map(([first, ...rest]) => {
      if (!first) return [];
      // The frame's own tree is asked for the parent first, then what was told when it was
      // attached.
      const parentFrameId = first.parentFrameId ?? this.#parents.get(first.frameId);
      // A window that the page has opened is no frame of it.
      return parentFrameId ? [{ ...first, parentFrameId }, ...rest] : [];
    });
    return joinFrames(own, placed);
  }

  async mainFrameId(): Promise<string> {
    // Read only when unknown, as after a first look that failed in prepare.
    if (!this.#main.frameId) await this.frames();
    if (!this.#main.frameId) throw new Error("no_main_frame: page has no main frame");
    return this.#main.frameId;
  }

  /**
   * Two equal readings mean that no new main document was heard of in between.
   */
  navigationEpoch(): number {
    return this.#epoch;
  }

  async evaluateInIsolatedWorld(expression: string, options: EvaluateOptions = {}) {
    const frame = await this.#documentOf(options);
    return this.#worlds.evaluate(frame, expression, options);
  }

  async #documentOf({ frameId, signal }: EvaluateOptions): Promise<FrameDocument> {
    // The main document is known from events, so the usual case needs no look at the frames.
    if (!frameId && this.#main.frameId) return this.#main;
    const frames = await this.#readFrames(signal);
    const wanted = frameId || this.#main.frameId;
    if (!wanted) throw new Error("no_frame: cannot evaluate without a valid frameId");
    const found = frames.find((frame) => frame.frameId === wanted);
    const loaderId = wanted === this.#main.frameId ? this.#main.loaderId : "";
    const sessionId = this.#frameSessions.get(wanted);
    // A frame that no tree contains, perhaps because it was silent, is still tried with the
    // session that is known for it.
    return found ?? { frameId: wanted, loaderId, sessionId };
  }

  async captureScreenshot(options: ScreenshotOptions = {}): Promise<Buffer> {
    const { format = "jpeg", quality = JPEG_QUALITY, clip, signal } = options;
    // The quality is sent for jpeg only. The clip has a scale of 1 unless it brings its own, which
    // comes later and wins.
    const how = {
      format,
      ...(format === "jpeg" && { quality }),
      ...(clip && { clip: { scale: 1, ...clip } }),
    };
    const asked = { timeoutMs: SCREENSHOT_MS, signal };
    const { data } = await this.send("Page.captureScreenshot", how, asked);
    if (data) return Buffer.from(data, "base64");
    throw new Error("screenshot_failed: Page.captureScreenshot returned empty image data");
  }

  onNavigated(listener: (epoch: number, url: string) => void) {
    return this.#navigations.add(listener);
  }

  onDetached(listener: (reason: string) => void) {
    return this.#transport.onDetached(listener);
  }

  async detach() {
    // Comes first, so that events which the closing brings about no longer change the state being
    // cleared. Listeners for the end are kept by the transport and can still be told by its close.
    this.#stopListening();
    this.#worlds.forget();
    this.#frameSessions.clear();
    this.#parents.clear();
    this.#navigations.clear();
    this.#handlers.clear();
    await this.#transport.close();
  }
}
