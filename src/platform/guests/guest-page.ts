import { randomUUID } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { type DebuggerConnection, noteGone } from "../browser/debugger-pipe.ts";
import { keepAwake } from "../browser/hidden-pages.ts";
import { ATTACHING } from "../browser/page-guard.ts";
import { pageSide } from "../browser/page-side.ts";
import { forgetConsole, Page, type PageScript, TELL, WORLD } from "../browser/pages.ts";
import type { TakeWindow } from "../browser/refused-windows.ts";
import { runApart } from "../browser/run-script.ts";
import type { Session } from "../browser/session.ts";
import { Window } from "../browser/windows.ts";
import type { Place, PointerLook, Word } from "../page-side/words.ts";

const COMES_UP_MS = 2000;

type Size = { width: number; height: number };
type Sources = { silence: string; document: string; windows: string };
/** The page wants files of the user's. */
type FileRequest = { isMulti: boolean; give(paths: string[]): Promise<unknown> };

/**
 * The browser's box for printing would wait where nobody sees it, and hold the page meanwhile. So would those for
 * passkeys and accounts elsewhere: without them, sites sign in by passwords and windows. Its newer boxes for files
 * are taken for cancelled at once: without them, sites save and ask for files as in all other browsers. A small
 * window that floats would bring up that of the pages which nobody shall see.
 */
const WITHOUT_BOXES = `window.print = () => {};
for (const box of ["PublicKeyCredential", "IdentityCredential", "showOpenFilePicker", "showSaveFilePicker",
  "showDirectoryPicker", "documentPictureInPicture"]) delete window[box];`;

/** What a page asks in a box of the browser's. A text can't be answered. */
export type PageQuestion = { message: string; isConfirm: boolean };

/** A page of an outside site that nobody sees or hears until a view shows it. */
export class GuestPage {
  readonly page: Page;
  /** Hears when the page opens a file chooser. */
  onFileRequest: (request: FileRequest) => void = () => {};
  /** Hears what the pointer looks like over the page. */
  onPointer: (look: PointerLook) => void = () => {};
  /** Hears whether input methods may write where the keyboard is in the page. */
  onWriting: (composes: boolean) => void = () => {};
  /** Hears where an input method writes in the page. */
  onComposed: (place: Place) => void = () => {};
  /** Hears that the user wants the page larger (1) or smaller (-1), or in its own size (0). */
  onZoom: (step: -1 | 0 | 1) => void = () => {};
  /** Hears that the user wants the menu of what edits a text. */
  onMenu: () => void = () => {};
  /** Hears that the page was up in a window for a moment, in whose size it is drawn since. */
  onPutAway: () => void = () => {};
  /** When its user last pressed something in its document; 0 before that. */
  usedAt = 0;
  /** Puts the page's questions to the user. Without it they are answered with no. */
  #answer: ((question: PageQuestion) => Promise<boolean>) | undefined;
  #scripts: PageScript[];
  /** The page itself, and the frames of other sites in it. */
  #parts = new Map<DebuggerConnection, Set<number>>();
  #hearing = randomUUID();
  #isHeard = false;
  readonly ready: Promise<void>;

  static async load(): Promise<Sources> {
    const [silence, document, windows] = await Promise.all([
      pageSide("silence"),
      pageSide("guest-document"),
      pageSide("guest-windows"),
    ]);
    return { silence, document, windows };
  }

  constructor(session: Session, sources: Sources, size: Size) {
    // In a block of its own no script of the page can read the name.
    const hearing = JSON.stringify({ event: this.#hearing });
    this.#scripts = [
      { source: `{ const hearing = ${hearing}; ${sources.silence} }` },
      { source: `globalThis.isHidden = true; ${sources.document}`, world: WORLD },
      { source: `${sources.windows} ${WITHOUT_BOXES}` },
    ];
    this.page = new Page({ session, hidden: size, scripts: this.#scripts });
    this.ready = this.#open();
    this.ready.catch(() => {});
  }

  async #open() {
    const { debugger: connection } = await this.page.open();
    connection.on("Page.javascriptDialogOpening", ({ type, message }) => {
      const answer = this.#answer;
      if (!answer || type === "beforeunload" || this.page.debugger.isAttended) return;
      const isConfirm = type === "confirm";
      const asked = type === "prompt" ? Promise.resolve(false) : answer({ message, isConfirm });
      asked
        .catch(() => false)
        .then((accept) => connection.call("Page.handleJavaScriptDialog", { accept }))
        .catch(noteGone);
    });
    this.page.on("did-navigate", () => {
      this.usedAt = 0;
    });
    // The browser's own question whether the page may be left brings its window up, too.
    connection.on("Page.javascriptDialogClosed", () => {
      const hidden = this.page.session.hideCarrier();
      hidden.then(() => this.onPutAway()).catch(noteGone);
    });
    await this.#meet(connection);
    // In front of its window a press would bring that up.
    await this.page.session.coverHidden();
  }

  askWith(answer: ((question: PageQuestion) => Promise<boolean>) | undefined) {
    this.#answer = answer;
    this.page.asksUser = answer !== undefined;
  }

  /** Frames of other sites have a connection of their own, and need all that the page has. */
  async #meet(part: DebuggerConnection) {
    const contexts = new Set<number>();
    this.#parts.set(part, contexts);
    part.ended.then(() => this.#parts.delete(part));
    part.on("Runtime.executionContextCreated", ({ context }) => {
      if (!context.auxData?.isDefault) return;
      contexts.add(context.id);
      if (this.#isHeard) this.#tellHeard(part, context.id);
    });
    part.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
      contexts.delete(executionContextId);
    });
    part.on("Runtime.executionContextsCleared", () => contexts.clear());
    part.on("Runtime.bindingCalled", ({ payload }) => {
      const word: Word = JSON.parse(payload);
      if ("cursor" in word) this.onPointer(word);
      else if ("composes" in word) this.onWriting(word.composes);
      else if ("composed" in word) this.onComposed(word.composed);
      else if ("zooms" in word) this.onZoom(word.zooms);
      else if ("wants" in word && word.wants === "edits") this.onMenu();
      else if ("landed" in word) this.#putAway().catch(noteGone);
    });
    part.on("Page.fileChooserOpened", (chooser) => this.#chooserOpened(part, chooser));
    part.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const child = part.child(sessionId);
      if (targetInfo.type === "iframe") this.#meetFrame(child).catch(noteGone);
      else child.call("Runtime.runIfWaitingForDebugger").catch(noteGone);
    });
    part.on("Target.detachedFromTarget", ({ sessionId }) => part.child(sessionId).end());
    await Promise.all([
      part.call("Page.setInterceptFileChooserDialog", { enabled: true }),
      part.call("Target.setAutoAttach", ATTACHING),
    ]);
  }

  async #meetFrame(frame: DebuggerConnection) {
    forgetConsole(frame);
    await Promise.all([
      frame.call("Page.enable"),
      frame.call("Runtime.enable"),
      frame.call("Runtime.addBinding", { name: TELL, executionContextName: WORLD }),
      ...this.#scripts.map(({ source, world }) =>
        frame.call("Page.addScriptToEvaluateOnNewDocument", {
          source,
          ...(world && { worldName: world }),
        }),
      ),
      this.#meet(frame),
    ]);
    await frame.call("Runtime.runIfWaitingForDebugger");
  }

  /**
   * The button that brings a floating video back to its page also brings up the window of that, a moment later.
   * So do links of other windows that lead the page on.
   */
  async #putAway() {
    for (const end = Date.now() + COMES_UP_MS; Date.now() < end; await wait(50)) {
      if (await this.page.session.hideCarrier()) return this.onPutAway();
    }
  }

  #chooserOpened(part: DebuggerConnection, chooser: Protocol.Page.FileChooserOpenedEvent) {
    const { backendNodeId, mode } = chooser;
    if (backendNodeId === undefined) return;
    const give = (files: string[]) => part.call("DOM.setFileInputFiles", { files, backendNodeId });
    this.onFileRequest({ isMulti: mode === "selectMultiple", give });
  }

  /** Runs a script that sees the page's document, and nothing that its own scripts changed. */
  async runApart(script: string): Promise<unknown> {
    const { debugger: connection } = await this.page.ready;
    return runApart(connection, this.page.targetId, script);
  }

  /** What the page shows now, as a PNG. It must be read meanwhile: asleep it may never give one. */
  async capture(): Promise<Buffer> {
    const { debugger: connection } = await this.page.ready;
    const { data } = await connection.call("Page.captureScreenshot", { format: "png" });
    return Buffer.from(data, "base64");
  }

  /** A page that nobody sees is hardly drawn. This keeps it awake until the job is done. */
  async read<T>(job: () => Promise<T>): Promise<T> {
    await this.page.ready;
    const { session, targetId } = this.page;
    const reader = await session.attach(targetId);
    keepAwake(reader);
    try {
      return await job();
    } finally {
      await session.detach(reader);
    }
  }

  get isHeard(): boolean {
    return this.#isHeard;
  }

  set isHeard(isHeard: boolean) {
    if (isHeard === this.#isHeard) return;
    this.#isHeard = isHeard;
    for (const [part, contexts] of this.#parts) {
      for (const context of contexts) this.#tellHeard(part, context);
    }
  }

  #tellHeard(part: DebuggerConnection, contextId: number) {
    const expression = `dispatchEvent(new Event("${this.#hearing}-${this.#isHeard}"))`;
    part.call("Runtime.evaluate", { expression, contextId }).catch(noteGone);
  }

  /** Gives what lets a window that the page opens stand as a window of the application. */
  popupOf(size: Size, opened: (window: Window) => void): TakeWindow {
    const { session } = this.page;
    return async (target) => {
      const { document: source, windows } = await GuestPage.load();
      const window = new Window({
        ...size,
        session,
        scripts: [{ source, world: WORLD }, { source: windows }],
        opened: target,
      });
      opened(window);
      const { root } = (await session.start()).browser;
      const { targetId } = target.info;
      const stopListening = root.on("Browser.downloadWillBegin", ({ frameId }) => {
        if (frameId !== targetId || window.page.getURL()) return;
        // It was only there for the file, and would stay empty.
        window.page.ready.then(() => window.destroy()).catch(noteGone);
      });
      const hide = () => this.#putAway().catch(noteGone);
      this.page.on("did-navigate", hide);
      window.once("closed", () => {
        stopListening();
        this.page.off("did-navigate", hide);
      });
      await window.page.ready;
      await session.coverHidden(); // the page made last is in front of those that nobody sees
    };
  }
}
