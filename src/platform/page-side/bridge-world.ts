import { decode } from "../codec.ts";
import { encodeValue, SocketPort, sendEncoded, valueReader } from "../socket-port.ts";
import type { Answer, Argument, BridgeMessage, Crossing, Member, PageEvent } from "./crossing.ts";
import { bytesOf } from "./lent-memory.ts";
import { isLarge, SharedFile } from "./shared-file.ts";
import { tell } from "./words.ts";

/** Given by the main process to every document that the bridge runs in. */
declare const shell: {
  handover: string;
  /** Paths of the page's own host on which the main process itself answers. */
  socket: string;
  now: string;
  port: string;
  pathOfFile: string;
  fileWriter: string;
  sharedFile: string;
  clearCache: string;
};

/** A port comes with the first word from a worker that the page may ask directly. */
type Listener = (payload: unknown, port?: SocketPort) => void;
// biome-ignore lint/suspicious/noExplicitAny: members of the exposed object take what they like
export type AnyFunction = (...args: any[]) => unknown;

const waiting = new Map<number, PromiseWithResolvers<unknown>>();
const listeners = new Map<string, Set<Listener>>();
/** The memory of typed arrays in a reply: it may move on to the page instead of being copied. */
const memory = new WeakMap<object, ArrayBuffer[]>();
const AGAIN_AFTER_MS = 100;
const TRIES = 5;
let lastId = 0;

const document_ = crypto.randomUUID();
tell({ hello: document_ });
/** The way to the main process, when it is open. */
let socket: WebSocket | undefined;
let changed = Promise.withResolvers<void>();
connect();

/** When the way breaks off, there soon is another. */
function connect() {
  const next = new WebSocket(`ws://${location.host}${shell.socket}?${document_}`);
  const read = valueReader((message, buffers) => hear(message as Message, buffers));
  next.binaryType = "arraybuffer";
  next.onopen = () => {
    socket = next;
    changed.resolve();
  };
  next.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
    read(typeof data === "string" ? data : new Uint8Array(data));
  };
  next.onclose = () => {
    socket = undefined;
    changed.resolve();
    changed = Promise.withResolvers();
    const lost = [...waiting.values()];
    waiting.clear();
    for (const call of lost) call.reject(new Error("the application did not answer: try again"));
    setTimeout(connect, AGAIN_AFTER_MS);
  };
}

type Message =
  | ["reply", id: number, done: boolean, value: unknown]
  | ["push", channel: string, payload: unknown, port?: string];
function hear(message: Message, buffers: ArrayBuffer[]) {
  if (message[0] === "push") {
    const [, channel, payload, token] = message;
    const told = [...(listeners.get(channel) ?? [])];
    const port = token && told.length > 0 ? openPort(token) : undefined;
    for (const listener of told) listener(payload, port);
    return;
  }
  const [, id, done, value] = message;
  if (buffers.length > 0 && typeof value === "object" && value) memory.set(value, buffers);
  const call = waiting.get(id);
  waiting.delete(id);
  if (done) call?.resolve(value);
  else call?.reject(new Error(value as string));
}

function openPort(token: string): SocketPort {
  return new SocketPort(new WebSocket(`ws://${location.host}${shell.port}?${token}`));
}

/** Asks the main process and waits for its answer. */
export async function invoke(channel: string, payload?: unknown): Promise<unknown> {
  while (!socket) await changed.promise;
  const id = ++lastId;
  const { text, parts } = encodeValue(["call", id, channel, payload]);
  const call = Promise.withResolvers<unknown>();
  waiting.set(id, call);
  const placed = parts.map((part) => (isLarge(part) && place(part, call.promise)) || part);
  if (!leaving && parts.every((part, i) => part === placed[i])) {
    sendEncoded(socket, text, parts);
    return call.promise;
  }
  const sent = Promise.all([leaving, ...placed]).then(([, ...ready]) => {
    // A call that was lost with its socket has failed already.
    if (socket && waiting.has(id)) sendEncoded(socket, text, ready);
    if (leaving === sent) leaving = undefined;
  });
  leaving = sent;
  return call.promise;
}

/** Calls leave in their order: those behind a large array wait until it lies in its place. */
let leaving: Promise<void> | undefined;
let sharedFile: SharedFile | undefined;

function place(part: Uint8Array, answered: Promise<unknown>) {
  sharedFile ??= new SharedFile(
    location.origin + shell.fileWriter,
    async (name) => (await invoke(shell.sharedFile, name)) === true,
  );
  return sharedFile.put(part, answered);
}

/** Listens to what the main process sends; each call listens once more. */
export function on(channel: string, listener: Listener): () => void {
  const once: Listener = (payload, port) => listener(payload, port);
  const all = listeners.get(channel) ?? new Set();
  listeners.set(channel, all.add(once));
  return () => {
    all.delete(once);
  };
}

/** Holds the page until the main process has answered: for what a page must know as it loads. */
export function askNow(channel: string): unknown {
  const request = new XMLHttpRequest();
  for (let tries = 0; request.status !== 200 && tries < TRIES; tries++) {
    request.open("GET", `${shell.now}?${encodeURIComponent(channel)}`, false);
    try {
      request.send();
    } catch {
      // The browser has cut the way, as it does when the computer's network changes. There is another.
    }
  }
  if (request.status !== 200) {
    Object.assign(globalThis, { unanswered: channel }); // the page will be loaded again
    throw new Error(`${channel} was not answered`);
  }
  return decode(request.responseText, []);
}

const heldFiles = new Map<number, File>();
Object.assign(globalThis, { heldFile: (number: number) => heldFiles.get(number) });

/** The path on disk of a file that the page holds; null when it has none. */
export async function pathOf(file: File): Promise<string | null> {
  const number = ++lastId;
  heldFiles.set(number, file);
  try {
    return (await invoke(shell.pathOfFile, number)) as string | null;
  } finally {
    heldFiles.delete(number);
  }
}

const CANT_CROSS = "is of a kind that can't be handed over";

/** Lets the page's pictures, styles and scripts go that only its memory keeps. */
export function clearCache() {
  invoke(shell.clearCache).catch(() => {}); // it only takes more memory then
}

/** Gives the page's world a frozen copy of an object, whose functions run here. */
export function expose(name: string, api: object) {
  const functions = new Map<number, AnyFunction>();
  const answers = new Map<number, PromiseWithResolvers<unknown>>();
  const { port1: port, port2: twin } = new MessageChannel();
  /** The memory of large arrays in the call that comes next. */
  const lent: AudioBuffer[] = [];
  let lastNumber = 0;
  const unused = new FinalizationRegistry((forget: number) => send({ forget }));

  /** Messages on the port that the page has yet to get. */
  let posted = 0;

  /** An event is there at once. Only the port can move memory, and none may overtake its messages. */
  function send(message: BridgeMessage, value?: unknown) {
    const moved = typeof value === "object" && value ? memory.get(value) : undefined;
    if (!moved && posted === 0) {
      const event = new CustomEvent("bridge", { detail: message, cancelable: true });
      if (!port.dispatchEvent(event)) throw new Error(`the answer ${CANT_CROSS}`);
      return;
    }
    twin.postMessage(message, moved ?? []);
    posted++;
  }

  function number(run: AnyFunction): number {
    functions.set(++lastNumber, run);
    return lastNumber;
  }

  const cross = (value: unknown): Crossing =>
    typeof value === "function" ? { function: number(value as AnyFunction) } : { value };

  function arrive(crossing: Argument): unknown {
    if ("value" in crossing) return crossing.value;
    if ("lentBytes" in crossing) return bytesOf(lent.shift() as AudioBuffer, crossing.lentBytes);
    const invoked = crossing.function;
    const run = (...args: unknown[]) => {
      const as = ++lastNumber;
      const answer = Promise.withResolvers<unknown>();
      answer.promise.catch(() => {}); // many callers don't wait for it
      answers.set(as, answer);
      send({ invoke: invoked, as, args }, args[0]);
      return answer.promise;
    };
    unused.register(run, invoked);
    return run;
  }

  function describe(member: unknown): Member {
    if (typeof member === "function") return { function: number(member as AnyFunction) };
    if (typeof member !== "object" || !member || Array.isArray(member)) return { value: member };
    return { record: Object.entries(member).map(([key, inner]) => [key, describe(inner)]) };
  }

  const answerNow = (detail: Answer) => port.dispatchEvent(new CustomEvent("answer", { detail }));

  /** Gives the answer, unless that is a promise and comes later. */
  function run({ call, as, args }: Extract<PageEvent, { call: number }>): Answer | undefined {
    try {
      const result = functions.get(call)?.(...args.map(arrive));
      if (!(result instanceof Promise)) return cross(result);
      result
        .then((value) => send({ settled: as, result: cross(value) }, value))
        .catch((error) => send({ settled: as, error: messageOf(error) }));
    } catch (error) {
      return { thrown: messageOf(error) };
    }
  }

  port.addEventListener("lent", (event) => {
    lent.push((event as OfflineAudioCompletionEvent).renderedBuffer);
  });
  port.addEventListener("page", (event) => {
    const { detail } = event as CustomEvent<PageEvent | null>;
    if (!detail) {
      lent.length = 0;
      answerNow({ thrown: `an argument ${CANT_CROSS}` });
    } else if ("call" in detail) {
      const answer = run(detail);
      if (answer) answerNow(answer);
    } else if ("forget" in detail) {
      functions.delete(detail.forget);
    } else {
      const answer = answers.get(detail.answered);
      answers.delete(detail.answered);
      if (detail.error === undefined) answer?.resolve(detail.value);
      else answer?.reject(new Error(detail.error));
    }
  });
  const data = { name, api: describe(api) };
  document.dispatchEvent(new MessageEvent(shell.handover, { ports: [port], data }));
  // After the page's own listener, so that the message has arrived.
  port.addEventListener("message", () => {
    posted--;
  });
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
