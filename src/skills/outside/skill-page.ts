/*
 * Turns the address of a post or an article into a SkillPage, going on to a dearer way only when a
 * cheaper one falls short. The address is checked first; then come the data that Reddit and X give
 * out for a post, the plain HTML, and last a rendering in a browser. HTML and rendering both end
 * in the same link search and wall detection, and `tier` tells which of them was used.
 */
import { isUtf8 } from "node:buffer";
import {
  checkedAddress,
  type GuardedFetchResult,
  guardedPageFetch,
  type WebDeps,
} from "./guarded-fetch.ts";
import {
  extractBodyHrefs,
  pickPrimaryHtmlRegion,
  stripTagsToText,
  tagsOf,
  titleOf,
} from "./html-text.ts";
import { detectLoginWall } from "./login-wall.ts";
import { type SkillPage, withinLimits } from "./page-limits.ts";
import { extractLinksAndSnippets } from "./page-links.ts";
import {
  extractRedditJson,
  extractTwitterOembed,
  isRedditPostUrl,
  isTwitterStatusUrl,
} from "./post-pages.ts";
import { defaultOffscreenRender, type RenderedPage } from "./rendered-page.ts";
import { PageExtractSsrfError } from "./skill-source-error.ts";
import { DOMAINS, isWithin } from "./source-hosts.ts";

/** A page that says so much has said it without its scripts. */
const EMPTY_SHELL_TEXT = 200;
/**
 * The space before id matters: id="root" is a sign, data-id="root" is not.
 */
const SHELL_SIGNS =
  /\sid\s*=\s*["'](?:root|app|__next|__nuxt)["']|data-reactroot|window\.__INITIAL_STATE__|__NEXT_DATA__/i;
const MODULE_TYPE = /\stype\s*=\s*["']?module\b/i;

export type PageDeps = WebDeps & {
  renderOffscreen?: (address: string, signal?: AbortSignal) => Promise<RenderedPage | null>;
};

/** Only the refusal of an address ends it all. Whatever else fails leads to the next way. */
async function unlessRefused<T>(reading: Promise<T>): Promise<T | null> {
  try {
    // The await has to stay: a promise returned as it is would reject outside this try, and the
    // catch would miss it.
    return await reading;
  } catch (error) {
    if (error instanceof PageExtractSsrfError) throw error;
    return null;
  }
}

/** Reads a post or an article of which a skill may be made, in the cheapest way that shows it. */
export async function extractSkillPage(
  address: string,
  deps: PageDeps = {},
  signal?: AbortSignal,
): Promise<SkillPage> {
  // Stands outside unlessRefused, so whatever it throws reaches the caller before a page is asked
  // for.
  const url = await checkedAddress(address, deps);
  const { href } = url;
  const post =
    (isRedditPostUrl(url) && (await extractRedditJson(url, deps, signal))) ||
    (isTwitterStatusUrl(url) && (await extractTwitterOembed(url, deps, signal)));
  if (post) return post;

  const fetched = await unlessRefused(guardedPageFetch(href, { signal }, deps));
  const asFetched = fetched && pageOf(fetched);
  // A shell isn't thrown away: it is the answer further down if rendering yields nothing.
  if (asFetched && !asFetched.isShell) return asFetched.page;

  const { renderOffscreen = defaultOffscreenRender } = deps;
  const rendered = await unlessRefused(renderOffscreen(href, signal));
  if (rendered) return fromRendered(rendered);
  // With nothing fetched either, the page is empty, and only an X post or a host of isAlwaysWalled
  // is then told as a login wall.
  return asFetched?.page ?? emptyPage(href, isTwitterStatusUrl(url) || isAlwaysWalled(url));
}

const isAlwaysWalled = ({ hostname }: URL) =>
  isWithin(hostname, [...DOMAINS.xiaohongshu, ...DOMAINS.wechat]);

const emptyPage = (url: string, loginWall: boolean): SkillPage => ({
  url,
  ...withinLimits("", ""),
  extractedLinks: [],
  loginWall,
  tier: "tier1-html",
});

/** `isShell`: its scripts have yet to fill it, or it is written in signs that only a browser makes out. */
function pageOf({ finalUrl, status, body }: GuardedFetchResult): {
  page: SkillPage;
  isShell: boolean;
} {
  // The body belongs to the refusal, not to the post, so it isn't read. Since isShell is false, no
  // rendering is tried.
  if (status === 401 || status === 403) return { page: emptyPage(finalUrl, true), isShell: false };
  const html = body.toString();
  const page = extractFromHtml(finalUrl, html, status);
  return {
    page,
    isShell: !isUtf8(body) || (!page.loginWall && looksLikeEmptySpaShell(html, page.text)),
  };
}

/**
 * Links are sought in the text before withinLimits has handled it, and in the whole html rather
 * than the picked region. The wall is judged by the limited text.
 */
export function extractFromHtml(url: string, html: string, status?: number): SkillPage {
  const text = stripTagsToText(pickPrimaryHtmlRegion(html));
  const shown = withinLimits(titleOf(html), text);
  return {
    url,
    ...shown,
    extractedLinks: extractLinksAndSnippets(text, extractBodyHrefs(html), url),
    loginWall: detectLoginWall({ url, ...shown, status }),
    tier: "tier1-html",
  };
}

/**
 * rawHrefs is taken out here so that it serves the link search but doesn't end up in the
 * SkillPage.
 */
function fromRendered({ rawHrefs, ...page }: RenderedPage): SkillPage {
  const { url, title, text } = page;
  return {
    ...page,
    extractedLinks: extractLinksAndSnippets(text, rawHrefs, url),
    loginWall: detectLoginWall({ url, title, text }),
    tier: "tier2-offscreen",
  };
}

export function looksLikeEmptySpaShell(html: string, text: string): boolean {
  // Text of 200 characters ends it without a scan of the html; at 199 the signs decide.
  if (text.length >= EMPTY_SHELL_TEXT) return false;
  return (
    SHELL_SIGNS.test(html) || tagsOf(html, "script").some(({ text }) => MODULE_TYPE.test(text))
  );
}
