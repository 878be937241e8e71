/*
 * Fetches one video address into a file. The address must first pass the check for public ones;
 * then downloadFile brings it in under a size limit, while judge turns down answers that failed or
 * hold text. The content type and length that judge notes are shared with the rest: the length
 * drives the progress, the type is returned. On a failure the file is removed before the error
 * goes on.
 */
import { rm } from "node:fs/promises";
import { isRefused } from "../../browser/refused-request.ts";
import type { SessionRequest } from "../../platform/browser/session-fetch.ts";
import { downloadFile } from "../../platform/download-file.ts";
import { ifStopped } from "./download-stopped.ts";
import { TOO_LARGE } from "./yt-dlp-errors.ts";

export type StreamNeeds = {
  fetch(url: string, init: SessionRequest): Promise<Response>;
  /** Fails for an address that isn't public. */
  check(address: string): Promise<URL>;
  maxBytes: number;
};

const PRIVATE =
  "the address leads to this computer or its local network; only public videos can be downloaded";

/** Fetches a video into a file and gives its content type. Nothing is left of one that didn't come whole. */
export async function downloadStreamToFile(
  { fetch, check, maxBytes }: StreamNeeds,
  address: string,
  target: string,
  how: {
    referer?: string | undefined;
    signal: AbortSignal | undefined;
    report(fraction: number): void;
  },
): Promise<string> {
  const { referer, signal, report } = how;
  const headers = new Headers(referer ? { referer } : {});
  const { href } = await check(address);
  ifStopped(signal);
  let contentType = "";
  let length = 0;
  try {
    await downloadFile(fetch, href, target, {
      maxBytes,
      tooLarge: TOO_LARGE,
      silent: "the video download timed out",
      request: { headers, redirect: "follow", credentials: "include", ...(signal && { signal }) },
      judge(answer) {
        if (!answer.ok || !answer.body) throw new Error(`HTTP ${answer.status}`);
        contentType = mediaTypeOf(answer);
        if (/^(text\/.*|application\/json)$/.test(contentType)) {
          throw new Error(`not a video (${contentType})`);
        }
        // A missing length gives 0 and an unreadable one NaN; with neither is any progress
        // reported.
        length = Number(answer.headers.get("content-length"));
      },
      // With a length of 200, 50 bytes report 0.25 and all 200 report 0.95, since the work isn't
      // over yet.
      onProgress: (bytes) => length > 0 && report(Math.min(0.95, bytes / length)),
    });
    return contentType;
  } catch (error) {
    // An error of the removal is dropped, or it would hide the one that ended the download.
    await rm(target, { force: true }).catch(() => {});
    // Asked first, so that a stop is told as a stop and not as the failure it caused.
    ifStopped(signal);
    throw isRefused(error) ? new Error(PRIVATE) : error;
  }
}

/** What an answer says it is, such as "image/png". */
export function mediaTypeOf({ headers }: Response): string {
  const [type = ""] = (headers.get("content-type") ?? "").split(";");
  return type.trim().toLowerCase();
}
