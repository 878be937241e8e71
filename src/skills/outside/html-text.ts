// Pages of strangers may be made to take long: everything here goes through a page once, forwards.

const MAX_ANCHORS = 200;
const MAX_LABEL = 120;
/**
 * A region must be longer than this: 100 characters are refused, 101 are taken.
 */
const SHORTEST_REGION = 100;

/**
 * These are cut out with their content before any tag is replaced, so a script's text never
 * reaches the prose.
 */
const UNREAD = ["script", "style", "noscript", "svg", "template"];
const BREAK = /^<(?:br|hr)\s*\/?>$/i;
const BLOCK_END = /^<\/(?:p|div|section|article|main|li|h[1-6]|tr|blockquote)\s*>$/i;
const ITEM = /^<li(?=[\s/>])/i;
/**
 * The blank or quote before the name keeps attributes such as data-href from matching. One of
 * three groups is filled, depending on the quoting.
 */
const HREF = /[\s"']href\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/i;
const WECHAT_ARTICLE = /\sid\s*=\s*["']js_content["']/i;
const OG_TITLE = /\sproperty\s*=\s*["']og:title["']/i;
const CONTENT = /\scontent\s*=\s*(?:"([^"']*)"|'([^"']*)')/i;
/**
 * Order matters: the ampersand comes before the signs below it, so a doubly escaped sign is fully
 * resolved in one pass through the list.
 */
const NAMED: [RegExp, string][] = [
  [/&nbsp;/gi, " "],
  [/&amp;/gi, "&"],
  [/&lt;/gi, "<"],
  [/&gt;/gi, ">"],
  [/&quot;/gi, '"'],
  [/&#39;|&apos;/gi, "'"],
];

export type RawAnchor = { url: string; label?: string };

/** An escaped reference is read twice, as pages that show code write it. */
export function decodeHtmlEntities(text: string): string {
  // String.fromCodePoint throws above 0x10ffff, so such codes become nothing, as does zero.
  const character = (code: number) =>
    code >= 1 && code <= 0x10ffff ? String.fromCodePoint(code) : "";
  // Numbers are read after names: an escaped ampersand followed by #65; first turns into a numeric
  // reference and then into A.
  return NAMED.reduce((now, [reference, plain]) => now.replace(reference, plain), text)
    .replace(/&#(\d+);/g, (_, digits) => character(Number.parseInt(digits, 10)))
    .replace(/&#x([0-9a-f]+);/gi, (_, digits) => character(Number.parseInt(digits, 16)));
}

type Element = { start: number; end: number; tag: string; inner: string };

/** Elements of some names in their order, each up to the first end tag, whatever lies between. */
function* elementsOf(html: string, names: string[]): Generator<Element> {
  // The lookahead demands the end of the name, so a search for "a" passes over "article".
  const opening = new RegExp(`<(${names.join("|")})(?=[\\s/>])`, "gi");
  // Names for which no end tag was found. A later start tag of that name can't have one either, so
  // skipping it spares another search to the end of the page.
  const endless = new Set<string>();
  for (let found = opening.exec(html); found; found = opening.exec(html)) {
    const name = (found[1] ?? "").toLowerCase();
    if (endless.has(name)) continue;
    const inside = html.indexOf(">", found.index) + 1;
    // Without a closing bracket from here on, no later start tag can be complete, so the search is
    // over.
    if (inside === 0) return;
    const closing = new RegExp(`</${name}\\s*>`, "gi");
    closing.lastIndex = inside;
    const close = closing.exec(html);
    if (!close) {
      // Only the name is given up. The search goes on right behind this start tag, so other
      // elements inside the unclosed one are still found.
      endless.add(name);
      continue;
    }
    const end = closing.lastIndex;
    const inner = html.slice(inside, close.index);
    yield { start: found.index, end, tag: html.slice(found.index, inside), inner };
    // Going on behind the end tag means that elements within a yielded one are not yielded
    // themselves, and that the ranges never overlap. The replacing code relies on that when it
    // copies the text between them.
    opening.lastIndex = end;
  }
}

function replaceElements(html: string, names: string[], by: string): string {
  const parts: string[] = [];
  let at = 0;
  for (const { start, end } of elementsOf(html, names)) {
    parts.push(html.slice(at, start), by);
    at = end;
  }
  return parts.join("") + html.slice(at);
}

/**
 * Copies the text between tags unchanged and puts the callback's answer in place of each tag.
 * Pieces are joined once at the end.
 */
function replaceTags(html: string, by: (tag: string) => string): string {
  const parts: string[] = [];
  let at = 0;
  for (let start = html.indexOf("<"); start >= 0; start = html.indexOf("<", start + 1)) {
    // A sign followed by a blank or a digit is text, so "1 < 2" keeps its sign.
    if (!/[a-z/!?]/i.test(html[start + 1] ?? "")) continue;
    const end = html.indexOf(">", start) + 1;
    if (end === 0) break;
    parts.push(html.slice(at, start), by(html.slice(start, end)));
    at = end;
    // The loop adds one before it searches again, so the next search starts exactly at the end of
    // this tag.
    start = end - 1;
  }
  return parts.join("") + html.slice(at);
}

/** What a person would read of a piece of HTML. */
export function stripTagsToText(html: string): string {
  // This comes before code blocks are looked for, so a pre tag written inside a script can't open
  // one.
  const readable = replaceElements(html, UNREAD, " ");
  const parts: string[] = [];
  let at = 0;
  for (const { start, end, inner } of elementsOf(readable, ["pre"])) {
    parts.push(proseOf(readable.slice(at, start)), codeOf(inner));
    at = end;
  }
  parts.push(proseOf(readable.slice(at)));
  // Edges are trimmed line by line before newlines are counted. Lines of blanks are empty by then,
  // and runs of three or more newlines shrink to two.
  const lines = parts.join("").replaceAll("\r\n", "\n").split("\n").map(withoutEdges);
  return lines
    .join("\n")
    .replace(/[ \t]{2,}/g, " ")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

function proseOf(html: string): string {
  const text = replaceTags(html, (tag) => {
    if (BREAK.test(tag) || BLOCK_END.test(tag)) return "\n";
    return ITEM.test(tag) ? "- " : " ";
  });
  return decodeHtmlEntities(text);
}

/** Its tags go before it is decoded: what looks like one afterwards is code. */
function codeOf(html: string): string {
  // Only a line break leaves something behind. Other tags vanish without a blank, so coloured
  // pieces of one word stay together.
  const text = replaceTags(html, (tag) => (/^<br\s*\/?>$/i.test(tag) ? "\n" : ""));
  const code = decodeHtmlEntities(text).trim();
  // An empty block gives a plain newline instead of an empty fence.
  return code ? `\n\n\`\`\`\n${code}\n\`\`\`\n\n` : "\n";
}

/**
 * Walks inwards from both ends, so the work grows only with the length of the line, even where it
 * holds long runs of blanks.
 */
function withoutEdges(line: string): string {
  const isBlank = (at: number) => line[at] === " " || line[at] === "\t";
  let [start, end] = [0, line.length];
  while (start < end && isBlank(start)) start++;
  while (end > start && isBlank(end - 1)) end--;
  return line.slice(start, end);
}

export function extractBodyHrefs(html: string): RawAnchor[] {
  const anchors: RawAnchor[] = [];
  for (const { tag, inner } of elementsOf(replaceElements(html, ["head"], ""), ["a"])) {
    const [, inDouble, inSingle, bare] = HREF.exec(tag) ?? [];
    const url = decodeHtmlEntities((inDouble ?? inSingle ?? bare ?? "").trim());
    // Tested after decoding and trimming, so an escaped "#" is recognised too. Links to a place on
    // the same page, scripts and mail addresses are dropped.
    if (!url || /^(?:#|javascript:|mailto:)/.test(url)) continue;
    const text = replaceTags(inner, () => " ").replace(/\s+/g, " ");
    const label = decodeHtmlEntities(text.trim()).slice(0, MAX_LABEL);
    // An empty label adds no key at all, which is why a link without text has only its url.
    anchors.push({ url, ...(label && { label }) });
    if (anchors.length === MAX_ANCHORS) break;
  }
  return anchors;
}

/** The part of a page in which its article stands. */
export function pickPrimaryHtmlRegion(html: string): string {
  const isLong = (content: string | undefined): content is string =>
    content !== undefined && content.length > SHORTEST_REGION;
  // The generator is asked once, so the search stops at the first element of that name. That one
  // counts even if a later one is longer.
  const first = (name: string) => elementsOf(html, [name]).next().value?.inner;
  for (const content of [articleOfWeChat(html), first("article"), first("main")]) {
    if (isLong(content)) return content;
  }
  // The body is taken whatever its length; a page without a complete body element is returned
  // whole.
  return first("body") ?? html;
}

function articleOfWeChat(html: string): string | undefined {
  const tag = tagsOf(html, "div").find(({ text }) => WECHAT_ARTICLE.test(text));
  if (!tag) return undefined;
  const inner = html.slice(tag.end);
  // The region ends at the first closing div after the start tag, and without one there is no
  // region.
  const end = inner.search(/<\/div\s*>/i);
  return end < 0 ? undefined : inner.slice(0, end);
}

/** Start tags of one name, whole, and where each ends. */
export function* tagsOf(html: string, name: string): Generator<{ text: string; end: number }> {
  const opening = new RegExp(`<${name}(?=[\\s/>])`, "gi");
  for (let found = opening.exec(html); found; found = opening.exec(html)) {
    const end = html.indexOf(">", found.index) + 1;
    if (end === 0) return;
    yield { text: html.slice(found.index, end), end };
    opening.lastIndex = end;
  }
}

/** What a page calls itself where others quote it, or else in its window's title. */
export function titleOf(html: string): string {
  const named = tagsOf(html, "meta").find(({ text }) => OG_TITLE.test(text))?.text ?? "";
  // Without a matching meta tag the string is empty, the pattern finds nothing, and the title
  // element is used.
  const [, inDouble, inSingle] = CONTENT.exec(named.slice(named.search(OG_TITLE))) ?? [];
  const title = inDouble ?? inSingle ?? elementsOf(html, ["title"]).next().value?.inner ?? "";
  return decodeHtmlEntities(title.replace(/\s+/g, " ").trim());
}
