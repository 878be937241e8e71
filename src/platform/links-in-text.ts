/** Kana and Korean letters, which may belong to a link or be what a text says of it. */
const LETTER = String.raw`[\u3040-\u30ff\uac00-\ud7a3]`;
/** What Japanese and Korean write right behind a link, as in "https://a.example/b를", unlike "/b가을.mp4". */
const PARTICLE = String.raw`(?<=[a-z0-9=])${LETTER}+(?!${LETTER}|[-_./%][^\s])`;
/** Marks and emoji that texts have, and links only as figures. */
const MARKS = String.raw`\u3001-\u303f\uff01-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff65،؛؟«»“”…\u200b-\u200f\p{Extended_Pictographic}`;

/**
 * A character of a link in a text, for patterns with "iu". No blank has to end the link: so do Chinese words,
 * a particle, a quotation and the marks of any script.
 */
export const LINK_CHARACTER = String.raw`(?:(?!${PARTICLE})[^\s\u4e00-\u9fff${MARKS}<>"'\x60])`;
