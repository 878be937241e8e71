import type { SessionRequest } from "../../platform/browser/session-fetch.ts";
import { downloadFile } from "../../platform/download-file.ts";
import type { Download } from "./skill-installer.ts";

const SILENCE_MS = 60_000;
/** Many times what the program has. */
const MAX_BYTES = 1024 ** 3;

/** Downloads the files of a release, each as long as something comes. */
export function fetchDownload(
  fetch: (url: string, init: SessionRequest) => Promise<Response>,
  silenceMs = SILENCE_MS,
): Download {
  return (url, target, signal) =>
    downloadFile(fetch, url, target, {
      maxBytes: MAX_BYTES,
      tooLarge: "the dreamina-canvas download is larger than any of its files",
      silenceMs,
      silent: `dreamina-canvas download timed out after ${silenceMs}ms`,
      request: { signal, redirect: "follow" }, // what comes is known by its digest
      judge({ ok, status }) {
        if (!ok) throw new Error(`HTTP ${status} for ${new URL(url).pathname}`);
      },
    });
}
