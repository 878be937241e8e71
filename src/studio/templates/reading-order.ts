/** Hebrew, Arabic and their relatives. */
const LEFTWARD = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/g;

/** Has words, where each is a box of its own, stand in the order in which their text is read. */
export function readingOrder(text: string): string | false {
  const letters = text.match(/\p{L}/gu)?.length ?? 0;
  return (text.match(LEFTWARD)?.length ?? 0) > letters / 2 && "direction:rtl";
}
