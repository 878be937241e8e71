/*
 * Lets somebody try a font of the computer on a sample text that can be edited. The choice is
 * filled when it first gets focus, and its values are tokens by which the desktop finds a font's
 * bytes again. Submitting loads those bytes as a font face and sets the sample in it.
 */
import type { ComputerFont } from "../src/core/answers/system.ts";
import { corner, onSubmit } from "./corner.ts";

const { fonts } = window.tavrenDesktop;

const section = corner(
  "Fonts of this computer",
  `<form><select name="font" aria-label="Font"><option value="">Font</option></select><button>Write in it</button></form>
   <p contenteditable aria-label="Sample">The quick brown fox 你好 こんにちは 안녕</p>`,
  "text",
);
const sample = section.querySelector("p") as HTMLElement;
const choice = section.querySelector("select") as HTMLSelectElement;

onSubmit(section, async (token) => {
  const font = await fonts.readComputer(token);
  if (!font) return "That font is no longer there.";
  // The family is named after the token, so two styles of one family don't get mixed up.
  const face = new FontFace(`font-${token}`, font.bytes as BufferSource);
  // Loading comes before the sample is changed: bytes that are no usable font reject here and
  // leave it as it was.
  document.fonts.add(await face.load());
  sample.style.fontFamily = `font-${token}`;
  return font.fileName;
});

/** They are only looked for when somebody is about to choose one. */
async function fill() {
  const named = ({ family, localizedFamily = "", style }: ComputerFont) =>
    `${family} ${localizedFamily} ${style}`;
  const listed = (await fonts.computer()).toSorted((a, b) => named(a).localeCompare(named(b)));
  choice.replaceChildren(...listed.map((font) => new Option(named(font), font.token)));
}
choice.addEventListener("focus", fill, { once: true });
