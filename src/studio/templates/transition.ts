/*
 * Lays a single box over the picture and moves or fades it in and out again. The effect picks a
 * pair, a resting look and a timeline, which must agree on where the cover starts. Both reach the
 * box through the same selector under the graphic's id.
 */
import { FILLING, scopedStyle } from "./scoped-style.ts";
import type { RenderedGraphic, Slots } from "./template-registry.ts";
import { str } from "./text-conversions.ts";
import { fromTo, to } from "./timeline.ts";

/**
 * Covers the picture for a moment, during which it may change. Before the timeline is there, the style
 * keeps a moving cover away; the timeline takes that shift back, which it would else add to its own.
 */
export function renderTransition(slots: Slots, id: string): RenderedGraphic {
  const { look, timeline } = cover(str(slots.effect, "wipe"), `#${id} .tr`);
  const style = scopedStyle(id, [[".tr", FILLING, look]]);
  return { innerHtml: `<div class="tr"></div>\n${style}`, timelineBody: timeline.join("\n") };
}

function cover(effect: string, target: string): { look: string; timeline: string[] } {
  switch (effect) {
    // Stops at 0.85, so the picture shines through even at the peak, and is gone after 0.1 + 0.28
    // = 0.38 s.
    case "flash":
      return {
        look: "background:var(--fg);opacity:0",
        timeline: [
          to(target, { opacity: 0.85, duration: 0.1, ease: "power2.in" }, 0),
          to(target, { opacity: 0, duration: 0.28, ease: "power2.out" }, 0.1),
        ],
      };
    // Fully black only at 0.25 s, where the second tween takes over.
    case "fade":
      return {
        look: "background:#000;opacity:0",
        timeline: [
          to(target, { opacity: 1, duration: 0.25, ease: "power1.in" }, 0),
          to(target, { opacity: 0, duration: 0.25, ease: "power1.out" }, 0.25),
        ],
      };
    // Comes in from below, covers everything at 0.24 s and leaves at the top.
    case "slide":
      return {
        look: "background:var(--bg,#0a0a0a);transform:translateY(110%)",
        timeline: [
          fromTo(
            target,
            { yPercent: 110, y: 0 },
            { yPercent: 0, y: 0, duration: 0.24, ease: "power2.in" },
            0,
          ),
          to(target, { yPercent: -110, duration: 0.26, ease: "power2.out" }, 0.24),
        ],
      };
    // Takes "wipe" and every effect without a case of its own, even "constructor".
    default:
      return {
        look: "background:var(--accent);box-shadow:var(--glow);transform:translateX(-110%)",
        timeline: [
          fromTo(
            target,
            { xPercent: -110, x: 0 },
            { xPercent: 0, x: 0, duration: 0.22, ease: "power2.in" },
            0,
          ),
          to(target, { xPercent: 110, duration: 0.24, ease: "power2.out" }, 0.22),
        ],
      };
  }
}
