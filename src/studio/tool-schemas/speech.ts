/*
 * Describes the five speech-editing tools to the agent that calls them: for each one, prose on
 * when and how to use it and a schema for its input. Nothing here cuts or masks anything; the
 * entries are plain data put together once, when the module loads, with the helpers from
 * builders.ts. The descriptions also carry the order of calls between tools: a transcript read
 * supplies the ranges or word ids, remove_words or mask_words uses them, and after a cut the words
 * must be read again because their ids have shifted.
 */
import {
  arr,
  bool,
  CHARGE_MARKER,
  enumOf,
  ids,
  num,
  obj,
  say,
  str,
  type ToolSchema,
} from "./builders.ts";
import { SOURCE_RANGE } from "./fragments.ts";

/**
 * The keys are the same ids that tool-table.ts lists in its "speech" group, so rename a tool in
 * both places. Defaults stand only in the prose (0.4, 0.15, 0.35 and 0.6), while limits go to num
 * as min and max. The pause limits 0.25 to 3 are written in both, so change them together. By the
 * wording of remove_silence, a pause of 1 s at the defaults keeps 0.15 s beside the speech on
 * either side and loses 0.7 s. The closing satisfies checks each entry against ToolSchema yet
 * keeps the exact keys in the type.
 */
export const SPEECH_TOOLS = {
  rough_cut: {
    description: say(
      `${CHARGE_MARKER} for transcription and the repeat check.`,
      "Makes a first pass over a raw talking-head recording in one call.",
      "The steps: transcribe; trim pauses at the brand's pacing; clean up the speech (cut repeated takes, false starts and filler sounds, and mask sensitive words with a beep in the sound and \"**\" in the captions); captions in the brand's caption style; voice denoising; the brand's logo and loudness.",
      'Without steps it runs what the project\'s editing skills and brand switch on; with steps it runs exactly those: ["cleanup"] cleans the speech again, ["loudness"] brings the mix to the brand\'s level, or to −16 LUFS without a brand.',
      "The answer gives each step's result, the repeats left in because they were unclear, and the steps that failed or were stopped: finish those by calling again with the pending steps.",
      "Each step can also be done with remove_words, remove_silence, set_captions and denoise_audio.",
    ),
    inputSchema: obj({
      steps: arr(
        enumOf(["transcribe", "pauses", "cleanup", "captions", "denoise", "logo", "loudness"]),
        { description: "Run only these steps." },
      ),
      pauses: enumOf(
        ["tight", "moderate", "natural"],
        'Pause trimming: "tight" keeps about 0.1 s of air, "moderate" about 0.15 s, "natural" cuts only long pauses; default the brand\'s habit, else "moderate".',
      ),
    }),
  },
  remove_silence: {
    description: say(
      "Removes dead air from the narration by analysing the actual sound, with no transcript needed.",
      "Run it first when you tighten pacing; after rough_cut, which already trims pauses, only for tighter pacing than it left.",
      "minimumPauseSec (0.25 to 3, default 0.4) is the shortest pause treated as dead air; speechPaddingSec (0 to 0.5, default 0.15) stays on each edge next to speech.",
      "The quiet at a clip edge that you chose inside the recording stays: it is that cut's breath, and to tighten it you retrim the clip.",
      "Overlays, captions and later material are laid again.",
    ),
    inputSchema: obj({
      minimumPauseSec: num(undefined, { min: 0.25, max: 3 }),
      speechPaddingSec: num(undefined, { min: 0, max: 0.5 }),
      assetId: str("Which narration video on the story track; default the first."),
    }),
  },
  remove_words: {
    description: say(
      "Cuts spoken content by the transcript, all cuts in one call.",
      "ranges are source-second spans from get_transcript segments: whole ideas, retakes, dead passages. wordIds are exact words from get_transcript words.",
      "keepGapSec leaves that much breathing room at each seam (default 0.35).",
      "The tool converts to the timeline, cuts the footage, and lays overlays and captions again.",
      "Word ids and positions shift afterwards: read the transcript again before another cut.",
      "Never place spoken content by frames: this is the editing surface for speech.",
    ),
    inputSchema: obj({
      ranges: arr(SOURCE_RANGE, { description: "Source-second spans to remove." }),
      assetId: str(
        "The transcript that the ranges belong to; default the story spine, else the lane that speaks most (narration audio). Word ids carry their own asset.",
      ),
      wordIds: arr(str(), { description: "Exact words to remove." }),
      keepGapSec: num("Breathing room kept at each seam.", { min: 0, max: 2 }),
    }),
  },
  mask_words: {
    description: say(
      "Masks exact spoken words without cutting them.",
      'audio replaces their sound with a censor beep (the default, which is what a request for "消音" or a bleep means here) or with silence (only when silence is asked for).',
      'caption swaps their caption text (default "**") while the transcript and its timing stay the spoken words.',
      '"original" restores either side.',
      "Use it for words that the user wants bleeped or starred out: there is no word list here, and the user, or you when asked, decides which words.",
      "Cutting words out is remove_words.",
    ),
    inputSchema: obj(
      {
        wordIds: ids("Exact words to mask."),
        audio: enumOf(
          ["beep", "mute", "original"],
          '"beep" (a beep tone, the default) or "mute" (silence); "original" restores the sound.',
        ),
        caption: str(
          'Caption text shown instead of the words, or "original" to show the spoken words again.',
        ),
      },
      ["wordIds"],
    ),
  },
  denoise_audio: {
    description: say(
      "Bakes a speech-denoising pass on the story spine's own recording with an on-device model, running in the background.",
      "It is one pass for the whole output, not per clip, and not for a narration on an audio lane (generated speech or imported sound).",
      "It keeps speech and also thins music and ambience in that recording.",
      "strength is the dry/wet blend from 0 to 1 (default 0.6; lower it if the voice sounds thin); off true removes the pass.",
      "Re-tuning is fast, since the inference is cached per source.",
    ),
    inputSchema: obj({ strength: num(undefined, { min: 0, max: 1 }), off: bool() }),
  },
} satisfies Record<string, ToolSchema>;
