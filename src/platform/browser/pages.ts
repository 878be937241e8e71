import { EventEmitter } from "node:events";
import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { fromBrowserText } from "../addresses.ts";
import type { Word } from "../page-side/words.ts";
import { BrowserGone, type DebuggerConnection, noteGone } from "./debugger-pipe.ts";
import { workUnseen } from "./hidden-pages.ts";
import { PageDebugger } from "./page-debugger.ts";
import { type LoadFailure, type ProcessEnd, watchHealth } from "./page-health.ts";
import { PageNavigation, type ReloadOptions } from "./page-navigation.ts";
import { pageSide } from "./page-side.ts";
import { refuseWindows, type TakeWindow } from "./refused-windows.ts";
import { runScript } from "./run-script.ts";
import { resume, type Session, type Target } from "./session.ts";

/** A world beside the page's own, for the scripts of this layer and the bridge. */
export const WORLD = "application";
export const TELL = "tellShell";
/** What the browser says to whoever asks something of a page without a process. */
const CRASHED = "Target crashed";
const FORGET_EVERY_MS = 1000;

export type Frame = {
  readonly isMain: boolean;
  /** Where it is now; empty when it has gone. */
  readonly url: string;
};

/** What a page may do by itself. The application sets them for each page. */
export type PageRules = {
  /** Whether a navigation that the page began, or a redirect, may go on. */
  mayNavigate(url: string): boolean | Promise<boolean>;
  /** The page asked for a window, which it does not get. */
  wantsWindow(url: string): void;
  /** Gives who takes a window that the page may open after all. */
  popup?(url: string): TakeWindow | undefined;
  /** The page's scripts object to being left; whether it is left all the same. */
  mayLeave(): boolean | Promise<boolean>;
};

type Events = {
  /** A new document is there, after a reload too. */
  "did-navigate": [url: string];
  "did-navigate-in-page": [url: string];
  "dom-ready": [];
  /** A document has been painted for the first time. */
  "first-paint": [];
  /** The browser shows an error in place of a document. A load that was given up is none. */
  "did-fail-load": [failure: LoadFailure];
  /** It has crashed or was ended, and can be loaded again. */
  "process-gone": [end: ProcessEnd];
  /** Its scripts keep it from answering: told again and again for as long as that lasts. */
  unresponsive: [];
  /** It answers again. */
  responsive: [];
  destroyed: [];
  /**
   * The last call of a document that was left has come, or of one that went with its page: what was
   * held for it can go. The next document's calls begin after this.
   */
  left: [];
  /** What a document says to this layer itself. */
  word: [word: Word, frame: Frame];
};

/** Without a world it runs in the page's own. */
export type PageScript = { source: string; world?: string };

/** Scripts for the pages of one origin. */
export type Bridge = { origin: string; scripts(): Promise<PageScript[]> };

type PageOptions = {
  session: Session;
  bridge?: Bridge;
  /** For a page that nobody sees: how large it takes its window to be. */
  hidden?: { width: number; height: number };
  /** What runs in its documents in place of this layer's usual scripts. */
  scripts?: PageScript[];
  /** It is there already: another page has opened it. */
  opened?: Target;
};

class Pages extends EventEmitter<{ created: [page: Page] }> {
  #byId = new Map<number, Page>();
  #lastId = 0;

  /** Numbers are never used again, since trust and ownership hang on them. */
  add(page: Page): number {
    const id = ++this.#lastId;
    this.#byId.set(id, page);
    page.once("destroyed", () => this.#byId.delete(id));
    return id;
  }

  byId(id: number): Page | undefined {
    return this.#byId.get(id);
  }

  all(): Page[] {
    return [...this.#byId.values()];
  }
}

/** The pages that exist now. Each is told of before its first navigation. */
export const pages = new Pages();

const guarded = new WeakSet<Session>();

/** Keeps what belongs to a browser, and not to pages, from the pages of a session. */
function guard(session: Session) {
  if (guarded.has(session)) return;
  guarded.add(session);
  const openerOf = (opener = "") => pages.all().find(({ targetId }) => targetId === opener);
  refuseWindows(
    session,
    (opener, url) => {
      const rules = openerOf(opener)?.rules;
      const take = rules?.popup?.(url);
      if (!take) rules?.wantsWindow(url);
      return take;
    },
    (target) => {
      const page = openerOf(target.info.openerId);
      page?.takesWindow?.(target);
      return page?.takesWindow !== undefined;
    },
  );
  session.mayDownload = (frameId) => pages.all().some((page) => page.hasFrame(frameId));
}

async function scriptsFor({ bridge, hidden, scripts }: PageOptions): Promise<PageScript[]> {
  if (scripts) return scripts;
  const [everyDocument, silence, own] = await Promise.all([
    pageSide("every-document"),
    hidden && pageSide("silence"),
    bridge?.scripts() ?? [],
  ]);
  const before = silence ? [{ source: silence }] : [];
  const source = hidden ? `globalThis.isHidden = true;${everyDocument}` : everyDocument;
  return [...before, { source, world: WORLD }, ...own];
}

/** What a window shows. It exists at once; what is asked of it waits until the browser has it. */
export class Page extends EventEmitter<Events> {
  readonly id: number;
  readonly session: Session;
  readonly debugger: PageDebugger;
  rules: PageRules = { mayNavigate: () => true, wantsWindow: () => {}, mayLeave: () => true };
  /** Has the windows that the page opens, each still held. Without it they are refused. */
  takesWindow?: (target: Target) => void;
  /** The user wants to close the page's window. */
  onCloseRequest: () => void = () => {};
  /** The user wants to load the page again, by the browser's own keys or its menu. */
  onReloadRequest: (options: ReloadOptions) => void = (options) => {
    this.reload(options).catch(noteGone);
  };
  /** Whether something would be lost with the document that its own scripts don't know of. */
  holdsMore: () => Promise<boolean> = async () => false;
  /** Somebody puts the questions of a page that works unseen to the user. */
  asksUser = false;
  /** A page that is silent for longer is stuck. */
  patienceMs = 10_000;
  #options: PageOptions;
  #opened?: Promise<Target>;
  #target = Promise.withResolvers<Target>();
  #isReady = false;
  #isDestroyed = false;
  #isLost = false;
  #mainFrame = "";
  /** Where a new window begins. */
  #emptyDocument = "";
  #frames = new Map<string, string>();
  #contexts = new Map<number, Protocol.Runtime.ExecutionContextDescription>();
  #navigation = new PageNavigation(this, {
    connection: async () => (await this.#target.promise).debugger,
    ownWorld: () => this.#ownWorld,
  });

  constructor(options: PageOptions) {
    super();
    this.setMaxListeners(0); // each feature that serves the page hears of its end
    this.#options = options;
    this.session = options.session;
    this.debugger = new PageDebugger({
      session: options.session,
      targetId: () => this.#target.promise.then(({ info }) => info.targetId),
      isHidden: this.isHidden,
    });
    this.id = pages.add(this);
    this.#target.promise.catch(() => {});
    guard(this.session);
    pages.emit("created", this);
  }

  get isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  /**
   * It was destroyed because the browser ended by itself, or its own process before it was ready, and
   * not because anybody closed it.
   */
  get isLost(): boolean {
    return this.#isLost;
  }

  /** Nobody sees it, nor misses it when the windows have closed. */
  get isHidden(): boolean {
    return this.#options.hidden !== undefined;
  }

  /** Before that, there is nothing in it that could be lost. */
  get isReady(): boolean {
    return this.#isReady;
  }

  /** Settles when the browser has the page. */
  get ready(): Promise<Target> {
    return this.#target.promise;
  }

  /** The browser's own name of the page, once it has one. */
  get targetId(): string {
    return this.#mainFrame;
  }

  /** Empty before the first load. */
  getURL(): string {
    return this.#frames.get(this.#mainFrame) ?? "";
  }

  /** Opens the window that the page begins in. */
  async open(): Promise<Target> {
    const { session } = this;
    const given = this.#options.opened;
    const opened = given
      ? Promise.resolve(given)
      : this.isHidden
        ? session.openHidden()
        : session.openWindow();
    this.#opened = opened;
    try {
      // The scripts are bundled while the window opens.
      const [target, scripts] = await Promise.all([opened, scriptsFor(this.#options)]);
      await Promise.race([this.#prepare(target, scripts), crashOf(target)]);
      if (given) await this.#catchUp(target.debugger);
      this.#isReady = true;
      this.#target.resolve(target);
      return target;
    } catch (error) {
      opened.then(
        ({ info }) => session.closeTarget(info.targetId),
        () => {},
      );
      this.#target.reject(error);
      this.#end(error instanceof BrowserGone || (error as Error).message.includes(CRASHED));
      throw error;
    }
  }

  loadURL(url: string): Promise<void> {
    return this.#navigation.load(url);
  }

  /** Whether the application is loading another document, and tries again by itself. */
  get isTrying(): boolean {
    return this.#navigation.isTrying;
  }

  /** Says whether the page was left for it. */
  reload(options: ReloadOptions = {}): Promise<boolean> {
    return this.#navigation.reload(options);
  }

  /** Runs a script in the page's world, as if the user had done it, and gives its plain result. */
  async run(script: string): Promise<unknown> {
    const { debugger: connection } = await this.#target.promise;
    return runScript(connection, script);
  }

  /** Runs a script in this layer's own world of the document that is shown, if there is one. */
  async runBeside(expression: string): Promise<Protocol.Runtime.RemoteObject | undefined> {
    const { debugger: connection } = await this.#target.promise;
    const contextId = this.#ownWorld;
    if (contextId === undefined) return;
    return (await connection.call("Runtime.evaluate", { expression, contextId })).result;
  }

  /** The path on disk of a file that an expression gives beside the page's scripts; null when it has none. */
  async pathOfFile(expression: string): Promise<string | null> {
    const { debugger: connection } = await this.#target.promise;
    const objectId = (await this.runBeside(expression))?.objectId;
    if (!objectId) return null;
    const { path } = await connection.call("DOM.getFileInfo", { objectId });
    await connection.call("Runtime.releaseObject", { objectId });
    return path || null;
  }

  /** Empties the memory of what the page has loaded. The browser's store on disk stays. */
  async clearCache(): Promise<void> {
    const { debugger: connection } = await this.#target.promise;
    // The browser has no word for it, but does it as it stops keeping things.
    await connection.call("Network.setCacheDisabled", { cacheDisabled: true });
    await connection.call("Network.setCacheDisabled", { cacheDisabled: false });
  }

  /** Whether the page's scripts would rather stay. Nobody else is asked. */
  async objectsToLeave(): Promise<boolean> {
    return !this.#isDestroyed && (await this.#navigation.objects());
  }

  /** Whether the page may go: its scripts are asked, and the rules when they object. */
  async mayClose(): Promise<boolean> {
    return this.#isDestroyed || (await this.#navigation.leave());
  }

  /** Closes the page without asking anybody. */
  async destroy(): Promise<void> {
    if (this.#isDestroyed) return;
    this.#end();
    const closed = this.#opened?.then(
      ({ info }) => this.session.closeTarget(info.targetId),
      () => {}, // it never came
    );
    if (this.#isReady) await closed;
  }

  async bringToFront(): Promise<void> {
    const { debugger: connection } = await this.#target.promise;
    await connection.call("Page.bringToFront");
  }

  /** Ends the page's process, also when the page is stuck. */
  async forceCrash(): Promise<void> {
    const { debugger: connection } = await this.#target.promise;
    // A navigation that waits for the stuck page would keep it alive.
    connection.call("Page.stopLoading").catch(() => {});
    connection.call("Page.crash").catch(() => {}); // what has crashed does not answer
  }

  async #prepare(target: Target, scripts: PageScript[]) {
    const { debugger: connection, info } = target;
    const { hidden } = this.#options;
    this.#mainFrame = info.targetId;
    this.#emptyDocument = info.url;
    this.#listen(connection);
    // Whoever closes a window before it is ready has closed it all the same.
    connection.ended.then(() => connection.isBrowserGone || this.#target.resolve(target));
    await Promise.all([
      connection.call("Page.enable"),
      connection.call("Page.setLifecycleEventsEnabled", { enabled: true }),
      connection.call("Runtime.enable"),
      connection.call("Inspector.enable"),
      connection.call("Runtime.addBinding", { name: TELL, executionContextName: WORLD }),
      ...scripts.map(({ source, world }) =>
        connection.call("Page.addScriptToEvaluateOnNewDocument", {
          // The empty document may come only now, and has no credentials for the proxy yet.
          source: `if (location.href !== ${JSON.stringify(info.url)}) {${source}}`,
          ...(world && { worldName: world }),
        }),
      ),
      watchHealth(this, target),
      hidden && workUnseen(connection, hidden, () => this.asksUser || this.debugger.isAttended),
      this.session.logIn(target),
    ]);
    this.#navigation.listen(connection, info.url);
    await connection.call("Fetch.enable", {
      patterns: [{ urlPattern: "*", resourceType: "Document" }],
      handleAuthRequests: true,
    });
    resume(target);
  }

  /** A page that was there already has a document that nobody has told of. */
  async #catchUp(connection: DebuggerConnection) {
    const { frame } = (await connection.call("Page.getFrameTree")).frameTree;
    if (!this.getURL() && /^https?:/.test(frame.url)) this.#navigated(connection, frame);
  }

  #listen(connection: DebuggerConnection) {
    connection.ended.then(() => this.#end(connection.isBrowserGone));
    connection.on("Page.frameNavigated", ({ frame }) => this.#navigated(connection, frame));
    connection.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      this.#frames.set(frameId, fromBrowserText(url));
      if (frameId === this.#mainFrame) this.emit("did-navigate-in-page", this.getURL());
    });
    connection.on("Page.frameDetached", ({ frameId }) => this.#frames.delete(frameId));
    connection.on("Page.domContentEventFired", () => {
      if (this.getURL()) this.emit("dom-ready");
    });
    connection.on("Page.lifecycleEvent", ({ frameId, name }) => {
      const isPaint = name === "firstPaint" && frameId === this.#mainFrame;
      if (isPaint && this.getURL()) this.emit("first-paint");
    });
    forgetConsole(connection);
    connection.on("Inspector.targetCrashed", () => this.#contexts.clear());
    connection.on("Runtime.executionContextCreated", ({ context }) => {
      this.#contexts.set(context.id, context);
    });
    connection.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
      this.#contexts.delete(executionContextId);
    });
    connection.on("Runtime.executionContextsCleared", () => this.#contexts.clear());
    connection.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const frameId = this.#contexts.get(executionContextId)?.auxData?.frameId;
      if (name === TELL && frameId) this.#hear(JSON.parse(payload), frameId);
    });
  }

  #navigated(connection: DebuggerConnection, frame: Protocol.Page.Frame) {
    if (frame.parentId) {
      this.#frames.set(frame.id, fromBrowserText(frame.url));
      return;
    }
    // An error in place of the empty document: the browser loads it again by itself, and must not ask.
    if (frame.unreachableUrl === this.#emptyDocument) return;
    if (frame.url === this.#emptyDocument) {
      this.#navigation.began();
      return;
    }
    // The browser asks about leaving a document only after the user has done something in it.
    connection.call("Runtime.evaluate", { expression: "0", userGesture: true }).catch(() => {});
    this.#mainFrame = frame.id;
    this.#navigation.arrived(frame);
    this.#frames.clear();
    this.#frames.set(frame.id, fromBrowserText(frame.unreachableUrl ?? frame.url));
    this.emit("did-navigate", this.getURL());
  }

  #hear(word: Word, frameId: string) {
    if ("leaving" in word) this.#navigation.answered(word.leaving);
    else if ("opens" in word) this.rules.wantsWindow(fromBrowserText(word.opens));
    else if ("leads" in word) Promise.resolve(this.rules.mayNavigate(word.leads)).catch(noteGone);
    else
      this.emit(
        "word",
        word,
        frameOf(this.#frames, frameId, () => this.#mainFrame),
      );
  }

  /** Whether a frame is one of its own. Documents of other sites that it embeds are not. */
  hasFrame(frameId: string): boolean {
    return this.#frames.has(frameId);
  }

  get mainFrame(): Frame | null {
    return this.#isDestroyed ? null : frameOf(this.#frames, this.#mainFrame, () => this.#mainFrame);
  }

  /** This layer's world in the document that is shown, by the debugger's number. */
  get #ownWorld(): number | undefined {
    const isOwn = ({ name, auxData }: Protocol.Runtime.ExecutionContextDescription) =>
      name === WORLD && auxData?.frameId === this.#mainFrame;
    return [...this.#contexts.values()].find(isOwn)?.id;
  }

  #end(isLost = false) {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.#isLost = isLost && !this.session.isClosing;
    this.#frames.clear();
    this.#navigation.end();
    this.emit("destroyed");
  }
}

/** By itself the debugger keeps every object that scripts write to the console for as long as the document is there. */
export function forgetConsole(connection: DebuggerConnection) {
  let isWaiting = false;
  connection.on("Runtime.consoleAPICalled", async () => {
    if (isWaiting) return;
    isWaiting = true;
    await wait(FORGET_EVERY_MS, undefined, { ref: false });
    isWaiting = false;
    const written = { objectGroup: "console" };
    await connection.call("Runtime.releaseObjectGroup", written).catch(noteGone);
  });
}

/** Fails when the page's process ends. */
function crashOf({ debugger: connection }: Target): Promise<never> {
  return new Promise((_, reject) => {
    connection.on("Inspector.targetCrashed", () => reject(new Error(CRASHED)));
  });
}

function frameOf(frames: Map<string, string>, id: string, mainFrame: () => string): Frame {
  return {
    get isMain() {
      return id === mainFrame();
    },
    get url() {
      return frames.get(id) ?? "";
    },
  };
}
