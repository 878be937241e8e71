import type { DebuggerConnection } from "./debugger-pipe.ts";
import type { Session } from "./session.ts";

/**
 * The debugger of one page for the application's own use, apart from this layer's connection.
 * There is one attachment: who finds it made may use it, and leaves it alone.
 */
export class PageDebugger {
  #targetId: () => Promise<string>;
  #session: Session;
  #attached?: Promise<DebuggerConnection>;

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
    attached.then((connection) => connection.ended.then(forget), forget);
    await attached;
  }

  async detach(): Promise<void> {
    const connection = await this.#attached;
    this.#attached = undefined;
    if (connection) await this.#session.detach(connection);
  }

  async send<M extends Parameters<DebuggerConnection["call"]>[0]>(
    method: M,
    params?: Parameters<typeof DebuggerConnection.prototype.call<M>>[1],
  ): ReturnType<typeof DebuggerConnection.prototype.call<M>> {
    const connection = await this.#attached;
    if (!connection) throw new Error("the page's debugger is not attached");
    return connection.call(method, params);
  }
}
