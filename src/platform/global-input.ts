import { logger } from "./log.ts";

/** What the whole computer's pointer and keyboard do. It takes native code, which is not here. */

const log = logger("input");
const said = new Set<string>();

function sayMissing(what: string) {
  if (!said.has(what)) log.info(`${what} is not supported here`);
  said.add(what);
}

/** Where the pointer is on the screen, in points; null where that can't be told. */
export function pointerPosition(): { x: number; y: number } | null {
  sayMissing("the pointer's position");
  return null;
}

/** Keys that are heard whichever application is in front. */
export const globalShortcuts = {
  /** Says whether it is heard from now on. */
  register(_accelerator: string, _pressed: () => void): boolean {
    sayMissing("a shortcut in all applications");
    return false;
  },

  release(_accelerator: string) {},
};
