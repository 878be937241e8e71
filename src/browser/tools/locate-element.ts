import { type CdpSession, DEFAULT_WORLD_NAME } from "../cdp/cdp-session.ts";
import { createWorld } from "../cdp/isolated-worlds.ts";
import type { AriaSnapshotEngine } from "./aria-snapshot.ts";
import {
  type ElementCandidate,
  type ElementTarget,
  isLocatorSpecTarget,
  isRefTarget,
  isSelectorTarget,
} from "./element-target.ts";

const LOOK_MS = 5000;

/** An element of a page, held there until it is released. */
export type LocatedObject = {
  frameId: string;
  sessionId?: string | undefined;
  executionContextId: number;
  objectId: string;
  backendNodeId?: number | undefined;
};

/** The element that a target means; nothing when no frame has one. */
export async function locateObjectInTarget(
  cdp: CdpSession,
  aria: AriaSnapshotEngine,
  target: ElementTarget,
  signal?: AbortSignal,
): Promise<LocatedObject | undefined> {
  if (isRefTarget(target)) return locateRef(cdp, aria, target.ref, signal);
  const pattern = target.frameUrlPattern && new RegExp(target.frameUrlPattern, "i");
  const frames = (await cdp.frames()).filter(({ url }) => !pattern || pattern.test(url));
  const expression = buildLocatorExpression(candidatesOf(target));
  for (const { frameId, sessionId } of frames) {
    const asked = { sessionId, timeoutMs: LOOK_MS, signal };
    try {
      const executionContextId = await getIsolatedContextId(cdp, frameId, sessionId, signal);
      const script = { expression, contextId: executionContextId };
      const { result } = await cdp.send("Runtime.evaluate", script, asked);
      const objectId = result?.subtype === "node" ? result.objectId : undefined;
      if (!objectId) continue;
      const described = await cdp
        .send("DOM.describeNode", { objectId }, asked)
        .catch(() => undefined);
      const backendNodeId = described?.node?.backendNodeId;
      return { frameId, sessionId, executionContextId, objectId, backendNodeId };
    } catch {
      // the frame went away, or its scripts keep it from answering
    }
  }
  return undefined;
}

function candidatesOf(target: ElementTarget): ElementCandidate[] {
  if (isSelectorTarget(target)) return [{ kind: "css", selector: target.selector }];
  return isLocatorSpecTarget(target) ? target.candidates : [];
}

async function locateRef(
  cdp: CdpSession,
  aria: AriaSnapshotEngine,
  ref: string,
  signal: AbortSignal | undefined,
): Promise<LocatedObject | undefined> {
  const found = await aria.resolveRef(ref, { signal });
  const { frameId, sessionId, backendDOMNodeId: backendNodeId } = found;
  const executionContextId = await getIsolatedContextId(cdp, frameId, sessionId, signal);
  const asked = { sessionId, timeoutMs: LOOK_MS, signal };
  const { object } = await cdp.send(
    "DOM.resolveNode",
    { backendNodeId, executionContextId },
    asked,
  );
  const { objectId } = object ?? {};
  if (!objectId) return undefined;
  return { frameId, sessionId, executionContextId, objectId, backendNodeId };
}

export function getIsolatedContextId(
  cdp: CdpSession,
  frameId: string,
  sessionId?: string,
  signal?: AbortSignal,
): Promise<number> {
  const asked = { sessionId, timeoutMs: LOOK_MS, signal };
  return createWorld(cdp.send, frameId, DEFAULT_WORLD_NAME, asked);
}

/** A script that gives a frame's element for the first candidate that matches any, or null. */
export function buildLocatorExpression(candidates: ElementCandidate[]): string {
  return `(${FIND})(${JSON.stringify(candidates)})`;
}

const FIND = String.raw`(candidates) => {
  const pool = [];
  const collect = (root) => {
    // Not by "children": a form gives its field of that name instead.
    for (const element of root.querySelectorAll("*")) {
      pool.push(element);
      if (element.shadowRoot) collect(element.shadowRoot);
    }
  };
  collect(document);

  const plain = (text) => String(text ?? "").replace(/\s+/g, " ").trim();
  const attribute = (element, name) => element.getAttribute(name) ?? "";
  const INPUTS = {
    button: "button", submit: "button", reset: "button", checkbox: "checkbox", radio: "radio",
    search: "searchbox", range: "slider", number: "spinbutton",
  };
  const roleOf = (element) => {
    const own = attribute(element, "role").trim().toLowerCase();
    if (own) return own;
    const tag = element.tagName.toLowerCase();
    if (tag === "button") return "button";
    if (tag === "a" && element.hasAttribute("href")) return "link";
    if (tag === "textarea") return "textbox";
    if (tag === "select") return "combobox";
    if (tag === "input") {
      return INPUTS[(attribute(element, "type") || "text").toLowerCase()] ?? "textbox";
    }
    return element.isContentEditable ? "textbox" : "";
  };
  const nameOf = (element) => {
    const root = element.getRootNode();
    const labelledBy = () =>
      attribute(element, "aria-labelledby")
        .split(/\s+/)
        .map((id) => (id && root.getElementById?.(id)?.textContent.trim()) || "")
        .filter(Boolean)
        .join(" ");
    const label = () =>
      element.id &&
      root.querySelector('label[for="' + CSS.escape(element.id) + '"]')?.textContent.trim();
    return (
      attribute(element, "aria-label").trim() ||
      labelledBy() ||
      label() ||
      attribute(element, "placeholder").trim() ||
      attribute(element, "title").trim() ||
      plain(element.innerText || element.textContent || element.value).slice(0, 200)
    );
  };
  const isSeen = (element) => {
    if (element.matches('input[type="file" i]')) return true;
    const { display, visibility } = getComputedStyle(element);
    const { width, height } = element.getBoundingClientRect();
    return display !== "none" && visibility !== "hidden" && width > 0 && height > 0;
  };
  const fits = (element, selector) => {
    try {
      return element.matches(selector);
    } catch {
      return false;
    }
  };
  const matcher = {
    css({ selector, hasTextPattern }) {
      const text = hasTextPattern && new RegExp(hasTextPattern, "i");
      return (element) =>
        fits(element, selector) &&
        (!text || text.test(plain(element.innerText || element.textContent)));
    },
    role({ role, namePattern }) {
      const name = new RegExp(namePattern, "i");
      return (element) => roleOf(element) === role.toLowerCase() && name.test(nameOf(element));
    },
    placeholder({ pattern }) {
      const text = new RegExp(pattern, "i");
      return (element) =>
        text.test(attribute(element, "placeholder") || attribute(element, "data-placeholder"));
    },
  };
  for (const candidate of candidates) {
    const matches = matcher[candidate.kind]?.(candidate) ?? (() => false);
    let unseen = null;
    for (const element of pool) {
      if (!matches(element)) continue;
      if (isSeen(element)) return element;
      unseen ??= element;
    }
    if (unseen) return unseen;
  }
  return null;
}`;
