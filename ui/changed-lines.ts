export type Line = { kind: "same" | "removed" | "added"; text: string };

/** Longer stretches of changed lines are shown as replaced: comparing them would take too long. */
const MAX_COMPARED = 5000;

/** What became of the lines of a text. */
export function changedLines(before: string, after: string): Line[] {
  const old = before.split(/\r?\n/);
  const now = after.split(/\r?\n/);
  let start = 0;
  while (start < old.length && start < now.length && old[start] === now[start]) start++;
  let tail = 0;
  const most = Math.min(old.length, now.length) - start;
  while (tail < most && old.at(-1 - tail) === now.at(-1 - tail)) tail++;
  return [
    ...linesOf("same", now.slice(0, start)),
    ...compare(old.slice(start, old.length - tail), now.slice(start, now.length - tail)),
    ...linesOf("same", now.slice(now.length - tail)),
  ];
}

const linesOf = (kind: Line["kind"], texts: string[]) => texts.map((text) => ({ kind, text }));

function compare(old: string[], now: string[]): Line[] {
  if (Math.max(old.length, now.length) > MAX_COMPARED) {
    return [...linesOf("removed", old), ...linesOf("added", now)];
  }
  // How many lines can stay between the ends of both texts, from each pair of lines on.
  const width = now.length + 1;
  const common = new Uint16Array((old.length + 1) * width);
  const commonFrom = (i: number, j: number) => common[i * width + j] ?? 0;
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = now.length - 1; j >= 0; j--) {
      common[i * width + j] =
        old[i] === now[j]
          ? commonFrom(i + 1, j + 1) + 1
          : Math.max(commonFrom(i + 1, j), commonFrom(i, j + 1));
    }
  }

  const lines: Line[] = [];
  let j = 0;
  for (const [i, text] of old.entries()) {
    while (j < now.length && text !== now[j] && commonFrom(i, j + 1) > commonFrom(i + 1, j)) {
      lines.push({ kind: "added", text: now[j++] ?? "" });
    }
    const isKept = text === now[j];
    lines.push({ kind: isKept ? "same" : "removed", text });
    if (isKept) j++;
  }
  return [...lines, ...linesOf("added", now.slice(j))];
}
