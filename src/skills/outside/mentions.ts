const LEADS_OUT = /^["']?(?:[~/\\]|[a-z]:[/\\]|file:)/i;
const GOES_UP = /(?:^|[\s"'/\\@])\.\.(?=[/\\"'\s]|$)/g;

/**
 * An agent program puts the file into the prompt that a skill names behind an "@", unasked. A backslash
 * before it keeps that from files outside the workspace.
 */
export function fenceMentions(text: string): string {
  if (!text.includes("@")) return text;
  return text
    .split("\n")
    .map((line) => (line.includes("@") ? fenceLine(line) : line))
    .join("\n");
}

function fenceLine(line: string): string {
  const parts: string[] = [];
  let at = 0;
  for (const { 0: word, index: start } of line.matchAll(/\S+/g)) {
    if (!word.includes("@")) continue;
    const lastUp = lastWayUp(word);
    for (let mark = word.indexOf("@"); mark >= 0; mark = word.indexOf("@", mark + 1)) {
      if (word[mark - 1] === "\\") continue;
      const isQuoted = word[mark + 1] === '"';
      const leavesQuoted = isQuoted && lastWayUp(quotedAt(line, start + mark + 1)) >= 0;
      if (!LEADS_OUT.test(word.slice(mark + 1, mark + 8)) && lastUp < mark && !leavesQuoted)
        continue;
      parts.push(line.slice(at, start + mark), "\\");
      at = start + mark;
    }
  }
  return parts.join("") + line.slice(at);
}

/** What stands between a quote and the next one. */
function quotedAt(line: string, quote: number): string {
  const end = line.indexOf('"', quote + 1);
  return line.slice(quote + 1, end < 0 ? undefined : end);
}

function lastWayUp(path: string): number {
  let last = -1;
  for (const { index } of path.matchAll(GOES_UP)) last = index;
  return last;
}
