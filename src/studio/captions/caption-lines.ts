/** Which words of a caption stand together on the screen, and in which rows. */
import { chunkWordsBalanced, TOLERANCE_PX } from "./balanced-lines.ts";
import { type BreakCost, breakShare, endsClause, loneHan, type WordGroup } from "./break-costs.ts";
import { BASE_CAPTION_FONT_PX, type CaptionPreset, type CaptionStack } from "./caption-presets.ts";
import { type LineMetrics, type LineOptions, lineMetrics } from "./line-metrics.ts";
import { type CaptionWord, joinWords, lexicalWordGroups } from "./words.ts";

const PUNCT_ROW_BONUS = 0.3;
/** How full the rows may get: less full ones leave more freedom where to break. */
const FILLS = [1, 0.9, 0.8, 0.7];
const MAX_CARRIED = 3;

type Layout = {
  groups: WordGroup[];
  metrics: LineMetrics<WordGroup>;
  breakCost: BreakCost<WordGroup>;
};

type Room = [widthPct: number, scale: number, canvasW?: number, options?: LineOptions];

function layoutOf(words: readonly CaptionWord[], preset: CaptionPreset, ...room: Room): Layout {
  const groups = lexicalWordGroups(words).map((members) => ({
    text: joinWords(members.map(({ text }) => text)),
    members,
  }));
  const metrics = groupedMetrics(lineMetrics(words, preset, ...room));
  return { groups, metrics, breakCost: breakShare(groups) };
}

function groupedMetrics(metrics: LineMetrics<CaptionWord>): LineMetrics<WordGroup> {
  return { ...metrics, widthOf: ({ members }) => widthOfAll(members, metrics) };
}

function widthOfAll<Item>(items: readonly Item[], { widthOf }: LineMetrics<Item>): number {
  return items.reduce((sum, item) => sum + widthOf(item), 0);
}

const wordsIn = (groups: readonly WordGroup[]) => groups.flatMap(({ members }) => members);

/** The parts that a caption is shown in one after another: single lines, or blocks of rows. */
export function captionLineSegments(
  words: readonly CaptionWord[],
  preset: CaptionPreset,
  ...room: Room
): CaptionWord[][] {
  const layout = layoutOf(words, preset, ...room);
  const { stack } = preset;
  const parts = stack ? stackedParts(layout, stack) : singleLines(layout);
  return parts.map(wordsIn);
}

function singleLines({ groups, metrics, breakCost }: Layout): WordGroup[][] {
  const { availablePx, widthOf } = metrics;
  const share: typeof breakCost = (left, right) => breakCost(left, right) * availablePx;
  return joinedClauses(
    groups,
    (line) => widthOfAll(line, metrics) <= availablePx + TOLERANCE_PX,
    (clause) => chunkWordsBalanced(clause, availablePx, widthOf, share),
  );
}

function stackedParts({ groups, metrics, breakCost }: Layout, stack: CaptionStack): WordGroup[][] {
  const fits = (part: WordGroup[]) => planStackRows(part, stack, metrics, breakCost) !== null;
  const rowNumbers = Array.from({ length: stack.maxRows }, (_, row) => row);
  const roomPx = rowNumbers.reduce((sum, row) => sum + stackRowCapacity(stack, metrics, row), 0);
  const share: typeof breakCost = (left, right) => breakCost(left, right) * roomPx;
  return joinedClauses(groups, fits, (clause) => {
    for (const fill of FILLS) {
      const parts = chunkWordsBalanced(clause, roomPx * fill, metrics.widthOf, share);
      if (parts.every(fits)) return parts;
    }
    const rows = stackRows(clause, stack, metrics);
    const parts: WordGroup[][] = [];
    while (rows.length) parts.push(rows.splice(0, stack.maxRows).flat());
    return parts;
  });
}

/** Clauses stay whole, several together, as long as they fit; one that can't fit at all is split. */
function joinedClauses(
  groups: readonly WordGroup[],
  fits: (part: WordGroup[]) => boolean,
  split: (clause: WordGroup[]) => WordGroup[][],
): WordGroup[][] {
  const parts: WordGroup[][] = [];
  let open: WordGroup[] = [];
  for (const clause of clauseRuns(groups)) {
    if (open.length && fits([...open, ...clause])) {
      open.push(...clause);
      continue;
    }
    if (open.length) parts.push(open);
    open = fits(clause) ? clause : [];
    if (!open.length) parts.push(...split(clause));
  }
  if (open.length) parts.push(open);
  return parts;
}

function clauseRuns(groups: readonly WordGroup[]): WordGroup[][] {
  const runs: WordGroup[][] = [];
  groups.forEach((group, i) => {
    const former = groups[i - 1];
    if (!former || endsClause(former)) runs.push([group]);
    else runs.at(-1)?.push(group);
  });
  return runs;
}

/** The rows of one part of a stacked caption. */
export function captionStackRows(
  words: readonly CaptionWord[],
  preset: CaptionPreset,
  ...room: Room
): CaptionWord[][] {
  const { stack } = preset;
  if (!stack) return [];
  const { groups, metrics, breakCost } = layoutOf(words, preset, ...room);
  const rows =
    planStackRows(groups, stack, metrics, breakCost) ?? stackRows(groups, stack, metrics);
  return rows.map(wordsIn);
}

export function captionStackScale({ scales }: CaptionStack, row: number): number {
  return cycled(scales, row) ?? 1;
}

/** Of the words in a row, while they aren't spoken. */
export const rowColor = ({ stack, text }: CaptionPreset, row: number): string =>
  cycled(stack?.colors, row) ?? text;

/** What a row has of a list that begins anew where it ends. */
export const cycled = <T>(list: readonly T[] | undefined, row: number): T | undefined =>
  list?.[row % list.length];

function stackRowCapacity(
  stack: CaptionStack,
  { availablePx }: LineMetrics<never>,
  row: number,
): number {
  const rowPx = Math.min(stack.rowEm * BASE_CAPTION_FONT_PX, availablePx);
  return rowPx / captionStackScale(stack, row);
}

/** One row, or the two that are filled most alike; null when the groups don't fit into two. */
export function planStackRows(
  groups: readonly WordGroup[],
  stack: CaptionStack,
  metrics: LineMetrics<WordGroup>,
  breakCost: BreakCost<WordGroup>,
): WordGroup[][] | null {
  const firstPx = stackRowCapacity(stack, metrics, 0);
  const secondPx = stackRowCapacity(stack, metrics, 1);
  const totalPx = widthOfAll(groups, metrics);
  if (totalPx <= firstPx + TOLERANCE_PX) return [[...groups]];
  if (stack.maxRows < 2) return null;

  let best: { at: number; score: number } | undefined;
  let upperPx = 0;
  for (let at = 1; at < groups.length; at++) {
    const [upper, lower] = groups.slice(at - 1, at + 1) as [WordGroup, WordGroup];
    upperPx += metrics.widthOf(upper);
    const lowerPx = totalPx - upperPx;
    if (upperPx > firstPx + TOLERANCE_PX) break;
    if (lowerPx > secondPx + TOLERANCE_PX) continue;
    const bonus = endsClause(upper) ? PUNCT_ROW_BONUS : 0;
    const unevenness = Math.abs(upperPx / firstPx - lowerPx / secondPx);
    const score = unevenness + breakCost(upper, lower) - bonus;
    if (!best || score < best.score - TOLERANCE_PX) best = { at, score };
  }
  return best ? [groups.slice(0, best.at), groups.slice(best.at)] : null;
}

/** Rows filled one after another, for a clause that fits no other way. */
export function stackRows<Item extends { text: string }>(
  items: readonly Item[],
  stack: CaptionStack,
  metrics: LineMetrics<Item>,
): Item[][] {
  const rows: Item[][] = [];
  let row: Item[] = [];
  for (const item of items) {
    const capacityPx = stackRowCapacity(stack, metrics, rows.length);
    if (row.length && widthOfAll([...row, item], metrics) > capacityPx + TOLERANCE_PX) {
      const carried = loneHan(item.text) ? loneHanAtEnd(row) : 0;
      const next = row.splice(row.length - carried);
      rows.push(row);
      row = next;
    }
    row.push(item);
    const openPx = stackRowCapacity(stack, metrics, rows.length);
    if (endsClause(item) && widthOfAll(row, metrics) >= openPx / 2) {
      rows.push(row);
      row = [];
    }
  }
  if (row.length) rows.push(row);
  return rows;
}

/** How many single characters may leave a row with the one that finds no place on it. */
function loneHanAtEnd(row: readonly { text: string }[]): number {
  const most = Math.min(MAX_CARRIED, row.length - 1);
  const other = row.toReversed().findIndex(({ text }) => !loneHan(text));
  return Math.min(most, other < 0 ? most : other);
}
