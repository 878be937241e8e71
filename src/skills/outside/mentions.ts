const LEADS_OUT = /^["']?(?:[~/\\]|[a-z]:[/\\]|file:)/i;
const GOES_UP = /(?:^|[\s"'/\\@])\.\.(?=[/\\"'\s]|$)/g;

/**
 * An agent program puts the file into the prompt that a skill names behind an "@", unasked. A backslash
 * before it keeps that from files outside the workspace.
 */
export function fenceMentions(text: string): string {
  if (!text.includes("@")) return text;
  const parts: string[] = [];
  let at = 0;
  for (const { 0: word, index: start } of text.matchAll(/\S+/g)) {
    if (!word.includes("@")) continue;
    const lastUp = lastWayUp(word);
    for (let mark = word.indexOf("@"); mark >= 0; mark = word.indexOf("@", mark + 1)) {
      if (word[mark - 1] === "\\") continue;
      const leaves =
        lastUp >= mark ||
        LEADS_OUT.test(word.slice(mark + 1, mark + 8)) ||
        (word[mark + 1] === '"' && leavesQuoted(text, start + mark + 1));
      if (!leaves) continue;
      parts.push(text.slice(at, start + mark), "\\");
      at = start + mark;
    }
  }
  return parts.join("") + text.slice(at);
}

/** In quotes a path may begin with blanks, and go on over several lines. */
function leavesQuoted(text: string, quote: number): boolean {
  const end = text.indexOf('"', quote + 1);
  const path = text.slice(quote + 1, end < 0 ? undefined : end).trimStart();
  return LEADS_OUT.test(path) || lastWayUp(path) >= 0;
}

function lastWayUp(path: string): number {
  let last = -1;
  for (const { index } of path.matchAll(GOES_UP)) last = index;
  return last;
}
