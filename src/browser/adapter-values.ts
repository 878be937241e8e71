/** What lies at a path of names with dots between them, in a JSON value. */
export function readJsonPath(value: unknown, path: string): unknown {
  if (typeof value !== "object" || value === null) return undefined;
  let found: unknown = value;
  for (const key of path.split(".").filter(Boolean)) {
    if (typeof found !== "object" || found === null) return undefined;
    found = Object.hasOwn(found, key) ? (found as Record<string, unknown>)[key] : undefined;
  }
  return found;
}

/** A text as it is compared: sites change blanks and full-width characters. */
export const normalizeComparableText = (text: string) =>
  text.normalize("NFKC").replace(/\s+/g, " ").trim();

/** Compares whole numbers of any length, given as digits. */
export function compareNumeric(a: string, b: string): -1 | 0 | 1 {
  const [one = "", other = ""] = [a, b].map((digits) => digits.replace(/^0+/, "") || "0");
  if (one === other) return 0;
  const isLess = one.length === other.length ? one < other : one.length < other.length;
  return isLess ? -1 : 1;
}
