/*
 * Offers agents a tool that finds the beats of a sound file. A call resolves its path or asset to
 * a signature, answers from the kept analysis if there is one, and otherwise starts a job and
 * waits for it up to the given time. The analysis belongs to the file alone; what a call asks to
 * see of it is applied afterwards by `beatReport`.
 */
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import type { BeatAnalysis } from "../../core/answers/analysis.ts";
import { say } from "../../studio/tool-schemas/builders.ts";
import type { KitNeeds } from "../kit.ts";
import { cancelSchema, waitMsOf, waitSecSchema } from "../media/job-arguments.ts";
import { soundAtPath, soundOfAsset } from "../media/sound-files.ts";
import { beatReport } from "./beat-report.ts";

const NAME = "detect_beats";

const DESCRIPTION = say(
  "Finds the beats of a song or any sound file, on this computer, free: the tempo (bpm, and the tempo spans when it changes), the beats per bar, and every beat in seconds of the file.",
  "The first beat of each bar is marked downbeat, and beatInBar counts within the bar: use beats for steady cuts and downbeats for bigger changes.",
  "get_beat_grid with a clipId gives the same beats as timeline frames.",
  "It takes a few seconds per minute of sound: a call waits up to waitSec, otherwise it answers running with a jobId for wait_jobs.",
  "Each file is read once; asking again is instant.",
);

/** Tells agents where the beats of a sound are. */
export function beatKit(needs: KitNeeds): LocalTool[] {
  const { beats, jobs } = needs;

  async function sourceOf(args: Record<string, unknown>, ctx: ToolContext) {
    // Blank text counts as not given, and a path wins when both are there.
    const [path, assetId] = [asText(args.path).trim(), asText(args.assetId).trim()];
    if (path) return soundAtPath(needs, ctx, path);
    if (assetId) return soundOfAsset(needs, ctx, assetId, { tellsRemote: true });
    throw new Error("path_needed: pass the path of an audio or video file, or assetId");
  }

  async function call(args: Record<string, unknown>, ctx: ToolContext, signal: AbortSignal) {
    const { sig, path } = await sourceOf(args, ctx);
    // Cancelling comes before the lookup of kept beats and needs only the signature, so the range
    // given with it makes no difference.
    if (args.cancel === true) return jobs.cancel(ctx, NAME, sig);
    const kept = await beats.cached(sig);
    if (kept) return beatReport(kept, args);
    // The key holds the signature without `from`, `to` or `downbeatsOnly`, so calls that want
    // different parts of one sound share a job.
    const job = jobs.start(ctx, {
      kind: NAME,
      key: sig,
      progress: () => beats.progress(sig),
      async run(_report, stop) {
        const analysis = await beats.analyse({ sig, path }, stop);
        // A null analysis means there is no sound at all and fails the job. A sound without a
        // pulse is a result instead, with an empty list of beats and a note in its report.
        if (!analysis) throw new Error("no_sound: this file has no sound to find beats in");
        // The whole analysis travels in the job's result because the waiting call builds its
        // report from it, so the name `analysis` has to match the one read there.
        return { bpm: analysis.bpm, analysis };
      },
      // The row carries just the tempo and points back to the tool, since the list of beats may be
      // long.
      row: ({ bpm }) => ({
        bpm,
        next: "Call detect_beats again with the same path to read the beats.",
      }),
    });
    // Without a receipt the wait has ended before the job did. The call then answers with the
    // job's id, and a later call for the same sound picks up the result.
    const receipt = await jobs.answer(job, waitMsOf(args.waitSec), signal);
    if (receipt) return beatReport(receipt.analysis as BeatAnalysis, args);
    const next = "Still listening; then call detect_beats again with the same path for the beats.";
    return jobs.running(job.id, NAME, next);
  }

  return [
    {
      name: NAME,
      description: DESCRIPTION,
      inputSchema: {
        type: "object",
        properties: {
          path: {
            type: "string",
            description:
              "An audio or video file (absolute, or relative to your working directory).",
          },
          assetId: {
            type: "string",
            description: "A project audio or video asset instead of path.",
          },
          from: { type: "number", minimum: 0, description: "Only beats from this second." },
          to: { type: "number", minimum: 0, description: "Only beats up to this second." },
          downbeatsOnly: { type: "boolean", description: "Only the first beat of each bar." },
          waitSec: waitSecSchema,
          cancel: cancelSchema,
        },
      },
      // A function rather than a value, so availability is looked up whenever it is asked for.
      available: () => beats.available,
      call: async (args, ctx, signal) => receiptContent(await call(asRecord(args), ctx, signal)),
    },
  ];
}
