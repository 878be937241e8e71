/*
 * Describes the tools with which an agent learns what a project holds, and manage_project, which
 * chooses the project or output being edited. The entries are data built at module load; get_state
 * comes first in a session's work, since its clip, track and asset ids are what the other inputs
 * ask for. Two clocks run through the schemas: source seconds, which stay put when the timeline is
 * cut, and timeline frames, which move with it. Each description says which clock its answer uses,
 * and a value from one must not be passed where the other is expected.
 */
import { SCOPE_KINDS } from "../scope-kinds.ts";
import {
  arr,
  bool,
  CHARGE_MARKER,
  enumOf,
  FRAME,
  int,
  num,
  obj,
  say,
  str,
  type ToolSchema,
} from "./builders.ts";

/**
 * The detailed form of inspect_timeline's measure input, which also accepts a plain boolean. Both
 * lists may be left out, and they are capped at four scopes and eight regions. A region has to
 * give x, y, w and h, while its label is optional. The numbers are fractions of the frame and not
 * pixels: w 0.5 and h 0.5 span 960 by 540 pixels of a 1920 by 1080 frame. The 0–1 range is told
 * only in the description, as num() gets no limits here. The scope names come from SCOPE_KINDS, so
 * a kind added there is offered here too.
 */
const MEASURE = obj({
  scopes: arr(enumOf(SCOPE_KINDS), { maxItems: 4 }),
  regions: arr(
    obj({ x: num(), y: num(), w: num(), h: num(), label: str() }, ["x", "y", "w", "h"]),
    {
      maxItems: 8,
      description: "Boxes in 0–1 frame units to average, such as a face or a grey card.",
    },
  ),
});

/**
 * One frame's entry in the labels input of inspect_media. The index ties it to a sample frame, so
 * a "brief" call has to come before the "labels" call that sends these. Four keys are required and
 * has_text and desc may be left out: index 3, content "broll", person "none", safe "left" is a
 * complete entry. A frame with nobody in it therefore still says so with "none" instead of
 * dropping the key.
 */
const MEDIA_LABEL = obj(
  {
    index: int("Frame index from the brief answer."),
    content: enumOf(["talkinghead", "screen", "broll", "slide", "other"]),
    person: enumOf(["left", "center", "right", "none"]),
    safe: enumOf(["left", "right", "top", "bottom", "full", "none"]),
    has_text: bool(),
    desc: str("A short English sentence."),
  },
  ["index", "content", "person", "safe"],
);

/**
 * The keys match the "state" group in tool-table.ts. Frame windows are half-open: fromFrame 30
 * with toFrame 60 means frames 30 to 59. inspect_media keeps the inputs of its modes in one flat
 * object, and only the prefixes in the descriptions, such as "geometry:", say which mode reads
 * which. Some limits are likewise told only in prose, such as 20 segments for search_media and 12
 * for maxFrames. For get_beat_grid, a bpm of 120 with offsetSec 0.5 puts beats at 0.5, 1.0 and 1.5
 * s, and subdivision 2 adds the eighths between them, at 0.75 and 1.25 s.
 */
export const STATE_TOOLS = {
  get_state: {
    description: say(
      "Reads the active output.",
      "Returns the canvas (width, height, fps), durationFrames, the playhead, the account (plan, canGenerate, imageGeneration, videoGeneration: credits and an enabled model per kind, to check before a paid call), lateReceipts (outcomes of calls that timed out and have finished since), every track with its role, order (larger is drawn on top; underTalk marks a lane drawn under the talk) and clips, the asset inventory and the outputs list.",
      "Clips carry frames [start, end), source seconds and only their non-default properties; linked audio is folded into its visual clip as audio {clipId, …}; a caption track is given as one captions object, never as cue clips; a B-roll picture arranged with the speaker shows its layout (inset, presenter, split, split-bottom, dim, backdrop).",
      "Call it once when a task inspects or edits the project, then patch your own model from the mutation deltas of later answers; read again only when a receipt note or an error says that the state is stale.",
      "window narrows the answer to some tracks and a frame range, and adds totalClips for each truncated track.",
    ),
    inputSchema: obj({
      window: obj({
        tracks: arr(str(), { description: "Track ids to include; omit for all." }),
        fromFrame: FRAME("Window start"),
        toFrame: FRAME("Window end (exclusive)"),
      }),
    }),
  },
  get_transcript: {
    description: say(
      `${CHARGE_MARKER} only when a source must first be transcribed; reading an existing transcript is free.`,
      "Reads the spoken words of any speech-bearing asset, clip or track.",
      'granularity "segments" (the default) gives sentence rows with source-second timing: enough for meaning and for remove_words ranges.',
      'granularity "words" gives stable wordIds with startFrame and endFrame, where each word plays on the timeline now, and no source seconds; a word that a cut runs through is marked clipped, with frames for the part that plays.',
      "With segmentIndexes, the words answer also lists the rows' cut words, marked cut and without frames: their ids restore them (insert_clips words, or a wider clip source for a clipped word).",
      "Narrow with clipId, fromFrame/toFrame (the words playing in that window, in timeline order) or segmentIndexes, and page with offset/limit, instead of scanning a whole transcript.",
      "Transcript positions are source seconds and never move when the timeline is cut.",
      "Word ids shift after remove_words: read the words again before the next word cut.",
    ),
    inputSchema: obj({
      granularity: enumOf(
        ["segments", "words"],
        "segments (default) for meaning, words for exact word ids.",
      ),
      assetId: str(
        "Speech-bearing asset; omit for the source the captions follow (the audible source with the most words, such as the narration over muted footage).",
      ),
      clipId: str("Narrow to the source behind this clip."),
      trackId: str(
        "Narrow to one track; for words, the track's speech clip with the most words picks the source.",
      ),
      segmentIndexes: arr(int(), {
        description:
          "Sentence rows by number. With segments, only these rows are returned: read the rest once, then come back for the rows you need. With words, the rows to expand.",
      }),
      fromFrame: FRAME("Words only: window start"),
      toFrame: FRAME("Words only: window end (exclusive)"),
      offset: int("Words only: paging offset."),
      limit: int("Words only: most words per page.", 1),
    }),
  },
  search_media: {
    description: say(
      "Finds a spoken or visual moment inside the current project that you don't already hold: a phrase, topic, object or scene.",
      "Returns source-clock segments (assetId and seconds) that you can pass to add_clips source or remove_words ranges.",
      "Searches project media only: reusable library and stock assets are search_assets.",
      "Reason over a get_transcript answer that you already hold instead of searching it.",
    ),
    inputSchema: obj(
      {
        query: str(
          'Phrase, object, scene or spoken topic, at most 200 characters. Where the project\'s pictures are indexed (coverage pictureFrames above 0), the query is also matched against the frames themselves, so describe something on screen in English: "a red car on a city street", "an orange title card".',
        ),
        scope: enumOf(
          ["all", "narrative"],
          "all: all project media (default); narrative: the sources of the narrative lane only.",
        ),
        clipId: str("Narrow to the source behind this clip."),
        limit: int("Most distinct segments, default 8, at most 20.", 1),
      },
      ["query"],
    ),
  },
  inspect_media: {
    description: say(
      "Looks at media and components, by mode.",
      '"metadata" (the default) gives registered assets or clips with dimensions, duration, transcript coverage, placements, and generationStatus for pending generations.',
      '"component" gives one graphic clip\'s markup and animation.',
      '"generation" gives this project\'s recent generation history; jobs that you started are waited on with wait_jobs.',
      '"geometry" is free and measured on this computer: scene cuts, subject tracks and safe regions, one source per step.',
      '"brief", then "labels", is your own visual analysis: the editor returns sample frames, you label them and submit the labels.',
      "Look yourself at what a source or picture shows: read_footage for footage, the image file for a still; the composed timeline is inspect_timeline.",
    ),
    inputSchema: obj({
      mode: enumOf(["metadata", "component", "generation", "geometry", "brief", "labels"]),
      ids: arr(str(), { description: "Asset ids, or one graphic clip id in component mode." }),
      clipIds: arr(str(), { description: "metadata: clips whose source to inspect." }),
      clipId: str("geometry: analyse the source behind this clip."),
      maxCandidates: int("geometry: cap on the returned ranges.", 1),
      assessAudio: bool("geometry: also assess the quality of the sound."),
      labels: arr(MEDIA_LABEL, { description: "labels: one entry per frame." }),
    }),
  },
  inspect_timeline: {
    description: say(
      "Renders composited timeline pictures and lists the visible clips.",
      "Takes exact frames (1 to 12), a sampled range [fromFrame, toFrame) or, when both are left out, a sequence across the edit; sceneIds limits the sampling to saved scenes.",
      "The optional measure returns per-frame colour, luma, clipping, neutral cast, region averages, palettes and scopes.",
      "Sound is left out.",
    ),
    inputSchema: obj({
      frames: arr(int(), {
        minItems: 1,
        maxItems: 12,
        description: "Exact timeline frames to render.",
      }),
      fromFrame: FRAME("Sampling window start"),
      toFrame: FRAME("Sampling window end (exclusive)"),
      maxFrames: int("Frames to sample in the window, 1 to 12, default 6.", 1),
      sceneIds: arr(str(), { description: "Legacy planned scenes to review." }),
      outline: arr(str(), {
        maxItems: 4,
        description:
          "Cut-out clips (select_objects, cutout) whose kept area is tinted magenta on each frame; the answer gives the share of the frame that it covers.",
      }),
      measure: {
        anyOf: [bool(), MEASURE],
        description:
          "true, or what to measure. Without frames or a window, six frames across the timeline are measured.",
      },
    }),
  },
  get_beat_grid: {
    description: say(
      "Gives the beat times of a music asset (in source seconds) or of a placed clip (mapped to timeline frames), for cutting on beats or downbeats with split_clips and move_clips.",
      "With a BPM, passed here or set with organize_media, the answer is a fixed grid from offsetSec.",
      'Without one, the beats are detected from the sound itself, tempo changes included, with source "detected" and each beat marked with downbeat and beatInBar.',
    ),
    inputSchema: obj({
      assetId: str("Music asset; times in source seconds."),
      clipId: str("Placed music clip; times mapped to timeline frames."),
      bpm: num("Fixed tempo; leave out to use the asset's own (set or detected).", {
        min: 30,
        max: 300,
      }),
      offsetSec: num("With bpm: source-second position of beat zero."),
      startSec: num("Range start: source seconds for assetId, timeline seconds for clipId."),
      endSec: num("Range end, on the same clock as startSec."),
      subdivision: {
        type: "number",
        enum: [1, 2, 4],
        description: "1 = beats, 2 = eighths, 4 = sixteenths.",
      },
      downbeatsOnly: bool("Only the first beat of each bar (detected beats)."),
    }),
  },
  manage_project: {
    description: say(
      "Chooses what is being edited.",
      'scope "project" lists or renames projects: a session always edits its own project, so there is no switching or creating of projects.',
      'scope "output" (the default) lists, creates an empty deliverable, duplicates one (the versioning step: copy, then edit the copy), switches, renames or deletes outputs inside the active project.',
      "Switching returns the new get_state; clip and track ids belong to one output, so never carry them across a switch.",
    ),
    inputSchema: obj(
      {
        scope: enumOf(["project", "output"]),
        action: enumOf(["list", "create", "duplicate", "switch", "rename", "delete"]),
        id: str("Project or output id."),
        position: int("Output position, counted from 1, instead of id.", 1),
        title: str("Title for create, rename and duplicate."),
      },
      ["action"],
    ),
  },
} satisfies Record<string, ToolSchema>;
