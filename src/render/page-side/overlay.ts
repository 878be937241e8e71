/** In an overlay's document: poses it at a time, and tells whether that changed what can be seen. */
import type { OverlayPose } from "../capture/overlay-pose.ts";
import { promised } from "./composition.ts";
import { fontsLoaded } from "./fonts.ts";
import { OwnMotion } from "./own-motion.ts";

type OverlayWindow = {
  __hfPreview?: { seekTimelines?: (t: number) => unknown };
  __hfFlushFrames?: () => unknown;
  __hfOverlayStep?: (pose: OverlayPose) => Promise<boolean>;
  /** Whether the document is one of the editor's. */
  __hfOverlayReady?: Promise<boolean>;
};

const HIDDEN = "data-hf-layer-hide";
/** What they show may change without a trace in the document. */
const LIVELY =
  "canvas, video, iframe, object, embed, input, textarea, select, animate, animateTransform, animateMotion, set";

const page = window as unknown as OverlayWindow;
page.__hfOverlayReady ??= install();

async function install(): Promise<boolean> {
  await fontsLoaded();
  const root = document.getElementById("root");
  const preview = page.__hfPreview;
  if (!root || typeof preview?.seekTimelines !== "function") return false;
  const compositions = [...root.children].filter((child): child is HTMLElement => {
    const id = child.getAttribute("data-composition-id");
    return Boolean(id) && id !== "vid" && !child.hasAttribute("data-hf-visual-clip");
  });

  const motion = new OwnMotion();
  motion.watch();
  const seek = async (t: number) => {
    const posed = preview.seekTimelines?.(t);
    motion.lead(); // all else may take longer than what has just begun
    await promised(posed);
    if (typeof page.__hfFlushFrames === "function") await promised(page.__hfFlushFrames());
  };
  let lastSignature: string | null = null;
  let lastSeekT: number | undefined;
  let isFresh = true;
  const step = async ({ t, blocks, mayStay }: OverlayPose) => {
    const moves = t !== lastSeekT;
    lastSeekT = undefined; // should this fail, the document may show anything
    if (moves) {
      motion.goTo(t);
      await seek(t);
    }
    show(compositions, blocks);
    await fontsLoaded();
    motion.lead();
    const signature = signatureOf(root, compositions);
    const stays = mayStay && signature !== null && signature === lastSignature;
    if (isFresh) {
      // Some pages can be posed only once they have been drawn.
      await nextFrames(2);
      await seek(t);
      await nextFrames(1);
      isFresh = false;
    }
    if (!stays) await nextFrames(1);
    lastSignature = signature;
    lastSeekT = t;
    return !stays;
  };

  // One that the studio no longer waits for may still be at work: it must not pose the next.
  let last: Promise<unknown> = Promise.resolve();
  page.__hfOverlayStep = (pose) => {
    const next = last.then(() => step(pose));
    last = next.catch(() => {});
    return next;
  };
  await nextFrames(2);
  return true;
}

async function nextFrames(count: number) {
  for (let i = 0; i < count; i++) await new Promise(requestAnimationFrame);
}

function show(compositions: HTMLElement[], kept: string[] | null) {
  for (const one of compositions) {
    const isShown = !kept || kept.includes(one.getAttribute("data-composition-id") ?? "");
    if (isShown) one.removeAttribute(HIDDEN);
    else if (one.getAttribute(HIDDEN) !== "1") one.setAttribute(HIDDEN, "1");
  }
}

/** How much the document has loaded: a background that comes late changes nothing in its text. */
let loaded = 0;
const loads = new PerformanceObserver((list) => {
  loaded += list.getEntries().length;
});
loads.observe({ type: "resource" });

/** All that decides how the document looks; null when that can't be told from its text. */
function signatureOf(root: HTMLElement, compositions: HTMLElement[]) {
  if (document.fonts?.status === "loading") return null;
  const styles = Array.from(document.head.querySelectorAll("style"), (one) => one.textContent);
  loaded += loads.takeRecords().length;
  const parts = [
    String(loaded),
    root.className,
    root.style.cssText,
    String(styles.length),
    ...styles,
  ];
  for (const one of compositions) {
    const isInactive = one.getAttribute("data-hf-inactive") === "1";
    if (isInactive || one.style.visibility === "hidden" || one.hasAttribute(HIDDEN)) continue;
    if (isLively(one)) return null;
    parts.push(`${one.getAttribute("data-composition-id")}=${one.outerHTML}`);
  }
  return parts.join("\0");
}

function isLively(composition: HTMLElement): boolean {
  return (
    composition.shadowRoot !== null ||
    composition.querySelector(LIVELY) !== null ||
    [...composition.querySelectorAll("img")].some((picture) => !picture.complete) ||
    composition.getAnimations({ subtree: true }).some(({ playState }) => playState !== "finished")
  );
}
