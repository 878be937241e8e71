import { escapeHtml } from "../../core/escape-html.ts";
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

/** Arabic letters are joined. */
const BY_WORDS = /[\s\u0600-\u08ff]/;

/** A text in pieces that can move one by one: its words, or its characters where it has no spaces. */
export function displayTextUnits(text: string): string {
  const pieces = BY_WORDS.test(text)
    ? text.split(/(\s+)/)
    : Array.from(graphemes.segment(text), ({ segment }) => segment);
  return pieces
    .map((piece) =>
      /^\s+$/.test(piece)
        ? `<span class="t-space">${"&nbsp;".repeat([...piece].length)}</span>`
        : `<span class="t-unit">${escapeHtml(piece)}</span>`,
    )
    .join("");
}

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
