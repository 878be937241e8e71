/** What a font id means in CSS: a list of families, or null for an id of another kind. */
import { DISPLAY_TEXT_FONT_CSS } from "./built-in-fonts.ts";
import { googleFontFamilyCss } from "./google-fonts.ts";
import { quotedFamily } from "./quoted-family.ts";
import { WEB_FONTS } from "./web-fonts.ts";

const WEB_FONT_PREFIX = "web:";
const USER_FONT_PREFIX = "user:";
const LOCAL_FONT_PREFIX = "local:";
const USER_FONT_ID = /^[a-z0-9]{12,40}$/;
const MAX_LOCAL_FAMILY_LENGTH = 160;

/** Has the Chinese, Japanese and Korean characters that other fonts lack. */
const DEFAULT_CJK_PARTNER_ID = "smiley-sans";

/** What stands behind the prefix of an id. */
function idAfter(prefix: string, value: unknown): string | null {
  return typeof value === "string" && value.startsWith(prefix) ? value.slice(prefix.length) : null;
}

/** Of a packaged font. */
export function webFontFamilyCss(value: unknown): string | null {
  const id = idAfter(WEB_FONT_PREFIX, value);
  const font = WEB_FONTS.find((one) => one.id === id);
  return font ? `${quotedFamily(font.family)},sans-serif` : null;
}

/** Of a font that the creator brought. */
export function userFontFamilyCss(value: unknown): string | null {
  const id = idAfter(USER_FONT_PREFIX, value);
  return id && USER_FONT_ID.test(id) ? withPartner(quotedFamily(`pf-${id}`)) : null;
}

export function cjkPartnerFamilyCss(): string {
  const partner = WEB_FONTS.find(({ id }) => id === DEFAULT_CJK_PARTNER_ID);
  return quotedFamily(partner?.family ?? "");
}

const withPartner = (family: string) => `${family},${cjkPartnerFamilyCss()},sans-serif`;

/** The family that "local:" and its encoded name stand for, as it is installed on this computer. */
export function displayTextLocalFontFamily(value: unknown): string | null {
  const encoded = idAfter(LOCAL_FONT_PREFIX, value);
  if (encoded === null) return null;
  try {
    const family = decodeURIComponent(encoded).trim();
    const isUsable = family.length <= MAX_LOCAL_FAMILY_LENGTH && !hasUnsafeFontFamilyChars(family);
    return isUsable && family ? family : null;
  } catch {
    return null;
  }
}

export const hasUnsafeFontFamilyChars = (text: string) => /[\p{Cc}--[\x80-\x9f]]/v.test(text);

/** A font that is more than a choice of the look: packaged, brought, from Google or installed. */
export function namedFontCss(value: unknown): string | null {
  const given = webFontFamilyCss(value) ?? userFontFamilyCss(value);
  if (given) return given;
  const google = googleFontFamilyCss(value);
  if (google) return withPartner(google);
  const local = displayTextLocalFontFamily(value);
  return local && withPartner(quotedFamily(local));
}

export function displayTextFontCss(value: unknown): string | null {
  return namedFontCss(value) ?? DISPLAY_TEXT_FONT_CSS.get(value) ?? null;
}
