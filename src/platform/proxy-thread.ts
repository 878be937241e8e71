import { once } from "node:events";
import {
  createServer as createHttpServer,
  request as httpRequest,
  type IncomingMessage,
  type ServerResponse,
} from "node:http";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { parentPort, receiveMessageOnPort, workerData } from "node:worker_threads";
import { BRIDGE_PATHS } from "./addresses.ts";
import { isSecret } from "./secret.ts";

export type ProxySettings = {
  ownHosts: string[];
  socket: string;
  username: string;
  password: string;
};

export type Notice =
  /** A document that one request for this address may have. */
  | { address: string; html: string }
  /** The name of a host whose pages have a bridge. */
  | { bridged: string };

const MAX_HEAD_BYTES = 256 * 1024;
/** How long a caller that was turned away may go on sending before it is cut off. */
const LEAVING_MS = 1000;
/** A host has several network addresses; the next is tried when one stays silent this long. */
const NEXT_ADDRESS_MS = 1000;

const { ownHosts, socket, username, password }: ProxySettings = workerData;
const credentials = Buffer.from(`${username}:${password}`).toString("base64");
const admitted = new Map<string, string>();
const bridged = new Set<string>();

const server = createServer({ noDelay: true }, receive);
server.listen(0, "127.0.0.1", () => {
  server.on("error", () => {}); // one connection that could not be taken: too many files are open
  parentPort?.postMessage((server.address() as AddressInfo).port);
});

/** Takes the plain requests to the outside, which need another head, one by one. */
const plainRequests = createHttpServer(
  { requestTimeout: 0, headersTimeout: 0, keepAliveTimeout: 0, maxHeaderSize: MAX_HEAD_BYTES },
  carry,
);

/** The first request of a connection decides where all of it leads. */
function receive(client: Socket) {
  let received: Buffer = Buffer.alloc(0);
  const read = (piece: Buffer) => {
    received = Buffer.concat([received, piece]);
    const end = received.indexOf("\r\n\r\n");
    if (end < 0 && received.length < MAX_HEAD_BYTES) return;
    client.off("data", read);
    client.pause();
    if (end < 0) return answer(client, "431 Request Header Fields Too Large");
    lead(client, received.toString("latin1", 0, end + 4), received.subarray(end + 4));
  };
  client.on("data", read);
  client.on("error", () => {}); // "close" follows
}

function lead(client: Socket, head: string, rest: Buffer) {
  const html = admittedDocument(head);
  if (html !== undefined) return answerDocument(client, html);

  const given = /^proxy-authorization: *basic +(\S+)/im.exec(head)?.[1];
  if (!isSecret(given, credentials)) {
    return answer(client, "407 Proxy Authentication Required", {
      "Proxy-Authenticate": 'Basic realm="browser"',
    });
  }

  const [, method, target = ""] = /^(\S+) (\S+) HTTP\/1\.1\r\n/.exec(head) ?? [];
  const isTunnel = method === "CONNECT";
  const url = URL.parse(isTunnel ? `http://${target}` : target);
  if (url?.protocol !== "http:") return answer(client, "400 Bad Request");

  if (isOwnHost(url)) {
    // Cookies don't know ports: on another one, the outside would be told the pages' secrets.
    if (url.port) return answer(client, "404 Not Found");
    const own = connect(socket);
    if (isTunnel) {
      client.write("HTTP/1.1 200 OK\r\n\r\n");
      joinFar(client, own, rest);
      return;
    }
    own.write(head.replace(/^proxy-authorization:.*\r\n/gim, ""), "latin1");
    own.write(rest);
    joinOwn(client, own);
  } else if (isTunnel && hasBridge(url)) {
    client.write("HTTP/1.1 200 OK\r\n\r\n");
    client.unshift(rest);
    // Only what is asked for inside the tunnel tells where it leads.
    client.once("data", (first) => {
      client.pause();
      const [, path = "/"] = /^GET (\/\S*)/.exec(first.toString("latin1", 0, 512)) ?? [];
      reach(new URL(url.origin + path)).then(
        (far) => joinFar(client, far, first),
        () => client.destroy(),
      );
    });
    client.resume();
  } else if (isTunnel) {
    reach(url).then(
      (far) => {
        client.write("HTTP/1.1 200 OK\r\n\r\n");
        joinFar(client, far, rest);
      },
      (error) => answer(client, "502 Bad Gateway", {}, unreachable(url, error)),
    );
  } else {
    client.unshift(Buffer.concat([Buffer.from(head, "latin1"), rest]));
    plainRequests.emit("connection", client);
    client.resume();
  }
}

function isOwnHost(url: URL): boolean {
  return ownHosts.some((end) => url.hostname.endsWith(end));
}

function hasBridge(url: URL): boolean {
  hearNotices();
  return bridged.has(url.hostname);
}

/** Every connection to the outside is made here. */
async function reach(url: URL): Promise<Socket> {
  // Cookies don't know ports: on another one too, the outside would be told the bridge's secret.
  const isForBridge = url.pathname.startsWith(BRIDGE_PATHS) && hasBridge(url);
  const far = isForBridge
    ? connect(socket)
    : connect({
        host: url.hostname.replace(/^\[|\]$/g, ""),
        port: Number(url.port || 80),
        noDelay: true,
        autoSelectFamilyAttemptTimeout: NEXT_ADDRESS_MS,
      });
  far.on("error", () => {}); // "close" follows
  await once(far, "connect");
  return far;
}

function unreachable(url: URL, error: Error): string {
  return `${url.host} can't be reached: ${error.message}\n`;
}

function joinOwn(client: Socket, own: Socket) {
  client.on("data", (piece) => {
    // The browser may ask for a new window's first document on a connection that it has kept.
    const html = admittedDocument(piece.toString("latin1", 0, 512));
    if (html !== undefined) {
      answerDocument(client, html);
      own.destroy();
    } else if (!own.write(piece)) client.pause();
  });
  own.on("drain", () => client.resume());
  client.resume();
  endTogether(client, own);
}

function joinFar(client: Socket, far: Socket, first: Buffer) {
  far.write(first);
  client.pipe(far);
  endTogether(client, far);
}

/** Brings the client what the far side sends. When one of them is gone, so is the other. */
function endTogether(client: Socket, far: Socket) {
  far.pipe(client);
  far.on("error", () => {});
  far.on("close", () => client.destroySoon());
  client.on("close", () => far.destroy());
  if (client.destroyed) far.destroy();
}

function admittedDocument(request: string): string | undefined {
  const address = /^GET (\S+) /.exec(request)?.[1];
  if (!address) return undefined;
  hearNotices();
  const html = admitted.get(address);
  admitted.delete(address);
  return html;
}

/** Done when a request comes, so that none can overtake the notice that it needs. */
function hearNotices() {
  for (;;) {
    const received = parentPort && receiveMessageOnPort(parentPort);
    if (!received) return;
    const notice: Notice = received.message;
    if ("bridged" in notice) bridged.add(notice.bridged);
    else admitted.set(notice.address, notice.html);
  }
}

function answerDocument(client: Socket, html: string) {
  const headers = { "Content-Type": "text/html; charset=utf-8", "Cache-Control": "no-store" };
  answer(client, "200 OK", headers, html);
}

/** The last thing that a client hears on its connection. */
function answer(client: Socket, status: string, headers: Record<string, string> = {}, body = "") {
  const length = Buffer.byteLength(body);
  const lines = Object.entries({ ...headers, "Content-Length": length, Connection: "close" });
  const head = lines.map(([name, value]) => `${name}: ${value}\r\n`).join("");
  client.end(`HTTP/1.1 ${status}\r\n${head}\r\n${body}`);
  // A socket closed over unread bytes takes the answer with it.
  client.resume();
  const cutOff = setTimeout(() => client.destroy(), LEAVING_MS);
  client.on("close", () => clearTimeout(cutOff));
}

/** Sends a plain request on to the outside, and brings its answer back. */
function carry(asked: IncomingMessage, reply: ServerResponse) {
  const url = URL.parse(asked.url ?? "");
  if (url?.protocol !== "http:" || isOwnHost(url)) {
    reply.writeHead(421).end();
    return;
  }
  const request = httpRequest({
    method: asked.method,
    path: url.pathname + url.search,
    headers: endToEnd(asked),
    createConnection: (_options, connected) => {
      reach(url).then(
        (far) => connected(null, far),
        (error) => connected(error, undefined as never),
      );
      return undefined;
    },
  });
  request.on("response", (answered) => {
    const { statusCode = 0, statusMessage } = answered;
    try {
      // The browser would take a 407 for ours, and forget the credentials it has.
      reply.writeHead(statusCode === 407 ? 502 : statusCode, statusMessage, endToEnd(answered));
    } catch (error) {
      request.destroy(error as Error); // a status or a header that is no HTTP
      return;
    }
    answered.pipe(reply);
    answered.on("error", () => reply.destroy());
  });
  request.on("error", (error) => {
    if (reply.headersSent) return reply.destroy();
    // The browser takes a document for a failed load only when there is nothing to show.
    const isDocument = asked.headers.accept?.startsWith("text/html");
    reply.writeHead(502, "Bad Gateway", { "Content-Type": "text/plain" });
    reply.end(isDocument ? "" : unreachable(url, error));
  });
  reply.on("close", () => request.destroy());
  asked.pipe(request);
}

const ONE_CONNECTION_ONLY =
  /^(connection|keep-alive|proxy-.*|te|trailer|transfer-encoding|upgrade)$/i;

/** The headers, in the form that they came in, that aren't about one connection only. */
function endToEnd({ rawHeaders, headers }: IncomingMessage): string[] {
  const named = (headers.connection ?? "").toLowerCase().split(/[ ,]+/);
  const kept: string[] = [];
  for (let at = 0; at < rawHeaders.length; at += 2) {
    const [name = "", value = ""] = rawHeaders.slice(at, at + 2);
    if (ONE_CONNECTION_ONLY.test(name) || named.includes(name.toLowerCase())) continue;
    kept.push(name, value);
  }
  // Without a length, the body needs its chunks on this connection too.
  if (headers["transfer-encoding"]) kept.push("Transfer-Encoding", "chunked");
  return kept;
}
