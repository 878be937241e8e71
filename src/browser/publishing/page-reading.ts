/*
 * Looks in the page for the elements that locators describe, and tells whether one was found, what
 * text or input value it holds and whether it is checked. A function kept as text goes with the
 * candidates into one frame after another, and the first frame that finds something ends the
 * search. The challenge check uses the same reading, but only asks whether an element is there,
 * after it has compared the page's address. A frame that can't be read counts as one where nothing
 * was found, so callers can't tell the two apart.
 */
import type {
  ChallengeDetector,
  ElementLocator,
  FieldConsistencyRule,
} from "../adapters/adapter-document.ts";
import type { BrowserTarget } from "../tools/browser-target.ts";

const READ_MS = 5000;
export type ReadMode = FieldConsistencyRule["readMode"];
export type Reading = { found: boolean; value: string; checked: boolean };

const NOTHING: Reading = { found: false, value: "", checked: false };

/** Runs in the page, which sees none of it. */
const READER = String.raw`(candidates, readMode) => {
  const pool = [];
  const walk = (root) => {
    for (const element of root.querySelectorAll("*")) {
      pool.push(element);
      if (element.shadowRoot) walk(element.shadowRoot);
    }
  };
  walk(document);
  const isVisible = (element) => {
    const { display, visibility } = getComputedStyle(element);
    const { width, height } = element.getBoundingClientRect();
    return display !== "none" && visibility !== "hidden" && width > 0 && height > 0;
  };
  const INPUT_ROLES = { radio: "radio", checkbox: "checkbox", button: "button", submit: "button" };
  const roleOf = (element) => {
    const given = (element.getAttribute("role") || "").trim().toLowerCase();
    if (given) return given;
    const tag = element.localName;
    if (tag === "button") return "button";
    if (tag === "a" && element.hasAttribute("href")) return "link";
    if (tag === "textarea") return "textbox";
    if (tag === "input") {
      const type = (element.getAttribute("type") || "text").toLowerCase();
      return Object.hasOwn(INPUT_ROLES, type) ? INPUT_ROLES[type] : "textbox";
    }
    return element.isContentEditable ? "textbox" : "";
  };
  const collapsed = (text) => String(text ?? "").replace(/\s+/g, " ").trim();
  const attribute = (element, name) => element.getAttribute(name);
  const nameOf = (element) =>
    ["aria-label", "placeholder", "title"].map((name) => collapsed(attribute(element, name)))
      .find(Boolean) || collapsed(element.innerText) || collapsed(element.textContent) ||
    collapsed(element.value);
  const fits = (pattern, text) => new RegExp(pattern, "i").test(text);
  const matchers = {
    css(element, { selector, hasTextPattern }) {
      try {
        if (!element.matches(selector)) return false;
      } catch {
        return false;
      }
      const text = () => (element.innerText || element.textContent || "").replace(/\s+/g, " ");
      return isVisible(element) && (!hasTextPattern || fits(hasTextPattern, text().trim()));
    },
    role: (element, { role, namePattern }) =>
      roleOf(element) === role.toLowerCase() && isVisible(element) &&
      fits(namePattern, nameOf(element)),
    placeholder: (element, { pattern }) =>
      fits(pattern, attribute(element, "placeholder") || attribute(element, "data-placeholder") || "") &&
      isVisible(element),
  };
  for (const candidate of candidates) {
    const element = pool.find((one) => matchers[candidate.kind]?.(one, candidate));
    if (!element) continue;
    const value = readMode === "inputValue"
      ? element.value ?? ""
      : element.innerText || element.textContent || element.value || "";
    const checked = element.checked === true || attribute(element, "aria-checked") === "true";
    return { found: true, value: String(value), checked };
  }
  return { found: false, value: "", checked: false };
}`;

/** Reads the first element that a locator finds in the page, or in a frame of it. */
export async function evaluateLocatorPresenceOrRead(
  { cdp }: Pick<BrowserTarget, "cdp">,
  { candidates, frameUrlPattern }: ElementLocator,
  readMode: ReadMode,
  signal?: AbortSignal,
): Promise<Reading> {
  // Both arguments are written as JSON, so quotes or backslashes in a selector or pattern stay
  // inside their literals and can't break the expression.
  const expression = `(${READER})(${JSON.stringify(candidates)}, ${JSON.stringify(readMode)})`;
  const frames = await cdp.frames().catch(() => []);
  // Without the "g" flag, test() keeps no position between calls, so one expression can be used
  // for every frame's address.
  const wanted = frameUrlPattern && new RegExp(frameUrlPattern, "i");
  const kept = frames.filter(({ url }) => !wanted || wanted.test(url));
  // An empty frame list, also after a failed listing, still gives one reading without a frame id.
  // If frames are known but none fits the pattern, the loop has nothing to do and the result is
  // NOTHING.
  for (const frameId of frames.length ? kept.map((frame) => frame.frameId) : [undefined]) {
    // The time limit holds for each frame, not for the whole search: three frames read one after
    // another may take up to 15 seconds.
    const read = cdp.evaluateInIsolatedWorld(expression, { frameId, timeoutMs: READ_MS, signal });
    // A failed read must not end the search, as the element may be in a later frame.
    const reading = (await read.catch(() => NOTHING)) as Reading | undefined;
    if (reading?.found) return reading;
  }
  return NOTHING;
}

/** What keeps the page from going on without the creator. */
export async function detectActiveChallenge(
  target: Pick<BrowserTarget, "cdp">,
  detectors: ChallengeDetector[],
  signal?: AbortSignal,
): Promise<ChallengeDetector["kind"] | null> {
  const address = await target.cdp.currentUrl().catch(() => "");
  for (const { kind, urlPattern, locator } of detectors) {
    // A detector with an address pattern is passed over unless the address fits. One without a
    // pattern needs a locator, or it has nothing to go by.
    if (urlPattern ? !new RegExp(urlPattern, "i").test(address) : !locator) continue;
    // Only a fitting address leads here without a locator, and that is enough. With both given,
    // the element must be there too.
    if (!locator) return kind;
    const { found } = await evaluateLocatorPresenceOrRead(
      target,
      locator,
      "elementPresent",
      signal,
    );
    if (found) return kind;
  }
  // The order of the detectors decides which kind is told when several fit; null means that none
  // did.
  return null;
}
