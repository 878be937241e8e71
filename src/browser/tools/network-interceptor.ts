export type ResponseFilter = {
  /** A text that the address holds, or, with "*" for any characters, the whole of it. */
  urlPattern: string | RegExp;
  methods?: string[] | undefined;
  resourceTypes?: ("XHR" | "Fetch" | "Document" | "Media" | "Other")[] | undefined;
  /** The lowest and the highest. */
  statusRange?: [number, number] | undefined;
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

export type StreamedResponse = { url: string; status: number; headers: Record<string, string> };

export type Fetch = (url: string, init: RequestInit) => Promise<Response>;

export type DownloadOptions = {
  maxBytes?: number;
  signal?: AbortSignal | undefined;
  /** Bytes and their total if it is known; for the browser's own downloads a part from 0 to 1. */
  onProgress?: (done: number, total?: number) => void;
  referer?: string;
  headers?: Record<string, string>;
  fetchImpl?: Fetch;
  timeoutMs?: number;
};
export type DownloadResult = {
  path: string;
  bytes: number;
  mimeType: string;
  finalUrl: string;
  sha256: string;
};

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
