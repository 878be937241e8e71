import type { IncomingMessage, ServerResponse } from "node:http";
import type { Socket } from "node:net";
import type { Duplex } from "node:stream";
import {
  BRIDGE_PATHS,
  fromBrowserText,
  isOwnHost,
  rewriteBody,
  toBrowserText,
} from "./addresses.ts";
import { createServer } from "./http.ts";
import { logger } from "./log.ts";
import { isSecret, newSecret } from "./secret.ts";

export type SchemeRequest = {
  method: string;
  /** On the own scheme, its path and query as they were sent. */
  url: string;
  headers: Headers;
  body: ReadableStream<Uint8Array> | null;
  /** Fires when nobody waits for the answer any more. */
  signal: AbortSignal;
};
export type SchemeHandler = (request: SchemeRequest) => Response | Promise<Response>;

type Reserved = {
  request?(request: IncomingMessage, response: ServerResponse): void;
  upgrade?(request: IncomingMessage, socket: Duplex, head: Buffer): void;
};

const MAX_HEAD_BYTES = 256 * 1024;
/** How long an upload that was given up may seem to go on. */
const FEEL_EVERY_MS = 500;
/** Pages, their style sheets and their scripts name own addresses. */
const TRANSLATED = /^(text\/(html|css|javascript)|application\/javascript)\b/i;
const COOKIE = "own-pages";
const log = logger("schemes");

/** Answers the browser's requests for own addresses. The proxy brings them. */
export class SchemeServer implements AsyncDisposable {
  #socket: string;
  #handlers = new Map<string, SchemeHandler>();
  #reserved = new Map<string, Reserved>();
  #cookies = new Map<string, string>();
  #connections = new Set<Socket>();
  // The browser closes its connections itself, and some answers take minutes.
  #server = createServer({
    requestTimeout: 0,
    headersTimeout: 0,
    keepAliveTimeout: 0,
    maxHeaderSize: MAX_HEAD_BYTES,
  });

  constructor({ socket }: { socket: string }) {
    this.#socket = socket;
    this.#server.on("connection", (connection: Socket) => {
      this.#connections.add(connection);
      connection.on("close", () => this.#connections.delete(connection));
      connection.on("error", () => {}); // "close" follows
    });
    this.#server.on("request", (request, response) => {
      this.#serve(request, response).catch((error) => {
        if (response.destroyed) return; // the page has gone, and the handler has given up
        const [address = ""] = request.url?.split("?") ?? [];
        log.error(`${request.method} ${fromBrowserText(address)} failed: ${error.stack}`);
        if (response.headersSent) response.destroy();
        else response.writeHead(500, "Internal Server Error").end();
      });
    });
    this.#server.on("upgrade", (request, socket, head) => this.#upgrade(request, socket, head));
  }

  async listen(): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    this.#server.on("error", reject); // later ones are of single connections that weren't taken
    this.#server.listen(this.#socket, resolve);
    await promise;
  }

  /** Gives a scheme to a handler, in place of an earlier one. */
  handle(scheme: string, handler: SchemeHandler) {
    this.#handlers.set(scheme, handler);
  }

  /**
   * Keeps a host, whose pages have a bridge, to the browser that is given the cookie (HttpOnly and
   * SameSite=Strict). Only the load of a page in a window goes without. Of a host outside, just
   * the bridge is kept here, and its server is never sent the cookie.
   */
  guard(origin: string): { cookie: { name: string; value: string; url: string; path: string } } {
    const url = toBrowserText(origin);
    const { host, protocol } = new URL(url);
    if (protocol !== "http:") throw new Error(`${origin} can't have a bridge`);
    const value = this.#cookies.get(host) ?? newSecret();
    this.#cookies.set(host, value);
    return { cookie: { name: COOKIE, value, url, path: isOwnHost(host) ? "/" : BRIDGE_PATHS } };
  }

  /** Takes a path of the guarded hosts, which then only their own pages reach. */
  reserve(path: string, on: Reserved) {
    this.#reserved.set(path, on);
  }

  /** Asks a handler directly, as a page would. */
  async request(url: string, init?: RequestInit): Promise<Response> {
    const { method, headers, body, signal } = new Request(url, { duplex: "half", ...init });
    return this.#answer({ method, url, headers, body, signal });
  }

  async close(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve));
    for (const connection of this.#connections) connection.destroy();
    await closed;
  }

  [Symbol.asyncDispose]() {
    return this.close();
  }

  async #answer(request: SchemeRequest): Promise<Response> {
    const handler = this.#handlers.get(request.url.slice(0, request.url.indexOf(":")));
    return handler ? handler(request) : new Response(null, { status: 404 });
  }

  async #serve(request: IncomingMessage, response: ServerResponse) {
    const target = this.#targetOf(request);
    if (!target) {
      response.writeHead(404).end();
      return;
    }
    const { host, path, url } = target;
    const isGuarded = this.#cookies.has(host);
    const reserved = isGuarded ? this.#reserved.get(path) : undefined;
    let answer: Response;
    if (isGuarded && !this.#mayAsk(request, host, reserved !== undefined)) {
      answer = new Response(null, { status: 403 });
    } else if (reserved) {
      if (reserved.request) return reserved.request(request, response);
      answer = new Response(null, { status: 404 });
    } else {
      const headers = headersOf(request);
      const body = bodyOf(request, response);
      const method = request.method ?? "GET";
      answer = await this.#answer({ method, url, headers, body, signal: goneSignal(response) });
    }
    if (path === "/favicon.ico" && answer.status >= 400) {
      // The browser would write an error into the page's console.
      await answer.body?.cancel();
      answer = new Response(null, { status: 204 });
    }
    await send(answer, response, isGuarded);
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer) {
    const target = this.#targetOf(request);
    const upgrade = target && this.#reserved.get(target.path)?.upgrade;
    // Sockets come without "sec-fetch-site".
    const isOwnPage =
      target &&
      request.headers.origin === `http://${target.host}` &&
      this.#hasCookie(request, target.host);
    if (upgrade && isOwnPage) upgrade(request, socket, head);
    else socket.end("HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\nConnection: close\r\n\r\n");
  }

  /** What is asked for, if it is on a host of ours. Requests in a tunnel name only the path. */
  #targetOf({ url = "", headers }: IncomingMessage) {
    const address = url.startsWith("/") ? `http://${headers.host}${url}` : url;
    const [, host = "", rest = ""] = /^http:\/\/([^/?#]*)(.*)$/.exec(address) ?? [];
    if (!isOwnHost(host) && !this.#cookies.has(host)) return null;
    const pathAndQuery = rest.startsWith("/") ? rest : `/${rest}`;
    const [path = ""] = pathAndQuery.split("?");
    return { host, path, url: fromBrowserText(`http://${host}${pathAndQuery}`) };
  }

  #mayAsk(request: IncomingMessage, host: string, isReserved: boolean): boolean {
    if (!isReserved) return isPageLoad(request) || this.#hasCookie(request, host);
    // The other hosts of the scheme are the same site to the browser: their pages send the cookie.
    return request.headers["sec-fetch-site"] === "same-origin" && this.#hasCookie(request, host);
  }

  #hasCookie(request: IncomingMessage, host: string): boolean {
    const expected = this.#cookies.get(host);
    if (expected === undefined) return false;
    // Another host of the scheme could set a second one of the same name.
    const given = cookiesOf(request).filter((cookie) => cookie.startsWith(`${COOKIE}=`));
    return given.some((cookie) => isSecret(cookie.slice(COOKIE.length + 1), expected));
  }
}

/** A window's page. The cookie stays away when a page from elsewhere leads here, or after that. */
function isPageLoad({ method, headers }: IncomingMessage): boolean {
  return (
    method === "GET" &&
    headers["sec-fetch-mode"] === "navigate" &&
    headers["sec-fetch-dest"] === "document"
  );
}

function cookiesOf({ headers }: IncomingMessage): string[] {
  return headers.cookie?.split(/; */) ?? [];
}

function headersOf(request: IncomingMessage): Headers {
  const headers = new Headers();
  const { rawHeaders } = request;
  for (let at = 0; at < rawHeaders.length; at += 2) {
    const [name = "", value = ""] = rawHeaders.slice(at, at + 2);
    if (/^(host|connection|cookie|proxy-.*)$/i.test(name)) continue;
    headers.append(name, fromBrowserText(value));
  }
  const cookies = cookiesOf(request).filter((cookie) => !cookie.startsWith(`${COOKIE}=`));
  if (cookies.length) headers.set("cookie", cookies.join("; "));
  return headers;
}

/** Fires when the connection ends before the answer does. */
function goneSignal(response: ServerResponse): AbortSignal {
  const gone = new AbortController();
  response.on("close", () => {
    if (!response.writableFinished) gone.abort();
  });
  return gone.signal;
}

/** Reads only as much as the handler asks for; what it leaves is dropped after the answer. */
function bodyOf(
  request: IncomingMessage,
  response: ServerResponse,
): ReadableStream<Uint8Array> | null {
  const { "content-length": length = "0", "transfer-encoding": chunks } = request.headers;
  if (length === "0" && !chunks) return null;
  let isWanted = true;
  const drop = () => {
    isWanted = false;
    request.resume();
  };
  response.on("finish", drop);
  // Of a connection that isn't read from, only a failing write tells that it has gone.
  const feeling = setInterval(() => {
    if (request.isPaused() && !response.headersSent) response.writeProcessing();
  }, FEEL_EVERY_MS);
  response.on("close", () => clearInterval(feeling));
  return new ReadableStream<Uint8Array>(
    {
      start(body) {
        request.pause();
        request.on("data", (piece) => {
          if (!isWanted) return;
          request.pause();
          body.enqueue(piece);
        });
        request.on("end", () => isWanted && body.close());
        request.on("error", (error) => isWanted && body.error(error));
      },
      pull() {
        request.resume();
      },
      cancel: drop,
    },
    { highWaterMark: 0 },
  );
}

async function send(answer: Response, response: ServerResponse, isGuarded: boolean) {
  const { status, body } = answer;
  if (response.destroyed) return body?.cancel();
  const isText = TRANSLATED.test(answer.headers.get("content-type") ?? "");
  const isRewritten = isText && status !== 206 && !answer.headers.has("content-encoding");
  const headers: string[] = [];
  for (const [name, value] of answer.headers) {
    if (name === "content-length" && isRewritten) continue;
    const isPolicy = name === "content-security-policy" && isGuarded;
    headers.push(name, toBrowserText(isPolicy ? withOwnConnections(value) : value));
  }
  // A body that is shorter than promised is a failure, and must look like one.
  response.strictContentLength = true;
  // The browser would take a 407 for the proxy's, and forget the credentials it has.
  response.writeHead(status === 407 ? 502 : status, headers);
  if (body) {
    // Without them the browser would ask a second time when the first piece never comes.
    response.flushHeaders();
    await pour(isRewritten ? rewriteBody(body) : body, response);
  }
  response.end();
}

async function pour(body: ReadableStream<Uint8Array>, response: ServerResponse) {
  const reader = body.getReader();
  let goOn = () => {};
  response.on("drain", () => goOn());
  response.on("close", () => {
    reader.cancel().catch(() => {});
    goOn();
  });
  while (!response.destroyed) {
    const { done, value } = await reader.read();
    if (done) return;
    if (!response.write(value)) {
      await new Promise<void>((resolve) => {
        goOn = resolve;
      });
    }
  }
}

/** The bridge of a guarded page speaks to its own host, whatever the page's policy forbids. */
function withOwnConnections(policies: string): string {
  const opened = (sources = "") => {
    const kept = sources.split(/\s+/).filter((source) => !/^('none'|'self'|)$/i.test(source));
    return ["connect-src", ...kept, "'self'"].join(" ");
  };
  const amended = policies.split(",").map((policy) => {
    const rule = /(?<=(?:^|;)\s*)connect-src(?![\w-])([^;]*)/i;
    if (rule.test(policy)) return policy.replace(rule, (_rule, sources) => opened(sources));
    const usual = /(?<=(?:^|;)\s*)default-src(?![\w-])([^;]*)/i.exec(policy);
    return usual ? `${policy}; ${opened(usual[1])}` : policy;
  });
  return amended.join(",");
}
