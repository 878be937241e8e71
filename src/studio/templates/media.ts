/*
 * Renders an image or a video that fills its graphic, with an optional entrance and exit, or a
 * placeholder when there is no usable medium. The slots' values are unknown at run time, so each
 * is checked or looked up before use. The markup's class and the graphic's id form the selector
 * that the motion aims at.
 */
import { t } from "../messages.ts";
import type { RenderedGraphic, Slots } from "./template-registry.ts";
import { escapeAttr, n, round3, str } from "./text-conversions.ts";
import { from, to, type Values } from "./timeline.ts";

type Media = { url?: unknown; type?: unknown } | null | undefined;
type Motion = { enter?: unknown; exit?: unknown; dur?: unknown } | null | undefined;

const FITTED = "position:absolute;inset:0;width:100%;height:100%;object-fit:cover";

/**
 * The keys are unknown so that any slot value can be looked up; one that isn't listed gives no
 * motion.
 */
const MEDIA_ENTER = new Map<unknown, Values>([
  ["fade", { autoAlpha: 0 }],
  ["slide", { autoAlpha: 0, x: -60 }],
  ["rise", { autoAlpha: 0, y: 60 }],
  ["scale", { autoAlpha: 0, scale: 0.8 }],
]);
/**
 * Slide and rise leave the way they were heading: a slide comes from -60 and goes on to 60.
 */
const MEDIA_EXIT = new Map<unknown, Values>([
  ["fade", { autoAlpha: 0 }],
  ["slide", { autoAlpha: 0, x: 60 }],
  ["rise", { autoAlpha: 0, y: -60 }],
  ["scale", { autoAlpha: 0, scale: 0.8 }],
]);

/** A picture or a film that fills the graphic, or an invitation to give it one. */
export function renderMedia(
  slots: Slots,
  id: string,
  startSec = 0,
  durationSec?: number,
): RenderedGraphic {
  const media = slots.media as Media;
  const url = escapeAttr(str(media?.url));
  const isVideo = media?.type === "video";
  if (!url || (media?.type !== "image" && !isVideo)) return placeholder();
  return {
    innerHtml: isVideo
      ? `<video class="hf-media" style="${FITTED}" src="${url}" muted playsinline data-start="${n(startSec)}"></video>`
      : `<img class="hf-media" style="${FITTED}" src="${url}" alt="">`,
    timelineBody: motion(slots.anim as Motion, `#${id} .hf-media`, durationSec).join("\n"),
  };
}

function motion(anim: Motion, target: string, durationSec?: number): string[] {
  // A length that is missing or no finite number becomes 0.5 seconds; others are held between 0.15
  // and 2, so 5 becomes 2.
  const wantedSec = Number.isFinite(anim?.dur) ? (anim?.dur as number) : 0.5;
  const duration = round3(Math.max(0.15, Math.min(wantedSec, 2)));
  const enter = MEDIA_ENTER.get(anim?.enter);
  const exit = MEDIA_EXIT.get(anim?.exit);
  const timeline: string[] = [];
  if (enter) timeline.push(from(target, { ...enter, duration, ease: "power2.out" }, 0));
  // Without a length, or with 0, there is no end to time the exit by, so it is left out.
  if (exit && durationSec) {
    // The exit ends with the graphic: 3 seconds with a motion of 0.5 give a start at 2.5. In a
    // short graphic it waits until the entrance is over.
    const at = Math.max(enter ? duration : 0, durationSec - duration);
    timeline.push(to(target, { ...exit, duration, ease: "power2.in" }, round3(at)));
  }
  return timeline;
}

/** The page around it gives it its style. */
function placeholder(): RenderedGraphic {
  const tip = t("engine.mediaPlaceholderTip"); // it holds markup
  const plus = `<div class="hf-ph-plus">+</div>`;
  const innerHtml = `<div class="hf-ph">${plus}<div class="hf-ph-tip">${tip}</div></div>`;
  return { innerHtml, timelineBody: "" };
}
