/*
 * Finds a video link in free text and brings it to one address per post. The video downloader
 * calls the steps in a fixed order: extractVideoUrl cuts the link out, expandShortUrl follows a
 * share link over the network, and canonicalizeVideoUrl rewrites what it reached. The two parse
 * functions serve twice: they tell the redirect chain when to stop, and later supply the id for
 * the final address. An address that no rule knows passes through unchanged.
 */
import { followRedirects } from "../../platform/redirects.ts";
import { PHONE_UA } from "./devices.ts";
import { ifStopped } from "./download-stopped.ts";
import {
  BARE_HOSTS,
  DOUYIN_HOST_RE,
  INSTAGRAM_HOST_RE,
  isShortLinkHost,
  KUAISHOU_HOST_RE,
  XHS_HOST_RE,
} from "./video-sites.ts";

/** No blank has to end a link: so do Chinese words. */
const LINK_CHARACTER = String.raw`[^\s\u4e00-\u9fff<>"'\x60]`;
const URL_RE = new RegExp(`https?://${LINK_CHARACTER}+`, "iu");
/**
 * The entries of BARE_HOSTS go in as pattern source. A slash and one more character must follow,
 * so a host merely mentioned in a sentence is no link.
 */
const BARE_VIDEO_URL_RE = new RegExp(`\\b(?:${BARE_HOSTS.join("|")})/${LINK_CHARACTER}+`, "iu");
const TRAILING_PUNCT_RE = /[。，、；：！？】》）」』“”‘’"',.!?;:]+$/;
const BRACKETS = ["()", "[]", "{}"];

const MAX_REDIRECT_HOPS = 5;
/**
 * Counted anew for each request, not for the whole chain.
 */
const REDIRECT_TIMEOUT_MS = 12_000;

/**
 * The id stays a string, since up to 25 digits are more than a number holds exactly.
 */
export type DouyinPost = { id: string; isNote: boolean };
/** A post's one address. Marked when it belongs to a site that is read in its own way. */
export type CanonicalUrl = { url: URL; douyin?: DouyinPost; kuaishou?: { id?: string } };

/** The link in what a video app has copied; one of a known site may lack its "https://". */
export function extractVideoUrl(text: string): string | null {
  const [url] = URL_RE.exec(text) ?? [];
  // A link with its scheme wins, even when a bare one stands before it in the text.
  if (url) return trimUrlTail(url);
  const [bare] = BARE_VIDEO_URL_RE.exec(text) ?? [];
  return bare ? trimUrlTail(`https://${bare}`) : null;
}

/** Without what belongs to the text around the link. */
export function trimUrlTail(text: string): string {
  let url = text.trim().replace(TRAILING_PUNCT_RE, "");
  for (const [opens = "", closes = ""] of BRACKETS) {
    const count = (bracket: string) => url.split(bracket).length;
    // A closing bracket goes only while it has no partner: "x(1))" becomes "x(1)", which then
    // stays. Both counts are one too high, which doesn't change the comparison.
    while (url.endsWith(closes) && count(opens) < count(closes)) url = url.slice(0, -1);
  }
  // Needed again, because a bracket may have hidden a full stop: "x.)" is "x." by now.
  return url.replace(TRAILING_PUNCT_RE, "");
}

export function shouldExpandRedirect({ hostname, pathname }: URL): boolean {
  const isShare = INSTAGRAM_HOST_RE.test(hostname) && /^\/share\//i.test(pathname);
  return isShortLinkHost(hostname) || isShare;
}

/** Follows a share link to where it leads, as far as it must for the post to be known. */
export async function expandShortUrl(
  address: string,
  needs: {
    fetch(url: string, init: RequestInit): Promise<Response>;
    check(address: string): Promise<URL>;
    signal: AbortSignal | undefined;
  },
): Promise<URL> {
  const { fetch, check, signal } = needs;
  const isPost = (url: URL) => parseDouyinVideoId(url) ?? parseKuaishouVideoId(url);
  const { url } = await followRedirects(address, {
    check,
    async ask(url) {
      ifStopped(signal);
      const limit = AbortSignal.timeout(REDIRECT_TIMEOUT_MS);
      return fetch(url.href, {
        redirect: "manual",
        headers: { "user-agent": PHONE_UA },
        signal: AbortSignal.any([limit, ...(signal ? [signal] : [])]),
      });
    },
    maxRequests: MAX_REDIRECT_HOPS,
    // An id in the address is enough even on a short-link host, so the page behind it isn't asked
    // for.
    isEnough: (url) => !shouldExpandRedirect(url) || isPost(url) !== null,
  });
  return url;
}

export function parseDouyinVideoId({ hostname, pathname, searchParams }: URL): DouyinPost | null {
  if (!DOUYIN_HOST_RE.test(hostname)) return null;
  const modal = searchParams.get("modal_id")?.trim() ?? "";
  // An id in the query goes before one in the path, and is taken as a video.
  if (/^\d{8,25}$/.test(modal)) return { id: modal, isNote: false };
  // The id must fill its whole path segment: 26 digits give no match rather than a shortened id.
  const [, kind = "", id] =
    /(?:^|\/)(?:share\/)?(video|note|slides)\/(\d{8,25})(?:\/|$)/i.exec(pathname) ?? [];
  return id ? { id, isNote: kind.toLowerCase() !== "video" } : null;
}

export function parseKuaishouVideoId(url: URL): { id: string } | null {
  const { hostname, pathname, searchParams } = url;
  if (!KUAISHOU_HOST_RE.test(hostname)) return null;
  const asked = searchParams.get("photoId")?.trim() ?? "";
  if (/^[\w-]{6,40}$/.test(asked)) return { id: asked };
  // The profile form is tried last and gives its second segment: "/profile/abc/3xabcdefgh" yields
  // "3xabcdefgh".
  const [, id] =
    /(?:^|\/)(?:short-video|fw\/photo|photo)\/([\w-]{6,40})(?:\/|$)/i.exec(pathname) ??
    /\/profile\/[^/]+\/([\w-]{6,40})(?:\/|$)/i.exec(pathname) ??
    [];
  return id ? { id } : null;
}

/** The one address of a post that has several, such as those for phones. */
export function canonicalizeVideoUrl(url: URL): CanonicalUrl {
  const douyin = parseDouyinVideoId(url);
  // Notes get a "/video/" address as well; isNote in the mark still tells them apart.
  if (douyin) return { url: new URL(`https://www.douyin.com/video/${douyin.id}`), douyin };
  if (KUAISHOU_HOST_RE.test(url.hostname)) {
    const kuaishou = parseKuaishouVideoId(url);
    // The empty mark still counts as one, so the downloader reads the post off its page.
    if (!kuaishou) return { url, kuaishou: {} };
    return { url: new URL(`https://www.kuaishou.com/short-video/${kuaishou.id}`), kuaishou };
  }
  return { url: otherForm(url) ?? url };
}

/**
 * Null leaves the address as it is.
 */
function otherForm(url: URL): URL | null {
  const { hostname, pathname } = url;
  if (XHS_HOST_RE.test(hostname)) return xiaohongshuNote(url);
  if (hostname === "m.bilibili.com" && pathname.startsWith("/video/")) {
    return withQuery(`https://www.bilibili.com${pathname}`, url, ["p"]);
  }
  if (/^(www\.)?weibo\.com$/.test(hostname)) {
    const [, kind = "", id] = /\/(detail|status)\/([a-z0-9]+)(?:\/|$)/i.exec(pathname) ?? [];
    // The id keeps its case, unlike the word before it.
    return id ? new URL(`https://m.weibo.cn/${kind.toLowerCase()}/${id}`) : null;
  }
  if (hostname === "m.tiktok.com") {
    const [, id] = /\/v\/(\d+)(?:\.html)?(?:\/|$)/i.exec(pathname) ?? [];
    return id ? new URL(`https://www.tiktok.com/@_/video/${id}`) : null;
  }
  return null;
}

function xiaohongshuNote(url: URL): URL | null {
  const { hostname, pathname } = url;
  const home = "www.xiaohongshu.com";
  const kept = ["xsec_token", "xsec_source"];
  const [, ofProfile] = /^\/user\/profile\/[^/]+\/([0-9a-f]{16,32})(?:\/|$)/i.exec(pathname) ?? [];
  if (ofProfile) return withQuery(`https://${home}/explore/${ofProfile}`, url, kept);
  const [, kind, id] =
    /^\/(explore|discovery\/item)\/([0-9a-f]{16,32})(?:\/|$)/i.exec(pathname) ?? [];
  // On the home host the address stays whole, with its full query; a profile address was rewritten
  // above even there.
  if (!id || hostname === home) return null;
  return withQuery(`https://${home}/${kind}/${id}`, url, kept);
}

/** With those of the old address's parameters that say something. */
function withQuery(address: string, { searchParams }: URL, kept: string[]): URL {
  const url = new URL(address);
  for (const name of kept) {
    const value = searchParams.get(name);
    if (value) url.searchParams.set(name, value);
  }
  return url;
}
