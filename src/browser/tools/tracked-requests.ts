/*
 * Joins the separate network events of a request into one record and reports it when loading has
 * finished. Each event takes the record out of a shared map and puts back a newer one, while
 * finishing or failing only takes it out. A reported record can then be wrapped so that its body
 * is fetched from the browser on demand, through the session that saw the request.
 */
import type { CdpSession } from "../cdp/cdp-session.ts";
import { normalizeHeaders } from "./response-filter.ts";

const MAX_TRACKED_REQUESTS = 1024;
const BODY_MS = 15_000;

export type TrackedRequest = {
  requestId: string;
  url: string;
  method: string;
  postData?: string | undefined;
  resourceType: string;
  sessionId?: string | undefined;
  status?: number | undefined;
  mimeType?: string | undefined;
  responseHeaders?: Record<string, string> | undefined;
};

export type CapturedResponse = {
  requestId: string;
  url: string;
  method: string;
  status: number;
  mimeType: string;
  responseHeaders: Record<string, string>;
  requestPostData?: string;
  timestamp: number;
  buffer(): Promise<Buffer>;
  text(): Promise<string>;
  json(): Promise<unknown>;
};

/** Follows what a page asks of the network, and tells of each answer that has come whole. */
export function trackRequests(cdp: CdpSession, finished: (request: TrackedRequest) => void) {
  // A Map keeps the order of insertion. As each update deletes and inserts again, the first key is
  // the one untouched for longest.
  const tracked = new Map<string, TrackedRequest>();
  // The session is part of the key, so "root:7" and "a:7" are different requests.
  const keyOf = (requestId: string, sessionId = "root") => `${sessionId}:${requestId}`;

  function take(requestId: string, sessionId?: string): TrackedRequest | undefined {
    const key = keyOf(requestId, sessionId);
    const known = tracked.get(key);
    // Deleting here is what lets keep move a record to the end, and it also means that one record
    // is reported at most once.
    tracked.delete(key);
    return known;
  }

  /** Those of which nothing was heard for longest go first. */
  function keep(request: TrackedRequest) {
    tracked.set(keyOf(request.requestId, request.sessionId), request);
    const [oldest] = tracked.keys();
    // Checked after inserting: the 1025th record pushes out the first.
    if (tracked.size > MAX_TRACKED_REQUESTS && oldest) tracked.delete(oldest);
  }

  const stops = [
    cdp.on("Network.requestWillBeSent", ({ requestId, request, type }, sessionId) => {
      if (!requestId || !request?.url) return;
      // A redirect sends this event again under the same id. The new address replaces the old, and
      // what the event lacks is carried over.
      const known = take(requestId, sessionId);
      keep({
        ...known,
        requestId,
        sessionId,
        url: request.url,
        method: request.method ?? known?.method ?? "GET",
        postData: request.postData ?? known?.postData,
        resourceType: type ?? known?.resourceType ?? "Other",
      });
    }),
    cdp.on("Network.responseReceived", ({ requestId, response, type }, sessionId) => {
      if (!requestId || !response) return;
      // The request may be unknown, for example when it began before tracking did; the record then
      // starts here, with "GET" as its method.
      const known = take(requestId, sessionId);
      keep({
        requestId,
        sessionId,
        url: response.url ?? known?.url ?? "",
        method: known?.method ?? "GET",
        postData: known?.postData,
        resourceType: type ?? known?.resourceType ?? "Other",
        status: response.status,
        mimeType: response.mimeType,
        responseHeaders: normalizeHeaders(response.headers),
      });
    }),
    cdp.on("Network.loadingFailed", ({ requestId }, sessionId) => {
      take(requestId, sessionId);
    }),
    cdp.on("Network.loadingFinished", ({ requestId }, sessionId) => {
      // A record that was pushed out or never seen is passed over in silence.
      const request = take(requestId, sessionId);
      if (request) finished(request);
    }),
  ];
  return () => {
    tracked.clear();
    for (const stop of stops) stop();
  };
}

/** A response whose body is read when somebody asks for it, and only once. */
export function captured(cdp: CdpSession, request: TrackedRequest): CapturedResponse {
  // Loading can finish with no response event seen; the status is then given as 200.
  const { requestId, url, method, sessionId, postData, status = 200 } = request;
  let body: Promise<Buffer> | undefined;

  async function read(): Promise<Buffer> {
    const options = { sessionId, timeoutMs: BODY_MS };
    const answer = await cdp.send("Network.getResponseBody", { requestId }, options);
    return Buffer.from(answer.body, answer.base64Encoded ? "base64" : "utf8");
  }
  const buffer = () => {
    // The promise is stored, not its result, so calls made during the read share it. A failed read
    // is kept as well and isn't tried again.
    body ??= read();
    return body;
  };
  const text = async () => (await buffer()).toString();
  // The timestamp is the moment of wrapping, not that of the response.
  return {
    requestId,
    url,
    method,
    status,
    mimeType: request.mimeType ?? "",
    responseHeaders: request.responseHeaders ?? {},
    ...(postData !== undefined && { requestPostData: postData }),
    timestamp: Date.now(),
    buffer,
    text,
    // Parsed anew on each call, so callers don't share an object; a body that isn't JSON rejects.
    json: async () => JSON.parse(await text()),
  };
}
