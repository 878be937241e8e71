/**
 * Decides whether a response fits a filter, and brings headers into one form. A URL pattern is
 * first compiled into a predicate, which the caller hands to the match beside the filter and the
 * response's facts, so the match itself compiles nothing. A list that is empty or left out lets
 * everything through.
 */
const KNOWN_TYPES = ["XHR", "Fetch", "Document", "Media"];

export type ResponseFilter = {
  /** A text that the address holds, or, with "*" for any characters, the whole of it. */
  urlPattern: string | RegExp;
  methods?: string[] | undefined;
  resourceTypes?: ("XHR" | "Fetch" | "Document" | "Media" | "Other")[] | undefined;
  /** The lowest and the highest. */
  statusRange?: [number, number] | undefined;
};

type ResponseFacts = { url: string; method: string; resourceType: string; status: number };

export function compileUrlMatcher(pattern: string | RegExp): (url: string) => boolean {
  // Unlike test, search ignores lastIndex, so a pattern with the g flag answers the same on
  // repeated calls.
  if (pattern instanceof RegExp) return (url) => url.search(pattern) >= 0;
  if (!pattern.includes("*")) return (url) => url.includes(pattern);
  // "*.js?v=*" becomes ^.*\.js\?v=.*$: the text between stars is escaped and the whole address
  // must fit.
  const whole = new RegExp(`^${pattern.split("*").map(literal).join(".*")}$`, "s");
  return (url) => whole.test(url);
}

const literal = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");

export function matchesFilter(
  { methods = [], resourceTypes = [], statusRange }: ResponseFilter,
  { url, method, resourceType, status }: ResponseFacts,
  matchesUrl: (url: string) => boolean,
): boolean {
  // A type outside the list, such as "Script", counts as "Other".
  const type = KNOWN_TYPES.includes(resourceType) ? resourceType : "Other";
  // Without a range the status is compared with itself and passes. Both ends belong to the range.
  const [lowest, highest] = statusRange ?? [status, status];
  const isMethod = (one: string) => one.toUpperCase() === method.toUpperCase();
  return (
    matchesUrl(url) &&
    (methods.length === 0 || methods.some(isMethod)) &&
    (resourceTypes.length === 0 || resourceTypes.some((one) => one === type)) &&
    status >= lowest &&
    status <= highest
  );
}

/** Names in lower case, values as text. */
export function normalizeHeaders(raw: Record<string, unknown> = {}): Record<string, string> {
  // Only undefined and null are dropped; 0 and "" stay.
  const given = Object.entries(raw).filter(([, value]) => value !== undefined && value !== null);
  return Object.fromEntries(given.map(([name, value]) => [name.toLowerCase(), String(value)]));
}
