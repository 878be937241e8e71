const KANA_AND_KOREAN = String.raw`\u3040-\u30ff\uac00-\ud7a3`;
const CHINESE = String.raw`\u4e00-\u9fff`;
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
function linkCharacter(letters: string, never = "") {
  const sentence = String.raw`(?<=[a-z0-9=])[${letters}]+(?![${letters}]|[-_./%][^\s])`;
  return String.raw`(?:(?!${sentence})[^\s${never}${MARKS}<>"'\x60])`;
}

/**
 * A character of a link in a text, for patterns with "iu". No blank has to end the link: so do Chinese words,
 * a particle, a quotation and the marks of any script.
 */
export const LINK_CHARACTER = linkCharacter(KANA_AND_KOREAN, CHINESE);
/** The same for links to folders, which may have Chinese names, too. */
export const FOLDER_LINK_CHARACTER = linkCharacter(KANA_AND_KOREAN + CHINESE);
