import type { DebuggerSession } from "./debugger-pipe.ts";
import type { Session } from "./session.ts";

/**
 * The debugger of one page for the application's own use, apart from this layer's connection.
 * There is one attachment: who finds it made may use it, and leaves it alone.
 */
export class PageDebugger {
  #targetId: () => Promise<string>;
  #session: Session;
  #attached?: Promise<DebuggerSession>;

  constructor(targetId: () => Promise<string>, session: Session) {
    this.#targetId = targetId;
    this.#session = session;
  }

  get isAttached(): boolean {
    return this.#attached !== undefined;
  }

  async attach(): Promise<void> {
    if (this.#attached) throw new Error("the page's debugger is attached already");
    const attached = this.#targetId().then((id) => this.#session.attach(id));
    this.#attached = attached;
    const forget = () => {
      if (this.#attached === attached) this.#attached = undefined;
    };
    attached.then((session) => session.ended.then(forget), forget);
    await attached;
  }

  async detach(): Promise<void> {
    const session = await this.#attached;
    this.#attached = undefined;
    if (session) await this.#session.detach(session);
  }

  async send<M extends Parameters<DebuggerSession["call"]>[0]>(
    method: M,
    params?: Parameters<typeof DebuggerSession.prototype.call<M>>[1],
  ): ReturnType<typeof DebuggerSession.prototype.call<M>> {
    const session = await this.#attached;
    if (!session) throw new Error("the page's debugger is not attached");
    return session.call(method, params);
  }
}
