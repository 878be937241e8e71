/*
 * Looks through a skill's text for words shaped like tool names and reports those that are in
 * neither the studio's table nor the desktop list below.
 */
import { V3_TOOL_IDS } from "../../studio/tool-table.ts";

const MAX_NAMES = 6;
/**
 * A known verb, an underscore, then letters or underscores up to a word's end, so `add_clip2`
 * isn't matched. `matchAll` throws without the `g` flag.
 */
const TOOL_SHAPED =
  /\b(?:add|set|get|remove|insert|generate|inspect|apply|compose|place|read|list|manage|search|move|split|swap|assemble|mask|denoise|ripple|bake|import|register|prepare|organize|save|finish|request|ask|rough|lip)_[a-z_]+\b/gi;

/** The studio's tools that run on this computer. */
const DESKTOP_TOOL_IDS = new Set([
  "assisted_publish",
  "browser_act",
  "browser_open",
  "browser_read",
  "browser_snapshot",
  "browser_tabs",
  "browser_wait",
  "capture_page",
  "clean_voice",
  "computer_act",
  "computer_observe",
  "computer_pointer",
  "computer_window",
  "download_video",
  "draft_local_skill",
  "export_local_skill",
  "improve_video",
  "inspect_external_skill",
  "install_external_skill",
  "list_publish_accounts",
  "look",
  "manage_external_skills",
  "manage_people",
  "open_page",
  "read_body",
  "read_footage",
  "read_sound",
  "record_screen",
  "render_frames",
  "render_graphic",
  "save_image",
  "search_external_skills",
  "separate_stems",
  "separate_voice",
  "stretch_audio",
  "sync_recordings",
  "watch_cut",
]);

/** What in a skill's text doesn't work here any more: tools that it names and nobody has. */
export function userSkillPortabilityIssues(body: string): string[] {
  // Lowercased because the pattern ignores case and the lists don't; the set drops repeats and
  // keeps the order of first mention.
  const named = new Set(Array.from(body.matchAll(TOOL_SHAPED), ([name]) => name.toLowerCase()));
  const unknown = [...named].filter(
    (name) => !V3_TOOL_IDS.has(name) && !DESKTOP_TOOL_IDS.has(name),
  );
  if (unknown.length === 0) return [];
  // One note for all the names. With eight unknown, the first six are shown and the rest go
  // unmentioned.
  return [`not a current tool: ${unknown.slice(0, MAX_NAMES).join(", ")}`];
}
