import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import { logger } from "../log.ts";
import { asFrame, cutMessages } from "./message-frames.ts";

const log = logger("pages");

export type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Message = {
  id?: number;
  result?: unknown;
  error?: { code: number; message: string };
  method?: string;
  params?: unknown;
  sessionId?: string;
};
type Call = { method: string; connection: DebuggerConnection } & PromiseWithResolvers<unknown>;
type Listener = (method: string, params: unknown) => void;

/** The browser's number for a page that it has closed and not told of yet. */
const NO_SESSION = -32001;

/** The browser's process has ended, whatever was asked of it. */
export class BrowserGone extends Error {
  constructor(during = "") {
    super(`${during && `${during}: `}the browser has gone`);
  }
}

const pageGone = (during: string) => new Error(`${during}: the page has gone`);

/** A page went away in the middle of an answer to its browser: nobody needs it any longer. */
export function noteGone(error: Error) {
  log.debug(error.message);
}

/** The browser's debugger protocol over its pipe: JSON messages, each ended by a NUL byte. */
export class DebuggerPipe {
  readonly root: DebuggerConnection;
  #out: Writable;
  #connections = new Map<string, DebuggerConnection>();
  #calls = new Map<number, Call>();
  #lastId = 0;
  isGone = false;

  constructor(out: Writable, into: Readable) {
    this.#out = out;
    this.root = this.connection("");
    const end = () => {
      this.isGone = true;
      for (const connection of this.#connections.values()) connection.end();
    };
    out.on("error", end);
    into.on("error", end);
    into.on("close", end);
    into.on(
      "data",
      cutMessages((text) => this.#receive(JSON.parse(text))),
    );
  }

  /** One page, frame or worker that the debugger is attached to. */
  connection(id: string): DebuggerConnection {
    const known = this.#connections.get(id);
    if (known) return known;
    const connection = new DebuggerConnection(id, this);
    this.#connections.set(id, connection);
    connection.ended.then(() => {
      this.#connections.delete(id);
      for (const [number, call] of this.#calls) {
        if (call.connection !== connection) continue;
        this.#calls.delete(number);
        call.reject(this.isGone ? new BrowserGone(call.method) : pageGone(call.method));
      }
    });
    return connection;
  }

  call(connection: DebuggerConnection, method: string, params: unknown): Promise<unknown> {
    if (this.isGone) return Promise.reject(new BrowserGone(method));
    if (this.#connections.get(connection.id) !== connection)
      return Promise.reject(pageGone(method));
    const id = ++this.#lastId;
    const call = { method, connection, ...Promise.withResolvers<unknown>() };
    this.#calls.set(id, call);
    const target = connection.id ? { sessionId: connection.id } : {};
    this.#out.write(asFrame({ id, method, params, ...target }));
    return call.promise;
  }

  #receive({ id, result, error, method, params, sessionId = "" }: Message) {
    if (id === undefined) {
      if (method) this.#connections.get(sessionId)?.tell(method, params);
      return;
    }
    const call = this.#calls.get(id);
    if (error?.code === NO_SESSION) {
      call?.connection.end();
      return;
    }
    this.#calls.delete(id);
    if (error) call?.reject(new Error(`${call.method}: ${error.message}`));
    else call?.resolve(result);
  }
}

export class DebuggerConnection {
  readonly id: string;
  /** Settles when the page has gone; whoever waits for an answer is told so. */
  readonly ended: Promise<void>;
  readonly end: () => void;
  #pipe: DebuggerPipe;
  #listeners = new Set<Listener>();

  constructor(id: string, pipe: DebuggerPipe) {
    const ended = Promise.withResolvers<void>();
    this.id = id;
    this.ended = ended.promise;
    this.end = ended.resolve;
    this.#pipe = pipe;
  }

  /** Why it ended, once it has: with the browser, or alone. */
  get isBrowserGone(): boolean {
    return this.#pipe.isGone;
  }

  call<M extends keyof Commands>(
    method: M,
    params?: Commands[M]["paramsType"][0],
  ): Promise<Commands[M]["returnType"]> {
    return this.#pipe.call(this, method, params) as Promise<Commands[M]["returnType"]>;
  }

  on<E extends keyof Events>(name: E, listener: (params: Events[E][0]) => void): () => void {
    return this.onEvery((method, params) => {
      if (method === name) listener(params as Events[E][0]);
    });
  }

  onEvery(listener: Listener): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** A frame or worker inside the page that the debugger has been attached to by this connection. */
  child(id: string): DebuggerConnection {
    return this.#pipe.connection(id);
  }

  tell(method: string, params: unknown) {
    for (const listener of [...this.#listeners]) {
      try {
        listener(method, params);
      } catch (error) {
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}
