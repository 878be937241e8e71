import { macEdits } from "../mac-edits.ts";
import { shortCutKey } from "./short-cut-key.ts";

export const isMac = () => navigator.platform.startsWith("Mac");

/** What ends, hides and minimises an application there, wherever the keyboard is in it. */
export const isForMacItself = ({ metaKey, key }: KeyboardEvent) =>
  isMac() && metaKey && /^[qhm]$/.test(key);

/** Where Macs' browsers go at keys. With Alt, arrows go by words there. */
export function macPlaceOf(event: KeyboardEvent) {
  const places = { "[": "back", "]": "forward", r: "reload" } as const;
  const key = event.metaKey && !event.altKey && shortCutKey(event);
  return places[key as keyof typeof places];
}

export function macEditsOf(event: KeyboardEvent): string[] {
  return macEdits(shortCutKey(event), modifiersOf(event));
}

type Modified = Pick<MouseEvent, "altKey" | "ctrlKey" | "metaKey" | "shiftKey">;
export const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: Modified) =>
  (altKey ? 1 : 0) | (ctrlKey ? 2 : 0) | (metaKey ? 4 : 0) | (shiftKey ? 8 : 0);
