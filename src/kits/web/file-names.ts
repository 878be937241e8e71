import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import { plainLink } from "../../platform/plain-link.ts";

const SLUG_LENGTH = 60;

export const hostOf = ({ hostname }: URL) => hostname.replace(/^www\./, "");

/** A file's name without its extension: what it is about in any script, and a stamp of its own. */
export function slugFileName(about: string, otherwise: string): string {
  const slug = about
    .normalize("NFKC")
    .replace(/(?:[^\p{L}\p{M}\p{N}]\p{M}*)+/gu, "-")
    .replace(/^-+|-+$/g, "");
  return `${sliceUtf16Safe(slug, SLUG_LENGTH) || otherwise}-${Date.now().toString(36)}`;
}

/** A name for what was made of a page, by the page unless it was given one. */
export function pageFileName(name: unknown, url: URL, kind: "screen" | "scroll" | "image"): string {
  const about = typeof name === "string" && name.trim() ? name : undefined;
  const path = plainLink(url.pathname).replace(/\.[a-z0-9]+$/i, "");
  return slugFileName(about ?? `${hostOf(url)}${path}-${kind}`, "web");
}
