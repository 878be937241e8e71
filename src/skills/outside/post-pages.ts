/*
 * Builds a SkillPage for a Reddit or X post from the JSON that these sites offer. Each extractor
 * builds an address, asks through one shared helper, and takes the fields it needs from an answer
 * whose shape isn't relied on. Both return null when there is no post to show, and both put title
 * and text through the common limits.
 */
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { parse } from "../../platform/files/read-files.ts";
import { guardedPageFetch, type WebDeps } from "./guarded-fetch.ts";
import { extractBodyHrefs, stripTagsToText } from "./html-text.ts";
import { type SkillPage, withinLimits } from "./page-limits.ts";
import { extractLinksAndSnippets } from "./page-links.ts";
import { PageExtractSsrfError } from "./skill-source-error.ts";
import { DOMAINS, HOSTS, isHost, isWithin } from "./source-hosts.ts";

const COMMENTS_LOOKED_AT = 12;

// Some sites tell programs what is in a post much better than its page does.

export const isRedditPostUrl = ({ hostname, pathname }: URL) =>
  isWithin(hostname, DOMAINS.reddit) && /\/r\/[^/]+\/comments\/[^/]/i.test(pathname);

/**
 * The number only has to begin with a digit, so whatever follows the status, such as "/photo/1",
 * does no harm to the match.
 */
export const isTwitterStatusUrl = ({ hostname, pathname }: URL) =>
  DOMAINS.x.some((name) => isHost(hostname, name)) && /^\/[^/]+\/status\/\d/i.test(pathname);

/** Null for whatever can't be had or isn't JSON. */
async function askForJson(address: string, deps: WebDeps, signal?: AbortSignal): Promise<unknown> {
  try {
    const accept = "application/json";
    const { status, body } = await guardedPageFetch(address, { accept, signal }, deps);
    return status >= 200 && status <= 299 ? parse(body.toString()) : null;
  } catch (error) {
    // A refused address must not look like an absent answer, so this error alone is passed on.
    if (error instanceof PageExtractSsrfError) throw error;
    return null;
  }
}

export async function extractRedditJson(
  address: URL,
  deps: WebDeps,
  signal?: AbortSignal,
): Promise<SkillPage | null> {
  const { origin, pathname, href } = address;
  // Query and fragment are dropped, and slashes at the end go: "/r/a/comments/b/" becomes
  // "/r/a/comments/b.json". The lookbehind lets a match start only at the first slash of a run.
  const listing = `${origin}${pathname.replace(/(?<!\/)\/+$/, "")}.json?raw_json=1`;
  // The answer is a list of two listings, the post and its comments. Each is unwrapped to the data
  // of its children.
  const [posts, comments] = asList(await askForJson(listing, deps, signal)).map((one) =>
    asList(asRecord(asRecord(one).data).children).map((child) => asRecord(asRecord(child).data)),
  );
  const post = posts?.[0];
  if (!post) return null;
  const title = asText(post.title).trim();
  const author = asText(post.author);
  const linked = asText(post.url_overridden_by_dest);
  const isElsewhere = linked !== "" && !DOMAINS.reddit.some((name) => linked.includes(name));
  // The cut comes before the filter: the author's comments are sought among the first twelve, not
  // collected until there are twelve. An empty author matches nobody.
  const ownComments = (comments ?? [])
    .slice(0, COMMENTS_LOOKED_AT)
    .filter(({ author: by, body }) => author !== "" && by === author && typeof body === "string");
  // Absent parts are false or empty here and are filtered out, so they leave no blank paragraphs.
  const text = [
    title && `# ${title}`,
    asText(post.selftext).trim(),
    isElsewhere && `Linked URL: ${linked}`,
    ...ownComments.map(({ body }) => `\n## Author comment\n${asText(body).trim()}`),
  ]
    .filter(Boolean)
    .join("\n\n")
    .trim();
  return {
    url: href,
    ...withinLimits(title, text),
    extractedLinks: extractLinksAndSnippets(text, linked ? [{ url: linked }] : [], href),
    loginWall: false,
    tier: "tier1-json",
  };
}

export async function extractTwitterOembed(
  { href }: URL,
  deps: WebDeps,
  signal?: AbortSignal,
): Promise<SkillPage | null> {
  // The post's address is encoded whole, so its own "?" and "&" stay part of one parameter.
  const asked = `https://${HOSTS.xPosts}/oembed?omit_script=1&url=${encodeURIComponent(href)}`;
  const said = asRecord(await askForJson(asked, deps, signal));
  const html = asText(said.html);
  // The answer carries the post as a piece of HTML. The text is made from it here, and its links
  // are read from the same piece below.
  const text = stripTagsToText(html);
  if (!text) return null;
  const author = asText(said.author_name);
  return {
    url: asText(said.url) || href,
    ...withinLimits(author ? `Post by ${author}` : "X post", text),
    extractedLinks: extractLinksAndSnippets(text, extractBodyHrefs(html), href),
    loginWall: false,
    tier: "tier1-json",
  };
}
