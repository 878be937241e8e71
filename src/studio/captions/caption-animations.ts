import type { CaptionPreset } from "./caption-presets.ts";

type CaptionAnimation = {
  id: string;
  /** For agents. */
  hint: string;
  /** The key of its display name. */
  name: string;
  /** How each line comes in. */
  motion?: "fade" | "rise" | "pop" | "slide" | "blur" | "typewriter";
  /** What a word does while it is spoken. */
  wordMotion?: "pulse" | "bounce" | "glow";
  emphasis?: string;
  deco?: "underline" | "highlight";
  decoColor?: string;
};

/** A preset, or one that an animation was applied to. */
export type CaptionLook = CaptionPreset & Pick<CaptionAnimation, "motion" | "wordMotion">;

export const CAPTION_ANIMATIONS: readonly CaptionAnimation[] = [
  { id: "none", hint: "static", name: "engine.captionMotionNone" },
  { id: "fade", hint: "whole caption fades in", name: "engine.captionFade", motion: "fade" },
  { id: "rise", hint: "rises in", name: "engine.captionRise", motion: "rise" },
  { id: "pop", hint: "pops in", name: "engine.captionPop", motion: "pop" },
  { id: "slide", hint: "slides in from the left", name: "engine.captionSlide", motion: "slide" },
  { id: "blur", hint: "unblurs in", name: "engine.captionBlur", motion: "blur" },
  {
    id: "typewriter",
    hint: "words appear as spoken",
    name: "engine.captionTypewriter",
    motion: "typewriter",
  },
  {
    id: "karaoke",
    hint: "spoken word changes color",
    name: "engine.captionKaraoke",
    emphasis: "#ffe34f",
  },
  {
    id: "underline",
    hint: "underline follows the spoken word",
    name: "engine.captionUnderline",
    deco: "underline",
    decoColor: "#ffe34f",
  },
  {
    id: "marker",
    hint: "marker box behind the spoken word",
    name: "engine.captionMarker",
    deco: "highlight",
    decoColor: "#7040b8",
  },
  {
    id: "pulse",
    hint: "spoken word pulses",
    name: "engine.captionPulse",
    motion: "pop",
    wordMotion: "pulse",
    emphasis: "#ffe34f",
  },
  {
    id: "bounce",
    hint: "spoken word bounces",
    name: "engine.captionBounce",
    motion: "rise",
    wordMotion: "bounce",
    emphasis: "#5affb6",
  },
  {
    id: "glow",
    hint: "spoken word glows",
    name: "engine.captionGlow",
    wordMotion: "glow",
    emphasis: "#72d7ff",
  },
];

export const CAPTION_ANIMATION_IDS: readonly string[] = CAPTION_ANIMATIONS.map(({ id }) => id);

/** The width of a caption that has none of its own, in percent of the canvas. */
export const DEFAULT_CAPTION_WIDTH_PCT = 56;
/** Of marked words, when neither the caption nor its look gives a colour. */
export const DEFAULT_HIGHLIGHT = "#ffe34f";

export function isCaptionAnimation(value: unknown): value is string {
  return (CAPTION_ANIMATION_IDS as readonly unknown[]).includes(value);
}

/** Any animation takes the place of what a look itself does to the spoken word. */
export function animatedCaptionPreset(look: CaptionLook, animationId: unknown): CaptionLook {
  const animation = CAPTION_ANIMATIONS.find(({ id }) => id === animationId);
  if (!animation) return look;
  const { motion, wordMotion, emphasis, deco, decoColor } = animation;
  const mode = wordMotion || emphasis || deco ? "emphasis" : "line";
  return {
    ...look,
    mode,
    motion,
    wordMotion,
    deco,
    decoColor,
    emphasis: emphasis ?? (mode === "line" ? look.emphasis : undefined),
  };
}
