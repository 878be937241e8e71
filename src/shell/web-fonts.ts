/*
 * Answers pages' requests for web fonts and their style sheets from a folder on this computer,
 * downloading what isn't there yet. fontRequest turns an address into a checked request or null;
 * respond turns that into a file and an upstream address, reads the file and downloads if needed.
 * A kept font is used as it is, while a kept style sheet is answered at once and renewed in the
 * background once in a run. Google's sheets are rewritten so that their fonts come through here
 * too.
 */
import { createHash } from "node:crypto";
import { mkdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { devEnv } from "../core/dev-env.ts";
import { faultMessage, scoped } from "../core/log.ts";
import { DESKTOP_APP_SCHEME, DESKTOP_FILES_HOST } from "../core/schemes.ts";
import { writeAtomic } from "../platform/files/write-file.ts";
import { folder } from "../platform/identity.ts";
import { fontContentType } from "./content-types.ts";
import type { Fetch } from "./update-rule.ts";

/** Who publishes the application names their own libraries here. */
const LIBRARY_UPSTREAM = "https://fonts.tavren.example/fonts";
const USER_UPSTREAM = "https://user-fonts.tavren.example/fonts";

const GOOGLE_CSS_ORIGIN = "https://fonts.googleapis.com";
const GOOGLE_FILES_ORIGIN = "https://fonts.gstatic.com";
const SITE_HOST = `${DESKTOP_APP_SCHEME}://${DESKTOP_FILES_HOST}`;

/** The style sheet service answers an up-to-date browser with the smallest fonts. */
const USER_AGENT =
  "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36";
const MAX_FONT_BYTES = 64 * 1024 * 1024;
const SILENCE_MS = 60_000;

/**
 * The first character can't be a dot or hyphen, which rules out ".." and hidden files, and no
 * slash or percent sign gets through. A part has at most 128 characters.
 */
const SEGMENT = /^[A-Za-z0-9_][A-Za-z0-9_.-]{0,127}$/;
const MAX_SEARCH_LENGTH = 8000;

/** Pages of any origin may load what the "site" host has. */
export const CORS = {
  "access-control-allow-origin": "*",
  "access-control-allow-methods": "GET, HEAD, OPTIONS",
};

export type FontRequest =
  { kind: "library" | "gstatic"; path: string } | { kind: "google"; search: string };

/** The font or style sheet that an address of the "site" host names. */
export function fontRequest(address: string): FontRequest | null {
  const url = URL.parse(address);
  if (url?.protocol !== `${DESKTOP_APP_SCHEME}:` || url.host !== DESKTOP_FILES_HOST) return null;
  const { pathname, search } = url;
  if (pathname === "/google-fonts/css2") {
    const isQuery = search.length > 1 && search.length < MAX_SEARCH_LENGTH;
    return isQuery ? { kind: "google", search } : null;
  }
  const [, place, rest = ""] = /^\/(fonts|gstatic)\/(.*)$/.exec(pathname) ?? [];
  if (place === "fonts") return fileRequest("library", rest, 3);
  return place === "gstatic" ? fileRequest("gstatic", rest, 6) : null;
}

function fileRequest(
  kind: "library" | "gstatic",
  encoded: string,
  most: number,
): FontRequest | null {
  try {
    // Decoded before splitting, so that an encoded slash counts as one: "a%2F..%2Fb" becomes three
    // parts and fails at "..". A broken escape throws and gives null.
    const path = decodeURIComponent(encoded);
    const segments = path.split("/");
    const isPath = segments.length >= 2 && segments.length <= most;
    return isPath && segments.every((one) => SEGMENT.test(one)) ? { kind, path } : null;
  } catch {
    return null;
  }
}

type Needs = {
  /** The folder that keeps the fonts. */
  dir: string;
  libraryUpstream: string;
  /** Of fonts that users have brought; the library itself when there is none. */
  userUpstream?: string;
  fetch: Fetch;
  log(line: string): void;
  silenceMs?: number;
};

type Target = { file: string; upstream: string; isStyleSheet: boolean };

/** Web fonts that pages have asked for, kept on this computer from then on. */
export class FontCache {
  #needs: Needs;
  /** Style sheets may change: each is downloaded once in a run, fonts once and for all. */
  #refreshed = new Set<string>();
  /**
   * Downloads under way, by file; whoever wants the same file meanwhile waits for the same one.
   */
  #downloads = new Map<string, Promise<Buffer | null>>();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  async respond(request: FontRequest, method: string): Promise<Response> {
    const target = this.#target(request);
    const bytes = await this.#body(target);
    if (!bytes) {
      const headers = { ...CORS, "content-type": "text/plain" };
      return new Response("unavailable", { status: 502, headers });
    }
    // The type follows from the file name, not from what the upstream said. Fonts may be kept for
    // a year; sheets must be asked for again, or a renewed one wouldn't be seen. HEAD still loads
    // the bytes, for the length.
    return new Response(method === "HEAD" ? null : bytes, {
      headers: {
        ...CORS,
        "content-type": fontContentType(target.file),
        "content-length": String(bytes.length),
        "cache-control": target.isStyleSheet ? "no-cache" : "public, max-age=31536000, immutable",
      },
    });
  }

  #target(request: FontRequest): Target {
    const { dir, libraryUpstream, userUpstream = libraryUpstream } = this.#needs;
    if (request.kind === "google") {
      // A query can hold characters and lengths that a file name can't, so the first 32 hex digits
      // of its hash name the file.
      const key = createHash("sha256").update(request.search).digest("hex").slice(0, 32);
      const upstream = `${GOOGLE_CSS_ORIGIN}/css2${request.search}`;
      return { file: join(dir, "google", `${key}.css`), upstream, isStyleSheet: true };
    }
    const { kind, path } = request;
    // Relies on fontRequest having checked the segments, as join would follow "..".
    const file = join(dir, kind, ...path.split("/"));
    if (kind === "gstatic") {
      return { file, upstream: `${GOOGLE_FILES_ORIGIN}/${path}`, isStyleSheet: false };
    }
    const base = path.startsWith("user/") ? userUpstream : libraryUpstream;
    const upstream = `${base.replace(/\/+$/, "")}/${path}`;
    return { file, upstream, isStyleSheet: path.endsWith(".css") };
  }

  async #body(target: Target): Promise<Buffer | null> {
    const { file, isStyleSheet } = target;
    const kept = await readFile(file).catch(() => null);
    const isFresh = !isStyleSheet || this.#refreshed.has(file);
    if (kept && isFresh) return kept;
    // Marked before the outcome is known: if the renewal fails, the kept sheet serves for the rest
    // of the run. Without a kept file the mark changes nothing, and the next request tries again.
    this.#refreshed.add(file);
    // Not awaited when there is a kept sheet; #download turns a failed fetch into null, so no
    // rejection goes unhandled.
    const download = this.#download(target);
    return kept ?? download;
  }

  #download(target: Target): Promise<Buffer | null> {
    const { file, upstream } = target;
    const running = this.#downloads.get(file);
    if (running) return running;
    const download = this.#fetch(target)
      .catch((error) => {
        this.#needs.log(`font ${upstream} unavailable: ${faultMessage(error)}`);
        return null;
      })
      .finally(() => this.#downloads.delete(file));
    this.#downloads.set(file, download);
    return download;
  }

  async #fetch({ file, upstream }: Target): Promise<Buffer | null> {
    const { fetch, log, silenceMs = SILENCE_MS } = this.#needs;
    const stop = new AbortController();
    // Limits the silence, not the whole download: each piece starts the wait anew, so a slow large
    // font still arrives.
    const silence = setTimeout(() => stop.abort(new Error("no answer any more")), silenceMs);
    const pieces: Uint8Array[] = [];
    let sizeBytes = 0;
    try {
      const headers = { "user-agent": USER_AGENT };
      const { signal } = stop;
      const answer = await fetch(upstream, { headers, signal, credentials: "omit" });
      // A network that wants somebody to sign in first answers with its own page.
      const isPage = answer.headers.get("content-type")?.startsWith("text/html");
      if (!answer.ok || isPage) {
        log(`font ${upstream} answered ${isPage ? "with a page" : answer.status}`);
        await answer.body?.cancel();
        return null;
      }
      for await (const piece of answer.body ?? []) {
        silence.refresh();
        sizeBytes += piece.length;
        if (sizeBytes > MAX_FONT_BYTES) throw new Error("it is larger than 64 MiB");
        pieces.push(piece);
      }
    } finally {
      clearTimeout(silence);
    }
    const bytes = Buffer.concat(pieces);
    const kept = upstream.startsWith(GOOGLE_CSS_ORIGIN) ? rewriteGoogleCss(bytes) : bytes;
    // Reached only with the whole answer in hand, so a failed download leaves neither folder nor
    // file. Google's sheet is rewritten before it is stored, so kept copies need no further
    // change.
    await mkdir(dirname(file), { recursive: true });
    await writeAtomic(file, kept);
    return kept;
  }
}

/** Lets a page fetch the sheet's fonts from here too. */
function rewriteGoogleCss(css: Buffer): Buffer {
  // A font address in the sheet keeps its path and gets this application's scheme and host, with
  // /gstatic/ before the path, which fontRequest reads back as the kind "gstatic".
  return Buffer.from(css.toString().replaceAll(`${GOOGLE_FILES_ORIGIN}/`, `${SITE_HOST}/gstatic/`));
}

/** The fonts in the user's folder. `fetch` goes past the application's own schemes. */
export function fontCache(fetch: Fetch): FontCache {
  return new FontCache({
    dir: join(folder("userData"), "fonts"),
    libraryUpstream: devEnv("TAVREN_FONT_CDN") ?? LIBRARY_UPSTREAM,
    userUpstream: devEnv("TAVREN_USER_FONT_CDN") ?? USER_UPSTREAM,
    fetch,
    log: scoped("fonts").warn,
  });
}
