import { EventEmitter } from "node:events";
import { fromBrowserText, toBrowserText } from "../addresses.ts";
import { type DebuggerConnection, noteGone } from "./debugger-pipe.ts";
import { workUnseen } from "./hidden-pages.ts";
import type { NamedSession } from "./named-session.ts";
import { guardPart, type PageAnswer } from "./page-guard.ts";
import { LoadError } from "./page-navigation.ts";
import { pageSide } from "./page-side.ts";
import { runApart, runScript } from "./run-script.ts";
import { defaultSession, type Target } from "./session.ts";

/**
 * Whatever asks the user something would bring the page's window up. Scripts run in the page as if a user
 * had done it: by that it could also write to their clipboard, or show a window in front of all others. And
 * a service worker would go on when the page has closed.
 */
const UNATTENDED = `
window.open = window.prompt = () => null;
window.confirm = Document.prototype.execCommand = () => false;
window.alert = window.print = () => {};
delete HTMLVideoElement.prototype.requestPictureInPicture;
delete window.documentPictureInPicture;
delete Navigator.prototype.serviceWorker;
`;

/** What comes later than this is for something else than what the page shows: some wait so for news. */
const ON_ITS_WAY_MS = 5000;
const ASK_AGAIN_MS = 3000;

/** How large a page takes its window to be, and how many points of a picture each of its own has. */
export type Screen = { width: number; height: number; scale: number };

type Events = {
  /** Something that the page asked for was answered. */
  answer: [answer: PageAnswer];
  gone: [];
};

/**
 * A page of the open web that nobody sees or hears, in the application's own browser. It shares cookies
 * with the others of its session and reaches what that may, opens no windows and saves no files.
 */
export class SessionPage extends EventEmitter<Events> {
  #page: DebuggerConnection;
  #targetId: string;
  #emptyDocument: string;
  #session: NamedSession;
  #url = "";
  /** The document that was asked for last. */
  #asked = "";
  #fault = "";
  #isGone = false;
  /** When it asked for what hasn't come yet. */
  #awaited = new Map<string, number>();

  private constructor(session: NamedSession, { debugger: page, info }: Target) {
    super();
    this.#session = session;
    this.#page = page;
    this.#targetId = info.targetId;
    this.#emptyDocument = info.url;
  }

  static async open(session: NamedSession, screen: Screen): Promise<SessionPage> {
    const target = await session.openContext().openPage();
    const page = new SessionPage(session, target);
    try {
      await page.#prepare(screen);
    } catch (error) {
      void page.close();
      throw error;
    }
    return page;
  }

  get isGone(): boolean {
    return this.#isGone;
  }

  /** Empty before the first load. */
  getURL(): string {
    return this.#url;
  }

  /**
   * The browser's code for why it shows a page of its own instead, empty when it doesn't. A page that has
   * loaded may lead on by itself to where there is none.
   */
  get fault(): string {
    return this.#fault;
  }

  /** Whether pictures or answers are on their way that its scripts may have asked for before a time. */
  isWaiting(before = performance.now()): boolean {
    const since = performance.now() - ON_ITS_WAY_MS;
    return this.#awaited.values().some((asked) => asked > since && asked <= before);
  }

  /** Settles when the document and all that belongs to it have been read. */
  async load(url: string): Promise<void> {
    const loaded = Promise.withResolvers<void>();
    let hasBegun = false; // the document before it may still be loading
    const stopListening = [
      this.#page.on("Page.frameNavigated", ({ frame }) => {
        hasBegun ||= !frame.parentId && frame.url !== this.#emptyDocument;
      }),
      this.#page.on("Page.loadEventFired", () => hasBegun && loaded.resolve()),
    ];
    this.#page.ended.then(() => loaded.reject(new LoadError("ERR_ABORTED", url)));
    loaded.promise.catch(() => {});
    try {
      const answer = await this.#page.call("Page.navigate", { url: toBrowserText(url) });
      const { errorText, loaderId } = answer;
      if (errorText) throw new LoadError(this.#faultOf(errorText), url);
      if (loaderId) await loaded.promise;
    } finally {
      for (const stop of stopListening) stop();
    }
  }

  /** What the session's guard refuses looks to the browser like a site that is down. */
  #faultOf(errorText: string): string {
    const isRefused = this.#session.hasRefused(this.#asked);
    return isRefused ? "ERR_BLOCKED_BY_CLIENT" : errorText.replace("net::", "");
  }

  /** Runs a script in the page, as if a user had done it, and gives its plain result. */
  run(script: string): Promise<unknown> {
    return runScript(this.#page, script);
  }

  /** The same in a world of its own. */
  runApart(script: string): Promise<unknown> {
    return runApart(this.#page, this.#targetId, script);
  }

  /** What it calls itself to sites from its next load on. */
  async setUserAgent(userAgent: string) {
    await this.#page.call("Emulation.setUserAgentOverride", { userAgent });
  }

  async setScreen({ width, height, scale }: Screen) {
    const metrics = { width, height, deviceScaleFactor: scale, mobile: false };
    await this.#page.call("Emulation.setDeviceMetricsOverride", metrics);
  }

  /** What its window shows now, as a PNG. */
  async capture(): Promise<Buffer> {
    const how = { format: "png", optimizeForSpeed: true } as const;
    // Of a document that goes in the middle of it, the browser may never give a picture.
    const left = Promise.withResolvers<never>();
    left.promise.catch(() => {});
    const stopListening = this.#page.on("Page.frameNavigated", ({ frame }) => {
      if (!frame.parentId) left.reject(new Error("the page navigated or closed"));
    });
    const ask = () => this.#page.call("Page.captureScreenshot", how);
    // Now and then, on a busy computer, one only comes as the next one is asked for. More would hold up a large one.
    const askingAgain = setTimeout(() => ask().catch(noteGone), ASK_AGAIN_MS);
    try {
      const { data } = await Promise.race([ask(), left.promise]);
      return Buffer.from(data, "base64");
    } finally {
      clearTimeout(askingAgain);
      stopListening();
    }
  }

  async close() {
    this.#end();
    await defaultSession.closeTarget(this.#targetId);
  }

  #end() {
    if (this.#isGone) return;
    this.#isGone = true;
    this.emit("gone");
  }

  async #prepare(screen: Screen) {
    const page = this.#page;
    page.ended.then(() => this.#end());
    page.on("Inspector.targetCrashed", () => void this.close());
    let failed = "ERR_FAILED";
    page.on("Network.loadingFailed", ({ type, errorText }) => {
      if (type === "Document") failed = errorText;
    });
    page.on("Network.requestWillBeSent", ({ requestId, type = "Other" }) => {
      if (["Fetch", "XHR", "Image"].includes(type)) this.#awaited.set(requestId, performance.now());
    });
    page.on("Network.loadingFinished", ({ requestId }) => this.#awaited.delete(requestId));
    page.on("Network.loadingFailed", ({ requestId }) => this.#awaited.delete(requestId));
    page.on("Page.frameNavigated", ({ frame }) => {
      if (frame.parentId || frame.url === this.#emptyDocument) return;
      this.#url = fromBrowserText(frame.unreachableUrl ?? frame.url);
      this.#fault = frame.unreachableUrl ? this.#faultOf(failed) : "";
    });
    page.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === this.#targetId) this.#url = fromBrowserText(url);
    });
    page.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type !== "beforeunload") return;
      page.call("Page.handleJavaScriptDialog", { accept: true }).catch(noteGone);
    });
    page.on("Page.screencastFrame", ({ sessionId }) => {
      page.call("Page.screencastFrameAck", { sessionId }).catch(noteGone);
    });
    const { browser } = await defaultSession.start();
    const scripts = UNATTENDED + (await pageSide("silence"));
    await Promise.all([
      page.call("Page.enable"),
      page.call("Inspector.enable"),
      page.call("Emulation.setScrollbarsHidden", { hidden: true }),
      workUnseen(page, screen),
      // Without somebody who looks on, a page that nobody sees gives no pictures.
      page.call("Page.startScreencast", {
        format: "jpeg",
        quality: 1,
        maxWidth: 16,
        maxHeight: 16,
      }),
      guardPart(page, {
        session: this.#session,
        proxy: await this.#session.network(),
        connection: browser.connection,
        mayBecome: ({ request, resourceType, frameId }) => {
          if (resourceType === "Document" && frameId === this.#targetId) this.#asked = request.url;
          return true;
        },
        answered: (answer) => this.emit("answer", answer),
        scripts,
        close: () => void this.close(),
      }),
    ]);
  }
}
