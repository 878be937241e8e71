import type { ElementTarget, ForbiddenClickRule } from "./element-target.ts";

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
export type Point = { x: number; y: number };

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
