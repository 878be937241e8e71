/*
 * Declares the two tools an agent can call on recordings, one that looks and listens and one that
 * lines recordings up by sound, and connects them to the code that does the work. Arguments arrive
 * untyped, are made into a record and go on to `readFootage` or `syncRecordings`, whose results
 * return as receipts. The reading tool takes its files one after another and gathers their parts
 * into one answer. Unless a caller passes its own, a single speech reader is made with the tools
 * and serves all their calls.
 */
import { join } from "node:path";
import { asRecord } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool, ToolContent } from "../../agents/tool-server/tool-contract.ts";
import { scoped } from "../../core/log.ts";
import { FEATURE_MODELS } from "../../models/features.ts";
import { folder } from "../../platform/identity.ts";
import { speechProgramPaths } from "../../shell/app-tools.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";
import type { KitNeeds } from "../kit.ts";
import { isMiss, listedSources } from "../media/media-sources.ts";
import { FootageSpeech } from "./footage-speech.ts";
import { type FootageNeeds, readFootage } from "./read-footage.ts";
import { SPEECH_FILES } from "./speech-reading.ts";
import { syncRecordings } from "./sync-recordings.ts";

/**
 * Goes into the schema's `maxItems` and into `listedSources`, so what the agent is told and what
 * is looked up agree.
 */
const MAX_ASSETS = 4;

/**
 * The agent chooses its arguments by this text, so it must change along with the code: the
 * receipt's field names, what `shots:false` skips and the unit of the times are all stated here.
 */
const READ_FOOTAGE = [
  "Looks at the creator's recordings and listens to them, on this computer: nothing is uploaded and nothing is charged, and you look at the pictures yourself.",
  "For each asset or file it gives one sheet of pictures spread across it (left to right, top to bottom; `cells` gives each one's second), where the shots change, the pauses (stretches of near silence, where a talk breathes or a take ends) and how loud it is.",
  "Times are SOURCE seconds (the clock add_clips `source` and insert_clips take).",
  "Pass assetIds or paths.",
  "Use it to find B-roll in long recordings, to see what a clip shows before you place it, or to find where takes start and stop; narrow with from/to and ask for more pictures to look closer.",
  "Finding the shots reads the whole stretch (about a minute per hour of footage); shots:false skips it.",
  "speech:true also says what is said, recognised on this computer, free: `speech` lists { from, to, text } in source seconds, in the language spoken, and is empty when nobody speaks. Only stretches with a voice are recognised, so music and crowd noise give nothing.",
  "The first use of speech downloads its model once (575 MB). After that, recognition takes about 3 to 5 minutes per hour of sound on a Mac with Apple silicon, and up to as long as the sound itself on Windows or an Intel Mac, so read a long recording a few minutes at a time with from/to. Asking again for the same file is instant.",
  "speech is for sorting footage (what is said in each clip, which ones hold a line worth keeping). It is not a transcript: for captions, for editing by words and for anything that needs speakers or word times use the transcript. For the sound alone use read_sound.",
].join(" ");

/**
 * The placing rule at work: with `startsAtSec` 3, the first is marked at 3 and the other at 0;
 * with -2, the first at 0 and the other at 2. Each pair of markers is the same moment in both
 * recordings.
 */
const SYNC_RECORDINGS = [
  "Lines up recordings of one shoot (cameras, a separate sound recorder, a phone) by their sound, on this computer, free.",
  "Pass assetIds or paths: the first one is the clock.",
  "For each other one, `startsAtSec` is where it starts on the first one's source clock (negative: it started earlier), and `match` says how sure the sound match is (clear, weak, or none: no shared sound was found).",
  "When two share over three minutes, `drift` says how far their clocks part between two moments: sync again after as many seconds as it takes to build up past a frame.",
  "Untrimmed clips play in sync when each starts `startsAtSec` after the first; manage_clip_links sync places them (the first at marker max(0, s), the other at max(0, -s)).",
  "A recording that shares no sound with the first can be tried against another one as the first.",
].join(" ");

/**
 * `limits` carries the item counts, which differ: one to four for reading, at least two for lining
 * up.
 */
const texts = (description: string, limits: object) => ({
  type: "array",
  items: { type: "string" },
  ...limits,
  description,
});

const upToFour = { minItems: 1, maxItems: MAX_ASSETS };
/**
 * Spread into `from` and `to`, each of which adds its own description. The schema does not demand
 * that `to` lies after `from`.
 */
const second = { type: "number", minimum: 0 };

/** Shows agents the creator's recordings, and lines them up. */
export function footageTools(
  needs: KitNeeds,
  speech: FootageNeeds["speech"] = speechOf(needs),
): LocalTool[] {
  // Both tools close over the same `needs`. `speech` is made once per call of `footageTools`,
  // which matters because its queue and shared runs live in that object: a reader made for each
  // request would let recognitions run side by side.
  return [
    {
      name: "read_footage",
      description: READ_FOOTAGE,
      inputSchema: {
        type: "object",
        properties: {
          assetIds: texts("Project assets (from get_state or search_assets scope mine).", upToFour),
          paths: texts("Video, audio or image files on this computer.", upToFour),
          from: {
            ...second,
            description: "Start of the stretch to read, source seconds (default the start).",
          },
          to: {
            ...second,
            description: "End of the stretch, source seconds (default the end).",
          },
          pictures: {
            type: "integer",
            minimum: 1,
            maximum: 40,
            description: "Pictures on each sheet (default 16).",
          },
          shots: { type: "boolean", description: "Find where the shots change (default true)." },
          listen: { type: "boolean", description: "Pauses and loudness (default true)." },
          speech: {
            type: "boolean",
            description: "What is said, recognized on this computer (default false).",
          },
        },
      },
      // Offered even while speech can't run, since pictures, shots and loudness don't depend on
      // it; the receipt then carries a `speechError`.
      available: () => true,
      async call(given, ctx, signal) {
        const args = asRecord(given);
        const parts: ToolContent[] = [];
        // Sources are read in turn, so the parts keep the order of the request. An error thrown by
        // one ends the whole call, and the parts gathered so far are not returned.
        for (const source of await listedSources(needs, args, ctx, MAX_ASSETS)) {
          // A source that wasn't found puts its own receipt in its place, and the others are still
          // read.
          if (isMiss(source)) parts.push(...receiptContent(source));
          else {
            // `speech` is added to the kit's needs here, which completes what `FootageNeeds` asks
            // for.
            const read = () => readFootage({ ...needs, speech }, source, args, signal);
            parts.push(...(await readUnchanged([source], read)));
          }
        }
        return parts;
      },
    },
    {
      name: "sync_recordings",
      description: SYNC_RECORDINGS,
      inputSchema: {
        type: "object",
        properties: {
          assetIds: texts(
            "Project video or audio assets (get_state, search_assets scope mine); the first is the clock.",
            { minItems: 2 },
          ),
          paths: texts("Video or audio files on this computer; the first is the clock.", {
            minItems: 2,
          }),
        },
      },
      available: () => true,
      // One receipt covers all recordings, unlike reading, where each source adds its own parts.
      call: async (args, ctx, signal) =>
        receiptContent(await syncRecordings(needs, asRecord(args), ctx, signal)),
    },
  ];
}

/**
 * Builds the real reader from the kit's needs. Nothing is checked or started here, so the tools
 * can be made before the model is on the computer.
 */
function speechOf({ ffmpeg, modelStore, scratch }: KitNeeds) {
  const [id = ""] = FEATURE_MODELS.speech;
  return new FootageSpeech({
    ffmpeg,
    programs: speechProgramPaths,
    // Called again for each check and each recognition, so a finished download counts at once and
    // a removed model is noticed.
    models() {
      if (!modelStore.ready([id])) return null;
      const inPackage = (file: string) => join(modelStore.dir(id), file);
      return { model: inPackage(SPEECH_FILES.model), vad: inPackage(SPEECH_FILES.vad) };
    },
    dir: join(folder("userData"), "speech"),
    // Wrapped because the reader calls `scratch` without arguments, while the kit's version takes
    // two.
    scratch: () => scratch("speech", "speech"),
    log: scoped("speech"),
  });
}
