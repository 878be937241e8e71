const LETTERS = String.raw`\u3040-\u30ff\u4e00-\u9fff\uac00-\ud7a3`;
/** Marks and emoji that texts have, and links only as figures. */
const MARKS = String.raw`\u3001-\u303f\uff01-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff65،؛؟«»“”…\u200b\u200e\u200f\p{Extended_Pictographic}`;

/** Links write blanks and many letters as figures. A text that is no such link stays as it is. */
export function plainLink(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Such letters may belong to a link, or be the sentence around it: "https://a.example/b를", unlike "/b가을.mp4". */
const SENTENCE = String.raw`(?<=[a-z0-9=])[${LETTERS}]+(?![${LETTERS}]|[-_./%][^\s])`;

/**
 * A character of a link to a folder in a text, for patterns with "iu". No blank has to end the link: so do a
 * particle, a quotation and the marks of any script.
 */
export const FOLDER_LINK_CHARACTER = String.raw`(?:(?!${SENTENCE})[^\s${MARKS}<>"'\x60])`;
