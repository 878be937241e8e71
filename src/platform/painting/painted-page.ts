import { EventEmitter } from "node:events";
import type { Protocol } from "devtools-protocol";
import { fromBrowserText, ownHostEnds, toBrowserText } from "../addresses.ts";
import { type DebuggerConnection, noteGone } from "../browser/debugger-pipe.ts";
import type { NamedSession } from "../browser/named-session.ts";
import { ATTACHING, guardPart } from "../browser/page-guard.ts";
import { LoadError } from "../browser/page-navigation.ts";
import { logIn } from "../browser/proxy-login.ts";
import { refuseWindow } from "../browser/refused-windows.ts";
import { runScript } from "../browser/run-script.ts";
import { PERMISSIONS } from "../browser/session.ts";
import { deadline, TimedOut } from "../deadline.ts";
import type { Proxy } from "../proxy/proxy.ts";
import { FrameClock, type PictureFile } from "./frame-clock.ts";
import { type PaintProgram, startPaintProgram } from "./paint-program.ts";
import { type CapturedImage, decodePicture, type Rect } from "./picture.ts";

type Size = { width: number; height: number };
type Options = Size & {
  background?: Protocol.DOM.RGBA;
  signal?: AbortSignal;
  /** Whether no picture moves by itself, wherever it is, nor an SVG's animation at all. */
  isStill?: boolean;
  /** Runs in it before its own scripts. */
  script?: string;
};
type Events = {
  /** Its document has been read. */
  "dom-ready": [];
  /** An error that the page or the browser wrote to its console. */
  "console-error": [text: string];
  /** It has ended. Of one that got stuck, only those hear who wait for it. */
  gone: [];
};

const STILL = "--blink-settings=imageAnimationPolicy=2";

/**
 * A GIF that moves on just as its page is pictured would hold that up for good, so GIFs stand still: those
 * that a style reaches. What shows outside the page's own picture may hold it up, too.
 */
const BEFORE_ITS_SCRIPTS = `{
  const still = new CSSStyleSheet();
  still.replaceSync("* { image-animation: stopped !important }");
  document.adoptedStyleSheets.push(still);
  window.open = () => null;
  const nothing = async () => {};
  Element.prototype.requestFullscreen = Element.prototype.webkitRequestFullscreen = nothing;
  Element.prototype.requestPointerLock = nothing;
  HTMLInputElement.prototype.showPicker = HTMLSelectElement.prototype.showPicker = () => {};
}`;

/**
 * A page that nobody sees, drawn frame by frame and only when asked. It has a browser process of its
 * own: two pages of one may not be drawn at the same time.
 */
export class PaintedPage extends EventEmitter<Events> {
  #session: NamedSession;
  #program: PaintProgram;
  #proxy: Proxy;
  #page: DebuggerConnection;
  #targetId: string;
  #clock: FrameClock;
  #loading = "";
  #isGone = false;

  private constructor(
    session: NamedSession,
    program: PaintProgram,
    proxy: Proxy,
    { page, targetId }: { page: DebuggerConnection; targetId: string },
  ) {
    super();
    this.#session = session;
    this.#program = program;
    this.#proxy = proxy;
    this.#page = page;
    this.#targetId = targetId;
    this.#clock = new FrameClock(page, program);
  }

  /**
   * `background` is what shows where the page paints nothing; without one, it stays transparent. The
   * signal ends the page whenever it comes.
   */
  static async open(session: NamedSession, options: Options): Promise<PaintedPage> {
    const { width, height, signal, isStill } = options;
    const proxy = await session.network();
    signal?.throwIfAborted();
    await using steps = new AsyncDisposableStack();
    const program = await startPaintProgram([...proxy.switches, ...(isStill ? [STILL] : [])]);
    steps.defer(() => program.close());
    signal?.throwIfAborted();
    signal?.addEventListener("abort", () => void program.close());
    const { root } = program;
    const first = proxy.admit(`window${ownHostEnds()[0]}`, "<!doctype html><body>");
    const { targetId } = await root.call("Target.createTarget", {
      url: "about:blank",
      width,
      height,
      ...(program.isTold ? { enableBeginFrameControl: true } : { newWindow: true }),
    });
    const attached = await root.call("Target.attachToTarget", { targetId, flatten: true });
    const page = program.connection(attached.sessionId);
    const painted = new PaintedPage(session, program, proxy, { page, targetId });
    await painted.#clock.during(painted.#prepare(first, options));
    steps.move();
    program.ended.then(() => painted.#gone());
    return painted;
  }

  get isGone(): boolean {
    return this.#isGone;
  }

  async load(url: string): Promise<void> {
    const address = toBrowserText(url);
    const loaded = Promise.withResolvers<void>();
    let hasBegun = false; // the document before it may still be loading
    const stopListening = [
      this.#page.on("Page.frameNavigated", ({ frame }) => {
        hasBegun ||= !frame.parentId;
      }),
      this.#page.on("Page.loadEventFired", () => hasBegun && loaded.resolve()),
    ];
    this.#page.ended.then(() => loaded.reject(new LoadError("ERR_ABORTED", url)));
    this.#loading = address.split("#", 1)[0] ?? "";
    try {
      const navigated = this.#page.call("Page.navigate", { url: address });
      const { errorText } = await this.#clock.during(navigated);
      if (errorText) throw new LoadError(errorText.replace("net::", ""), url);
      await this.#clock.during(loaded.promise);
    } finally {
      loaded.promise.catch(() => {});
      for (const stop of stopListening) stop();
      this.#loading = ""; // it may not load itself anew
    }
  }

  /** Runs a script in the page, whose animations go on meanwhile, and gives its plain result. */
  run(script: string): Promise<unknown> {
    return this.#clock.during(runScript(this.#page, script));
  }

  /**
   * Makes a part of the page fill the pictures, at their new size. The page itself doesn't notice but
   * for its `layout`, the size that it believes its window to have.
   */
  async show(part: Rect, { layout, picture }: { layout: Size; picture: Size }) {
    const scale = Math.max(picture.width / part.width, picture.height / part.height);
    const fixed = { deviceScaleFactor: 1, mobile: false };
    const resize = (metrics: Protocol.Emulation.SetDeviceMetricsOverrideRequest) =>
      this.#clock.during(this.#page.call("Emulation.setDeviceMetricsOverride", metrics));
    if (!this.#program.isTold) {
      this.#clock.part = { ...part, scale };
      return resize({ ...layout, ...fixed });
    }
    await resize({ ...picture, ...fixed });
    await this.#clock.picture(); // only what has been drawn once has the size
    await resize({ ...layout, ...fixed, viewport: { ...part, scale } });
  }

  /** The page as it stands now. */
  async capture(): Promise<CapturedImage> {
    return decodePicture(await this.#clock.picture());
  }

  /** The same as a file, as the browser makes it. */
  picture(as: PictureFile): Promise<Buffer> {
    return this.#clock.picture(as);
  }

  /**
   * Waits for a picture of it. Rarely a browser never gets there, and a new one does: unless it is the
   * last, the page ends then as one that got stuck.
   */
  async inTime<T>(
    picture: Promise<T>,
    { waitMs, tooLate, isLast }: { waitMs: number; tooLate: string; isLast: boolean },
  ): Promise<T> {
    const pictured = () => deadline(picture, waitMs, tooLate);
    if (isLast) return pictured();
    return pictured().catch(async (error) => {
      if (error instanceof TimedOut) await this.#clock.giveUp();
      return pictured();
    });
  }

  async clearCache() {
    await this.#page.call("Network.clearBrowserCache");
  }

  /** Ends it at once. */
  async close() {
    this.#gone();
    await this.#program.close();
  }

  #gone() {
    if (this.#isGone) return;
    this.#isGone = true;
    if (!this.#clock.isStuck) this.emit("gone");
  }

  async #prepare(first: string, { width, height, background, script = "" }: Options) {
    const page = this.#page;
    await page.call("Page.navigate", { url: first });
    await logIn(page, first, this.#proxy);
    page.on("Page.domContentEventFired", () => this.emit("dom-ready"));
    page.on("Inspector.targetCrashed", () => void this.close());
    page.on("Page.javascriptDialogOpening", ({ type }) => {
      const answer = { accept: type === "beforeunload" };
      page.call("Page.handleJavaScriptDialog", answer).catch(noteGone);
    });
    this.#hearErrors();
    this.#watchOthers();
    await this.#refuseAll();
    const source = `${BEFORE_ITS_SCRIPTS} if (window === top) {\n${script}\n}`;
    const metrics = { width, height, deviceScaleFactor: 1, mobile: false };
    const color = background ?? { r: 0, g: 0, b: 0, a: 0 };
    await Promise.all([
      this.#guard(page),
      page.call("Page.enable"),
      page.call("Runtime.enable"),
      page.call("Log.enable"),
      page.call("Inspector.enable"),
      page.call("Page.addScriptToEvaluateOnNewDocument", { source }),
      page.call("Emulation.setDefaultBackgroundColorOverride", { color }),
      // A window of the usual browser has bars above its page.
      this.#program.isTold || page.call("Emulation.setDeviceMetricsOverride", metrics),
    ]);
  }

  /** Nobody could be asked for anything, or find what it saves. */
  async #refuseAll() {
    const { root } = this.#program;
    const refusals = Object.keys(PERMISSIONS).map((name) =>
      root.call("Browser.setPermission", { permission: { name }, setting: "denied" }),
    );
    await Promise.all(refusals.map((refused) => refused.catch(noteGone)));
    await root.call("Browser.setDownloadBehavior", { behavior: "deny" });
  }

  #hearErrors() {
    const page = this.#page;
    page.on("Runtime.consoleAPICalled", ({ type, args }) => {
      if (type !== "error" && type !== "assert") return;
      const texts = args.map(({ value, description }) => description ?? String(value));
      this.emit("console-error", texts.join(" "));
    });
    page.on("Runtime.exceptionThrown", ({ exceptionDetails: { text, exception } }) => {
      const thrown = exception?.description?.split("\n", 1)[0] ?? exception?.value ?? "";
      this.emit("console-error", `${text} ${thrown}`.trim());
    });
    page.on("Log.entryAdded", ({ entry: { level, source, text } }) => {
      // A picture or font that doesn't load is the page's to do without.
      if (level !== "error" || source === "network") return;
      this.emit("console-error", fromBrowserText(text));
    });
  }

  /** Windows that the page opens get no further than their first request. */
  #watchOthers() {
    const { root, connection } = this.#program;
    const closeTarget = async (targetId: string) => {
      await root.call("Target.closeTarget", { targetId }).catch(noteGone);
    };
    root.on("Target.attachedToTarget", ({ sessionId, targetInfo, waitingForDebugger }) => {
      const { targetId } = targetInfo;
      if (targetId === this.#targetId) return;
      const target = {
        info: targetInfo,
        debugger: connection(sessionId),
        isHeld: waitingForDebugger,
      };
      if (targetInfo.type === "page") {
        refuseWindow({ closeTarget }, target, () => undefined).catch(noteGone);
      } else this.#guard(target.debugger).catch(noteGone);
    });
    root.call("Target.setAutoAttach", ATTACHING).catch(noteGone);
  }

  #guard(part: DebuggerConnection): Promise<void> {
    return guardPart(part, {
      session: this.#session,
      proxy: this.#proxy,
      connection: this.#program.connection,
      // It stays where it was led to.
      mayBecome: ({ request, redirectedRequestId, frameId, resourceType }) =>
        resourceType !== "Document" ||
        frameId !== this.#targetId ||
        request.url === this.#loading ||
        redirectedRequestId !== undefined,
      close: () => void this.close(),
    });
  }
}
