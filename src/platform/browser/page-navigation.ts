import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { fromBrowserText, toBrowserText } from "../addresses.ts";
import { type DebuggerConnection, noteGone } from "./debugger-pipe.ts";
import type { Page } from "./pages.ts";
import { untilThere } from "./until-answered.ts";

/** A page that is known to be stuck is hardly waited for when it is asked whether it objects to being left. */
const STUCK_MS = 1000;

/**
 * The browser cuts its connections when the computer's network changes or wakes up, and now and then as
 * it starts: those to this application too, which can be reached all the same. The proxy between them
 * may have to be started again.
 */
const CUT_OFF =
  /ERR_(NETWORK_CHANGED|NETWORK_IO_SUSPENDED|CERT_(VERIFIER|DATABASE)_CHANGED|PROXY_CONNECTION_FAILED)$/;
/** A network may change for half a minute before it stays. */
export const TRIES = 15;

export const isCutOff = (fault = "") => CUT_OFF.test(fault);
export const beforeNextTry = (tries: number) => wait(200 * tries);

export type ReloadOptions = { ignoreCache?: boolean };

/** A page did not load. Its code, such as "ERR_ABORTED", stands in the message too. */
export class LoadError extends Error {
  readonly code: string;
  constructor(code: string, url: string) {
    super(`${code} loading ${url.split(/[?#]/, 1)[0]?.slice(0, 200)}`);
    this.code = code;
  }
}

/** How a page leaves one document for another, as far as its scripts and its rules let it. */
export class PageNavigation {
  #page: Page;
  #opened: () => Promise<DebuggerConnection>;
  #ownWorld: () => number | undefined;
  /** An address that the application itself loads, which needs no leave of the rules. */
  #loading = "";
  /** What the page is to show once its window is there. */
  #first = "";
  /** Where the window begins. */
  #emptyDocument = "";
  #beginsAgain = false;
  /** When the first document is all that the page can go back to. */
  #begun: Promise<void> | undefined;
  #loader = "";
  #documents = new Map<string, PromiseWithResolvers<void>>();
  /** A navigation that has begun and may still be stopped by the document that it leaves. */
  #leaving: { url: string; isReload: boolean; usersReload?: ReloadOptions } | undefined;
  #objection = Promise.withResolvers<boolean>();
  #mayLeaveNow = false;
  #isStuck = false;
  /** Its scripts wait for the user's answer to a question of theirs. */
  #isAsking = false;
  /** The application loads a document, again and again while the browser cuts it off. */
  isTrying = false;

  constructor(
    page: Page,
    needs: {
      connection(): Promise<DebuggerConnection>;
      /** This layer's world in the document that is shown, by the debugger's number. */
      ownWorld(): number | undefined;
    },
  ) {
    this.#page = page;
    this.#opened = needs.connection;
    this.#ownWorld = needs.ownWorld;
    page.on("unresponsive", () => {
      this.#isStuck = true;
    });
    page.on("responsive", () => {
      this.#isStuck = false;
    });
  }

  async load(url: string): Promise<void> {
    if (!(await this.leave())) throw new LoadError("ERR_ABORTED", url);
    await this.#go(url);
  }

  async #go(url: string) {
    const connection = await this.#opened();
    const address = toBrowserAddress(url);
    if (!this.#page.getURL()) this.#first = url;
    this.#loading = address.split("#", 1)[0] ?? "";
    const { errorText, loaderId } = await this.#try(connection, address);
    if (errorText) throw new LoadError(errorText.replace("net::", ""), url);
    if (loaderId) await this.#document(loaderId).promise;
    await this.#begun;
    if (this.#page.isDestroyed) throw new LoadError("ERR_ABORTED", url);
  }

  async #try(connection: DebuggerConnection, url: string) {
    const loading = this.#loading;
    this.isTrying = true;
    try {
      for (let tries = 1; ; tries++) {
        const answer = await connection.call("Page.navigate", { url });
        const isOver = !isCutOff(answer.errorText) || tries === TRIES;
        if (!isOver) await beforeNextTry(tries);
        if (isOver || this.#loading !== loading) return answer;
      }
    } finally {
      this.isTrying = false;
    }
  }

  /** Says whether the document was left for it. */
  async reload(options: ReloadOptions): Promise<boolean> {
    const connection = await this.#opened();
    if (!(await this.leave())) return false;
    const url = this.#page.getURL();
    if (url) this.#loading = toBrowserText(url).split("#", 1)[0] ?? "";
    await connection.call("Page.reload", options);
    return true;
  }

  /** Whether the document's scripts would rather keep it, as they do with what isn't saved yet. */
  async objects(): Promise<boolean> {
    const connection = await this.#opened();
    const contextId = this.#ownWorld();
    const asked = contextId
      ? connection
          .call("Runtime.evaluate", { expression: "objects()", contextId })
          .then(({ result }) => result.value === true || this.#page.holdsMore())
          .catch(() => false)
      : false;
    // One that is only busy may have something to lose.
    const patienceMs = this.#isStuck ? 0 : this.#page.patienceMs;
    return Promise.race([asked, wait(Math.max(patienceMs, STUCK_MS), false, { ref: false })]);
  }

  /** Whether the document may go: its scripts are asked, and the rules when they object. */
  async leave(): Promise<boolean> {
    const connection = await this.#opened();
    // Until then they can't say whether they object.
    if (this.#isAsking)
      await connection.call("Page.handleJavaScriptDialog", { accept: false }).catch(noteGone);
    this.#mayLeaveNow = !(await this.objects()) || (await this.#page.rules.mayLeave());
    return this.#mayLeaveNow;
  }

  /** The document's answer to the browser's question whether it may be left. */
  answered(objects: boolean) {
    this.#objection.resolve(objects);
  }

  /** The window's empty document is there. Loading it again has stopped what was to follow it. */
  began() {
    if (this.#beginsAgain && this.#first) this.#go(this.#first).catch(noteGone);
    this.#beginsAgain = false;
  }

  /** A new document is there. One that needed no request has not been judged yet. */
  arrived({ loaderId, url, unreachableUrl }: Protocol.Page.Frame) {
    if (!this.#loader) this.#begun = this.#forgetEmpty().catch(noteGone);
    const isJudged = /^https?:/.test(url) || unreachableUrl !== undefined;
    if (!isJudged && url !== this.#loading) this.#judge(url, loaderId).catch(noteGone);
    this.#loader = loaderId;
    for (const [id, document] of this.#documents) {
      if (id === loaderId) continue;
      document.resolve();
      this.#documents.delete(id);
    }
    this.#leaving = undefined;
    this.#mayLeaveNow = false;
  }

  /** What the window began with is no place to go back to, whatever came first. */
  async #forgetEmpty() {
    const connection = await this.#opened();
    await untilThere(() => connection.call("Page.resetNavigationHistory"));
  }

  async #judge(url: string, loaderId: string) {
    if (await this.#page.rules.mayNavigate(fromBrowserText(url))) return;
    const connection = await this.#opened();
    const history = () => connection.call("Page.getNavigationHistory");
    const { currentIndex, entries } = await history().catch(async () => {
      await this.#document(loaderId).promise; // the browser was still changing over to it
      return history();
    });
    const before = entries[currentIndex - 1];
    if (!before) return;
    this.#loading = before.url.split("#", 1)[0] ?? "";
    this.#mayLeaveNow = true;
    await connection.call("Page.navigateToHistoryEntry", { entryId: before.id });
  }

  /** No document comes any more. */
  end() {
    for (const document of this.#documents.values()) document.resolve();
  }

  listen(connection: DebuggerConnection, emptyDocument: string) {
    this.#emptyDocument = emptyDocument;
    const isMain = (frameId: string) => frameId === this.#page.targetId;
    for (const event of [
      "Page.frameScheduledNavigation",
      "Page.frameRequestedNavigation",
    ] as const) {
      connection.on(event, ({ frameId, url, reason }) => {
        if (isMain(frameId)) this.#leaving = { url, isReload: reason === "reload" };
      });
    }
    connection.on("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
      if (!isMain(frameId)) return;
      const isReload = navigationType.startsWith("reload");
      if (isReload && url === this.#emptyDocument) this.#beginsAgain = true;
      // The browser asks about a reload by the page's own script before this, and never after.
      const usersReload = { ignoreCache: navigationType === "reloadBypassingCache" };
      this.#leaving = { url, isReload, ...(isReload && { usersReload }) };
    });
    connection.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (!isMain(frameId)) return;
      this.#leaving = undefined;
      this.#document(this.#loader).resolve();
    });

    connection.on("Page.javascriptDialogOpening", (dialog) => {
      this.#isAsking = dialog.type !== "beforeunload";
      if (this.#isAsking) return;
      if (isMain(dialog.frameId)) this.#decide(connection, dialog).catch(noteGone);
      else if (!this.#page.debugger.leaveTo(dialog))
        connection.call("Page.handleJavaScriptDialog", { accept: true }).catch(noteGone);
    });
    connection.on("Page.javascriptDialogClosed", ({ result }) => {
      this.#isAsking = false;
      if (!result) this.#leaving = undefined;
    });
    connection.on("Fetch.requestPaused", (event) => {
      this.#request(connection, event).catch(noteGone);
    });
    connection.on("Fetch.authRequired", ({ requestId, authChallenge }) => {
      this.#authorize(connection, requestId, authChallenge.source === "Proxy").catch(noteGone);
    });
  }

  /** The browser asks whether the page may be left, and shows its own question until it knows. */
  async #decide(
    connection: DebuggerConnection,
    dialog: Protocol.Page.JavascriptDialogOpeningEvent,
  ) {
    const page = this.#page;
    const leaving = this.#leaving;
    if (leaving && !this.#mayLeaveNow && !leaving.isReload) {
      const mayGo = await page.rules.mayNavigate(fromBrowserText(leaving.url));
      // What needs no request belongs to another program, or to nobody.
      if (!mayGo || !/^(https?:|about:blank$)/.test(leaving.url)) {
        this.#leaving = undefined;
        this.#objection = Promise.withResolvers();
        await connection.call("Page.handleJavaScriptDialog", { accept: false });
        return;
      }
      this.#loading = leaving.url.split("#", 1)[0] ?? "";
    }
    const objects = await Promise.race([this.#objection.promise, wait(STUCK_MS, false)]);
    this.#objection = Promise.withResolvers();
    if (objects && leaving && !this.#mayLeaveNow && this.#page.debugger.leaveTo(dialog)) return;
    const isFree = !objects && !leaving?.usersReload;
    const accept = page.isDestroyed || (leaving !== undefined && (this.#mayLeaveNow || isFree));
    if (!accept) this.#leaving = undefined;
    await connection.call("Page.handleJavaScriptDialog", { accept });
    if (page.isDestroyed) return;
    if (!leaving) page.onCloseRequest();
    else if (accept) return;
    else if (leaving.usersReload) page.onReloadRequest(leaving.usersReload);
    else if (await page.rules.mayLeave()) {
      this.#mayLeaveNow = true;
      if (leaving.isReload) await connection.call("Page.reload");
      else await connection.call("Page.navigate", { url: leaving.url });
    }
  }

  async #request(connection: DebuggerConnection, event: Protocol.Fetch.RequestPausedEvent) {
    const { requestId, request, frameId, redirectedRequestId } = event;
    const { session, targetId: mainFrame, rules } = this.#page;
    const isOwn =
      [this.#loading, this.#emptyDocument].includes(request.url) && !redirectedRequestId;
    const url = fromBrowserText(request.url + (request.urlFragment ?? ""));
    const mayGo = frameId !== mainFrame || isOwn || (await rules.mayNavigate(url));
    if (frameId === mainFrame)
      await Promise.all([session.permit(new URL(request.url).origin), session.giveCookies()]);
    if (mayGo) {
      await connection.call("Fetch.continueRequest", { requestId });
    } else {
      this.#mayLeaveNow = false;
      await connection.call("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    }
  }

  async #authorize(connection: DebuggerConnection, requestId: string, isProxy: boolean) {
    const { proxy } = await this.#page.session.start();
    await connection.call("Fetch.continueWithAuth", {
      requestId,
      authChallengeResponse: isProxy
        ? {
            response: "ProvideCredentials",
            username: proxy.username,
            password: proxy.password,
          }
        : // The browser's own question would stand where nobody sees it, and the page would stay empty.
          { response: this.#page.isHidden ? "CancelAuth" : "Default" },
    });
  }

  /** A document by the browser's name for its load; settled when it has loaded or given way. */
  #document(loaderId: string): PromiseWithResolvers<void> {
    const document = this.#documents.get(loaderId) ?? Promise.withResolvers<void>();
    this.#documents.set(loaderId, document);
    return document;
  }
}

/** A document whose text stands in its address may lead to own addresses too. */
function toBrowserAddress(url: string): string {
  const [, head, text = ""] = /^(data:text\/html[^,]*,)(.*)$/s.exec(url) ?? [];
  if (!head) return toBrowserText(url);
  return head + encodeURIComponent(toBrowserText(decodeURIComponent(text)));
}
