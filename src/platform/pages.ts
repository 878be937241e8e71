import { EventEmitter } from "node:events";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import type { Protocol } from "devtools-protocol";
import { fromBrowserText, toBrowserText } from "./addresses.ts";
import { bundle } from "./bundle.ts";
import type { DebuggerSession } from "./debugger-pipe.ts";
import { logger } from "./log.ts";
import { PageDebugger } from "./page-debugger.ts";
import { type LoadFailure, type ProcessEnd, watchHealth } from "./page-health.ts";
import type { Word } from "./page-side/words.ts";
import { resume, type Session, type Target } from "./session.ts";

const log = logger("pages");

/** A world beside the page's own, for the scripts of this layer and the bridge. */
export const WORLD = "application";
const TELL = "tellShell";
/** A window that asks for no document within this time is closed without knowing its address. */
const NO_REQUEST_MS = 1000;
/** A page that is stuck is not waited for when it is asked whether it objects to being left. */
const STUCK_MS = 1000;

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
  /** What a document says to this layer itself. */
  word: [word: Word, frame: Frame];
};

/** Without a world it runs in the page's own. */
export type PageScript = { source: string; world?: string };

/** Scripts for the pages of one origin. */
export type Bridge = { origin: string; scripts(): Promise<PageScript[]> };

type ReloadOptions = { ignoreCache?: boolean };
type PageOptions = { session: Session; background: string; bridge?: Bridge };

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

/** A page did not load. Its code, such as "ERR_ABORTED", stands in the message too. */
export class LoadError extends Error {
  readonly code: string;
  constructor(code: string, url: string) {
    super(`${code} loading ${url.split(/[?#]/, 1)[0]?.slice(0, 200)}`);
    this.code = code;
  }
}

let everyDocument: Promise<string> | undefined;
const withRefusedWindows = new WeakSet<Session>();

async function scriptsFor(bridge?: Bridge): Promise<PageScript[]> {
  const file = fileURLToPath(new URL("./page-side/every-document.ts", import.meta.url));
  everyDocument ??= bundle(file);
  const [source, own] = await Promise.all([everyDocument, bridge?.scripts() ?? []]);
  return [{ source, world: WORLD }, ...own];
}

/** What a window shows. It exists at once; what is asked of it waits until the browser has it. */
export class Page extends EventEmitter<Events> {
  readonly id: number;
  readonly session: Session;
  readonly debugger: PageDebugger;
  rules: PageRules = { mayNavigate: () => true, wantsWindow: () => {}, mayLeave: () => true };
  /** The user wants to close the page's window. */
  onCloseRequest: () => void = () => {};
  /** The user wants to load the page again, by the browser's own keys or its menu. */
  onReloadRequest: (options: ReloadOptions) => void = (options) => {
    this.reload(options).catch(report);
  };
  /** A page that is silent for longer is stuck. */
  patienceMs = 10_000;
  #options: PageOptions;
  #target = Promise.withResolvers<Target>();
  #isDestroyed = false;
  #mainFrame = "";
  /** Where a new window begins. */
  #emptyDocument = "";
  #frames = new Map<string, string>();
  #contexts = new Map<number, Protocol.Runtime.ExecutionContextDescription>();
  /** An address that the application itself loads, which needs no leave of the rules. */
  #loading = "";
  #loader = "";
  #documents = new Map<string, PromiseWithResolvers<void>>();
  /** A navigation that has begun and may still be stopped by the document that it leaves. */
  #leaving: { url: string; isReload: boolean; usersReload?: ReloadOptions } | undefined;
  #objection = Promise.withResolvers<boolean>();
  #mayLeaveNow = false;

  constructor(options: PageOptions) {
    super();
    this.#options = options;
    this.session = options.session;
    this.debugger = new PageDebugger(
      () => this.#target.promise.then(({ info }) => info.targetId),
      options.session,
    );
    this.id = pages.add(this);
    this.#target.promise.catch(() => {});
    refuseWindows(this.session);
    pages.emit("created", this);
  }

  get isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  /** Settles when the browser has the page. */
  get ready(): Promise<unknown> {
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
    const { session, bridge, background } = this.#options;
    const opened = session.openWindow(background);
    try {
      // The scripts are bundled while the window opens.
      const [target, scripts] = await Promise.all([opened, scriptsFor(bridge)]);
      await this.#prepare(target, scripts);
      this.#target.resolve(target);
      return target;
    } catch (error) {
      opened.then(
        ({ info }) => session.closeTarget(info.targetId),
        () => {},
      );
      this.#target.reject(error);
      this.#end();
      throw error;
    }
  }

  async loadURL(url: string): Promise<void> {
    const { debugger: session } = await this.#target.promise;
    const address = toBrowserAddress(url);
    if (!(await this.#leave())) throw new LoadError("ERR_ABORTED", url);
    const isFirst = !this.getURL();
    this.#loading = address.split("#", 1)[0] ?? "";
    const { errorText, loaderId } = await session.call("Page.navigate", { url: address });
    if (errorText) throw new LoadError(errorText.replace("net::", ""), url);
    if (loaderId) await this.#document(loaderId).promise;
    if (this.#isDestroyed) throw new LoadError("ERR_ABORTED", url);
    // The empty document that the window began with is no place to go back to.
    if (isFirst) await session.call("Page.resetNavigationHistory");
  }

  /** Says whether the page was left for it. */
  async reload(options: ReloadOptions = {}): Promise<boolean> {
    const { debugger: session } = await this.#target.promise;
    if (!(await this.#leave())) return false;
    this.#loading = toBrowserText(this.getURL()).split("#", 1)[0] ?? "";
    await session.call("Page.reload", options);
    return true;
  }

  /** Runs a script in the page's world, as if the user had done it, and gives its plain result. */
  async run(script: string): Promise<unknown> {
    const { debugger: session } = await this.#target.promise;
    const { result, exceptionDetails } = await session.call("Runtime.evaluate", {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    const thrown = exceptionDetails?.exception;
    if (!thrown) return result.value;
    if (!thrown.objectId) throw new Error(String(thrown.value));
    const { result: message } = await session.call("Runtime.callFunctionOn", {
      objectId: thrown.objectId,
      functionDeclaration: "function () { return String(this.message ?? this); }",
    });
    throw new Error(message.value);
  }

  /** The path on disk of a file that the bridge holds under a number; null when it has none. */
  async pathOfHeldFile(number: number): Promise<string | null> {
    const { debugger: session } = await this.#target.promise;
    const contextId = this.#ownWorld;
    if (contextId === undefined) return null;
    const { result } = await session.call("Runtime.evaluate", {
      expression: `heldFile(${number})`,
      contextId,
    });
    const { objectId } = result;
    if (!objectId) return null;
    const { path } = await session.call("DOM.getFileInfo", { objectId });
    await session.call("Runtime.releaseObject", { objectId });
    return path || null;
  }

  /** Whether the page may go: its scripts are asked, and the rules when they object. */
  async mayClose(): Promise<boolean> {
    return this.#isDestroyed || (await this.#leave());
  }

  /** Closes the page without asking anybody. */
  async destroy(): Promise<void> {
    if (this.#isDestroyed) return;
    this.#end();
    const target = await this.#target.promise.catch(() => undefined);
    if (target) await this.session.closeTarget(target.info.targetId);
  }

  async bringToFront(): Promise<void> {
    const { debugger: session } = await this.#target.promise;
    await session.call("Page.bringToFront");
  }

  /** Ends the page's process, also when the page is stuck. */
  async forceCrash(): Promise<void> {
    const { debugger: session } = await this.#target.promise;
    // A navigation that waits for the stuck page would keep it alive.
    session.call("Page.stopLoading").catch(() => {});
    session.call("Page.crash").catch(() => {}); // what has crashed does not answer
  }

  async #prepare(target: Target, scripts: PageScript[]) {
    const { debugger: session, info } = target;
    this.#mainFrame = info.targetId;
    this.#emptyDocument = info.url;
    this.#listen(session);
    await Promise.all([
      session.call("Page.enable"),
      session.call("Page.setLifecycleEventsEnabled", { enabled: true }),
      session.call("Runtime.enable"),
      session.call("Inspector.enable"),
      session.call("Runtime.addBinding", { name: TELL, executionContextName: WORLD }),
      session.call("Fetch.enable", {
        patterns: [{ urlPattern: "*", resourceType: "Document" }],
        handleAuthRequests: true,
      }),
      ...scripts.map(({ source, world }) =>
        session.call("Page.addScriptToEvaluateOnNewDocument", {
          // The empty document may come only now, and has no credentials for the proxy yet.
          source: `if (location.href !== ${JSON.stringify(info.url)}) {${source}}`,
          ...(world && { worldName: world }),
        }),
      ),
      watchHealth(this, target),
    ]);
    resume(target);
  }

  #listen(session: DebuggerSession) {
    session.ended.then(() => this.#end());
    session.on("Page.frameNavigated", ({ frame }) => this.#navigated(session, frame));
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      this.#frames.set(frameId, fromBrowserText(url));
      if (frameId === this.#mainFrame) this.emit("did-navigate-in-page", this.getURL());
    });
    session.on("Page.frameDetached", ({ frameId }) => this.#frames.delete(frameId));
    session.on("Page.domContentEventFired", () => this.emit("dom-ready"));
    session.on("Page.lifecycleEvent", ({ frameId, name }) => {
      const isPaint = name === "firstPaint" && frameId === this.#mainFrame;
      if (isPaint && this.getURL()) this.emit("first-paint");
    });
    session.on("Inspector.targetCrashed", () => this.#contexts.clear());

    for (const event of [
      "Page.frameScheduledNavigation",
      "Page.frameRequestedNavigation",
    ] as const) {
      session.on(event, ({ frameId, url, reason }) => {
        if (frameId === this.#mainFrame) this.#leaving = { url, isReload: reason === "reload" };
      });
    }
    session.on("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
      if (frameId !== this.#mainFrame) return;
      const isReload = navigationType.startsWith("reload");
      // The browser asks about a reload by the page's own script before this, and never after.
      const usersReload = { ignoreCache: navigationType === "reloadBypassingCache" };
      this.#leaving = { url, isReload, ...(isReload && { usersReload }) };
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId !== this.#mainFrame) return;
      this.#leaving = undefined;
      this.#document(this.#loader).resolve();
    });

    session.on("Runtime.executionContextCreated", ({ context }) => {
      this.#contexts.set(context.id, context);
    });
    session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
      this.#contexts.delete(executionContextId);
    });
    session.on("Runtime.executionContextsCleared", () => this.#contexts.clear());
    session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const frameId = this.#contexts.get(executionContextId)?.auxData?.frameId;
      if (name === TELL && frameId) this.#hear(JSON.parse(payload), frameId);
    });

    session.on("Page.javascriptDialogOpening", ({ type, frameId }) => {
      if (type !== "beforeunload") return;
      if (frameId === this.#mainFrame) this.#decide(session).catch(report);
      else session.call("Page.handleJavaScriptDialog", { accept: true }).catch(report);
    });
    session.on("Fetch.requestPaused", (event) => {
      this.#request(session, event).catch(report);
    });
    session.on("Fetch.authRequired", ({ requestId, authChallenge }) => {
      this.#authorize(session, requestId, authChallenge.source === "Proxy").catch(report);
    });
  }

  #navigated(session: DebuggerSession, frame: Protocol.Page.Frame) {
    if (frame.parentId) {
      this.#frames.set(frame.id, fromBrowserText(frame.url));
      return;
    }
    // The browser asks about leaving a document only after the user has done something in it.
    session.call("Runtime.evaluate", { expression: "0", userGesture: true }).catch(() => {});
    if (frame.url === this.#emptyDocument) return;
    this.#mainFrame = frame.id;
    this.#loader = frame.loaderId;
    for (const [loaderId, document] of this.#documents) {
      if (loaderId === frame.loaderId) continue;
      document.resolve();
      this.#documents.delete(loaderId);
    }
    this.#frames.clear();
    this.#frames.set(frame.id, fromBrowserText(frame.unreachableUrl ?? frame.url));
    this.#leaving = undefined;
    this.#mayLeaveNow = false;
    this.emit("did-navigate", this.getURL());
  }

  #hear(word: Word, frameId: string) {
    if ("leaving" in word) this.#objection.resolve(word.leaving);
    else if ("opens" in word) this.rules.wantsWindow(fromBrowserText(word.opens));
    else if ("leads" in word) Promise.resolve(this.rules.mayNavigate(word.leads)).catch(report);
    else
      this.emit(
        "word",
        word,
        frameOf(this.#frames, frameId, () => this.#mainFrame),
      );
  }

  get mainFrame(): Frame | null {
    return this.#isDestroyed ? null : frameOf(this.#frames, this.#mainFrame, () => this.#mainFrame);
  }

  /** The browser asks whether the page may be left, and shows its own question until it knows. */
  async #decide(session: DebuggerSession) {
    const leaving = this.#leaving;
    if (leaving && !this.#mayLeaveNow && !/^https?:/.test(leaving.url)) {
      this.#leaving = undefined;
      this.#objection = Promise.withResolvers();
      await session.call("Page.handleJavaScriptDialog", { accept: false });
      await this.rules.mayNavigate(fromBrowserText(leaving.url));
      return;
    }
    const objects = await Promise.race([this.#objection.promise, wait(STUCK_MS, false)]);
    this.#objection = Promise.withResolvers();
    const isFree = !objects && !leaving?.usersReload;
    const accept = this.#isDestroyed || (leaving !== undefined && (this.#mayLeaveNow || isFree));
    if (!accept) this.#leaving = undefined;
    await session.call("Page.handleJavaScriptDialog", { accept });
    if (this.#isDestroyed) return;
    if (!leaving) this.onCloseRequest();
    else if (accept) return;
    else if (leaving.usersReload) this.onReloadRequest(leaving.usersReload);
    else if (await this.rules.mayLeave()) {
      this.#mayLeaveNow = true;
      if (leaving.isReload) await session.call("Page.reload");
      else await session.call("Page.navigate", { url: leaving.url });
    }
  }

  /** This layer's world in the document that is shown, by the debugger's number. */
  get #ownWorld(): number | undefined {
    const isOwn = ({ name, auxData }: Protocol.Runtime.ExecutionContextDescription) =>
      name === WORLD && auxData?.frameId === this.#mainFrame;
    return [...this.#contexts.values()].find(isOwn)?.id;
  }

  async #leave(): Promise<boolean> {
    const { debugger: session } = await this.#target.promise;
    const contextId = this.#ownWorld;
    const asked = contextId
      ? session
          .call("Runtime.evaluate", { expression: "objects()", contextId })
          .then(({ result }) => result.value === true)
          .catch(() => false)
      : false;
    const objects = await Promise.race([asked, wait(STUCK_MS, false)]);
    this.#mayLeaveNow = !objects || (await this.rules.mayLeave());
    return this.#mayLeaveNow;
  }

  async #request(session: DebuggerSession, event: Protocol.Fetch.RequestPausedEvent) {
    const { requestId, request, frameId, redirectedRequestId } = event;
    const isOwn = this.#loading === request.url && !redirectedRequestId;
    const url = fromBrowserText(request.url + (request.urlFragment ?? ""));
    const mayGo = frameId !== this.#mainFrame || isOwn || (await this.rules.mayNavigate(url));
    if (frameId === this.#mainFrame) await this.session.permit(new URL(request.url).origin);
    if (mayGo) {
      await session.call("Fetch.continueRequest", { requestId });
    } else {
      this.#mayLeaveNow = false;
      await session.call("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    }
  }

  async #authorize(session: DebuggerSession, requestId: string, isProxy: boolean) {
    const { proxy } = await this.session.start();
    await session.call("Fetch.continueWithAuth", {
      requestId,
      authChallengeResponse: isProxy
        ? {
            response: "ProvideCredentials",
            username: proxy.username,
            password: proxy.password,
          }
        : { response: "Default" },
    });
  }

  /** A document by the browser's name for its load; settled when it has loaded or given way. */
  #document(loaderId: string): PromiseWithResolvers<void> {
    const document = this.#documents.get(loaderId) ?? Promise.withResolvers<void>();
    this.#documents.set(loaderId, document);
    return document;
  }

  #end() {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.#frames.clear();
    for (const document of this.#documents.values()) document.resolve();
    this.emit("destroyed");
  }
}

/** A document whose text stands in its address may lead to own addresses too. */
function toBrowserAddress(url: string): string {
  const [, head, text = ""] = /^(data:text\/html[^,]*,)(.*)$/s.exec(url) ?? [];
  if (!head) return toBrowserText(url);
  return head + encodeURIComponent(toBrowserText(decodeURIComponent(text)));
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

/** A page went away in the middle of an answer to its browser: nobody needs it any longer. */
function report(error: Error) {
  log.debug(error.message);
}

/** No switch keeps pages from opening windows, so each is stopped before its first request. */
function refuseWindows(session: Session) {
  if (withRefusedWindows.has(session)) return;
  withRefusedWindows.add(session);
  session.on("page", (target) => refuseWindow(session, target).catch(report));
}

async function refuseWindow(session: Session, target: Target) {
  const { info, debugger: own } = target;
  const opener = pages.all().find((page) => page.targetId === info.openerId);
  const asked = Promise.withResolvers<string>();
  own.on("Fetch.requestPaused", ({ requestId, request }) => {
    own.call("Fetch.failRequest", { requestId, errorReason: "Aborted" }).catch(() => {});
    asked.resolve(request.url);
  });
  await own.call("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
  resume(target);
  const url = await Promise.race([asked.promise, wait(NO_REQUEST_MS, "")]);
  if (url) opener?.rules.wantsWindow(fromBrowserText(url));
  await session.closeTarget(info.targetId);
}
