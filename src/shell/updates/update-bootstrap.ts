/*
 * Learns from a list of mirrors where the update feed lies. `fetchUpdateBootstrap` asks them
 * together, passes each good answer through `readBoundedJson` and `verifyBootstrap`, and returns
 * one signed result or null. `verifyBootstrap` checks the shape and the addresses before it checks
 * the signature over the lines of `bootstrapSignedText`. A failed request or an unverified answer
 * counts as no answer and leaves the choice to the other mirrors.
 */
import type { KeyObject } from "node:crypto";
import { z } from "zod";
import { faultMessage } from "../../core/log.ts";
import type { Settings } from "../../core/settings.ts";
import { readBounded } from "../../platform/read-bounded.ts";
import { isSignedBy, publicKeyFrom } from "../maker-signature.ts";
import { UPDATE_BOOTSTRAP_PUBLIC_KEYS } from "./update-sources.ts";

export const MAX_BOOTSTRAP_BYTES = 16 * 1024;
const DEFAULT_TIMEOUT_MS = 8000;
const MAX_URL_LENGTH = 2048;
/**
 * These lines lead the signed text, so a signature made for a release, whose text begins with
 * another name, does not fit a bootstrap.
 */
const SIGNED_FORMAT = ["tavren-update-bootstrap", 1];
const THIS_COMPUTER = ["", "localhost", "127.0.0.1", "[::1]", "::1", "0.0.0.0"];

/** The maker's word on where updates lie. A later one has a higher number. */
export type UpdateBootstrap = NonNullable<Settings["updateBootstrap"]>;
export type BootstrapFetch = (url: string, init: RequestInit) => Promise<Response>;

export function isPublicHttpsUrl(raw: string, allowQuery: boolean): boolean {
  const url = URL.parse(raw);
  if (url?.protocol !== "https:") return false;
  // A lone "?" or "#" leaves nothing behind in the parsed address.
  const hasMore = raw.includes("#") || (!allowQuery && raw.includes("?"));
  if (url.username || url.password || hasMore) return false;
  const host = url.hostname.toLowerCase();
  return !THIS_COMPUTER.includes(host) && !host.endsWith(".localhost");
}

const isShort = (text: string) => text !== "" && text.length <= MAX_URL_LENGTH;

/**
 * A slash at the end is refused because `fetchUpdateBootstrap` compares this address as plain
 * text: the same place written with a slash would count as another one.
 */
export function isAllowedFeedBaseUrl(raw: string): boolean {
  return isShort(raw) && !raw.endsWith("/") && isPublicHttpsUrl(raw, false);
}

export function isAllowedDownloadUrl(raw: string): boolean {
  return isShort(raw) && isPublicHttpsUrl(raw, true);
}

const Bootstrap = z.object({
  seq: z.int().min(1),
  feedBaseUrl: z.string().refine(isAllowedFeedBaseUrl),
  downloadUrl: z.string().refine(isAllowedDownloadUrl).optional(),
  signature: z.string().min(1).max(256),
});

/** Without a download address it ends in a line feed. */
export function bootstrapSignedText(bootstrap: Omit<UpdateBootstrap, "signature">): string {
  // With `seq` 7 and no download address the lines are the name, 1, 7, the feed address and an
  // empty one. A change to their order or separator makes existing signatures fail.
  const { seq, feedBaseUrl, downloadUrl = "" } = bootstrap;
  return [...SIGNED_FORMAT, seq, feedBaseUrl, downloadUrl].join("\n");
}

/**
 * Gives back the parsed object, not `raw`: fields the schema does not know are gone, so the caller
 * gets no value that the signature leaves uncovered, apart from the signature itself.
 */
export function verifyBootstrap(raw: unknown, keys: KeyObject[]): UpdateBootstrap | null {
  const { data } = Bootstrap.safeParse(raw);
  return data && isSignedBy(keys, bootstrapSignedText(data), data.signature) ? data : null;
}

export function defaultBootstrapKeys(): KeyObject[] {
  return UPDATE_BOOTSTRAP_PUBLIC_KEYS.flatMap((text) => publicKeyFrom(text) ?? []);
}

/** Reads no more of an answer than it may have. */
export async function readBoundedJson(answer: Response, maxBytes: number): Promise<unknown> {
  // A missing header counts as 0 and an unreadable one as NaN. Neither is above `maxBytes`, so for
  // those answers the limit rests on `readBounded`.
  const declared = Number(answer.headers.get("content-length"));
  if (declared > maxBytes) throw new Error(`bootstrap response too large (${declared} bytes)`);
  const read = await readBounded(answer, maxBytes, "bootstrap response exceeded size limit");
  return JSON.parse(read.toString());
}

/**
 * Asks all mirrors at once. The first one that names another place than the one in use decides;
 * else the latest word, when all have answered.
 */
export async function fetchUpdateBootstrap(options: {
  urls: string[];
  keys: KeyObject[];
  currentFeedBase: string;
  minSeq: number;
  fetch: BootstrapFetch;
  log(line: string): void;
  timeoutMs?: number;
}): Promise<UpdateBootstrap | null> {
  const { urls, keys, currentFeedBase, minSeq, fetch, log } = options;
  const { timeoutMs = DEFAULT_TIMEOUT_MS } = options;
  if (urls.length === 0 || keys.length === 0) return null;
  const decided = new AbortController();
  const moved = Promise.withResolvers<UpdateBootstrap>();
  let best: UpdateBootstrap | null = null;
  // Once the choice is made, the requests still running are aborted. Their errors say nothing
  // about the mirrors and are kept out of the log.
  const say = (line: string) => {
    if (!decided.signal.aborted) log(line);
  };

  async function ask(url: string) {
    const { host } = new URL(url);
    try {
      const answer = await fetch(url, {
        headers: { accept: "application/json" },
        signal: AbortSignal.any([decided.signal, AbortSignal.timeout(timeoutMs)]),
      });
      if (!answer.ok) return say(`bootstrap ${host} answered ${answer.status}`);
      const found = verifyBootstrap(await readBoundedJson(answer, MAX_BOOTSTRAP_BYTES), keys);
      if (!found) return say(`bootstrap ${host} failed verification`);
      // An equal number still counts: with `minSeq` 5, an answer with 4 is dropped and one with 5
      // may win.
      if (found.seq < minSeq) return;
      if (!best || found.seq > best.seq) best = found;
      if (found.feedBaseUrl !== currentFeedBase) moved.resolve(found);
    } catch (error) {
      say(`bootstrap ${host} failed: ${faultMessage(error)}`);
    }
  }

  // `best` is read after each mirror has answered, failed or timed out, and is null if none gave a
  // usable answer. If the last mirror names another place, `moved` still wins the race, since it
  // is resolved inside `ask`, before `all` can be.
  const all = Promise.all(urls.map(ask)).then(() => best);
  const winner = await Promise.race([moved.promise, all]);
  decided.abort();
  return winner;
}
