import { isForMacItself, isMac, macEditsOf, macPlaceOf, modifiersOf } from "./mac-keys.ts";
import { shortCutKey } from "./short-cut-key.ts";
import { tell, type ViewAct } from "./words.ts";

const STYLE = `
  :host { display: block; overflow: hidden; background: #fff; }
  :host([hidden]) { display: none; }
  div { position: relative; width: 100%; height: 100%; overflow: clip; }
  canvas { display: block; width: 100%; height: 100%; outline: none; }
  textarea { position: absolute; width: 1px; height: 1em; padding: 0; border: 0; outline: none;
    resize: none; white-space: pre; overflow: hidden; opacity: 0; pointer-events: none; }
  button { display: none; position: absolute; inset: 0; width: 100%; border: 0; background: #fffc;
    color: #444; font: 64px system-ui; cursor: pointer; }
  :host([guest-ended="yes"]) button { display: block; }`;

const BUTTONS = ["left", "middle", "right", "back", "forward"] as const;
type Mouse = Extract<ViewAct, { does: "mouse" }>["event"];
/** By the bits of `buttons`. */
const HELD = [
  [1, "left"],
  [2, "right"],
  [4, "middle"],
] as const;
const DOUBLE_CLICK_PX = 5;

/** The menu's own, of every document. */
declare const openEdits: (at: { x: number; y: number }) => void;

/** The pictures of another page in a canvas, which passes on what the user does there. */
export class GuestView {
  readonly element: HTMLElement;
  readonly number: number;
  /** The files that the user has dropped there last. */
  dropped: File[] = [];
  #canvas = document.createElement("canvas");
  /** Has the keyboard: input methods write only where text can stand. */
  #field = document.createElement("textarea");
  #lastDrawn = 0;
  #lastPicture = 0;
  #sizes: ResizeObserver;
  #sight: IntersectionObserver;
  #isInSight = true;
  #isSeen = true;
  #isComposing = false;
  /** The key whose text is about to come. */
  #pressed: KeyboardEvent | undefined;
  /** Where the pointer was pressed last, in the document. */
  #pressedAt = { x: 0, y: 0 };

  constructor(element: HTMLElement, number: number) {
    this.element = element;
    this.number = number;
    const root = element.attachShadow({ mode: "closed" });
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(STYLE);
    root.adoptedStyleSheets = [sheet];
    const frame = document.createElement("div");
    this.#field.ariaLabel = "page";
    this.#field.autocapitalize = "off";
    this.#field.spellcheck = false;
    frame.append(this.#canvas, this.#field, this.#again());
    root.append(frame);
    this.#hearPointer();
    this.#hearKeys();
    this.#hearText();
    this.#hearFiles();
    this.#sizes = new ResizeObserver(() => this.tell({ does: "size", size: this.size }));
    this.#sizes.observe(element);
    this.#sight = new IntersectionObserver((changes) => {
      this.#isInSight = changes.at(-1)?.isIntersecting ?? true;
      this.#tellSeen();
    });
    this.#sight.observe(element);
    document.addEventListener("visibilitychange", this.#tellSeen);
  }

  /** Lies over the last picture of a page that has ended by itself. */
  #again(): HTMLElement {
    const button = document.createElement("button");
    button.textContent = "↻";
    button.addEventListener("click", () => {
      this.focus();
      this.tell({ does: "go", where: "reload" });
    });
    return button;
  }

  get size() {
    const { clientWidth: width, clientHeight: height } = this.element;
    return { width, height };
  }

  focus() {
    this.#field.focus({ preventScroll: true });
  }

  tell(act: ViewAct) {
    tell({ view: this.number, act });
  }

  #tellSeen = () => {
    const isSeen = this.#isInSight && !document.hidden;
    if (isSeen !== this.#isSeen) this.tell({ does: "seen", isSeen });
    this.#isSeen = isSeen;
  };

  end() {
    this.#sizes.disconnect();
    this.#sight.disconnect();
    document.removeEventListener("visibilitychange", this.#tellSeen);
    this.tell({ does: "close" });
  }

  /** Has the pointer look as it would in the page itself. */
  point(cursor: string, tip: string) {
    this.#canvas.style.cursor = cursor;
    this.#canvas.title = tip;
  }

  /** Keys come from a field that can't be written in too, but past input methods. */
  write(composes: boolean) {
    this.#field.readOnly = !composes;
  }

  /** Input methods show their choice of words below the field. */
  place(x: number, y: number) {
    this.#field.style.left = `${x}px`;
    this.#field.style.top = `${y}px`;
  }

  openMenu() {
    openEdits(this.#pressedAt);
  }

  /** Shows a picture, a JPEG in Base64. */
  async draw(picture: string) {
    const number = ++this.#lastPicture;
    const text = atob(picture);
    const bytes = new Uint8Array(text.length);
    for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at);
    const bitmap = await createImageBitmap(new Blob([bytes], { type: "image/jpeg" }));
    if (number < this.#lastDrawn) return bitmap.close();
    this.#lastDrawn = number;
    const canvas = this.#canvas;
    if (canvas.width !== bitmap.width) canvas.width = bitmap.width;
    if (canvas.height !== bitmap.height) canvas.height = bitmap.height;
    canvas.getContext("2d", { alpha: false })?.drawImage(bitmap, 0, 0);
    bitmap.close();
  }

  #hearPointer() {
    const canvas = this.#canvas;
    let clicks = { count: 0, at: 0, x: 0, y: 0 };
    const mouse = (type: "mousePressed" | "mouseReleased" | "mouseMoved", event: PointerEvent) => {
      const { offsetX: x, offsetY: y, buttons, pressure } = event;
      const held = HELD.find(([bit]) => buttons & bit)?.[1] ?? "none";
      const button: Mouse["button"] =
        type === "mouseMoved" ? held : (BUTTONS[event.button] ?? "none");
      const clickCount = type === "mouseMoved" ? 0 : clicks.count;
      const how = { button, buttons, clickCount, force: pressure, modifiers: modifiersOf(event) };
      this.tell({ does: "mouse", event: { type, x, y, ...how } });
    };
    canvas.addEventListener("pointerdown", (event) => {
      const { offsetX: x, offsetY: y, timeStamp: at } = event;
      this.#pressedAt = { x: event.clientX, y: event.clientY };
      const isNear = Math.hypot(x - clicks.x, y - clicks.y) < DOUBLE_CLICK_PX;
      const isAgain = isNear && at - clicks.at < 500;
      clicks = { count: isAgain ? clicks.count + 1 : 1, at, x, y };
      canvas.setPointerCapture(event.pointerId);
      this.place(x, y);
      mouse("mousePressed", event);
    });
    // Else the press would take the keyboard from the field again.
    canvas.addEventListener("mousedown", (event) => {
      event.preventDefault();
      this.focus();
    });
    // The buttons for the way back and forward would lead this document, too.
    canvas.addEventListener("mouseup", (event) => event.preventDefault());
    canvas.addEventListener("pointerup", (event) => mouse("mouseReleased", event));
    canvas.addEventListener("pointermove", (event) => mouse("mouseMoved", event));
    canvas.addEventListener("pointerleave", (event) => {
      const at = { x: -1, y: -1, button: "none", modifiers: modifiersOf(event) } as const;
      this.tell({ does: "mouse", event: { type: "mouseMoved", ...at } });
    });
    canvas.addEventListener("contextmenu", (event) => event.preventDefault());
    const wheel = (event: WheelEvent) => {
      event.preventDefault();
      const { offsetX: x, offsetY: y, deltaX, deltaY } = event;
      const how = { deltaX, deltaY, modifiers: modifiersOf(event) };
      this.tell({ does: "mouse", event: { type: "mouseWheel", x, y, ...how } });
    };
    canvas.addEventListener("wheel", wheel, { passive: false });
  }

  /** They are for the guest, and not for the page around it. */
  #hearFiles() {
    for (const kind of ["dragover", "drop"] as const) {
      this.#canvas.addEventListener(kind, (event) => {
        const { dataTransfer: data, offsetX: x, offsetY: y } = event;
        if (!data?.types.includes("Files")) return;
        event.preventDefault();
        event.stopPropagation();
        data.dropEffect = "copy";
        if (kind === "dragover") return;
        this.dropped = [...data.files];
        this.tell({ does: "drop", x, y, files: this.dropped.length });
      });
    }
  }

  /** The page's own short cuts rest while its guest has the keyboard. */
  #hearKeys() {
    const field = this.#field;
    field.addEventListener("keydown", (event) => {
      if (isForMacItself(event)) return;
      event.stopPropagation();
      this.#pressed = event;
      if (event.isComposing || event.key === "Process" || event.key === "Dead") return;
      const where = placeOf(event);
      if (where) {
        event.preventDefault();
        this.tell({ does: "go", where });
      } else if (!writes(event)) {
        // Behind a Shift that is kept from the field, the sign of an input method would be, too.
        if (event.key !== "Shift") event.preventDefault();
        const text = event.key === "Enter" ? { text: "\r" } : {};
        const type = event.key === "Enter" ? "keyDown" : "rawKeyDown";
        const commands = isMac() ? macEditsOf(event) : [];
        this.tell({ does: "key", event: { type, ...keyOf(event), ...text, commands } });
      }
    });
    field.addEventListener("keypress", (event) => {
      event.stopPropagation();
      event.preventDefault();
      const { key: text } = event;
      const pressed = this.#pressed;
      this.#pressed = undefined;
      if (pressed && writes(pressed)) {
        const key = { ...keyOf(pressed), key: text };
        this.tell({ does: "key", event: { type: "keyDown", ...key, text } });
      } else {
        // Who types fast gets signs such as "？" from an input method before their key.
        this.tell({ does: "insert", text });
      }
    });
    field.addEventListener("keyup", (event) => {
      event.stopPropagation();
      if (event.isComposing || event.key === "Process" || event.key === "Dead") return;
      this.tell({ does: "key", event: { type: "keyUp", ...keyOf(event) } });
    });
  }

  /** What an input method writes, and what else comes without a key. */
  #hearText() {
    const field = this.#field;
    field.addEventListener("compositionstart", () => {
      this.#isComposing = true;
    });
    field.addEventListener("compositionupdate", ({ data }) => {
      this.tell({ does: "compose", text: data });
      // Who corrects a sentence goes back in it. The caret gets there only after this event.
      setTimeout(() => {
        const { value: text, selectionStart: from, selectionEnd: to } = field;
        const selected: [number, number] = [from, to];
        if (this.#isComposing && from < text.length) this.tell({ does: "compose", text, selected });
      });
    });
    field.addEventListener("compositionend", ({ data }) => {
      this.#isComposing = false;
      this.tell(data ? { does: "insert", text: data } : { does: "compose", text: "" });
      field.value = "";
    });
    field.addEventListener("input", (event) => {
      event.stopPropagation();
      if (this.#isComposing) return;
      const { inputType, data } = event as InputEvent;
      if (inputType === "insertText" && data) this.tell({ does: "insert", text: data });
      field.value = "";
    });
  }
}

/** Whether a text follows the key. AltGr counts as Ctrl and Alt. */
function writes(event: KeyboardEvent): boolean {
  const { key, code, altKey, ctrlKey, metaKey } = event;
  // Macs have signs behind Alt. On Windows figures with it make one, which comes as it is let go.
  const isAlts = altKey && !isMac() && !code.startsWith("Numpad");
  const isShortCut = (ctrlKey || metaKey || isAlts) && !event.getModifierState("AltGraph");
  return [...key].length === 1 && !isShortCut;
}

function keyOf(event: KeyboardEvent) {
  const { key, code, keyCode, repeat, location } = event;
  return {
    key,
    code,
    windowsVirtualKeyCode: keyCode,
    nativeVirtualKeyCode: keyCode,
    autoRepeat: repeat,
    location,
    isKeypad: location === KeyboardEvent.DOM_KEY_LOCATION_NUMPAD,
    modifiers: event.getModifierState("AltGraph") ? 0 : modifiersOf(event),
  };
}

/** What browsers do at these keys, and pages don't. */
function placeOf(event: KeyboardEvent) {
  if (isMac()) return macPlaceOf(event);
  const { key, altKey, ctrlKey, shiftKey } = event;
  if (altKey && !ctrlKey && key === "ArrowLeft") return "back";
  if (altKey && !ctrlKey && key === "ArrowRight") return "forward";
  const isReload = key === "F5" || (ctrlKey && !shiftKey && !altKey && shortCutKey(event) === "r");
  return isReload ? "reload" : undefined;
}
