import { escapeHtml } from "../../core/escape-html.ts";
import { phrases } from "../captions/break-costs.ts";
import { isUnspaced } from "../captions/words.ts";
import { readingOrder, turnedRuns, withSigns } from "../templates/reading-order.ts";
import { isDisplayTextAnimationId, isDisplayTextPresetId } from "./display-text-presets.ts";

const COLOR = /^#[0-9a-f]{3,8}$/i;

const LOOKS = new Map([
  [
    "editorial",
    'font-family:"Iowan Old Style","Songti SC",STSong,serif;font-weight:650;letter-spacing:-0.02em;font-style:italic',
  ],
  [
    "headline",
    "font-family:var(--font-head);font-weight:950;letter-spacing:-0.055em;text-transform:uppercase",
  ],
  [
    "outline",
    "font-family:var(--font-head);font-weight:950;letter-spacing:-0.045em;-webkit-text-fill-color:transparent;-webkit-text-stroke:3px var(--display-fg)",
  ],
  ["marker", "font-family:var(--font-head);font-weight:900;letter-spacing:-0.035em"],
  [
    "label",
    "font-family:var(--font-head);font-weight:850;letter-spacing:0.035em;text-transform:uppercase",
  ],
]);
const CLEAN = "font-family:var(--font-head);font-weight:800;letter-spacing:-0.025em";

/** The style of a heading in one of the looks. */
export const displayTextLook = (preset: string) => LOOKS.get(preset) ?? CLEAN;

const graphemes = new Intl.Segmenter();

/** Spaces at which no line ends: "« Quoi ? »", "1 000 €", "R$ 20" */
const FIRM_SPACES = /(?<=«) | (?=[:;!?»%]|\p{Sc}(?!\d))|(?<=\p{Sc}|\d) (?=\d)/gu;
const WITH_FIRM_SPACES = new RegExp(`\\S+(?:(?:${FIRM_SPACES.source})\\S+)+`, "gu");

/** A text whose lines end where words and phrases do. Read back from its element, it is the same. */
export function textMarkup(text: string): string {
  const markup = text.replace(/\S+/g, (piece) =>
    (isUnspaced(piece) ? phrases(piece) : [piece]).map(escapeHtml).join("<wbr>"),
  );
  const whole = markup.replace(WITH_FIRM_SPACES, '<span style="display:inline-block">$&</span>');
  return withSigns(whole, readingOrder(text));
}

/** Arabic letters are joined. */
const BY_WORDS = /[\s\u0600-\u08ff]/;

/** A text in pieces that can move one by one: its words, or the characters of a line without spaces. */
export const displayTextUnits = (text: string) =>
  text.replace(FIRM_SPACES, "\u00a0").split(/\r?\n/).map(lineUnits).join("<br>");

function lineUnits(text: string): string {
  if (!BY_WORDS.test(text)) return phrases(text).map(phraseMarkup).join("");
  // "iPhone 17 Proを使ってみた" has spaces, but not between all words.
  const pieces = text
    .split(isUnspaced(text) ? /(\s+)/ : /([^\S\u00a0]+)/)
    .flatMap((piece) => (isUnspaced(piece) ? phrases(piece) : [piece]));
  const order = readingOrder(text);
  let markup = "";
  let next = 0;
  for (const { from, to, opening, closing } of turnedRuns(pieces, order)) {
    const run = pieces.slice(from, to + 1);
    run[0] = run[0]?.slice(opening.length) ?? "";
    run.push(run.pop()?.slice(0, -closing.length || undefined) ?? "");
    const turned = `<bdi dir="${order ? "ltr" : "rtl"}">${units(run)}</bdi>`;
    const marks = (text: string) => (text ? units([text]) : "");
    markup += units(pieces.slice(next, from)) + marks(opening) + turned + marks(closing);
    next = to + 1;
  }
  return withSigns(markup + units(pieces.slice(next)), order);
}

/** Browsers may end a line after any box, even before a comma: only a box around them keeps them together. */
function phraseMarkup(phrase: string, _at: number, { length }: string[]): string {
  const characters = units(Array.from(graphemes.segment(phrase), ({ segment }) => segment));
  return length > 1 ? `<span class="t-phrase">${characters}</span>` : characters;
}

const units = (pieces: readonly string[]) =>
  pieces
    .map((piece) =>
      /^\s+$/.test(piece)
        ? `<span class="t-space">${"&nbsp;".repeat([...piece].length)}</span>`
        : `<span class="t-unit">${escapeHtml(piece)}</span>`,
    )
    .join("");

export function safeDisplayColor(value: unknown, fallback: string): string {
  const color = typeof value === "string" ? value.trim() : "";
  return COLOR.test(color) ? color : fallback;
}

/** Whether a title is more than the plain card: it has a look, a motion or a style of its own. */
export function isNativeDisplayText(slots: Readonly<Record<string, unknown>>): boolean {
  const { fontSize, fontWeight, fontFamily, color, accentColor } = slots;
  return (
    isDisplayTextPresetId(slots.preset) ||
    isDisplayTextAnimationId(slots.animation) ||
    [fontSize, fontWeight, fontFamily, color, accentColor].some((value) => value != null)
  );
}
