/*
 * Decides which HTML requests are for a page that the editor plays, and puts a style and a bundled
 * script into such a page. The script is bundled at the first injection and then kept for the life
 * of the process. Pages are edited as text, not parsed, so incomplete HTML works too: each place
 * for a snippet has a fallback, down to the very start or end.
 */
import { extname } from "node:path";
import { fileURLToPath } from "node:url";
import { bundle } from "../../platform/bundle.ts";

export const LIVE_HOST_QUERY_PARAM = "__tavren_live_host";

/**
 * Stands in the script's tag and is also what marks a page as done, so an injected page passes
 * through again unchanged.
 */
const MARKER = 'data-tavren-live-host="1"';
const LIVE_HOST_STYLE =
  '<style data-tavren-live-host-style="1">html, body { margin: 0; background: transparent; overflow: hidden }</style>';

/** Whether the editor will play this page in a frame, and so needs its bridge. */
export function isLiveHostHtmlRequest(url: string, file: string): boolean {
  const isPage = /^\.html?$/i.test(extname(file));
  return isPage && new URL(url).searchParams.get(LIVE_HOST_QUERY_PARAM) === "1";
}

/**
 * Keeps the promise rather than the text, so pages asked for during the bundling wait for the same
 * run.
 */
let script: Promise<string> | undefined;

/** Puts the live host's end of the conversation with the editor into a page. */
export async function injectLiveHostBridge(html: string): Promise<string> {
  if (html.includes(MARKER)) return html;
  script ??= bundle(fileURLToPath(new URL("../page-side/live-host.ts", import.meta.url)));
  const element = `<script ${MARKER}>${await script}</script>`;
  // A style in front of the doctype would put the page into quirks mode, so the start of the text
  // is the last resort. The patterns want a space or ">" after the name, which keeps <header> from
  // passing for <head>.
  const styled =
    insertAfterMatch(html, /<head(\s[^>]*)?>/i, LIVE_HOST_STYLE) ??
    insertAfterMatch(html, /<html(\s[^>]*)?>/i, LIVE_HOST_STYLE) ??
    insertAfterMatch(html, /<!doctype[^>]*>/i, LIVE_HOST_STYLE) ??
    LIVE_HOST_STYLE + html;
  // At the end of the head the bridge runs before any script in the body.
  return (
    insertBeforeMatch(styled, /<\/head\s*>/i, element) ??
    insertBeforeMatch(styled, /<\/body\s*>/i, element) ??
    styled + element
  );
}

export function insertBeforeMatch(html: string, pattern: RegExp, snippet: string): string | null {
  const found = pattern.exec(html);
  // Joins slices instead of calling replace, which would read "$&" and the like in a script as
  // patterns.
  return found && html.slice(0, found.index) + snippet + html.slice(found.index);
}

export function insertAfterMatch(html: string, pattern: RegExp, snippet: string): string | null {
  const found = pattern.exec(html);
  if (!found) return null;
  const end = found.index + found[0].length;
  return html.slice(0, end) + snippet + html.slice(end);
}
