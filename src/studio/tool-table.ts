/**
 * Lists the studio's tools with the facts that hold for a tool whatever its input: its group,
 * whether it is loaded from the start, whether it can cost credits and who can answer it. The
 * optional flags are either set or absent, never false. From the table comes a set of known ids,
 * and v3ToolCanMutate combines that set with a separate handwritten list of read-only tools. A
 * tool added to the table alone thus counts as one that changes the project until it is also named
 * in that list.
 */
type StudioTool = {
  /** Agents see it as "mcp__tavren_desktop__<id>". */
  id: string;
  /**
   * Sorts tools by subject and says nothing about whether they change the project: manage_project
   * is in "state" and counts as mutating, while list_models is in "generation" and doesn't. This
   * field decides the group, not the row's place in the table; set_confirm_list stands among the
   * component rows but belongs to "session". The union is closed, so a new group has to be added
   * here before a row can use it.
   */
  group: "state" | "assets" | "clips" | "speech" | "components" | "generation" | "session";
  /** Agents have it loaded from the start. */
  upFront?: true;
  /** It can spend the creator's credits. */
  charges?: true;
  /** Who else than the editor page can answer it: the product's site too, or the site alone. */
  answeredBy?: "both" | "site";
};

/** The tools that act on a project in the editor. */
export const V3_TOOLS: readonly StudioTool[] = [
  { id: "get_state", group: "state", upFront: true },
  { id: "get_transcript", group: "state", charges: true },
  { id: "search_media", group: "state" },
  { id: "inspect_media", group: "state" },
  { id: "inspect_timeline", group: "state" },
  { id: "get_beat_grid", group: "state" },
  { id: "manage_project", group: "state", answeredBy: "both" },
  { id: "search_assets", group: "assets", answeredBy: "both" },
  { id: "register_media", group: "assets", answeredBy: "both" },
  { id: "import_media", group: "assets", answeredBy: "both" },
  { id: "organize_media", group: "assets" },
  { id: "prepare_local_asset", group: "assets" },
  { id: "get_icons", group: "assets", answeredBy: "both" },
  { id: "add_clips", group: "clips" },
  { id: "plan_montage", group: "clips" },
  { id: "insert_clips", group: "clips" },
  { id: "move_clips", group: "clips" },
  { id: "remove_clips", group: "clips" },
  { id: "split_clips", group: "clips" },
  { id: "ripple_delete_ranges", group: "clips" },
  { id: "set_clip_properties", group: "clips" },
  { id: "set_clip_color", group: "clips" },
  { id: "set_clip_effects", group: "clips" },
  { id: "select_objects", group: "clips" },
  { id: "swap_clip_media", group: "clips" },
  { id: "set_clip_framing", group: "clips" },
  { id: "apply_layout", group: "clips" },
  { id: "set_keyframes", group: "clips" },
  { id: "manage_tracks", group: "clips" },
  { id: "manage_clip_links", group: "clips" },
  { id: "add_transition", group: "clips" },
  { id: "set_canvas", group: "clips" },
  { id: "rough_cut", group: "speech", charges: true },
  { id: "remove_silence", group: "speech" },
  { id: "remove_words", group: "speech" },
  { id: "mask_words", group: "speech" },
  { id: "denoise_audio", group: "speech" },
  { id: "compose_component", group: "components" },
  { id: "set_look", group: "components" },
  { id: "place_graphics", group: "components" },
  { id: "mount_code_stage", group: "components" },
  { id: "set_confirm_list", group: "session" },
  { id: "apply_component", group: "components" },
  { id: "set_texts", group: "components" },
  { id: "set_captions", group: "components" },
  { id: "read_brand", group: "components" },
  { id: "list_models", group: "generation", answeredBy: "site" },
  { id: "generate_image", group: "generation", charges: true, answeredBy: "both" },
  { id: "generate_video", group: "generation", charges: true, answeredBy: "both" },
  { id: "generate_audio", group: "generation", charges: true, answeredBy: "both" },
  { id: "generate_speech", group: "generation", charges: true, answeredBy: "both" },
  { id: "generate_foley", group: "generation", charges: true },
  { id: "lip_sync", group: "generation", charges: true, answeredBy: "both" },
  { id: "manage_voices", group: "generation", charges: true, answeredBy: "both" },
  { id: "wait_jobs", group: "generation", answeredBy: "both" },
  { id: "list_skills", group: "session" },
  { id: "read_skill", group: "session" },
  { id: "save_user_skill", group: "session", answeredBy: "site" },
  { id: "preview", group: "session" },
  { id: "undo", group: "session" },
  { id: "ask_user", group: "session", upFront: true },
  { id: "save_edit_plan", group: "session" },
  { id: "finish_edit", group: "session" },
];

/**
 * Built from the table so that the two can't drift apart. It holds bare ids: "undo" is in it, but
 * "mcp__tavren_desktop__undo" is not, so strip the prefix before asking. An id outside this set
 * makes v3ToolCanMutate return false, which there means "not one of these tools" as much as
 * "harmless to the project".
 */
export const V3_TOOL_IDS: ReadonlySet<string> = new Set(V3_TOOLS.map(({ id }) => id));

/**
 * Names the exceptions, so forgetting a tool here makes it count as mutating, not as read-only.
 * The entries are plain strings that the compiler doesn't compare with the table, and a misspelt
 * one has the same effect. Keep the space at the end of the first two pieces: without it,
 * "get_beat_grid" and "search_assets" would join into one word and both would count as mutating.
 * Spending credits is a separate matter: get_transcript has charges set and is still listed here.
 */
const V3_READ_ONLY = new Set(
  (
    "get_state get_transcript search_media inspect_media inspect_timeline get_beat_grid " +
    "search_assets get_icons prepare_local_asset list_models wait_jobs list_skills read_skill " +
    "read_brand preview ask_user compose_component save_edit_plan finish_edit"
  ).split(" "),
);

/** Whether a tool can change the project that it works on. */
export const v3ToolCanMutate = (id: string) => V3_TOOL_IDS.has(id) && !V3_READ_ONLY.has(id);

/** Some agents look up most tools only when they need them; a tool with this they have at once. */
export const UP_FRONT_META = { "anthropic/alwaysLoad": true };
