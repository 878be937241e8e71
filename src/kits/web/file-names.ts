import { domainToUnicode } from "node:url";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import { plainLink } from "../../platform/links-in-text.ts";

const SLUG_LENGTH = 60;

export const hostOf = ({ hostname }: URL) => domainToUnicode(hostname).replace(/^www\./, "");

/** All but those that their plain form would misspell: Thai's and Lao's "am", and Korean's single letters. */
const WITH_PLAIN_FORM = /[^\u0e33\u0eb3\u3131-\u318e]+/g;

/** A file's name without its extension: what it is about in any script, and a stamp of its own. */
export function stampedName(about: string, otherwise: string): string {
  const slug = about
    .replace(WITH_PLAIN_FORM, (text) => text.normalize("NFKC"))
    .replace(/(?:[^\p{L}\p{M}\p{N}]\p{M}*)+/gu, "-")
    .replace(/^-+|-+$/g, "");
  return `${sliceUtf16Safe(slug, SLUG_LENGTH) || otherwise}-${Date.now().toString(36)}`;
}

/** A name for what was made of a page, by the page unless it was given one. */
export function pageFileName(name: unknown, url: URL, kind: "screen" | "scroll" | "image"): string {
  const about = typeof name === "string" && name.trim() ? name : undefined;
  const path = plainLink(url.pathname).replace(/\.[a-z0-9]+$/i, "");
  return stampedName(about ?? `${hostOf(url)}${path}-${kind}`, "web");
}
