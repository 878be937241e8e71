/**
 * The families that Google Fonts offered when the table was made, under single letters to keep it
 * small: family, category, scripts (a bit each for latin, zh-Hans, zh-Hant, ja and ko), weights, place
 * and, when the two weights are the ends of an axis, `v`. The places of the first 29 tell how widely
 * a family is used, exactly or by its neighbours; the others follow by name.
 */
import GOOGLE_FONTS from "./google-fonts.json" with { type: "json" };
import { quotedFamily } from "./quoted-family.ts";

const GOOGLE_FONT_PREFIX = "google:";

const BY_KEY = new Map(GOOGLE_FONTS.map((row) => [row.f.toLowerCase(), row]));

function googleFontRowOf(value: unknown) {
  if (typeof value !== "string" || !value.startsWith(GOOGLE_FONT_PREFIX)) return null;
  return BY_KEY.get(value.slice(GOOGLE_FONT_PREFIX.length).trim().toLowerCase()) ?? null;
}

/** The CSS name of the family that a font id such as "google:Inter" names. */
export function googleFontFamilyCss(value: unknown): string | null {
  const row = googleFontRowOf(value);
  return row && quotedFamily(row.f);
}
