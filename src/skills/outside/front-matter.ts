/*
 * Reads the head of a Markdown text, the lines between two `---` markers, into maps of plain
 * strings by means of a few line patterns. The text is first cut into head lines and body; then
 * one walk goes over the lines, and a key without a value of its own takes the indented lines
 * below it. Marks of YAML anchors, aliases and tags are noted in a flag and do not end the
 * reading. A second, separate walk reads only the entries below "metadata", without the limits on
 * number and length and with the studio's own keys.
 */
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";

const MAX_METADATA = 20;
const MAX_METADATA_KEY = 64;
const MAX_METADATA_VALUE = 256;
/** The studio writes these itself. */
export const OWN_METADATA = "tavren_";

/**
 * Blanks or a carriage return may follow the dashes, but nothing may stand before them, so an
 * indented `---` is an ordinary line.
 */
const MARKER_LINE = /^---[ \t]*\r?$/;
/**
 * The key has to start in the first column and can't hold a colon: `name: a: b` gives the key
 * `name` and the rest ` a: b`.
 */
const KEY_LINE = /^([A-Za-z0-9_-]+)[ \t]*:(.*)$/;
const METADATA_LINE = /^([A-Za-z0-9._-]+)[ \t]*:(.*)$/;
/**
 * Only a bare `>` or `|` with an optional sign opens a block; `|2` is taken as a plain value.
 */
const BLOCK_VALUE = /^[>|][+-]?$/;
/** An anchor, an alias or a tag: with them a text can say more than it seems to. */
const MARK_AT_START = /^(?:!!|![A-Za-z]|[&*][A-Za-z0-9_-])/;
const MARK_ANYWHERE = /(?:^|\s)(?:!!|![A-Za-z]|[&*][A-Za-z0-9_-])/;

export type StrictFrontmatter = {
  /**
   * True as soon as an opening marker ends with a line break, also when no closing one follows.
   */
  hasFrontmatter: boolean;
  closed: boolean;
  /** In the order in which they first appear. */
  fields: Map<string, string>;
  metadata: Map<string, string>;
  hasYamlAnchorOrTag: boolean;
  body: string;
};

/** The lines between the two markers at a text's head, and what follows. Null lines: it has no head. */
export function splitHead(raw: string): { lines: string[] | null; closed: boolean; body: string } {
  // A byte order mark before the dashes would keep the first line from being known as a marker.
  const text = raw.replace(/^\uFEFF/, "");
  const opening = lineAt(text, 0);
  if (!MARKER_LINE.test(opening.line) || opening.next === null) {
    return { lines: null, closed: false, body: text };
  }
  const lines: string[] = [];
  for (let at: number | null = opening.next; at !== null; ) {
    const { line, next } = lineAt(text, at);
    // Two markers in a row are no empty head: there has to be a line between them.
    if (lines.length > 0 && MARKER_LINE.test(line)) {
      // The text `---`, `---`, `x`, `---` therefore has a head of two lines, `---` and `x`.
      return { lines, closed: true, body: next === null ? "" : text.slice(next) };
    }
    lines.push(line.replace(/\r$/, ""));
    at = next;
  }
  // An empty list, not null, tells an unclosed head from a missing one; all that follows the
  // opening line counts as body.
  return { lines: [], closed: false, body: text.slice(opening.next) };
}

function lineAt(text: string, start: number): { line: string; next: number | null } {
  const end = text.indexOf("\n", start);
  return end < 0
    ? { line: text.slice(start), next: null }
    : { line: text.slice(start, end), next: end + 1 };
}

/** Reads what a SKILL.md says at its head as plain texts: nothing in it is ever evaluated. */
export function parseStrictFrontmatter(raw: string): StrictFrontmatter {
  const { lines, closed, body } = splitHead(raw);
  const head: StrictFrontmatter = {
    hasFrontmatter: lines !== null,
    closed,
    fields: new Map(),
    metadata: new Map(),
    hasYamlAnchorOrTag: false,
    body,
  };
  const all = lines ?? [];
  for (let at = 0; at < all.length; ) {
    const line = all[at++] ?? "";
    if (isEmpty(line)) continue;
    const [, key, rest = ""] = KEY_LINE.exec(line) ?? [];
    // A list item or a stray indented line ends up here: it gives no field and only its marks
    // count.
    if (key === undefined) {
      head.hasYamlAnchorOrTag ||= MARK_ANYWHERE.test(line);
      continue;
    }
    const value = rest.trim();
    head.hasYamlAnchorOrTag ||= MARK_AT_START.test(value);
    if (value !== "" && !BLOCK_VALUE.test(value)) {
      // A repeated key takes the later value but keeps its first place, as a Map does.
      head.fields.set(key, unquoteYamlScalar(value));
      continue;
    }
    const below: string[] = [];
    // Blank lines don't end a block; the first line with text in the first column does, and the
    // outer loop goes on from there.
    while (at < all.length && /^(?:[ \t]|\s*$)/.test(all[at] ?? "")) below.push(all[at++] ?? "");
    head.fields.set(key, value ? blockValue(value, below) : nested(key, below, head));
  }
  return head;
}

const isEmpty = (line: string) => /^\s*(?:#|$)/.test(line);

function blockValue(style: string, below: string[]): string {
  // The sign after `>` or `|` changes nothing, since the joined text is trimmed at both ends.
  const between = style.startsWith(">") ? " " : "\n";
  return below
    .map((line) => line.trim())
    .join(between)
    .trim();
}

function nested(key: string, below: string[], head: StrictFrontmatter): string {
  const collected: string[] = [];
  for (const line of below.filter((one) => !isEmpty(one))) {
    if (MARK_ANYWHERE.test(line)) {
      head.hasYamlAnchorOrTag = true;
      // The marked line is left out altogether, from the returned text as well as from the
      // metadata.
      continue;
    }
    collected.push(line.trim());
  }
  if (key === "metadata") {
    for (const line of collected) {
      // Distinct names are counted, so entries that were skipped or overwritten use up no place.
      if (head.metadata.size >= MAX_METADATA) break;
      const entry = metadataEntry(line);
      if (!entry || entry.key.startsWith(OWN_METADATA)) continue;
      // Keys that agree in their first 64 characters become one entry, and the later value stands.
      const name = entry.key.slice(0, MAX_METADATA_KEY);
      head.metadata.set(name, sliceUtf16Safe(entry.value, MAX_METADATA_VALUE));
    }
  }
  // The field "metadata" thus holds all collected lines, also those that the loop above has passed
  // over.
  return collected.join("\n");
}

function metadataEntry(line: string): { key: string; value: string } | null {
  const [, key, rest = ""] = METADATA_LINE.exec(line) ?? [];
  const value = rest.trim();
  return key && value ? { key, value: unquoteYamlScalar(value) } : null;
}

/** All that stands below "metadata", also what the studio has written there. */
export function storedMetadata(raw: string): Map<string, string> {
  const found = new Map<string, string>();
  let isInside = false;
  for (const line of splitHead(raw).lines ?? []) {
    if (/^metadata[ \t]*:[ \t]*$/.test(line)) {
      // Only a `metadata:` without a value on its own line opens the section. Blank lines leave it
      // open; other text in the first column closes it.
      isInside = true;
    } else if (isInside && /^[ \t]/.test(line)) {
      const entry = metadataEntry(line.trim());
      if (entry) found.set(entry.key, entry.value);
    } else if (line.trim()) {
      isInside = false;
    }
  }
  return found;
}

export function unquoteYamlScalar(raw: string): string {
  const text = raw.trim();
  const isIn = (quote: string) =>
    text.length >= 2 && text.startsWith(quote) && text.endsWith(quote);
  if (isIn("'")) return text.slice(1, -1).replaceAll("''", "'");
  if (!isIn('"')) return text;
  // JSON reads the escapes of a double-quoted text. What JSON refuses, such as `"\x41"`, just
  // loses its quotes and keeps the backslash.
  try {
    return JSON.parse(text);
  } catch {
    return text.slice(1, -1);
  }
}
