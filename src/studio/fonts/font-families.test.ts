/*
 * Checks which font ids turn into which CSS, that the Google families the looks need are known,
 * and that the packaged fonts have unique names and a Taiwanese label.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { displayTextFontCss } from "./font-families.ts";
import { WEB_FONTS } from "./web-fonts.ts";

/**
 * Packaged ids have to match exactly, while Google names forgive case and outer blanks. A local
 * name is decoded and trimmed first: a line break at its end goes, a tab inside it is refused.
 * Quotes, backslashes and "<" come out escaped, so a name cannot end the string or a style
 * element.
 */
const ids: [id: unknown, css: string | null][] = [
  ["web:smiley-sans", '"Smiley Sans",sans-serif'],
  ["web:Smiley-Sans", null],
  ["web: smiley-sans", null],
  ["google:Inter", '"Inter","Smiley Sans",sans-serif'],
  ["google: playfair DISPLAY ", '"Playfair Display","Smiley Sans",sans-serif'],
  ["Google:Inter", null],
  ["google:Inter 700", null],
  ["google:constructor", null],
  ["google:", null],
  ["user:abcdefghij12", '"pf-abcdefghij12","Smiley Sans",sans-serif'],
  ["user:abcdefghij1", null],
  ["user:ABCDEFGHIJ12", null],
  ["local:My%20Font", '"My Font","Smiley Sans",sans-serif'],
  ["local:%E5%AE%8B%E4%BD%93%0A", '"宋体","Smiley Sans",sans-serif'],
  ['local:a%5C"<%2Fstyle>', '"a\\\\\\"\\3c /style>","Smiley Sans",sans-serif'],
  ["local:%ZZ", null],
  ["local:A%09B", null],
  ["local:", null],
  [`local:${"a".repeat(161)}`, null],
  ["serif", '"Noto Serif SC","Songti SC",STSong,serif'],
  ["preset", null],
  ["constructor", null],
  [7, null],
];
for (const [id, css] of ids) {
  test(`the font ${id}`, () => assert.equal(displayTextFontCss(id), css));
}

test("every family that the looks count on is there", () => {
  const needed =
    "Inter,Montserrat,Oswald,DM Sans,Playfair Display,Rubik,Archivo Black,Outfit,Plus Jakarta Sans,Bricolage Grotesque,JetBrains Mono,Space Grotesk,Fraunces,Anton,Fredoka,Chakra Petch,Unbounded,Righteous,Kalam,Luckiest Guy,Bangers,VT323";
  // Collects the names instead of stopping at the first, so a failure shows all that are missing.
  const missing = needed.split(",").filter((family) => !displayTextFontCss(`google:${family}`));
  assert.deepEqual(missing, []);
});

test("every packaged font can be told by its name and is named in Taiwan too", () => {
  for (const key of ["id", "family"] as const) {
    // A duplicate would make the set smaller than the list.
    assert.equal(new Set(WEB_FONTS.map((font) => font[key])).size, WEB_FONTS.length);
  }
  assert.ok(WEB_FONTS.every(({ label }) => label["zh-TW"]));
});
