import type { RawAnchor } from "./html-text.ts";
import { HOSTS, isHost } from "./source-hosts.ts";

const SKILL_PAGE_MAX_LINKS = 60;
const MAX_LABEL = 120;

export const ARCHIVE_PATH = /\.(?:zip|skill|tar\.gz|tgz)$/i;
const WELL_KNOWN_PATH = /\/\.well-known\/(?:agent-skills|skills)/;

const LETTERS = String.raw`\u3040-\u30ff\u4e00-\u9fff\uac00-\ud7a3`;
/** Marks and emoji that texts have, and links only as figures. */
const MARKS = String.raw`\u3001-\u303f\uff01-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff65،؛؟«»“”…\u200b\u200e\u200f\p{Extended_Pictographic}`;
/** Such letters may belong to a link, or be the sentence around it: "https://a.example/b를", unlike "/b가을.mp4". */
const SENTENCE = String.raw`(?<=[a-z0-9=])[${LETTERS}]+(?![${LETTERS}]|[-_./%][^\s])`;

/** No blank has to end a link: so do a particle, a quotation and the marks of any script. */
const LINK_CHARACTER = String.raw`(?:(?!${SENTENCE})[^\s${MARKS}<>"'\x60])`;
const INLINE_URL_RE = new RegExp(`\\bhttps?://(?:(?![)\\]}])${LINK_CHARACTER})+`, "giu");
const CLI_SNIPPET_RE =
  /(?:^|(?<=[\s`"'($]))(?:(?:npx|pnpx|bunx|npm\s+exec|yarn\s+dlx)\s+)?(?:skills\s+(?:add|use)|clawhub(?:@[^\s`"'|;&]{1,100})?\s+install|claude\s+plugin\s+install)\s+[^\n`"'|;&<>]{2,240}/gim;

/** What is most likely the skill comes first. */
const LINK_KIND_PRIORITY = [
  "skills-sh",
  "clawhub",
  "github",
  "gist",
  "well-known",
  "archive",
  "cli-snippet",
  "other",
] as const;
export type LinkKind = (typeof LINK_KIND_PRIORITY)[number];
/** With an installer's command its `url` is that command. */
export type ExtractedLink = { url: string; kind: LinkKind; label?: string };

export function classifyExtractedUrl(address: string): Exclude<LinkKind, "cli-snippet"> {
  const url = URL.parse(address);
  if (!url) return "other";
  const host = url.hostname.toLowerCase();
  const path = url.pathname.toLowerCase();
  if (isHost(host, HOSTS.skillsSh)) return "skills-sh";
  if (isHost(host, HOSTS.clawhub)) return "clawhub";
  if (isHost(host, HOSTS.github) || host === HOSTS.githubRaw) return "github";
  if (host === HOSTS.gist || host === HOSTS.gistRaw) return "gist";
  if (WELL_KNOWN_PATH.test(path)) return "well-known";
  return ARCHIVE_PATH.test(path) ? "archive" : "other";
}

/** The addresses and installers' commands of a text and of its page's links, each once. */
export function extractLinksAndSnippets(
  text: string,
  anchors: RawAnchor[] = [],
  base?: string,
): ExtractedLink[] {
  const seen = new Set<string>();
  const links: ExtractedLink[] = [];
  function add(address: string, label = "") {
    const named = cleanUrlTrailingPunct(address.trim());
    const url = named ? URL.parse(named, base) : null;
    if (!url || !/^https?:$/.test(url.protocol) || seen.has(url.href)) return;
    seen.add(url.href);
    const shown = label.trim().slice(0, MAX_LABEL);
    links.push({
      url: url.href,
      kind: classifyExtractedUrl(url.href),
      ...(shown && { label: shown }),
    });
  }
  for (const { url, label } of anchors) add(url, label);
  for (const [address] of text.matchAll(INLINE_URL_RE)) add(address);
  for (const [command] of text.matchAll(CLI_SNIPPET_RE)) {
    const url = command.trim();
    if (seen.has(`cli:${url}`)) continue;
    seen.add(`cli:${url}`);
    links.push({ url, kind: "cli-snippet" });
  }
  const priority = ({ kind }: ExtractedLink) => LINK_KIND_PRIORITY.indexOf(kind);
  return links.sort((a, b) => priority(a) - priority(b)).slice(0, SKILL_PAGE_MAX_LINKS);
}

/** Without what belongs to the sentence around it. */
export function cleanUrlTrailingPunct(address: string): string {
  let end = address.length;
  while (end > 0 && ".,;:!?)]\"'".includes(address[end - 1] ?? " ")) end--;
  return address.slice(0, end);
}
