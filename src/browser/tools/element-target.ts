/** One way to find an element. Patterns are regular expressions that ignore case. */
export type ElementCandidate =
  | { kind: "css"; selector: string; hasTextPattern?: string | undefined }
  | { kind: "role"; role: string; namePattern: string }
  | { kind: "placeholder"; pattern: string };

type InFrames = {
  /** Searches only frames whose address it matches. */
  frameUrlPattern?: string | undefined;
};
export type RefTarget = { ref: string };
export type SelectorTarget = { selector: string } & InFrames;
/** The first candidate that matches anything decides. */
export type ElementLocator = { candidates: ElementCandidate[] } & InFrames;
export type ElementTarget = RefTarget | SelectorTarget | ElementLocator;

/** What no action may touch. */
export type ForbiddenClickRule = {
  selector?: string | undefined;
  role?: string | undefined;
  namePattern?: string | undefined;
  reason?: string | undefined;
};

const has = (target: object, name: string, type: string) =>
  typeof (target as Record<string, unknown>)[name] === type;

export const isRefTarget = (target: object): target is RefTarget => has(target, "ref", "string");
export const isSelectorTarget = (target: object): target is SelectorTarget =>
  has(target, "selector", "string");
export const isLocatorSpecTarget = (target: object): target is ElementLocator =>
  Array.isArray((target as { candidates?: unknown }).candidates);
