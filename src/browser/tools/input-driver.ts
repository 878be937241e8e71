import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { macEdits } from "../../platform/mac-edits.ts";
import type { CdpSession } from "../cdp/cdp-session.ts";
import {
  type ActionableNode,
  type ActionableOptions,
  resolveActionableNode,
} from "./actionability.ts";
import type { AriaSnapshotEngine } from "./aria-snapshot.ts";
import type { ElementTarget, ForbiddenClickRule } from "./element-target.ts";
import { parseKeyChord } from "./keys.ts";
import { type Point, placeInPage } from "./place-in-page.ts";

export type MouseButton = "left" | "right" | "middle";
type Waiting = {
  /** How long to wait until the element can be acted on. */
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
};
type Guarded = Waiting & {
  forbidden?: ForbiddenClickRule[] | undefined;
  /** Refuses passwords, payment cards and consent to a sign-in. */
  blockSensitiveControls?: boolean | undefined;
};
export type ClickOptions = Guarded & {
  button?: MouseButton;
  clickCount?: number;
  modifiers?: number;
};
export type FillOptions = Guarded & { submitWithEnter?: boolean };
export type TypeOptions = Guarded & { delayMs?: number };
export type PressOptions = { modifiers?: number; signal?: AbortSignal | undefined };
export type SelectOptions = Omit<Guarded, "forbidden">;
export type ScrollOptions = {
  target?: ElementTarget;
  deltaX?: number;
  deltaY: number;
  signal?: AbortSignal | undefined;
};

/** Acts on a page as a person's mouse and keyboard would. */
export type TrustedInputDriver = {
  click(target: ElementTarget, options?: ClickOptions): Promise<Point>;
  hover(target: ElementTarget, options?: Waiting): Promise<Point>;
  /** Replaces the element's text. */
  fill(target: ElementTarget, value: string, options?: FillOptions): Promise<void>;
  /** Without a target it types where the focus is. */
  type(target: ElementTarget | null, text: string, options?: TypeOptions): Promise<void>;
  /** Presses a key by its name, with modifiers before it: "Control+Shift+a". */
  press(key: string, options?: PressOptions): Promise<void>;
  /** Gives the values of the options that it selected. */
  selectOption(target: ElementTarget, values: string[], options?: SelectOptions): Promise<string[]>;
  scroll(options: ScrollOptions): Promise<void>;
};

const EVENT_MS = 5000;
const TYPING_PAUSE_MS = 15;
/** Where the wheel turns when no element is meant. */
const SOMEWHERE = { x: 400, y: 300 };
const OUTSIDE = { x: -1, y: -1 };
const LED_MS = 2000;
const NEAR_PX = 3;

/** Fields that take a value as a whole, and no text from the keyboard. */
const WHOLE_VALUES = /^(date|time|datetime-local|month|week|color|range)$/;
const BUTTONS = /^(checkbox|radio|button|submit|reset|image)$/;

const SELECT_ALL = `function () {
  this.focus();
  if (/^(INPUT|TEXTAREA)$/.test(this.tagName) && this.select) this.select();
  else if (this.isContentEditable) getSelection().selectAllChildren(this);
}`;
/** Editors of rich text lose count of lines, and what is typed next would come among the last letters. */
const TO_END = `function () {
  if (this.isContentEditable) getSelection().modify("move", "forward", "documentboundary");
}`;
/** What a page's own script put back, or what takes no keys, such as a date. */
const EMPTY = `function () {
  const kind = { INPUT: HTMLInputElement, TEXTAREA: HTMLTextAreaElement }[this.tagName];
  if (!kind || this.value === "") return;
  Object.getOwnPropertyDescriptor(kind.prototype, "value").set.call(this, "");
  const options = { bubbles: true, inputType: "deleteContentBackward" };
  this.dispatchEvent(new InputEvent("input", options));
}`;
/** Answers whether the field can hold it. */
const SET_WHOLE = `function (value) {
  const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value");
  const before = this.value;
  set.call(this, "");
  const empty = this.value;
  set.call(this, value);
  if (this.value === empty && !["", empty].includes(value)) {
    set.call(this, before);
    return false;
  }
  this.focus();
  this.dispatchEvent(new InputEvent("input", { bubbles: true }));
  return true;
}`;
const FEEL_POINTER = `function () {
  const view = this.ownerDocument.defaultView;
  const feel = ({ clientX, clientY }) => { this.felt = [clientX, clientY] };
  this.felt = null;
  this.stopFeeling = () => view.removeEventListener("mousemove", feel, true);
  view.addEventListener("mousemove", feel, true);
}`;
const FELT = `function () {
  this.stopFeeling();
  return this.felt;
}`;
/** Behind a line that ends as on Windows, editors of rich text lose what is typed next. */
const withPlainLines = (text: string) => text.replace(/\r\n?/g, "\n");
const TELL_CHANGE = `function () { this.dispatchEvent(new Event("change", { bubbles: true })) }`;
const SELECT = `function (wanted) {
  if (this.tagName !== "SELECT") return null;
  const isWanted = ({ value, label, textContent }) =>
    wanted.includes(value) || wanted.includes((label || textContent).trim());
  const found = [...this.options].filter(isWanted);
  if (this.multiple) for (const one of this.options) one.selected = found.includes(one);
  else if (found.length > 0) {
    found.length = 1;
    found[0].selected = true;
  }
  for (const kind of ["input", "change"]) this.dispatchEvent(new Event(kind, { bubbles: true }));
  return found.map(({ value }) => value);
}`;

export function createTrustedInputDriver(
  cdp: CdpSession,
  aria: AriaSnapshotEngine,
): TrustedInputDriver {
  /** Waits for an element, and lets go of it after the work. */
  async function on<T>(
    target: ElementTarget,
    options: ActionableOptions & { blockSensitiveControls?: boolean | undefined },
    work: (node: ActionableNode, center: Point) => Promise<T>,
  ): Promise<T> {
    const node = await resolveActionableNode(cdp, aria, target, options);
    try {
      assertNotSensitive(node, options.blockSensitiveControls === true);
      return await work(node, await placeInPage(cdp, node.frameId, node.center, options.signal));
    } finally {
      await node.release();
    }
  }

  function mouse(event: Protocol.Input.DispatchMouseEventRequest, signal?: AbortSignal) {
    return cdp.send("Input.dispatchMouseEvent", event, { timeoutMs: EVENT_MS, signal });
  }

  /**
   * Other sites' frames get what the browser's last picture has at a point. Just after scrolling that may be
   * another place, and a click would be lost, or meet something else. A move does no harm there.
   */
  async function leadTo(node: ActionableNode, point: Point, signal: AbortSignal | undefined) {
    const isThere = (felt: unknown) =>
      Array.isArray(felt) && Math.hypot(felt[0] - node.center.x, felt[1] - node.center.y) < NEAR_PX;
    for (const end = performance.now() + LED_MS; node.sessionId && performance.now() < end; ) {
      await call(node, FEEL_POINTER, signal);
      await mouse({ ...point, type: "mouseMoved", button: "none", buttons: 0 }, signal);
      if (isThere(await call(node, FELT, signal))) return;
    }
  }

  async function dispatchClickAt(
    node: ActionableNode,
    point: Point,
    { button = "left", clickCount = 1, ...how }: ClickOptions,
  ) {
    const { modifiers = 0, signal } = how;
    await leadTo(node, point, signal);
    const common = { ...point, modifiers };
    // Alone it waits for the next picture, which a hidden page draws once a second. A press hurries it.
    const moved = mouse({ ...common, type: "mouseMoved", button: "none", buttons: 0 }, signal);
    moved.catch(() => {}); // told below, once no button is held
    for (let count = 1; count <= clickCount; count++) {
      const click = { ...common, button, clickCount: count };
      const released = { ...click, type: "mouseReleased", buttons: 0 } as const;
      try {
        await mouse({ ...click, type: "mousePressed", buttons: buttonMask(button) }, signal);
      } catch (error) {
        // Whoever stops here wants no click, and no button that is held for good.
        await mouse({ ...released, ...OUTSIDE }).catch(() => {});
        throw error;
      }
      await mouse(released);
    }
    await moved;
  }

  async function press(chord: string, { modifiers = 0, signal }: PressOptions = {}) {
    const { def, modifiers: own } = parseKeyChord(chord);
    const { key, code, windowsVirtualKeyCode: number, text } = def;
    const held = modifiers | own;
    const event = {
      key,
      ...(code && { code }),
      ...(number && { windowsVirtualKeyCode: number, nativeVirtualKeyCode: number }),
      modifiers: held,
    };
    const commands = process.platform === "darwin" ? macEdits(key.toLowerCase(), held) : [];
    const typed = text === undefined ? {} : { text, unmodifiedText: text };
    const type = text === undefined ? "rawKeyDown" : "keyDown";
    const release = () =>
      cdp.send("Input.dispatchKeyEvent", { type: "keyUp", ...event }, { timeoutMs: EVENT_MS });
    await cdp
      .send(
        "Input.dispatchKeyEvent",
        { type, ...event, ...typed, commands },
        { timeoutMs: EVENT_MS, signal },
      )
      .finally(release); // also when somebody stops in between
  }

  const insert = (text: string, signal?: AbortSignal) =>
    cdp.send("Input.insertText", { text }, { timeoutMs: EVENT_MS, signal });

  /** Types over all that an element holds. */
  async function replaceText(
    node: ActionableNode,
    center: Point,
    value: string,
    signal: AbortSignal | undefined,
  ) {
    const { objectId, sessionId } = node;
    await dispatchClickAt(node, center, { signal });
    const asked = { sessionId, timeoutMs: EVENT_MS, signal };
    await cdp.send("DOM.focus", { objectId }, asked).catch(() => {});
    await call(node, SELECT_ALL, signal);
    await press("Backspace", { signal });
    await call(node, EMPTY, signal).catch(() => {});
    if (value) await insert(value, signal);
    await call(node, TO_END, signal).catch(() => {});
  }

  /** Runs a function on an element, in its page. */
  async function call(
    { objectId, sessionId }: ActionableNode,
    functionDeclaration: string,
    signal: AbortSignal | undefined,
    ...values: unknown[]
  ): Promise<unknown> {
    const asked = {
      objectId,
      functionDeclaration,
      arguments: values.map((value) => ({ value })),
      returnByValue: true,
    };
    const options = { sessionId, timeoutMs: EVENT_MS, signal };
    const answer = await cdp.send("Runtime.callFunctionOn", asked, options);
    const { exception, text } = answer.exceptionDetails ?? {};
    if (answer.exceptionDetails) throw new Error(exception?.description ?? text);
    return answer.result.value;
  }

  return {
    press,

    click: (target, options = {}) =>
      on(target, options, async (node, center) => {
        await dispatchClickAt(node, center, options);
        return center;
      }),

    hover: (target, { timeoutMs, signal } = {}) =>
      on(target, { requireEnabled: false, timeoutMs, signal }, async (_node, center) => {
        await mouse({ ...center, type: "mouseMoved", button: "none", buttons: 0 }, signal);
        return center;
      }),

    fill: (target, value, options = {}) =>
      on(target, { ...options, requireEditable: true }, async (node, center) => {
        const { signal, submitWithEnter = false } = options;
        const { tagName, inputType } = node;
        if (tagName === "select") {
          throw new Error("target element is a <select>: one of its options has to be selected");
        }
        if (BUTTONS.test(inputType)) {
          throw new Error(`target element is of type ${inputType}: it has to be clicked`);
        }
        const isWhole = WHOLE_VALUES.test(inputType);
        const canHold = isWhole
          ? await call(node, SET_WHOLE, signal, value)
          : inputType !== "number" || Number.isFinite(Number(value));
        if (!canHold) throw new Error(`a field of type ${inputType} can't hold "${value}"`);
        if (!isWhole) await replaceText(node, center, withPlainLines(value), signal);
        await call(node, TELL_CHANGE, signal).catch(() => {});
        if (submitWithEnter) await press("Enter", { signal });
      }),

    async type(target, text, options = {}) {
      const { delayMs = TYPING_PAUSE_MS, signal } = options;
      if (target)
        await on(target, options, (node, center) => dispatchClickAt(node, center, { signal }));
      for (const character of withPlainLines(text)) {
        if (signal?.aborted) throw new Error("cancelled: typing aborted");
        if (character === "\n") await press("Enter", { signal });
        else if (character.charCodeAt(0) < 128) await press(character, { signal });
        else await insert(character, signal);
        if (delayMs > 0) await wait(delayMs);
      }
    },

    selectOption: (target, values, options = {}) =>
      on(target, { ...options, requireHitTest: false }, async (node) => {
        const selected = await call(node, SELECT, options.signal, values);
        if (selected === null) throw new Error("target element is not a <select>");
        return Array.isArray(selected) ? selected : [];
      }),

    async scroll({ target, deltaX = 0, deltaY, signal }) {
      const looked = { requireEnabled: false, requireHitTest: false, signal };
      const point = target ? await on(target, looked, async (_node, center) => center) : SOMEWHERE;
      await mouse({ ...point, type: "mouseWheel", deltaX, deltaY }, signal);
    },
  };
}

/** Refuses what only the creator may fill in or agree to. */
export function assertNotSensitive(node: ActionableNode, block: boolean) {
  if (!block || !node.isSensitiveControl) return;
  const refused =
    "automated interaction with password or payment card fields is blocked on signed-in browser tabs";
  throw new Error(`sensitive_control: ${refused}; ask the creator to fill it themselves.`);
}

const buttonMask = (button: MouseButton) => ({ left: 1, right: 2, middle: 4 })[button];
