import { EventEmitter } from "node:events";
import type { Protocol } from "devtools-protocol";
import { type Commands, type DebuggerConnection, noteGone } from "./debugger-pipe.ts";
import { keepAwake } from "./hidden-pages.ts";
import type { Session } from "./session.ts";

/** A page that hasn't been driven for so long may fall asleep: who is done with it often stays attached. */
const REST_AFTER_MS = 30_000;

type Events = {
  /** What the browser tells of the page, or of a frame or worker inside it: that one has a session. */
  event: [method: string, params: unknown, childSession: string | undefined];
  /** The attachment has ended, with the browser's reason if it gave one. */
  detached: [reason: string];
};

/**
 * The debugger of one page for the application's own use, apart from this layer's connection.
 * There is one attachment: who finds it made may use it, and leaves it alone.
 */
export class PageDebugger extends EventEmitter<Events> {
  #needs: { session: Session; targetId(): Promise<string>; isHidden: boolean };
  #attached?: Promise<DebuggerConnection>;
  #children = new Map<string, DebuggerConnection>();
  /** The browser's downloads are ruled by what was said here. */
  #hasDownloads = false;
  /** Runs while the page is kept awake. */
  #resting: NodeJS.Timeout | undefined;

  constructor(needs: { session: Session; targetId(): Promise<string>; isHidden: boolean }) {
    super();
    this.#needs = needs;
  }

  get isAttached(): boolean {
    return this.#attached !== undefined;
  }

  /** Somebody hears the page's dialogs here, and answers them. */
  get isAttended(): boolean {
    return this.isAttached && this.listenerCount("event") > 0;
  }

  async attach(): Promise<void> {
    if (this.#attached) throw new Error("the page's debugger is attached already");
    const attached = this.#open();
    this.#attached = attached;
    attached.catch(() => {
      if (this.#attached === attached) this.#attached = undefined;
    });
    await attached;
  }

  async #open(): Promise<DebuggerConnection> {
    const { session, targetId, isHidden } = this.#needs;
    const id = await targetId();
    if (isHidden) await session.coverHidden();
    const connection = await session.attach(id);
    let reason = "";
    connection.on("Inspector.detached", (told) => {
      reason = told.reason;
    });
    connection.ended.then(() => this.#end(connection, reason));
    this.#listen(connection);
    this.#wake(connection);
    return connection;
  }

  #wake(connection: DebuggerConnection) {
    if (!this.#needs.isHidden) return;
    if (!this.#resting) keepAwake(connection);
    clearTimeout(this.#resting);
    this.#resting = setTimeout(() => {
      this.#resting = undefined;
      connection.call("Page.stopScreencast").catch(noteGone);
    }, REST_AFTER_MS).unref();
  }

  #listen(connection: DebuggerConnection, childSession?: string) {
    connection.onEvery((method, params) => {
      if (method === "Target.attachedToTarget") {
        const { sessionId } = params as Protocol.Target.AttachedToTargetEvent;
        const child = connection.child(sessionId);
        this.#children.set(sessionId, child);
        this.#listen(child, sessionId);
      }
      // Every document is made to object to being left. `leaveTo` tells of those that really do.
      const { type } = (params ?? {}) as { type?: string };
      if (method === "Page.javascriptDialogOpening" && type === "beforeunload") return;
      this.emit("event", method, params, childSession);
      if (method === "Target.detachedFromTarget") {
        const { sessionId } = params as Protocol.Target.DetachedFromTargetEvent;
        this.#children.get(sessionId)?.end();
        this.#children.delete(sessionId);
      }
    });
  }

  #end(connection: DebuggerConnection, reason: string) {
    for (const child of this.#children.values()) child.end();
    this.#children.clear();
    this.#attached = undefined;
    clearTimeout(this.#resting);
    this.#resting = undefined;
    if (!connection.isBrowserGone) this.#returnDownloads().catch(noteGone);
    this.emit("detached", reason);
  }

  /** Leaves a dialog to whoever is attached, if anybody hears it. */
  leaveTo(dialog: Protocol.Page.JavascriptDialogOpeningEvent): boolean {
    const isLeft = this.isAttended;
    if (isLeft) this.emit("event", "Page.javascriptDialogOpening", dialog, undefined);
    return isLeft;
  }

  async detach(): Promise<void> {
    const connection = await this.#attached;
    if (connection) await this.#needs.session.detach(connection);
    await connection?.ended;
  }

  /** Asks the page, or a frame or worker inside it by its session. */
  async send<M extends keyof Commands>(
    method: M,
    params?: Commands[M]["paramsType"][0],
    childSession?: string,
  ): Promise<Commands[M]["returnType"]> {
    const connection = await this.#attached;
    if (!connection) throw new Error("the page's debugger is not attached");
    const asked = childSession ? this.#children.get(childSession) : connection;
    if (!asked) throw new Error(`${method}: the frame has gone`);
    this.#wake(connection);
    const answer = await asked.call(method, params);
    if (method === "Browser.setDownloadBehavior") {
      this.#hasDownloads = true;
      const { behavior } = params as Protocol.Browser.SetDownloadBehaviorRequest;
      if (behavior === "default") await this.#returnDownloads();
    }
    return answer;
  }

  async #returnDownloads() {
    if (!this.#hasDownloads) return;
    this.#hasDownloads = false;
    await this.#needs.session.ruleDownloads();
  }
}
