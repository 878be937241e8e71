import { EventEmitter } from "node:events";
import { mkdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Protocol } from "devtools-protocol";
import { fromBrowserText, ownHostEnds } from "../addresses.ts";
import { ensureDisplay } from "../display.ts";
import { application, folder } from "../identity.ts";
import { logger } from "../log.ts";
import { howItEnded, processEnds } from "../process-ends.ts";
import { openProxy, type Proxy } from "../proxy/proxy.ts";
import type { Guard } from "../proxy/proxy-guard.ts";
import { SchemeServer } from "../schemes.ts";
import { type Browser, inUsersLanguage, startBrowser } from "./browser.ts";
import { prepareProfile } from "./browser-profile.ts";
import { BrowserGone, type DebuggerConnection, noteGone } from "./debugger-pipe.ts";
import { ruleDownloads, watchDownloads } from "./downloads.ts";
import { minimize } from "./hidden-pages.ts";
import { logIn } from "./proxy-login.ts";
import { SessionCookies } from "./session-cookies.ts";
import type { SessionFetch, SessionRequest } from "./session-fetch.ts";
import { untilAnswered } from "./until-answered.ts";

const log = logger("session");

/** In development the system would ask for the user's password at every start. */
const NO_KEYCHAIN = ["--use-mock-keychain", "--password-store=basic"];

/** A page, worker or other part of the browser that the debugger has just been attached to. */
export type Target = {
  info: Protocol.Target.TargetInfo;
  debugger: DebuggerConnection;
  /** It does nothing until it is resumed. */
  isHeld: boolean;
};

/** What pages can ask the browser for, by its names, and by ours where they differ. */
export const PERMISSIONS = {
  camera: "media",
  microphone: "media",
  "clipboard-read": "clipboard-read",
  "clipboard-write": "clipboard-sanitized-write",
  notifications: "notifications",
  geolocation: "geolocation",
  "background-sync": "background-sync",
  "display-capture": "display-capture",
  "idle-detection": "idle-detection",
  "local-fonts": "local-fonts",
  midi: "midi",
  nfc: "nfc",
  "payment-handler": "payment-handler",
  "storage-access": "storage-access",
  "window-management": "window-management",
};

const YEAR_SECONDS = 365 * 24 * 60 * 60;

type Running = { browser: Browser; proxy: Proxy };
type Events = {
  /** A page that no window waited for. */
  page: [target: Target];
};

/** What pages share: cookies, storage, the application's own schemes, and the browser they run in. */
export class Session extends EventEmitter<Events> {
  readonly schemes: SchemeServer;
  readonly cookies = new SessionCookies({
    jar: () => this.start(),
    openJar: async () => this.#running,
  });
  #fetch?: Promise<SessionFetch>;
  /** Whether pages of an origin may use something of the computer's. */
  mayUse: (origin: string, permission: string) => boolean = () => false;
  /** Whether a frame, by the browser's name, may save files. */
  mayDownload: (frameId: string) => boolean = () => true;
  /** Whether all frames may save files, as in a browser, or none. Without it each is judged. */
  savesFiles?: boolean;
  /** Hears of each file, by the browser's name, when it begins to come and when it does no longer. */
  noteFile: (file: string, isComing: boolean) => void = () => {};
  allowsDevTools = true;
  /** What its pages call themselves to sites, once there is a browser. */
  userAgent?: string;
  /** The folder in which its browser keeps what it knows. */
  readonly profile: string;
  readonly #socket: string;
  readonly #addressesOf: Guard | undefined;
  #network?: Promise<Proxy>;
  /** Settles when the browser's process is there. */
  #launched?: Promise<unknown>;
  #running?: Promise<Running>;
  #awaited = new Map<string, PromiseWithResolvers<Target>>();
  #lastPage = 0;
  #firstWindow?: Promise<Target>;
  /** When the browser knows the credentials for its tunnels. */
  #loggedIn?: Promise<void>;
  /** A window that stays minimised and has the pages that nobody sees as its tabs. */
  #carrier?: Promise<Target>;
  /** The empty page that `coverHidden` has made last. */
  #cover: Promise<Target | undefined> = Promise.resolve(undefined);
  #cookies: Protocol.Network.CookieParam[] = [];
  /** Targets that have a connection of this layer. */
  #known = new Set<string>();
  /** Who looks after the parts of the browser that aren't this session's, by their contexts. */
  #others = new Map<string, (target: Target) => void>();
  #permitted = new Set<string>();
  #reminding = false;
  /** The files that its browser is saving. */
  #coming: ReadonlySet<string> = new Set();
  #isClosing = false;

  constructor(
    name: string,
    bounds: {
      /** Where a host outside may be reached. Without it, all can be. */
      addressesOf?: Guard;
      /** Where the scheme server listens: a path of some 100 characters is refused. */
      socket?: string;
    } = {},
  ) {
    super();
    this.profile = join(folder("userData"), name);
    this.#addressesOf = bounds.addressesOf;
    this.#socket =
      bounds.socket ??
      (process.platform === "win32"
        ? `\\\\.\\pipe\\${application.name}-${process.pid}`
        : join(this.profile, "schemes.sock"));
    this.schemes = new SchemeServer({ socket: this.#socket });
  }

  /** Its pages go with the application, and none come any more. */
  get isClosing(): boolean {
    return this.#isClosing;
  }

  get isSavingFiles(): boolean {
    return this.#coming.size > 0;
  }

  /** Asks own addresses and any site, with the cookies that the session's pages have there. */
  fetch = async (url: string, init?: SessionRequest): Promise<Response> => {
    // Its network client takes longer to load than the rest of the platform.
    this.#fetch ??= import("./session-fetch.ts").then(({ createFetch }) => createFetch(this));
    return (await this.#fetch).fetch(url, init);
  };

  /** Keeps an origin, whose pages have a bridge, to this session's browser. */
  guard(origin: string) {
    const { cookie } = this.schemes.guard(origin);
    // Without a date the browser would forget it when its last window closes.
    const expires = Date.now() / 1000 + YEAR_SECONDS;
    this.#cookies.push({ ...cookie, httpOnly: true, sameSite: "Strict", expires });
  }

  /**
   * Starts the browser when none runs, also after one has died. A window that is wanted anyway
   * opens with it, which is sooner.
   */
  start({ withWindow = false } = {}): Promise<Running> {
    if (!this.#running) {
      const running = this.#start(withWindow);
      const forget = () => {
        if (this.#running === running) this.#running = undefined;
      };
      running.then(({ browser }) => browser.root.ended.then(forget), forget);
      this.#running = running;
    }
    return this.#running;
  }

  /** Settles when the browser and a first window are on their way, and requests can be taken. */
  async open(): Promise<void> {
    this.start({ withWindow: true }).catch(() => {}); // the first window says what is wrong
    await this.#launched;
  }

  async #openNetwork(): Promise<Proxy> {
    // The proxy's thread starts at once, whatever else this one has to do.
    const proxy = openProxy({
      ownHosts: ownHostEnds(),
      socketPath: this.#socket,
      ...(this.#addressesOf && { guard: this.#addressesOf }),
      forgotten: () => this.#remind().catch((error) => log.warn(error.message)),
    });
    const [opened] = await Promise.all([proxy, this.#listen()]);
    return opened;
  }

  async #listen() {
    if (process.platform !== "win32") {
      await mkdir(dirname(this.#socket), { recursive: true, mode: 0o700 });
      await rm(this.#socket, { force: true });
    }
    await this.schemes.listen();
  }

  async #start(withWindow: boolean): Promise<Running> {
    if (this.#isClosing) throw new Error("the application is closing");
    const launched = this.#launch(withWindow);
    this.#launched = launched;
    const { proxy, starting } = await launched;
    const browser = await starting;
    this.userAgent = browser.userAgent;
    browser.ended.then((exitCode) => {
      if (this.#isClosing) return;
      log.warn(`the browser ended by itself (exit code ${exitCode})`);
      const how =
        exitCode < 0 ? { reason: "crashed" as const, exitCode } : howItEnded(exitCode, null);
      processEnds.emit("gone", { type: "browser", name: "browser", ...how });
    });
    return { browser, proxy };
  }

  async #launch(withWindow: boolean): Promise<{ proxy: Proxy; starting: Promise<Browser> }> {
    this.#network ??= this.#openNetwork();
    const [proxy, speech, display] = await Promise.all([
      this.#network,
      inUsersLanguage(),
      ensureDisplay(),
      prepareProfile(this.profile),
    ]);
    if (display) log.info(display);
    const first = withWindow ? this.#expectPage(proxy) : undefined;
    this.#firstWindow = first?.opened;
    const starting = startBrowser({
      profile: this.profile,
      switches: [...proxy.switches, ...(application.isPackaged ? [] : NO_KEYCHAIN)],
      speech,
      firstWindow: first?.address,
      greet: (root, connectionOf) => this.#greet(root, connectionOf),
    });
    // Until the application has loaded what makes windows, the browser can learn this.
    first?.opened.then((target) => this.#introduce(target)).catch(() => {}); // the window tries again
    return { proxy, starting };
  }

  #greet(root: DebuggerConnection, connectionOf: Browser["connection"]): Promise<unknown> {
    root.on("Target.attachedToTarget", ({ sessionId, targetInfo, waitingForDebugger }) => {
      const own = connectionOf(sessionId);
      this.#attached({ info: targetInfo, debugger: own, isHeld: waitingForDebugger });
    });
    root.on("Target.detachedFromTarget", ({ sessionId }) => connectionOf(sessionId).end());
    const attached = root.call("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    });
    this.#permitted.clear();
    this.#loggedIn = undefined;
    for (const name of Object.keys(PERMISSIONS)) {
      // Nobody needs to wait: the browser does what it is told in order.
      const denied = { permission: { name }, setting: "denied" } as const;
      root.call("Browser.setPermission", denied).catch((error) => {
        if (!root.isBrowserGone) log.warn(error.message);
      });
    }
    this.#coming = watchDownloads(
      root,
      (frameId) => this.savesFiles ?? this.mayDownload(frameId),
      (file, isComing) => this.noteFile(file, isComing),
    );
    root.ended.then(() => {
      for (const page of this.#awaited.values()) page.reject(new BrowserGone());
      this.#awaited.clear();
    });
    return attached;
  }

  #attached(target: Target) {
    const { info } = target;
    if (this.#known.has(info.targetId)) return; // a further connection, made by `attach`
    this.#known.add(info.targetId);
    target.debugger.ended.then(() => this.#known.delete(info.targetId));
    const opened = this.#awaited.get(info.url);
    this.#awaited.delete(info.url);
    const other = this.#others.get(info.browserContextId ?? "");
    if (opened) opened.resolve(target);
    else if (other) other(target);
    else if (info.type === "page") this.emit("page", target);
    else if (!this.allowsDevTools && info.url.startsWith("devtools://"))
      void this.closeTarget(info.targetId);
    else resume(target);
  }

  /** Closes a page, or what else a target is, without asking anybody. */
  async closeTarget(targetId: string): Promise<void> {
    const running = await this.#running?.catch(() => undefined);
    // One that has gone by itself is closed too.
    await running?.browser.root.call("Target.closeTarget", { targetId }).catch(() => {});
  }

  /** Opens a window on an empty document of ours, where it can be prepared. */
  async openWindow(): Promise<Target> {
    const { browser, proxy } = await this.start({ withWindow: true });
    const first = this.#firstWindow;
    this.#firstWindow = undefined;
    if (first) return first;
    const { address, opened, failed } = this.#expectPage(proxy);
    browser.openWindow(address).catch(failed);
    return opened;
  }

  /** Opens a page on the same document that nobody sees. */
  async openHidden(): Promise<Target> {
    this.#carrier ??= this.#openCarrier();
    await this.#carrier;
    return this.createPage({ background: true });
  }

  /**
   * Gives the browser all that its pages are known by, to sites of ours and to the proxy. Done on an
   * empty document, with which nobody else may be busy over the debugger's "Fetch".
   */
  async logIn(target: Target) {
    await Promise.all([this.#introduce(target), this.giveCookies()]);
  }

  /** The browser may have lost them, with its process for the network. */
  async giveCookies() {
    const { root } = (await this.start()).browser;
    await untilAnswered(() => root.call("Storage.setCookies", { cookies: this.#cookies }));
  }

  /** Once for each browser: all its pages share what it has learnt. */
  async #introduce(target: Target) {
    const { proxy } = await this.start();
    const isDone = async () => this.#loggedIn?.then(() => true);
    // The page that is at it may go. Then the next one begins again.
    while (this.#loggedIn) if (await isDone().catch(() => false)) return;
    this.#loggedIn = logIn(target.debugger, target.info.url, proxy).catch((error) => {
      this.#loggedIn = undefined;
      throw error;
    });
    await this.#loggedIn;
  }

  /** The browser's process for the network can die alone. Its pages live on, but reach nobody. */
  async #remind() {
    if (this.#reminding || this.#isClosing) return;
    log.warn("the browser has forgotten how to reach the application; it is told again");
    this.#reminding = true;
    try {
      const { proxy } = await this.start();
      await this.giveCookies();
      const target = await this.openHidden();
      resume(target);
      await logIn(target.debugger, target.info.url, proxy, { all: true }).finally(() =>
        this.closeTarget(target.info.targetId),
      );
    } finally {
      this.#reminding = false;
    }
  }

  /** The page that it opens on stays empty: the one in front is slowed down while it is minimised. */
  #openCarrier(): Promise<Target> {
    const carrier = this.createPage({
      newWindow: true,
      background: true,
      windowState: "minimized",
    });
    const forget = () => {
      if (this.#carrier === carrier) this.#carrier = undefined;
    };
    carrier.then((target) => {
      resume(target);
      target.debugger.ended.then(forget);
    }, forget);
    return carrier;
  }

  /**
   * The browser brings that window up for a tab of its own, as links of its warnings open, and for a floating
   * video that goes back to its page. Says whether it was up.
   */
  async hideCarrier(): Promise<boolean> {
    const carrier = await this.#carrier;
    if (!carrier) return false;
    const { bounds } = await carrier.debugger.call("Browser.getWindowForTarget");
    if (bounds.windowState === "minimized") return false;
    await carrier.debugger.call("Page.bringToFront"); // a press in the page in front would bring it up again
    await minimize(carrier.debugger);
    return true;
  }

  /**
   * Puts an empty page in front of all that nobody sees. A press in the front page of a minimised window
   * brings that window up, and the page made last may be in front.
   */
  async coverHidden(): Promise<void> {
    const before = this.#cover.catch(() => undefined);
    this.#cover = before.then(async (earlier) => {
      const cover = await this.createPage({ background: true });
      resume(cover);
      if (earlier) await this.closeTarget(earlier.info.targetId);
      return cover;
    });
    await this.#cover;
  }

  /** Opens a page on an empty document; one of another context comes by that one's proxy. */
  async createPage(
    how: Omit<Protocol.Target.CreateTargetRequest, "url">,
    by?: Proxy,
  ): Promise<Target> {
    const { browser, proxy } = await this.start();
    const { address, opened, failed } = this.#expectPage(by ?? proxy);
    browser.root.call("Target.createTarget", { url: address, ...how }).catch(failed);
    return opened;
  }

  /** Leaves all that the browser starts in a context of its own to somebody else. */
  leave(browserContextId: string, to: (target: Target) => void) {
    this.#others.set(browserContextId, to);
  }

  #expectPage(proxy: Proxy) {
    // By this host the desktop can tell the windows apart.
    const address = proxy.admit(`window${++this.#lastPage}${ownHostEnds()[0]}`, emptyDocument);
    const page = Promise.withResolvers<Target>();
    page.promise.catch(() => {}); // whoever asks for the page hears of it
    this.#awaited.set(address, page);
    return { address, opened: page.promise, failed: page.reject };
  }

  /** Lets the pages of an origin have what `mayUse` says, before they ask. */
  async permit(origin: string): Promise<void> {
    if (this.#permitted.has(origin)) return;
    this.#permitted.add(origin);
    const { root } = (await this.start()).browser;
    const given = Object.entries(PERMISSIONS)
      .filter(([, permission]) => this.mayUse(fromBrowserText(origin), permission))
      .map(([name]) => ({ permission: { name }, setting: "granted", origin }) as const);
    // Some things no page gets that anybody on the way could have written.
    const asked = given.map((one) => root.call("Browser.setPermission", one).catch(noteGone));
    await Promise.all(asked);
  }

  /** A further connection to a page that is open already. */
  async attach(targetId: string): Promise<DebuggerConnection> {
    const { browser } = await this.start();
    const given = await browser.root.call("Target.attachToTarget", { targetId, flatten: true });
    return browser.connection(given.sessionId);
  }

  async detach({ id, end }: DebuggerConnection): Promise<void> {
    const { browser } = await this.start();
    await browser.root.call("Target.detachFromTarget", { sessionId: id }).catch(() => {});
    end();
  }

  /** Lets its pages save files as before, after a debugger has had their downloads for itself. */
  async ruleDownloads() {
    const { browser } = await this.start();
    await ruleDownloads(browser.root);
  }

  async close() {
    this.#isClosing = true;
    await (await this.#fetch)?.close();
    const running = await this.#running?.catch(() => undefined);
    await running?.browser.close();
    const proxy = await this.#network?.catch(() => undefined);
    await proxy?.[Symbol.asyncDispose]();
    if (proxy) await this.schemes.close(); // takes its socket's file away
  }
}

/** The session of the application's own windows. */
export const defaultSession = new Session("browser");

export function resume({ debugger: connection, isHeld }: Target) {
  if (isHeld) connection.call("Runtime.runIfWaitingForDebugger").catch(() => {});
}

/** The browser's own keys and menu would leave it, or load it again in place of the page to come. */
const emptyDocument = `<!doctype html><title>${application.name}</title><link rel="icon" href="data:,">
<body style="background: ${application.background}" onkeydown="return false" oncontextmenu="return false">`;
