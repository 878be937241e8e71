/*
 * Tells agents how to find, register, import, label and prepare media, and how to fetch icons.
 * Each tool is plain data: a description in sentences and a schema for its arguments. Shapes that
 * are larger or used more than once are built first as constants and then placed in the tools'
 * schemas. The object at the end is spread into the table of all studio tools, from which the
 * published form is made; no tool is carried out here.
 */
import { arr, bool, enumOf, int, num, obj, say, str, type ToolSchema } from "./builders.ts";

/**
 * Shared by the identities of register_media and the segments of import_media, so a change here
 * alters what both tools take. All three fields are required: a row without its times, or without
 * its text, does not fit.
 */
const TRANSCRIPT_ROW = obj({ start: num(), end: num(), text: str() }, ["start", "end", "text"]);

/**
 * Only the id is required, so a receipt with few fields can be passed on as it is. A script
 * without times goes in transcriptText, while transcript wants rows with a start and an end. The
 * two beat fields work together: at bpm 120 a beat lasts 60 / 120 = 0.5 s, so with beatOffsetSec
 * 0.25 the beats of the source fall at 0.25, 0.75 and 1.25 s.
 */
const MEDIA_IDENTITY = obj(
  {
    id: str(),
    kind: enumOf(["video", "image", "audio"]),
    url: str(),
    cloudKey: str(),
    localSig: str(),
    label: str(),
    durationSec: num(),
    estimatedDurationSec: num(),
    width: num(),
    height: num(),
    hasAudio: bool(),
    description: str(),
    tags: arr(str()),
    collection: str(),
    bpm: num("Known tempo for beat grids."),
    beatOffsetSec: num("Source-second position of beat zero."),
    transcriptText: str("The exact known script, such as a generate_speech input."),
    transcript: arr(TRANSCRIPT_ROW, { description: "Known transcript rows, in source seconds." }),
  },
  ["id"],
);

/**
 * Repeats the terms of a stock search and adds the one result that was chosen from it. All but
 * intent are required: a payload without assetId is refused. The kinds are fewer than those of
 * search_assets, so "audio" is refused here though a search may ask for it. A new kind of stock
 * has to be added in both places, or its results could be found but not registered.
 */
const STOCK_PAYLOAD = obj(
  {
    intent: enumOf(["entity"]),
    query: str(),
    kind: enumOf(["image", "video", "sticker"]),
    page: int("", 1),
    limit: int("", 1),
    assetId: str(),
  },
  ["query", "kind", "page", "limit", "assetId"],
);

/**
 * What organize_media may change, with nothing that says where the bytes are or how long they run.
 * Only assetId is required, so a row can carry a single new field. The fields it has in common
 * with MEDIA_IDENTITY are declared apart: a change to one shape does not reach the other.
 */
const MEDIA_NOTES = obj(
  {
    assetId: str(),
    label: str(),
    description: str(),
    tags: arr(str()),
    collection: str(),
    bpm: num(),
    beatOffsetSec: num(),
  },
  ["assetId"],
);

/**
 * Keys are the tool names, and their order is the order in which agents get them. A tool added
 * here also needs its row in the tool table, as a test compares the two. Using satisfies checks
 * each entry yet keeps the exact keys for whoever imports them. Some rules stand only in the
 * descriptions: that script and category belong to fonts, for one, is told in words, while the
 * schema of search_assets requires nothing but scope. Whatever carries out a tool cannot count on
 * the schema for those.
 */
export const ASSET_TOOLS = {
  search_assets: {
    description: say(
      "Finds reusable assets in one explicit scope.",
      '"mine" is this project\'s library: what the user added to this project, which get_state already lists.',
      '"official" is music and a short-video sound effects pack, whose results say when each sound fits.',
      '"all" is mine and official together, only for a request across libraries.',
      '"stock" is online media with author and licence: Wikimedia Commons always, Pexels and Pixabay when the server has their keys; the answer names the provider.',
      "Leave out the query to list a scope.",
      "Results carry ids that add_clips and insert_clips take directly: they are registered on placement. Stock results carry an opaque import payload for register_media.",
      "Prefer an existing sound or image of fitting timing before you generate one.",
      "Bytes on this device are never readable from the server: import_media is for those.",
    ),
    inputSchema: obj(
      {
        scope: enumOf(["mine", "official", "all", "stock"]),
        query: str(
          "Name, category, mood or use, at most 200 characters; stock needs a concrete visual query.",
        ),
        kind: enumOf(
          ["all", "image", "video", "audio", "element", "sticker", "font"],
          "sticker is stock only: cut-out graphics on a transparent background. font searches every font instead (scope is still required, with any value): the creator's own (mine), built-in (library), this computer's (computer) and Google Fonts, matched on family name or Chinese label and optionally narrowed by script and category; each hit has its id, scripts and weights.",
        ),
        script: enumOf(
          ["latin", "zh-Hans", "zh-Hant", "ja", "ko"],
          "kind font only: faces that carry this writing system.",
        ),
        category: enumOf(
          ["sans", "serif", "display", "handwriting", "mono"],
          "kind font only: the Google Fonts category.",
        ),
        intent: enumOf(
          ["entity"],
          'Stock only: "entity" searches Wikimedia Commons for the exact named person, company, product or event, bypassing generic lifestyle stock.',
        ),
        page: int("Stock only: result page.", 1),
        limit: int("Most results.", 1),
      },
      ["scope"],
    ),
  },
  register_media: {
    description: say(
      "Registers media identities in the active output without placing them.",
      "assets takes identities from generation receipts or remote addresses: pass their returned fields on unchanged.",
      "stock takes one exact import payload from a stock search: it is copied durably to the cloud library, then registered.",
      "Returns the asset ids that add_clips and insert_clips take.",
      "Never make up a locator by hand.",
    ),
    inputSchema: obj({
      assets: arr(MEDIA_IDENTITY, { description: "Identities to register." }),
      stock: STOCK_PAYLOAD,
    }),
  },
  import_media: {
    description: say(
      "Brings files of this computer into the project.",
      "Call it with no arguments to receive a short-lived import token and the exact base_url, then run the import helper with them and the file paths.",
      "The helper uploads each file to the user's Tavren cloud media library (at once when the same bytes are already there) and registers it in the project, returning registrations that you place with add_clips.",
      "Never upload files any other way; the sig and filename fields belong to the helper's registration call, not to you.",
    ),
    inputSchema: obj({
      sig: str("Helper only: content signature of bytes already staged."),
      filename: str("Helper only."),
      duration_sec: num(),
      width: num(),
      height: num(),
      transcript_segments: arr(TRANSCRIPT_ROW),
    }),
  },
  organize_media: {
    description: say(
      "Updates asset metadata in a batch: label, description, search tags, collection and known tempo (bpm, beatOffsetSec), so that later search_assets and get_beat_grid calls find and use them.",
      "Never touches bytes or placements.",
      "For a project folder in the Tavren desktop application, the label also renames the file and the collection is its folder inside \"media/\": the file is moved there, as in the system's file manager, and the answer lists each file's new path.",
    ),
    inputSchema: obj({ items: arr(MEDIA_NOTES, { minItems: 1 }) }, ["items"]),
  },
  prepare_local_asset: {
    description: say(
      "Prepares one exact, chosen local or registered remote image for component markup.",
      'treatment "person-cutout" removes the background around a real person; "subject-cutout" (on a Mac) lifts out the main subjects of the photo, whatever they are: a product, an object, an animal.',
      "Both run on this device, trim transparent margins and cache a PNG: use the returned url and treatment in a component.",
      "A failure returns the unchanged photo with fallback true and a reason.",
      "The pixels that carry a person's identity are kept as they are, and preparation stays on the device.",
      "When bytes cannot be reached, have them restored rather than replaced by another image.",
    ),
    inputSchema: obj(
      {
        assetId: str("Exact local or registered remote image asset id."),
        treatment: enumOf(
          ["person-cutout", "subject-cutout"],
          "Optional: a transparent real-person image, or the main subjects of any photo; no image generation.",
        ),
      },
      ["assetId"],
    ),
  },
  get_icons: {
    description: say(
      'Fetches inline SVG icons for component markup by name: kind "icon" takes Lucide names in kebab-case, kind "brand" takes Simple Icons names.',
      "An unknown name returns the closest matches: pick one of them, or design without an icon.",
      "Never draw semantic icons by hand, and never use emoji.",
    ),
    inputSchema: obj({ names: arr(str(), { minItems: 1 }), kind: enumOf(["icon", "brand"]) }, [
      "names",
    ]),
  },
} satisfies Record<string, ToolSchema>;
