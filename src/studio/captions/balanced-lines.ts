import { type BreakCost, endsClause } from "./break-costs.ts";

/** Widths are sums of fractions, which may differ in their last digits. */
export const TOLERANCE_PX = 1e-6;
const PUNCTUATION_BONUS = 0.3;
const EXTRA_LINE_COST = 0.3;
const MAX_EXTRA_LINES = 2;

/** Its last line, and the layout of those before. */
type Layout = { cost: number; start: number; former?: Layout };

/**
 * Breaks what is too long for one line into lines of about the same width, rather after punctuation,
 * and into one or two more than needed when that spares a bad break.
 */
export function chunkWordsBalanced<Item extends { text: string }>(
  items: readonly Item[],
  limit: number,
  widthOf: (item: Item) => number,
  breakCost?: BreakCost<Item>,
): Item[][] {
  if (!items.length) return [];
  const widths = items.map(widthOf);
  const total = widths.reduce((sum, width) => sum + width, 0);
  if (total <= limit) return [[...items]];

  const costBefore = items.map((item, i) => {
    const former = items[i - 1];
    if (!former) return 0;
    const bonus = endsClause(former) ? PUNCTUATION_BONUS * limit : 0;
    return (breakCost?.(former, item) ?? 0) - bonus;
  });
  const fewest = linesNeeded(widths, limit);
  let best = layoutInto(fewest, widths, limit, costBefore);
  const most = breakCost ? Math.min(items.length, fewest + MAX_EXTRA_LINES) : fewest;
  for (let count = fewest + 1; count <= most; count++) {
    const layout = layoutInto(count, widths, limit, costBefore);
    layout.cost += EXTRA_LINE_COST * limit * (count - fewest);
    if (layout.cost < best.cost) best = layout;
  }
  const lines: Item[][] = [];
  let end = items.length;
  for (let line: Layout | undefined = best; line && end > 0; line = line.former) {
    lines.unshift(items.slice(line.start, end));
    end = line.start;
  }
  return lines;
}

function linesNeeded(widths: readonly number[], limit: number): number {
  let count = 0;
  let used = Number.POSITIVE_INFINITY;
  for (const width of widths) {
    used += width;
    if (used <= limit + TOLERANCE_PX) continue;
    count++;
    used = width;
  }
  return count;
}

/** The cheapest way into exactly so many lines. */
function layoutInto(
  count: number,
  widths: readonly number[],
  limit: number,
  costBefore: readonly number[],
): Layout {
  const ideal = widths.reduce((sum, width) => sum + width, 0) / count;
  /** By how many items the lines so far hold. */
  let layouts: (Layout | undefined)[] = [{ cost: 0, start: 0 }];
  for (let line = 0; line < count; line++) {
    const longer: typeof layouts = [];
    for (let end = 1; end <= widths.length; end++) {
      let width = 0;
      for (let start = end - 1; start >= 0; start--) {
        width += widths[start] ?? 0;
        if (start < end - 1 && width > limit + TOLERANCE_PX) break;
        const former = layouts[start];
        if (!former) continue;
        const cost = former.cost + Math.abs(width - ideal) + (costBefore[start] ?? 0);
        // Of equal ones the shorter last line stays, whatever their last digits say.
        if (cost < (longer[end]?.cost ?? Number.POSITIVE_INFINITY) - TOLERANCE_PX) {
          longer[end] = { cost, start, former };
        }
      }
    }
    layouts = longer;
  }
  return layouts[widths.length] ?? { cost: Number.POSITIVE_INFINITY, start: 0 };
}
