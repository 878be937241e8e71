/*
 * Offers agents two tools that split sound: one into voice and background, the other into six
 * stems or a mix of some. Both calls take the same path: the arguments are checked, sourceOf finds
 * the sound, and separate gets the service together with two callbacks, write for making the files
 * and tell for wording the receipt. Placing under a clip is optional and travels along as a
 * request that may carry its own refusal.
 */
import { asRecord } from "../../agents/runtimes/loosely.ts";
import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import { STEMS } from "../../core/stems.ts";
import { generatedWav, stemsInto } from "../../models/separations/separated-files.ts";
import { mixStems, stemSuffix } from "../../models/separations/stem-mix.ts";
import { say } from "../../studio/tool-schemas/builders.ts";
import type { KitNeeds } from "../kit.ts";
import { cancelSchema, waitSecSchema } from "../media/job-arguments.ts";
import { soundSourceProps } from "../sound/made-sound.ts";
import { separate } from "./separation-job.ts";
import { sourceOf } from "./sound-source.ts";

/**
 * These sentences become the receipt's next when nothing was placed, so the agent learns that the
 * files still have to be put on the timeline.
 */
const PLACE_ALL = "Place them with add_clips by assetId.";
const PLACE_ONE = "Place it with add_clips by assetId.";
const WAITING =
  "It waits up to waitSec and otherwise answers running with a jobId for wait_jobs; calling again with the same arguments also waits, and nothing is redone. The files land in the project by themselves.";

const SEPARATE_VOICE = say(
  "Splits the sound of a video or audio into two new audio files of the project, on this computer, free: the voice (speech or singing) and the background (music, ambience and effects).",
  "Use it for a dub that keeps the original music and ambience, to keep only the voice (denoise_audio only cleans noise, and thins music too), or for music without vocals.",
  "Pass clipId, assetId or path.",
  "place, with clipId, puts the background under the clip at once and mutes the clip's own sound.",
  "It takes about 6–12 s per minute of sound.",
  WAITING,
  "Each source is separated once: asking again is instant.",
  "Loud music under speech leaves a little of it in the voice.",
  "cancel:true stops it.",
);

/**
 * Tools are named here as plain text, such as separate_voice, and WAITING names wait_jobs.
 * Renaming a tool means changing these texts too, as no type ties them together.
 */
const SEPARATE_STEMS = say(
  "Splits music on this computer, free, into drums, bass, vocals, guitar, piano and other (synths, strings, pads, effects).",
  'keep names the stems of one new file, such as ["bass","guitar","piano","other"]: no drums, no vocals. Without keep you get six files.',
  "place, with clipId and keep, puts that file under the clip and mutes the clip's own sound.",
  "Use it for a bed without its drums or singing under speech, or for one instrument alone. For a voice out of a recording, or a song without vocals, separate_voice is cleaner.",
  "Piano and guitar are the roughest stems.",
  "About 9–14 s per minute of sound.",
  WAITING,
  "Each source is separated once: another keep is instant.",
  "cancel:true stops it.",
);

/** Takes voices out of sounds and songs apart. */
export function separationKit(needs: KitNeeds): LocalTool[] {
  const { voices, stems } = needs.separations;
  return [
    {
      name: "separate_voice",
      description: SEPARATE_VOICE,
      inputSchema: {
        type: "object",
        properties: {
          ...soundSourceProps,
          place: {
            type: "boolean",
            description:
              "With clipId: put the background under the clip and mute the clip's own sound.",
          },
          waitSec: waitSecSchema,
          cancel: cancelSchema,
        },
      },
      // A function, so availability is read whenever it is asked for and not once when the kit is
      // built.
      available: () => voices.available,
      async call(given, ctx, signal) {
        const args = asRecord(given);
        // This runs for a cancel as well, so cancelling also has to name exactly one source.
        const source = await sourceOf(needs, args, ctx);
        // Worked out on every call but handed over only when place is true, and not thrown here. A
        // cancel that still carries place and an assetId therefore gets its answer instead of this
        // error.
        const refusal = source.clip
          ? null
          : "place_needs_clip: place works with clipId, the clip the background goes under";
        return separate(needs, args, ctx, signal, {
          kind: "separate_voice",
          service: voices,
          source,
          placing: args.place === true ? { file: "background", refusal } : undefined,
          // The names given here become the keys of the result, and placing.file must be one of
          // them: "background" is the one that goes under the clip. With the label "Night ride"
          // the files are "Night ride-voice.wav" and "Night ride-background.wav".
          write: (folder, files) =>
            stemsInto(folder, { files }, source.label, ["voice", "background"]),
          tell: ({ voice, background }, placed) => ({
            voice,
            background,
            ...(placed && { placed }),
            next: placed
              ? "The background plays under the clip and the clip's own sound is muted: place the dub on top."
              : PLACE_ALL,
          }),
        });
      },
    },
    {
      name: "separate_stems",
      description: SEPARATE_STEMS,
      inputSchema: {
        type: "object",
        properties: {
          ...soundSourceProps,
          keep: {
            type: "array",
            items: { type: "string", enum: [...STEMS] },
            minItems: 1,
            uniqueItems: true,
            description: "The stems the new file keeps (default: six files, one per stem).",
          },
          place: {
            type: "boolean",
            description:
              "With clipId and keep: put the file under the clip and mute the clip's own sound.",
          },
          waitSec: waitSecSchema,
          cancel: cancelSchema,
        },
      },
      available: () => stems.available,
      async call(given, ctx, signal) {
        const args = asRecord(given);
        // Checked before the source is looked up, so an unknown stem is refused without touching
        // any media.
        const keep = keepOf(args.keep);
        const source = await sourceOf(needs, args, ctx);
        // Placing needs keep too, because without it there are six files and no single one to put
        // under the clip.
        const refusal =
          source.clip && keep
            ? null
            : "place_needs_clip: place works with clipId and keep, the clip the file goes under";
        // keepOf has already put the stems in the order of STEMS, so the variant is the same
        // however the agent sorted them: piano, bass and bass, piano both give "bass+piano".
        return separate(needs, args, ctx, signal, {
          kind: "separate_stems",
          service: stems,
          source,
          variant: keep?.join("+") ?? "",
          placing: args.place === true ? { file: "file", refusal } : undefined,
          async write(folder, files) {
            if (!keep) return stemsInto(folder, { files }, source.label, [...STEMS]);
            const kept = keep.map((stem) => files[stem] ?? "");
            // Only described here: generatedWav gets the function and supplies the path that the
            // mix is written to.
            const mix = (out: string) => mixStems(kept, out);
            return { file: await generatedWav(folder, source.label, stemSuffix(keep), mix) };
          },
          tell(landed, placed) {
            // Without keep, placed plays no part, since such a request carries the refusal above.
            if (!keep) return { stems: landed, next: PLACE_ALL };
            return {
              kept: keep,
              file: landed.file,
              ...(placed && { placed }),
              next: placed
                ? "It plays under the clip and the clip's own sound is muted."
                : PLACE_ONE,
            };
          },
        });
      },
    },
  ];
}

/** The stems that a new file is to have; null for each in a file of its own. */
function keepOf(given: unknown): string[] | null {
  // Some agents send null for an argument they leave out, so both mean six files.
  if (given === undefined || given === null) return null;
  // A bare "bass" is taken as ["bass"], although the schema asks for an array.
  const names = Array.isArray(given) ? given : [given];
  const unknown = names.filter((name) => !STEMS.some((stem) => stem === name));
  // Filtering STEMS instead of the given names fixes the order and drops duplicates: ["piano",
  // "bass", "bass"] becomes ["bass", "piano"].
  if (names.length > 0 && unknown.length === 0) return STEMS.filter((stem) => names.includes(stem));
  const not = unknown.length > 0 ? ` (not ${unknown.join(", ")})` : "";
  throw new Error(`unknown_stem: keep lists stems from ${STEMS.join(", ")}${not}`);
}
