import type {
  ClientRequestArgs,
  IncomingHttpHeaders,
  IncomingMessage,
  ServerResponse,
} from "node:http";
import { constants, type ServerHttp2Stream } from "node:http2";
import { pipeline } from "node:stream";
import { Agent, request } from "../http.ts";
import { leadsHome, MAX_HEAD_BYTES, reach, socketPath, unreachable } from "./proxy-ways.ts";

/** The scheme server keeps its connections, however many there are. */
const home = new Agent({ keepAlive: true });

/** Carries one request to where it leads, and brings the answer back. */
export function carry(url: URL, stream: ServerHttp2Stream, headers: IncomingHttpHeaders) {
  const asked = request({
    method: headers[":method"] as string,
    path: url.pathname + url.search,
    headers: { ...endToEnd(headers), host: url.host },
    maxHeaderSize: MAX_HEAD_BYTES,
    ...(leadsHome(url) ? { agent: home, socketPath } : { createConnection: openTo(url) }),
  });
  asked.on("response", (answer) => bring(answer, stream));
  asked.on("error", (error) => {
    if (stream.headersSent) return stream.close(constants.NGHTTP2_INTERNAL_ERROR);
    // The browser takes a document for a failed load only when there is nothing to show.
    const isDocument = headers.accept?.startsWith("text/html");
    say(stream, 502, isDocument ? "" : unreachable(url, error));
  });
  stream.on("close", () => asked.destroy());
  stream.pipe(asked);
}

/** The same for a program that speaks to the proxy as it would to a site. */
export function carryPlain(url: URL, from: IncomingMessage, to: ServerResponse) {
  const asked = request({
    method: from.method,
    path: url.pathname + url.search,
    headers: { ...endToEnd(from.headers), host: url.host },
    maxHeaderSize: MAX_HEAD_BYTES,
    createConnection: openTo(url),
  });
  asked.on("response", (answer) => {
    to.writeHead(answer.statusCode ?? 502, endToEnd(answer.headers));
    pipeline(answer, to, () => {}); // who is cut off sees it
  });
  asked.on("error", (error) => {
    if (to.headersSent) to.destroy();
    else to.writeHead(502).end(unreachable(url, error));
  });
  to.on("close", () => asked.destroy());
  from.pipe(asked);
}

const openTo =
  (url: URL): ClientRequestArgs["createConnection"] =>
  (_options, connected) => {
    reach(url).then(
      (far) => connected(null, far),
      (error) => connected(error, undefined as never),
    );
    return undefined;
  };

function bring(answer: IncomingMessage, stream: ServerHttp2Stream) {
  const { statusCode = 0, headers } = answer;
  if (stream.destroyed) return;
  // The browser would take a 407 for ours, and forget the credentials it has.
  const isOdd = statusCode < 200 || statusCode > 599 || statusCode === 407;
  try {
    stream.respond({ ...endToEnd(headers), ":status": isOdd ? 502 : statusCode });
  } catch {
    answer.destroy(); // a header that is no HTTP
    return say(stream, 502);
  }
  answer.on("error", () => stream.close(constants.NGHTTP2_INTERNAL_ERROR));
  if (stream.writableEnded) answer.resume();
  else answer.pipe(stream);
}

/** A short answer of the proxy's own. */
export function say(
  stream: ServerHttp2Stream,
  status: number,
  text = "",
  headers: Record<string, string> = { "content-type": "text/plain" },
) {
  if (stream.destroyed) return;
  stream.respond({ ":status": status, ...headers, "cache-control": "no-store" });
  if (!stream.writableEnded) stream.end(text);
}

const ONE_CONNECTION_ONLY =
  /^(:.*|connection|host|keep-alive|proxy-.*|te|trailer|transfer-encoding|upgrade|http2-settings)$/;

/** The headers that aren't about one connection only. */
function endToEnd(headers: IncomingHttpHeaders): IncomingHttpHeaders {
  const named = (headers.connection ?? "").toLowerCase().split(/[ ,]+/);
  const kept = Object.entries(headers).filter(
    ([name]) => !ONE_CONNECTION_ONLY.test(name) && !named.includes(name),
  );
  return Object.fromEntries(kept);
}
