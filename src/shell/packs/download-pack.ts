import { open } from "node:fs/promises";
import type { SessionRequest } from "../../platform/session-fetch.ts";

/** A connection that says nothing for so long won't go on. */
const SILENCE_MS = 60_000;
const TOO_LARGE = "larger than the pack it should be";

export type Download = (url: string, target: string, maxBytes: number) => Promise<void>;

/** Gives what fetches an address into a new file, of as many bytes as it may have at most. */
export function packDownload(
  fetch: (url: string, init: SessionRequest) => Promise<Response>,
  silenceMs = SILENCE_MS,
): Download {
  return async (url, target, maxBytes) => {
    const silence = new AbortController();
    const timer = setTimeout(() => silence.abort(new Error("nothing came any more")), silenceMs);
    try {
      const answer = await fetch(url, {
        credentials: "omit",
        cache: "no-store",
        redirect: "error",
        pastOwnSchemes: true,
        signal: silence.signal,
      });
      if (!answer.ok || !answer.body) throw new Error(`answered ${answer.status}`);
      if (Number(answer.headers.get("content-length")) > maxBytes) throw new Error(TOO_LARGE);
      await using file = await open(target, "wx");
      let bytes = 0;
      for await (const piece of answer.body) {
        timer.refresh();
        bytes += piece.length;
        if (bytes > maxBytes) throw new Error(TOO_LARGE);
        await file.writeFile(piece);
      }
    } finally {
      clearTimeout(timer);
      silence.abort(); // what was not read is not wanted
    }
  };
}
