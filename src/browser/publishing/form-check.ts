import { normalizeComparableText as comparable } from "../adapter-values.ts";
import type { FieldConsistencyRule } from "../adapters/adapter-document.ts";
import type { BrowserTarget } from "../tools/browser-target.ts";
import { evaluateLocatorPresenceOrRead, type Reading } from "./page-reading.ts";

const COMPARED_LENGTH = 40;

/** What was meant to stand in a platform's form. */
export type Filled = {
  /** Empty when none was filled in. */
  title: string;
  description: string;
  tags: string[];
  hasCover: boolean;
  hasSchedule: boolean;
  /** Who sees the film and when, where that was asked for and couldn't be set. */
  leftOut: FieldConsistencyRule["field"][];
};

/** Reads a filled form back, and gives the fields that don't hold what they should. */
export async function mismatchesOf(
  target: BrowserTarget,
  rules: FieldConsistencyRule[],
  filled: Filled,
  signal: AbortSignal,
): Promise<FieldConsistencyRule["field"][]> {
  const found: FieldConsistencyRule["field"][] = [];
  for (const rule of rules) {
    const { field, locator, readMode } = rule;
    const isLeftOut =
      (field === "title" && !filled.title) ||
      (field === "cover" && !filled.hasCover) ||
      (field === "scheduledAt" && !filled.hasSchedule);
    if (isLeftOut) continue;
    const reading = await evaluateLocatorPresenceOrRead(target, locator, readMode, signal);
    if (!reading.found || !holds(rule, reading, filled)) found.push(field);
  }
  return found;
}

function holds(rule: FieldConsistencyRule, { value, checked }: Reading, filled: Filled): boolean {
  const { field, readMode, expectedPattern } = rule;
  const isExpected = () => !expectedPattern || new RegExp(expectedPattern, "i").test(value);
  const read = comparable(value);
  if (field === "videoUploaded") return isExpected();
  if (field === "title") return read === comparable(filled.title);
  if (field === "visibility") return readMode === "ariaChecked" ? checked : isExpected();
  if (field !== "description") return true;
  const beginning = comparable(filled.description).slice(0, COMPARED_LENGTH);
  const inAnyCase = read.toLowerCase();
  return (
    read.includes(beginning) &&
    filled.tags.every((tag) => inAnyCase.includes(comparable(tag).toLowerCase()))
  );
}
