/**
 * Names the general font choices for a title and pairs each, by hand, with its CSS families, or
 * null for none.
 */
export const DISPLAY_TEXT_FONT_IDS = ["preset", "sans", "serif", "mono"] as const;

/** With "preset", a look keeps its own font. */
export const DISPLAY_TEXT_FONT_CSS: ReadonlyMap<unknown, string | null> = new Map([
  ["preset", null],
  ["sans", '"Noto Sans SC","PingFang SC","Microsoft YaHei",system-ui,sans-serif'],
  ["serif", '"Noto Serif SC","Songti SC",STSong,serif'],
  ["mono", '"IBM Plex Mono","Noto Sans SC",ui-monospace,monospace'],
]);
