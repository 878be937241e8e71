const LEADS_OUT = /^["']?(?:[~/\\]|[a-z]:[/\\]|file:)/i;
const CALLS_AGENT = /^agent-/;
const QUOTED_AGENT = "(agent)";
const GOES_UP = /(?:^|[\s"'/\\@])\.\.(?=[/\\"'\s]|$)/g;

/**
 * An agent program puts the file into the prompt that a skill names behind an "@", unasked. A backslash
 * before it keeps that from files outside the workspace. It does the same for other agents, which the
 * program would take for the creator's own wish.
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
      const named = word.slice(mark + 1, mark + 8);
      const isUnwanted =
        lastUp >= mark ||
        LEADS_OUT.test(named) ||
        CALLS_AGENT.test(named) ||
        (named.startsWith('"') && isUnwantedQuoted(text, start + mark + 1));
      if (!isUnwanted) continue;
      parts.push(text.slice(at, start + mark), "\\");
      at = start + mark;
    }
  }
  return parts.join("") + text.slice(at);
}

/** In quotes a path may begin with blanks, and go on over several lines. */
function isUnwantedQuoted(text: string, quote: number): boolean {
  const end = text.indexOf('"', quote + 1);
  const path = text.slice(quote + 1, end < 0 ? undefined : end).trimStart();
  return LEADS_OUT.test(path) || lastWayUp(path) >= 0 || path.endsWith(QUOTED_AGENT);
}

function lastWayUp(path: string): number {
  let last = -1;
  for (const { index } of path.matchAll(GOES_UP)) last = index;
  return last;
}
