import { createSecureServer, type IncomingHttpHeaders, type ServerHttp2Stream } from "node:http2";
import type { Socket } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { parentPort, workerData } from "node:worker_threads";
import { createServer, STATUS_CODES } from "../http.ts";
import { carry, carryPlain, say } from "./proxy-requests.ts";
import type { ProxySettings } from "./proxy-settings.ts";
import { joinPort, joinTunnel } from "./proxy-tunnels.ts";
import {
  admittedDocument,
  isBrowser,
  isOwnHost,
  MAX_HEAD_BYTES,
  unreachable,
} from "./proxy-ways.ts";

const CHALLENGE = { "proxy-authenticate": 'Basic realm="browser"' };
/** Many a page holds requests open: the browser has no more than these at once, whatever the host. */
const MAX_REQUESTS = 256;
const BEFORE_NEXT_TRY_MS = 200;
const UPLOAD_BYTES_AHEAD = 4 * 1024 * 1024;

const { certificate }: ProxySettings = workerData;

/**
 * Node's limits are meant for strangers on the net. By them the browser would lose its connection when
 * a creator scrubs through a film, and every request with a hundred cookies.
 */
const UNGUARDED = {
  streamResetBurst: 1e9,
  streamResetRate: 1e9,
  maxHeaderListPairs: 10_000,
  maxSessionMemory: 4096, // MB
  maxSendHeaderBlockLength: MAX_HEAD_BYTES,
};

/** Plain requests come over one connection: over several, a host would get only six at once. */
export const requests = createSecureServer({
  ...certificate,
  ...UNGUARDED,
  settings: {
    maxConcurrentStreams: MAX_REQUESTS,
    maxHeaderListSize: MAX_HEAD_BYTES,
    initialWindowSize: UPLOAD_BYTES_AHEAD,
  },
});
requests.on("session", (session) => session.setLocalWindowSize(MAX_REQUESTS * UPLOAD_BYTES_AHEAD));
requests.on("sessionError", () => {}); // the browser has gone
requests.on("stream", (stream, headers) => {
  stream.on("error", () => {}); // "close" follows
  const address = `http://${headers[":authority"]}${headers[":path"]}`;
  const html = admittedDocument(address);
  if (html !== undefined)
    return say(stream, 200, html, { "content-type": "text/html; charset=utf-8" });
  if (!isBrowser(headers["proxy-authorization"])) return askWho(stream, address, headers);
  const url = URL.parse(address);
  if (!url || headers[":scheme"] !== "http") return say(stream, 400);
  // Cookies don't know ports: on another one, the outside would be told the pages' secrets.
  if (isOwnHost(url) && url.port) return say(stream, 404);
  carry(url, stream, headers);
});

/**
 * The credentials are given with documents. For anything else the browser would ask its user, so that
 * comes again until it knows them.
 */
async function askWho(stream: ServerHttp2Stream, address: string, headers: IncomingHttpHeaders) {
  const isPartOfPage = /^(?!(document|i?frame|object|embed)$)/.test(
    String(headers["sec-fetch-dest"] ?? "document"),
  );
  if (!isPartOfPage) return say(stream, 407, "", CHALLENGE);
  await wait(BEFORE_NEXT_TRY_MS);
  say(stream, 307, "", { location: address });
}

/**
 * Web sockets and encrypted sites, which need no more than their bytes carried. Programs other than the
 * browser also send their plain requests here.
 */
export const tunnels = createServer({ maxHeaderSize: MAX_HEAD_BYTES }, (request, response) => {
  const { url: address = "", headers } = request;
  const url = URL.parse(address);
  if (!isBrowser(headers["proxy-authorization"])) response.writeHead(407, CHALLENGE).end();
  else if (url?.protocol !== "http:") response.writeHead(400).end();
  else if (isOwnHost(url))
    response.writeHead(404).end(); // those are the browser's alone
  else carryPlain(url, request, response);
});
tunnels.on("connect", ({ url: target, headers }, client: Socket, head: Buffer) => {
  client.on("error", () => {}); // "close" follows
  const refuse = (status: number, text = "", more: Record<string, string> = {}) => {
    const lines = { ...more, "content-length": Buffer.byteLength(text), connection: "close" };
    const fields = Object.entries(lines).map(([name, value]) => `${name}: ${value}\r\n`);
    client.end(`HTTP/1.1 ${status} ${STATUS_CODES[status]}\r\n${fields.join("")}\r\n${text}`);
  };
  const url = URL.parse(`http://${target}`);
  if (!isBrowser(headers["proxy-authorization"])) {
    // A page's socket had the credentials before. They went with the browser's process for the network.
    if (url && isOwnHost(url) && !url.port) parentPort?.postMessage("forgotten");
    return refuse(407, "", CHALLENGE);
  }
  if (!url) return refuse(400);
  if (isOwnHost(url) && url.port) return refuse(404);
  client.unshift(head);
  joinTunnel(url, client, () => client.write("HTTP/1.1 200 OK\r\n\r\n")).catch((error) =>
    refuse(502, unreachable(url, error)),
  );
});

/** A worker, which waits here for its page. */
tunnels.on("upgrade", ({ url = "" }, worker: Socket) => {
  worker.on("error", () => {}); // "close" follows
  joinPort(url.slice(1), worker);
});
