/*
 * Holds matching responses in the browser, streams each body to a consumer, and then fulfils the
 * request with the bytes that were read. Paused requests are handled independently, so a slow
 * consumer doesn't hold up the others. The pieces stay in memory until the consumer is done,
 * because a body taken as a stream can't simply be continued.
 */
import type { Protocol } from "devtools-protocol";
import type { CdpSession } from "../cdp/cdp-session.ts";

const COMMAND_MS = 15_000;
const STOP_MS = 3000;
const PIECE_BYTES = 65_536;

export type StreamedResponse = { url: string; status: number; headers: Record<string, string> };
type Consumer = (response: StreamedResponse, body: AsyncIterable<Buffer>) => Promise<void>;

/** Gives responses to a consumer before the page gets them: the page then gets what was read. */
export async function streamResponses(
  cdp: CdpSession,
  urlPattern: string,
  consume: Consumer,
): Promise<() => Promise<void>> {
  await cdp.send("Fetch.enable", { patterns: [{ urlPattern, requestStage: "Response" }] });
  const stop = cdp.on("Fetch.requestPaused", (paused, sessionId) => {
    if (!paused.requestId) return;
    const options = { sessionId, timeoutMs: COMMAND_MS };
    // Not awaited, so the listener returns at once; the catch keeps a failure from becoming an
    // unhandled rejection.
    handOver(cdp, paused, options, consume).catch(() => {}); // the page has gone
  });
  return async () => {
    stop();
    await cdp.send("Fetch.disable", undefined, { timeoutMs: STOP_MS }).catch(() => {});
  };
}

async function handOver(
  cdp: CdpSession,
  paused: Protocol.Fetch.RequestPausedEvent,
  options: { sessionId: string | undefined; timeoutMs: number },
  consume: Consumer,
) {
  const { requestId, request, responseStatusCode = 200, responseHeaders } = paused;
  const taken = await cdp
    .send("Fetch.takeResponseBodyAsStream", { requestId }, options)
    .catch(() => undefined);
  const { stream: handle } = taken ?? {};
  if (!handle) {
    // Without a stream nothing has been taken yet, so the response can still go on to the page as
    // it is.
    await cdp.send("Fetch.continueRequest", { requestId }, options);
    return;
  }

  const pieces: Buffer[] = [];
  async function* read() {
    for (let isOver = false; !isOver; ) {
      const asked = { handle: handle as string, size: PIECE_BYTES };
      const { data, base64Encoded, eof } = await cdp.send("IO.read", asked, options);
      const piece = Buffer.from(data, base64Encoded ? "base64" : "utf8");
      if (piece.length > 0) {
        // Stored before it is yielded, so the page's copy holds each piece that the consumer has
        // seen.
        pieces.push(piece);
        yield piece;
      }
      // The last answer may carry data too, so the end counts only after its piece was handed on.
      isOver = eof;
    }
  }
  // Lower case is for the consumer; the page gets the untouched list. Of repeated names the
  // consumer sees the last value.
  const headers = (responseHeaders ?? []).map(({ name, value }) => [name.toLowerCase(), value]);
  const head = {
    url: request?.url ?? "",
    status: responseStatusCode,
    headers: Object.fromEntries(headers),
  };
  try {
    await consume(head, read());
    await cdp.send(
      "Fetch.fulfillRequest",
      {
        requestId,
        responseCode: responseStatusCode,
        ...(responseHeaders && { responseHeaders }),
        body: Buffer.concat(pieces).toString("base64"),
      },
      options,
    );
  } catch {
    // Its body was taken: it can't go on, and would keep the page waiting.
    await cdp.send("Fetch.failRequest", { requestId, errorReason: "Failed" }, options);
  } finally {
    // Runs after success and failure alike; an error here must not hide the outcome.
    await cdp.send("IO.close", { handle }, options).catch(() => {});
  }
}
