import { setImmediate as nextTurn, setTimeout as wait } from "node:timers/promises";
import { faultMessage, scoped } from "../../core/log.ts";
import { jsonText } from "./json-text.ts";
import type { RuntimeHandle } from "./launchers.ts";
import { asRecord, asText, notTooDeep } from "./loosely.ts";

/** Eight pictures of a tool call take 48 million characters, and may stand in its report twice. */
const MAX_MESSAGE_CHARS = 256 * 1024 * 1024;
/** How much of the answers to its questions an agent may leave unread. */
const MAX_UNREAD_CHARS = 4 * 1024 * 1024;
const MAX_NOTED_LINES = 100;
/** How much longer than what an agent says takes others have their turn. */
const REST_FACTOR = 4;
const MOST_REST_MS = 1000;
const METHOD_NOT_FOUND = -32601;
const INTERNAL_ERROR = -32603;
/** With this the published protocol library begins the message of every error of its own. */
const SAYS_NOTHING = /^Internal error(: |$)/;

const log = scoped("agent-protocol");

const lineOf = (message: object) => `${jsonText({ jsonrpc: "2.0", ...message })}\n`;

/** An agent's refusal of a request. */
export class AcpError extends Error {
  readonly code: unknown;
  readonly data: unknown;

  constructor({ code, message, data }: Record<string, unknown>) {
    const more = asRecord(data);
    const said = asText(message).replace(SAYS_NOTHING, "");
    super(said || asText(more.details) || asText(more.message) || "the agent gave no reason");
    this.code = code;
    this.data = data;
  }
}

type Peer = {
  /** Called in the order in which the messages came. */
  onNotification(method: string, params: unknown): void;
  /** Answers the agent; nothing when there is no such method. */
  onRequest(method: string, params: unknown): object | undefined;
};

/**
 * The Agent Client Protocol over an agent's standard streams. Messages are passed on as they came:
 * agents add fields and kinds of their own, and say less than the protocol wants.
 */
export class AcpConnection {
  /** Resolves when nothing more can come or be sent. */
  readonly closed: Promise<void>;
  /** What the agent did that nobody can go on listening to. */
  fault: string | undefined;
  #stream: RuntimeHandle["stream"];
  #peer: Peer;
  #waiting = new Map<unknown, PromiseWithResolvers<unknown>>();
  #lastId = 0;
  #strangeLines = 0;
  #unreadChars = 0;
  #goneFor: Error | undefined;
  #close: () => void;

  constructor(stream: RuntimeHandle["stream"], peer: Peer) {
    const closed = Promise.withResolvers<void>();
    this.closed = closed.promise;
    this.#close = closed.resolve;
    this.#stream = stream;
    this.#peer = peer;
    this.#read()
      .catch((error) => log.warn(`the agent can't be read: ${faultMessage(error)}`))
      .finally(this.#close);
  }

  /** Waits for as long as the runtime lives. */
  async request(method: string, params: object): Promise<Record<string, unknown>> {
    if (this.#goneFor) throw this.#goneFor;
    const id = ++this.#lastId;
    const answer = Promise.withResolvers<unknown>();
    this.#waiting.set(id, answer);
    this.#send({ id, method, params }).catch(this.#close);
    return asRecord(await answer.promise);
  }

  notify(method: string, params: object): Promise<void> {
    return this.#send({ method, params });
  }

  /** Nobody waits for a runtime that has gone. */
  dispose(reason: Error) {
    this.#goneFor ??= reason;
    for (const answer of this.#waiting.values()) answer.reject(reason);
    this.#waiting.clear();
  }

  #send(message: object): Promise<void> {
    return this.#write(lineOf(message));
  }

  #write(line: string): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#stream.writable.write(line, (error) => (error ? reject(error) : resolve()));
    });
  }

  async #read() {
    let parts: string[] = [];
    let length = 0;
    for await (const text of this.#stream.readable.setEncoding("utf8") as AsyncIterable<string>) {
      const began = performance.now();
      const lines = text.split("\n");
      const rest = lines.pop() ?? "";
      for (const line of lines) {
        const isAnswer = this.#receive(parts.length > 0 ? parts.join("") + line : line);
        parts = [];
        length = 0;
        if (this.#unreadChars > MAX_UNREAD_CHARS) {
          this.fault = "the agent asked on and on without reading the answers";
          return;
        }
        // Who waited for an answer must have taken it in before the next message comes.
        if (isAnswer) await nextTurn();
      }
      if (rest) parts.push(rest);
      length += rest.length;
      if (length > MAX_MESSAGE_CHARS) {
        this.fault = "the agent sent too long a message";
        return;
      }
      // Pages and Stop must be heard, also while an agent tells without end.
      const tookMs = performance.now() - began;
      const restMs = Math.min(tookMs * REST_FACTOR, MOST_REST_MS);
      // A long message comes in thousands of parts, which cost nothing before the last one.
      await (lines.length > 0 && tookMs > 1 ? wait(restMs) : nextTurn());
    }
  }

  /** Whether the message was the answer to a request. */
  #receive(line: string): boolean {
    const message = this.#parse(line);
    const { id, method } = message;
    if (typeof method !== "string") {
      const answer = this.#waiting.get(id);
      this.#waiting.delete(id);
      if (message.error) answer?.reject(new AcpError(asRecord(message.error)));
      else answer?.resolve(message.result);
      return answer !== undefined;
    }
    try {
      if (id === undefined || id === null) {
        this.#peer.onNotification(method, notTooDeep(message.params));
      } else this.#answer(id, method, message.params);
    } catch (error) {
      log.error(`${method}: ${faultMessage(error)}`);
    }
    return false;
  }

  #answer(id: unknown, method: string, params: unknown) {
    let answer: object;
    try {
      const result = this.#peer.onRequest(method, notTooDeep(params));
      const unknown = { code: METHOD_NOT_FOUND, message: `"Method not found": ${method}` };
      answer = result ? { result } : { error: unknown };
    } catch (error) {
      answer = { error: { code: INTERNAL_ERROR, message: faultMessage(error) } };
    }
    const line = lineOf({ id, ...answer });
    this.#unreadChars += line.length;
    this.#write(line).then(() => {
      this.#unreadChars -= line.length;
    }, this.#close);
  }

  /** Agents print other things too, such as warnings of their libraries. */
  #parse(line: string): Record<string, unknown> {
    // To fail at each line of an endless output would take all the time there is.
    if (/^\s*\{/.test(line)) {
      try {
        return asRecord(JSON.parse(line));
      } catch {
        // it only looks like one
      }
    }
    if (line.trim() && this.#strangeLines++ < MAX_NOTED_LINES) {
      log.debug(`not a message: ${line.slice(0, 200)}`);
    }
    return {};
  }
}
