/*
 * Lets callers listen to the responses of one CDP session and save files through it. A single
 * request tracker feeds a shared set of observers, and waiting for a response is just a
 * short-lived observer with a timer around it. Streams and downloads go to helpers that get the
 * same session, downloads also with a size limit. Disposing empties the set and stops the tracker,
 * so observers hear nothing afterwards.
 */
import type { CdpSession } from "../cdp/cdp-session.ts";
import { captureDownload } from "./browser-download.ts";
import type { DownloadOptions, DownloadResult, InterceptorDeps } from "./download.ts";
import { downloadBlob } from "./download-blob.ts";
import { compileUrlMatcher, matchesFilter, type ResponseFilter } from "./response-filter.ts";
import { type StreamedResponse, streamResponses } from "./response-stream.ts";
import { type CapturedResponse, captured, trackRequests } from "./tracked-requests.ts";

/**
 * Comes to 536,870,912 bytes, and holds unless the caller's options bring their own maxBytes.
 */
const DEFAULT_MAX_DOWNLOAD_BYTES = 512 * 1024 * 1024;
const DEFAULT_WAIT_RESPONSE_TIMEOUT_MS = 30_000;

/** What a page asks of the network, and the files that it offers. */
export type NetworkInterceptor = {
  observeResponses(
    filter: ResponseFilter,
    handler: (response: CapturedResponse) => unknown,
  ): () => void;
  waitForResponse(
    filter: ResponseFilter,
    predicate?: (response: CapturedResponse) => boolean | Promise<boolean>,
    options?: { timeoutMs?: number; signal?: AbortSignal | undefined },
  ): Promise<CapturedResponse>;
  observeResponseStream(
    urlPattern: string,
    onStream: (response: StreamedResponse, body: AsyncIterable<Buffer>) => Promise<void>,
  ): Promise<() => Promise<void>>;
  downloadUrl(url: string, destination: string, options?: DownloadOptions): Promise<DownloadResult>;
  captureBrowserDownload(
    destination: string,
    trigger: () => Promise<unknown>,
    options?: DownloadOptions,
  ): Promise<DownloadResult>;
  dispose(): void;
};

type Observer = {
  filter: ResponseFilter;
  matchesUrl: (url: string) => boolean;
  handler: (response: CapturedResponse) => unknown;
};

export function createNetworkInterceptor(
  cdp: CdpSession,
  deps: InterceptorDeps = {},
): NetworkInterceptor {
  const observers = new Set<Observer>();

  const stopTracking = trackRequests(cdp, (request) => {
    // A missing status counts as 200 for the filter alone; the handlers get a response made from
    // the untouched request.
    const facts = { ...request, status: request.status ?? 200 };
    // The list is complete before a handler runs, so an observer added by a handler first hears
    // the next response.
    const hearing = [...observers].filter(({ filter, matchesUrl }) =>
      matchesFilter(filter, facts, matchesUrl),
    );
    if (hearing.length === 0) return;
    const response = captured(cdp, request);
    for (const { handler } of hearing) {
      // Promise.try also turns a synchronous throw into a rejection, so one failing handler can't
      // keep the response from the others. Nobody waits for the handlers here.
      Promise.try(handler, response).catch(() => {}); // it is the observer's own fault
    }
  });

  function observeResponses(
    filter: ResponseFilter,
    handler: (response: CapturedResponse) => unknown,
  ): () => void {
    const observer = { filter, handler, matchesUrl: compileUrlMatcher(filter.urlPattern) };
    observers.add(observer);
    return () => observers.delete(observer);
  }

  return {
    observeResponses,

    async waitForResponse(filter, isMeant = () => true, { signal, ...options } = {}) {
      const { timeoutMs = DEFAULT_WAIT_RESPONSE_TIMEOUT_MS } = options;
      const aborted = () => new Error("cancelled: waitForResponse aborted");
      // A signal that has already fired sends no further event, so the listener below would never
      // hear it.
      if (signal?.aborted) throw aborted();
      const came = Promise.withResolvers<CapturedResponse>();
      const abort = () => came.reject(aborted());
      const late = `network_wait_timeout: no matching response within ${timeoutMs}ms`;
      // Without unref, a pending wait would keep the process alive until its time is up.
      const timer = setTimeout(() => came.reject(new Error(late)), timeoutMs).unref();
      signal?.addEventListener("abort", abort);
      const stops = [
        () => clearTimeout(timer),
        () => signal?.removeEventListener("abort", abort),
        cdp.onDetached((reason) => came.reject(new Error(`target_closed: ${reason}`))),
        observeResponses(filter, async (response) => {
          // If the predicate throws, the rejection is swallowed where observers are called, and
          // the wait goes on for another response or its timeout.
          if (await isMeant(response)) came.resolve(response);
        }),
      ];
      return came.promise.finally(() => {
        for (const stop of stops) stop();
      });
    },

    observeResponseStream: (urlPattern, onStream) => streamResponses(cdp, urlPattern, onStream),

    async downloadUrl(url, destination, options) {
      const download = { maxBytes: DEFAULT_MAX_DOWNLOAD_BYTES, ...options };
      // Such an address means something only inside the browser that made it, so the bytes are
      // fetched through the session.
      if (url.startsWith("blob:")) return downloadBlob(cdp, url, destination, download);
      // Its network client takes long to load.
      const { downloadAddress } = await import("./download-address.ts");
      return downloadAddress(cdp, url, destination, download, deps);
    },

    captureBrowserDownload(destination, trigger, options) {
      const download = { maxBytes: DEFAULT_MAX_DOWNLOAD_BYTES, ...options };
      return captureDownload(cdp, destination, trigger, download, deps);
    },

    dispose() {
      // A wait still pending here isn't settled; it ends by its timeout, its signal or the
      // session's detachment.
      observers.clear();
      stopTracking();
    },
  };
}
