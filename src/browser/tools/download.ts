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
export type Download = DownloadOptions & { maxBytes: number };
export type DownloadResult = {
  path: string;
  bytes: number;
  mimeType: string;
  finalUrl: string;
  sha256: string;
};

export type InterceptorDeps = {
  /** Judges addresses in place of the check for public ones. */
  checkUrl?: ((address: string) => URL | Promise<URL>) | undefined;
  fetchImpl?: Fetch;
  renameImpl?: (from: string, to: string) => Promise<void>;
};
