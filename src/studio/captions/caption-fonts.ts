import { displayTextFontCss, namedFontCss } from "../fonts/font-families.ts";
import type { CaptionPreset } from "./caption-presets.ts";

const SERIF = "'Noto Serif SC','Songti SC',serif";

/** The fonts to measure a caption with, which a canvas has to know by their names. */
export function captionCanvasFontFamilies(preset: CaptionPreset, font?: string): string {
  const named = namedFontCss(font);
  if (named) return named;
  const isBuiltIn = font === "sans" || font === "serif" || font === "mono";
  const kind = isBuiltIn ? font : preset.font;
  if (kind === "serif") return SERIF;
  if (kind === "mono") return "'IBM Plex Mono',ui-monospace,monospace";
  return "'Noto Sans SC','PingFang SC',sans-serif";
}

/** The fonts to show it in, some of which the page around it chooses. */
export function captionFontCss(preset: CaptionPreset, font?: string): string {
  const chosen = displayTextFontCss(font);
  if (chosen) return chosen;
  if (preset.font === "serif") return SERIF;
  return preset.font === "mono" ? "var(--font-num)" : "var(--font-body)";
}
