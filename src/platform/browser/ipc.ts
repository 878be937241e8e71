import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { fileURLToPath } from "node:url";
import { type RawData, type WebSocket, WebSocketServer } from "ws";
import { BRIDGE_PATHS, fromBrowserText, PORT_PATH, toBrowserText } from "../addresses.ts";
import { bundle } from "../bundle.ts";
import { encode } from "../codec.ts";
import { logger } from "../log.ts";
import { MAX_MESSAGE_BYTES, type Place, sendValue, valueReader } from "../socket-port.ts";
import type { WorkerProcess } from "../worker-process.ts";
import { type Bridge, type Frame, type Page, pages, WORLD } from "./pages.ts";
import type { Session } from "./session.ts";
import { SharedFile } from "./shared-file.ts";

const SOCKET = `${BRIDGE_PATHS}socket`;
const NOW = `${BRIDGE_PATHS}now`;
const FILE_WRITER = `${BRIDGE_PATHS}file-writer.js`;
const PATH_OF_FILE = "application:path-of-file";
const SHARED_FILE = "application:shared-file";
const CLEAR_CACHE = "application:clear-cache";
/** How long a document and its socket may wait for each other on a busy computer. */
const MEETING_MS = 60_000;
/** A document that was left sends its last calls within this time. */
const LEAVING_MS = 5000;

export type Caller = {
  page: Page;
  /** Missing when the frame has gone. */
  frame: Frame | null;
};
type Handler = (caller: Caller, payload: unknown) => unknown;
const log = logger("ipc");
type Call = ["call", id: number, channel: string, payload: unknown];

const handlers = new Map<string, Handler>();
const handlersNow = new Map<string, () => unknown>();
/** The document that each page shows, when it has a bridge. */
const shown = new WeakMap<Page, Link>();
/** The documents that have a name, or whose socket has come before it. */
const documents = new Map<string, PromiseWithResolvers<Link>>();

/** Answers the calls of pages on a channel, however long that takes. */
export function handle(channel: string, handler: Handler) {
  if (handlers.has(channel)) throw new Error(`${channel} has a handler already`);
  handlers.set(channel, handler);
}

handle(PATH_OF_FILE, ({ page }, number) => page.pathOfFile(`heldFile(${Number(number)})`));
handle(CLEAR_CACHE, ({ page }) => page.clearCache());

/** Answers what a page asks while it loads; its scripts wait for it. */
export function answerNow(channel: string, answer: () => unknown) {
  handlersNow.set(channel, answer);
}

/**
 * Tells a page something that it did not ask for, and may hand it a port. Nobody hears it where there
 * is no bridge.
 */
export function send(page: Page, channel: string, payload?: unknown, port?: PortToken) {
  shown.get(page)?.send(["push", channel, payload, port?.token]);
}

/** The page's end of a port, on its way there. */
export type PortToken = { token: string };

/** A way from a page to a worker that does not lead through this process. `send` hands it over. */
export async function openPort(page: Page, worker: WorkerProcess): Promise<PortToken> {
  const { proxy } = await page.session.start();
  const token = proxy.addPort();
  await worker.tell({ port: { proxy: proxy.ports.tunnels, token } });
  return { token };
}

/** The way between the main process and one document. */
class Link {
  readonly name: string;
  /** What has to be over before the document's first call is answered. */
  readonly #before: Promise<void>;
  #caller: { page: Page; frame: Frame };
  #address: string;
  #socket?: WebSocket;
  #early: unknown[][] = [];
  /** Through which the document hands over large arrays. */
  #file?: SharedFile | undefined;

  constructor(name: string, caller: { page: Page; frame: Frame }, before: Promise<void>) {
    this.name = name;
    this.#caller = caller;
    this.#address = caller.frame.url;
    this.#before = before;
  }

  /** A document whose socket was lost comes with another one. */
  async connect(socket: WebSocket) {
    await this.#before;
    this.#socket = socket;
    for (const message of this.#early.splice(0)) this.send(message);
    const read = valueReader(
      (call) => this.#answer(call as Call),
      fromBrowserText,
      (place) => this.#read(place),
    );
    socket.on("message", (data: RawData, isBinary) => {
      read(isBinary ? (data as Buffer<ArrayBuffer>) : (data as Buffer).toString());
    });
    socket.on("close", () => {
      if (this.#socket === socket) this.#socket = undefined;
    });
  }

  moveTo(address: string) {
    this.#address = address;
  }

  /** Its last calls may still be on their way, and are its own. Settles when there are no more. */
  async leave() {
    this.#caller = { ...this.#caller, frame: { isMain: true, url: this.#address } };
    const socket = this.#socket;
    if (socket) {
      await once(socket, "close", { signal: AbortSignal.timeout(LEAVING_MS) }).catch(() => {
        socket.terminate();
      });
    }
    documents.delete(this.name);
    this.#file?.[Symbol.dispose]();
    this.#file = undefined;
  }

  /** Without its array a call is refused by whoever takes it. */
  #read({ at, length }: Place): Uint8Array<ArrayBuffer> {
    try {
      if (this.#file) return this.#file.read(at, length);
    } catch (error) {
      log.warn(`an array of a page was lost: ${(error as Error).message}`);
    }
    return new Uint8Array();
  }

  async #share(name: string): Promise<boolean> {
    const file = await SharedFile.find(this.#caller.page.session.profile, name);
    if (this.#socket) this.#file ??= file;
    if (this.#file !== file) file?.[Symbol.dispose](); // the document went meanwhile
    return this.#file !== undefined;
  }

  async #answer([, id, channel, payload]: Call) {
    const { page, frame } = this.#caller;
    try {
      const handler =
        channel === SHARED_FILE ? () => this.#share(String(payload)) : handlers.get(channel);
      if (!handler) throw new Error(`nothing answers on ${channel}`);
      const value = await handler({ page, frame: frame.url ? frame : null }, payload);
      this.send(["reply", id, true, value]);
    } catch (error) {
      this.send(["reply", id, false, error instanceof Error ? error.message : String(error)]);
    }
  }

  send(message: unknown[]) {
    if (this.#socket) sendValue(this.#socket, message, toBrowserText);
    else this.#early.push(message);
  }
}

/** A document says its name over the debugger, and its socket comes by the same name. */
function meeting(name: string): PromiseWithResolvers<Link> {
  const known = documents.get(name);
  if (known) return known;
  const link = Promise.withResolvers<Link>();
  documents.set(name, link);
  const giveUp = setTimeout(() => {
    documents.delete(name);
    link.reject(new Error("nobody came"));
  }, MEETING_MS).unref();
  link.promise.then(
    () => clearTimeout(giveUp),
    () => {},
  );
  return link;
}

pages.on("created", (page) => {
  let left = Promise.resolve();
  const leave = () => {
    const last = shown.get(page)?.leave();
    shown.delete(page);
    left = left
      .then(() => last)
      .then(() => void page.emit("left"))
      .catch((error) => log.error(`what a page held was not freed: ${error.stack}`));
  };
  page.on("did-navigate", leave);
  page.once("destroyed", leave);
  page.on("did-navigate-in-page", (url) => shown.get(page)?.moveTo(url));
  page.on("word", (word, frame) => {
    if (!("hello" in word)) return;
    const link = new Link(word.hello, { page, frame }, left);
    if (frame.isMain) shown.set(page, link);
    meeting(link.name).resolve(link);
  });
});

/**
 * Lets pages of an own or a plain-http origin reach the main process through a bridge: a script
 * file that runs in their top frame before any script of theirs, in a world apart.
 */
export function createBridge(session: Session, origin: string, file: string): Bridge {
  const sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    maxPayload: MAX_MESSAGE_BYTES,
  });
  session.guard(origin);
  session.schemes.reserve(SOCKET, {
    upgrade(request, connection, head) {
      const name = request.url?.split("?")[1] ?? "";
      sockets.handleUpgrade(request, connection, head, (socket) => {
        socket.on("error", () => {}); // "close" follows
        socket.pause();
        meeting(name)
          .promise.then((link) => link.connect(socket))
          .then(
            () => socket.resume(),
            () => socket.terminate(),
          );
      });
    },
  });
  session.schemes.reserve(NOW, {
    request(request, response) {
      const channel = decodeURIComponent(request.url?.split("?")[1] ?? "");
      const answer = handlersNow.get(channel);
      const text = answer && toBrowserText(encode(answer()).text);
      response.writeHead(text ? 200 : 404, { "content-type": "text/plain; charset=utf-8" });
      response.end(text);
    },
  });

  const fileWriter = fileURLToPath(new URL("../page-side/file-writer.ts", import.meta.url));
  session.schemes.reserve(FILE_WRITER, {
    async request(_request, response) {
      response.writeHead(200, { "content-type": "text/javascript; charset=utf-8" });
      response.end(await bundle(fileWriter));
    },
  });

  const handover = randomUUID();
  const pageWorld = fileURLToPath(new URL("../page-side/page-world.ts", import.meta.url));
  let scripts: ReturnType<Bridge["scripts"]> | undefined;
  const only = (source: string) =>
    `if (window === window.top && location.origin === ${JSON.stringify(toBrowserText(origin))}) {${source}}`;

  return {
    origin,
    async scripts() {
      scripts ??= Promise.all([
        bundle(pageWorld, { handover }).then((source) => ({ source: only(source) })),
        bundle(file, {
          shell: {
            handover,
            socket: SOCKET,
            now: NOW,
            port: PORT_PATH,
            pathOfFile: PATH_OF_FILE,
            fileWriter: FILE_WRITER,
            sharedFile: SHARED_FILE,
            clearCache: CLEAR_CACHE,
          },
        }).then((source) => ({
          source: only(source),
          world: WORLD,
        })),
      ]);
      const [given, { proxy }] = await Promise.all([scripts, session.start()]);
      proxy.addBridge(new URL(toBrowserText(origin)).hostname);
      return given;
    },
  };
}
