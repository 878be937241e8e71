/** What a page that draws itself for a time has on its window, and what it may read there. */
export type CompositionPage = {
  frameAt?: (t: number) => unknown;
  __ready?: unknown;
  __TAVREN_STAGE__?: Record<string, unknown>;
};

export const composition = window as unknown as CompositionPage;

/** The page may have declared it without putting it on its window. */
declare const frameAt: CompositionPage["frameAt"];

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null;

export function isReady(): boolean {
  if (composition.__ready !== true) return false;
  if (typeof frameAt === "function") composition.frameAt ??= frameAt;
  return typeof composition.frameAt === "function";
}

/** Waits for what a page promises. Some libraries' animations pass for promises, kept when they have played. */
export async function promised(given: unknown) {
  if (Object.prototype.toString.call(given) === "[object Promise]") await given;
}

/** Puts values into what the page knows of its stage. */
export function mergeStage(values: Record<string, unknown>) {
  if (!isRecord(composition.__TAVREN_STAGE__)) composition.__TAVREN_STAGE__ = {};
  Object.assign(composition.__TAVREN_STAGE__, values);
}

/** Says what went wrong in the page's own words, if it has any. */
export function errorText(value: unknown, otherwise: string): string {
  if (typeof value === "string") return value;
  try {
    const { message } = (value ?? {}) as { message?: unknown };
    if (typeof message === "string" && message) return message;
    return value === undefined || value === null ? otherwise : String(value);
  } catch {
    return otherwise;
  }
}

export function onPageError(tell: (text: string) => void) {
  addEventListener("error", ({ error, message }) => {
    tell(errorText(error ?? message, "Uncaught error"));
  });
  addEventListener("unhandledrejection", ({ reason }) => {
    tell(errorText(reason, "Unhandled promise rejection"));
  });
}
