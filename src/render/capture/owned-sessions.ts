import { randomBytes } from "node:crypto";

/** What a session is made of. Each is ended with it, also when it never came to stand. */
export type Making = { id: string; steps: AsyncDisposableStack; signal: AbortSignal };

type Entry<Session> = {
  ownerId: number;
  steps: AsyncDisposableStack;
  closing: AbortController;
  /** Settles when it stands, or has failed to. */
  made: Promise<Session>;
  session?: Session;
};

/** Sessions that belong to editor pages, from the moment they are asked for. */
export class OwnedSessions<Session> {
  #entries = new Map<string, Entry<Session>>();
  #closedMessage: string;

  constructor(closedMessage: string) {
    this.#closedMessage = closedMessage;
  }

  /** With those that are still being opened. */
  get count(): number {
    return this.#entries.size;
  }

  /** Gives the new session's id. One that is given up before it stands is closed. */
  async open(
    ownerId: number,
    make: (making: Making) => Promise<Session>,
    givenUp?: AbortSignal,
  ): Promise<string> {
    const id = randomBytes(12).toString("hex");
    const closing = new AbortController();
    const steps = new AsyncDisposableStack();
    const made = make({ id, steps, signal: closing.signal });
    const entry: Entry<Session> = { ownerId, steps, closing, made };
    this.#entries.set(id, entry);
    const giveUp = () => void this.#end(id);
    givenUp?.addEventListener("abort", giveUp);
    try {
      const session = await made;
      this.#throwIfClosed(entry);
      entry.session = session;
      return id;
    } catch (error) {
      this.#throwIfClosed(entry); // whoever closed it cleans up
      this.#entries.delete(id);
      await steps.disposeAsync();
      throw error;
    } finally {
      givenUp?.removeEventListener("abort", giveUp);
    }
  }

  find(ownerId: number, id: string): Session | undefined {
    const entry = this.#entries.get(id);
    return entry?.ownerId === ownerId ? entry.session : undefined;
  }

  /** Does a session's work, and says so if it was closed under it. */
  async during<T>(id: string, work: () => Promise<T>): Promise<T> {
    const entry = this.#entries.get(id);
    if (!entry) throw new Error(this.#closedMessage);
    try {
      return await work();
    } catch (error) {
      this.#throwIfClosed(entry);
      throw error;
    }
  }

  async close(ownerId: number, id: string) {
    if (this.#entries.get(id)?.ownerId === ownerId) await this.#end(id);
  }

  async closeAllFor(ownerId: number) {
    const own = [...this.#entries].filter(([, entry]) => entry.ownerId === ownerId);
    await Promise.all(own.map(([id]) => this.#end(id)));
  }

  async closeAll() {
    await Promise.all([...this.#entries.keys()].map((id) => this.#end(id)));
  }

  async #end(id: string) {
    const entry = this.#entries.get(id);
    if (!entry) return;
    this.#entries.delete(id);
    entry.closing.abort();
    await entry.made.catch(() => {});
    await entry.steps.disposeAsync();
  }

  #throwIfClosed({ closing }: Entry<Session>) {
    if (closing.signal.aborted) throw new Error(this.#closedMessage);
  }
}
