import { pace } from "../pace.ts";
import { tell } from "./words.ts";

/** The user's hands are told of no more often. */
const TELL_EVERY_MS = 1000;

/** Tells when the user works in this document, and when it gets or loses the keyboard. */
export function tellOfUse() {
  const isTime = pace(TELL_EVERY_MS);
  const used = () => {
    if (isTime()) tell({ used: true });
  };
  for (const kind of ["keydown", "pointerdown", "pointermove", "wheel"]) {
    window.addEventListener(kind, used, { capture: true, passive: true });
  }
  if (window !== window.top) return;
  const focusChanged = () => tell({ focused: document.hasFocus() });
  window.addEventListener("focus", focusChanged);
  window.addEventListener("blur", focusChanged);
  if (document.hasFocus()) focusChanged();
}
