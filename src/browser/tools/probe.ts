/*
 * Describes and holds the check made on an element before it is clicked or filled. The function is
 * kept as source text because it runs inside the page, with the element as this and the options as
 * its argument, so it can use nothing from this module. It rules out a detached or forbidden
 * element first, then a disabled or uneditable one, and only then looks at the layout. The first
 * failed check decides the status; an element that passes comes back with the point to press.
 */
import type { ForbiddenClickRule } from "./element-target.ts";

/**
 * With the hit test on, the centre counts as reached when the hit element lies in the target or
 * around it, belongs to what is shown in the target's slots, or is in the target's own label
 * outside a link. Open shadow trees are entered to find the innermost hit.
 */
export type ProbeOptions = {
  /**
   * Without this the probe ends early: it neither scrolls, waits nor hit-tests, and returns the
   * middle of the box wherever that lies. With it, an element wholly outside the window is
   * scrolled to the centre first.
   */
  requireVisible: boolean;
  /**
   * Goes by the element's own disabled property or aria-disabled="true".
   */
  requireEnabled: boolean;
  /**
   * Counts inputs of whatever type, textareas, selects, editable content and the roles textbox,
   * searchbox and combobox, unless disabled or read-only. A checkbox passes too, so the caller has
   * to look at inputType.
   */
  requireEditable: boolean;
  /** A pointer at its centre must hit it. */
  requireHitTest: boolean;
  /**
   * The first rule that fits wins and gives the reason. A selector fits the element or an ancestor
   * and is enough alone; otherwise the role must agree and the pattern must fit the name or the
   * text. A role alone suffices only in a rule without a selector. Selectors and patterns that
   * can't be parsed fit nothing. Apart from editable targets, the elements between the hit and the
   * target are checked as well.
   */
  forbidden: ForbiddenClickRule[];
};

/**
 * Apart from the status the fields depend on how far the probe got: a detached element brings
 * nothing else, and only a ready one brings all but the reason.
 */
export type ProbeOutcome = {
  /**
   * The status unstable means that a side of the box changed by more than one pixel between two
   * looks, at most about 45 ms apart when the page isn't busy: from x 100 to 101 passes, to 102
   * doesn't.
   */
  status:
    | "ready"
    | "forbidden"
    | "detached"
    | "disabled"
    | "not_editable"
    | "hidden"
    | "unstable"
    | "obscured";
  /**
   * Given for forbidden and obscured, and for hidden only when no visible piece is left inside the
   * window.
   */
  reason?: string;
  tagName?: string;
  /**
   * Empty for anything but an input; an input without a type attribute is reported as text.
   */
  inputType?: string;
  autocomplete?: string;
  role?: string;
  /**
   * The first that isn't blank of aria-label, placeholder, title, the element's text and its
   * value, with white space collapsed and cut to 200 characters. It is an approximation that
   * doesn't follow aria-labelledby.
   */
  accessibleName?: string;
  textPreview?: string;
  editable?: boolean;
  disabled?: boolean;
  /**
   * True for passwords, for autocomplete values of passwords or payment cards, and for buttons
   * with words of consent on an address that looks like an authorization page. "Continue as Ada"
   * counts under /o/oauth2/auth but not under the root. The probe only reports this; refusing is
   * left to the caller.
   */
  isSensitiveControl?: boolean;
  /**
   * After a visibility check this is the rounded middle of the largest visible piece. A piece from
   * -20 to 100 is cut to 0 to 100, which puts x at 50.
   */
  center?: { x: number; y: number };
  /**
   * The whole box, not cut to the window, in coordinates of the frame's viewport after scrolling.
   * For a checkbox or radio without a size inside a label, it is the box of the nearest ancestor
   * that has one, up to that label.
   */
  rect?: { x: number; y: number; width: number; height: number };
};

/** Says whether an element can and may be acted on now. It is called on the element, in its page. */
export const PROBE_FUNCTION_DECLARATION = String.raw`async function (options) {
  const element = this;
  if (!element?.isConnected) return { status: "detached" };
  const attribute = (name, of = element) => of.getAttribute?.(name) ?? "";
  const firstText = (...texts) =>
    texts.map((text) => String(text ?? "").replace(/\s+/g, " ").trim()).find(Boolean)?.slice(0, 200) ?? "";

  const factsOf = (element) => {
    const tagName = (element.tagName ?? "").toLowerCase();
    const inputType = tagName === "input" ? (attribute("type", element) || "text").toLowerCase() : "";
    const isText = ["input", "textarea"].includes(tagName) || element.isContentEditable === true;
    const ownRole = { button: "button", a: "link" }[tagName] ?? (isText ? "textbox" : "");
    const role = attribute("role", element).toLowerCase() || ownRole;
    const texts = [element.innerText, element.textContent, element.value];
    const labels = ["aria-label", "placeholder", "title"].map((name) => attribute(name, element));
    const accessibleName = firstText(...labels, ...texts);
    return { tagName, inputType, role, accessibleName, textPreview: firstText(...texts), isText };
  };
  const { textPreview, isText, ...facts } = factsOf(element);
  const { tagName, inputType, role, accessibleName } = facts;
  const autocomplete = attribute("autocomplete").trim().toLowerCase();
  const disabled = element.disabled === true || attribute("aria-disabled") === "true";
  const takesText =
    isText || tagName === "select" || ["textbox", "searchbox", "combobox"].includes(role);
  const editable = !disabled && element.readOnly !== true && takesText;

  const isButton = tagName === "button" || role === "button" || inputType === "submit";
  const asksConsent = /\/(oauth2?|consent|o\/oauth2|login\/oauth|connect\/authorize)([/?]|$)/i;
  const consents = /\b(allow|authorize|grant|accept|approve|continue)\b|授权|允许|同意并继续/i;
  const isSensitiveControl =
    inputType === "password" ||
    /^(current-password$|new-password$|cc-)/.test(autocomplete) ||
    (isButton &&
      asksConsent.test(location.pathname + location.search) &&
      consents.test(accessibleName || textPreview));

  const ruleAgainst = (element) => {
    const { role, accessibleName, textPreview } = factsOf(element);
    const hits = (pattern) => {
      try {
        const found = new RegExp(pattern, "i");
        return found.test(accessibleName) || found.test(textPreview);
      } catch {
        return false;
      }
    };
    const isWithin = (selector) => {
      try {
        return element.closest(selector) !== null;
      } catch {
        return false;
      }
    };
    const forbids = ({ selector, role: named, namePattern }) => {
      if (selector && isWithin(selector)) return true;
      if (named && named.toLowerCase() !== role) return false;
      return namePattern ? hits(namePattern) : Boolean(named) && !selector;
    };
    return Array.isArray(options.forbidden) && options.forbidden.find(forbids);
  };
  const refused = ({ reason }) => ({
    status: "forbidden",
    reason: reason || "matched forbiddenClicks rule",
    ...facts,
  });
  const rule = ruleAgainst(element);
  if (rule) return refused(rule);

  if (options.requireEnabled && disabled) return { status: "disabled", ...facts };
  if (options.requireEditable && !editable) return { status: "not_editable", ...facts };

  const isEmpty = ({ width, height }) => width < 1 || height < 1;
  const isChoice = ["checkbox", "radio"].includes(inputType);
  // Sites paint their own boxes for these, under a see-through one or around one without a size.
  const label = isChoice && element.closest("label");
  let shown = element;
  while (label && shown !== label && isEmpty(shown.getBoundingClientRect())) shown = shown.parentElement;
  const boxOf = () => {
    const { x, y, width, height } = shown.getBoundingClientRect();
    return { x, y, width, height };
  };
  const ready = (center, rect) => ({
    status: "ready",
    ...facts,
    autocomplete,
    textPreview,
    editable,
    disabled,
    isSensitiveControl,
    center,
    rect,
  });
  const first = boxOf();
  if (!options.requireVisible) {
    return ready({ x: first.x + first.width / 2, y: first.y + first.height / 2 }, first);
  }

  const { display, visibility, opacity } = getComputedStyle(element);
  const isClear = Number(opacity) === 0 && !isChoice;
  const isUnseen = display === "none" || visibility === "hidden" || isClear;
  if (isUnseen || isEmpty(first)) return { status: "hidden", ...facts };
  const { x, y, width, height } = first;
  if (y + height < 0 || y > innerHeight || x + width < 0 || x > innerWidth) {
    shown.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
  }
  const before = boxOf();
  // A page in the background may get no frames.
  await new Promise((resolve) => {
    setTimeout(resolve, 45);
    requestAnimationFrame(() => requestAnimationFrame(resolve));
  });
  const box = boxOf();
  const hasMoved = Object.keys(box).some((side) => Math.abs(box[side] - before[side]) > 1);
  if (hasMoved) return { status: "unstable", ...facts };
  if (isEmpty(box)) return { status: "hidden", ...facts };
  const clipped = ({ left, top, right, bottom }) => {
    const [x, y] = [Math.max(0, left), Math.max(0, top)];
    return { x, y, width: Math.min(innerWidth, right) - x, height: Math.min(innerHeight, bottom) - y };
  };
  // A link over two lines has a piece in each, and perhaps nothing in the middle of both.
  const pieces = [...shown.getClientRects()].map(clipped).filter((piece) => !isEmpty(piece));
  const [seen] = pieces.sort((a, b) => b.width * b.height - a.width * a.height);
  if (!seen) {
    return { status: "hidden", reason: "element is clipped outside viewport", ...facts };
  }
  const center = { x: Math.round(seen.x + seen.width / 2), y: Math.round(seen.y + seen.height / 2) };
  if (!options.requireHitTest) return ready(center, box);

  let hit = document.elementFromPoint(center.x, center.y);
  for (let inner = hit; inner; ) {
    hit = inner;
    inner = hit.shadowRoot?.elementFromPoint(center.x, center.y);
    if (inner === hit) break;
  }
  const obscured = (reason) => ({ status: "obscured", reason, tagName, accessibleName });
  if (!hit) return obscured("no element hit at center coordinates");
  const liesIn = (node, outer) => {
    for (let at = node; at; at = at.parentNode ?? at.host) if (at === outer) return true;
    return false;
  };
  // What the page has put into a component is shown there, but lies beside it.
  const isSlotted = [...element.querySelectorAll("slot")].some((slot) =>
    slot.assignedElements({ flatten: true }).some((shown) => liesIn(hit, shown)),
  );
  const pressed = hit.closest("label");
  const isLabel =
    (pressed?.control === element || (element.id && pressed?.htmlFor === element.id)) &&
    !hit.closest("a[href]"); // as in "I accept the terms"
  if (liesIn(hit, element)) {
    // A button may lie in the middle of what is pressed. A field only holds text.
    for (let at = hit; at !== element && !editable; at = at.parentNode ?? at.host) {
      const inner = at.tagName && ruleAgainst(at);
      if (inner) return refused(inner);
    }
    return ready(center, box);
  }
  if (liesIn(element, hit) || isSlotted || isLabel) return ready(center, box);
  const named = ["role", "aria-label", "id"].map((name) => attribute(name, hit));
  const blocker = [hit.tagName.toLowerCase(), ...named].filter(Boolean).join("#") || "overlay";
  return obscured("covered by " + blocker);
}`;
