/*
 * Offers agents a tool that cuts people, main subjects or picked things out of a video or photo. A
 * call first checks that the wishes fit the kind of source, then puts all that shapes the result
 * into one key, under which the job is started, found again or cancelled. The job follows picked
 * things if there are any, cuts, draws a preview and lands the file in the project. If it takes
 * longer than the caller waits, the answer holds a job id and the work goes on.
 */
import { join } from "node:path";
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type {
  LocalTool,
  ToolContent,
  ToolContext,
} from "../../agents/tool-server/tool-contract.ts";
import type { CutOutJob } from "../../models/host/cut-out/cut-out-file.ts";
import { madeName } from "../../models/quality/made-name.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";
import { bool, enumOf, num, obj, say } from "../../studio/tool-schemas/builders.ts";
import type { KitNeeds } from "../kit.ts";
import { cancelSchema, waitMsOf, waitSecSchema } from "../media/job-arguments.ts";
import { isStillThere, landFiles } from "../media/landed-files.ts";
import { pictureOf, sourceProps, spanOf } from "../media/picture-source.ts";
import { cutoutPreview } from "./cut-out-preview.ts";
import { objectsSchema, readObjects, trackJob } from "./picked-things.ts";

const NAME = "cut_out";
const PLACE = "Place it with add_clips by assetId above the original clip.";
/**
 * Added to the receipt for videos with alpha only: a matte has no alpha to lose, and a photo
 * becomes a PNG.
 */
const READ_ALPHA =
  " To read the file in your own ffmpeg, put -c:v libvpx-vp9 before -i to keep the alpha (the built-in VP9 decoder drops it).";

const DESCRIPTION = say(
  "Cuts people or things out of a video or photo into a new file of the project, on this computer, free.",
  "people (default) keeps every person.",
  "subject (photos) keeps the main subjects, whatever they are (a product, an animal).",
  "objects (videos) keeps chosen things, each picked by a box or points at one moment and followed through the video: the same picks as follow_objects; with people:true the people stay too.",
  "output alpha (default): the picture with only what is kept, a WebM (VP9 with alpha; a photo gives a PNG) at the source frame rate, up to 1920 px, no sound.",
  "output matte: an MP4 (a photo: PNG) white where kept, black elsewhere, same size and rate.",
  "The file lands in the project's generated/ as media with an assetId (inProject is its path there).",
  "People take about twice the video's length, objects add about 0.1 s per frame per object.",
  "A call waits up to waitSec, otherwise answers running with a jobId for wait_jobs; asking again for the same cut is instant.",
);

/** Cuts what an agent wants to keep out of footage. */
export function cutOut(needs: KitNeeds): LocalTool {
  const { jobs } = needs;
  const lane = needs.lanes.models;

  async function call(
    args: Record<string, unknown>,
    ctx: ToolContext,
    signal: AbortSignal,
  ): Promise<ToolContent[]> {
    const source = await pictureOf(needs, args, ctx);
    const { path, sig, label } = source;
    const still = source.kind === "image";
    const picks = readObjects(args.objects);
    const subject = args.subject === true;
    const hasPicks = picks.length > 0;
    if (subject && !still) {
      throw new Error(
        "subject_is_for_photos: in a video pick the things to keep with objects (a box or points at one moment)",
      );
    }
    if (hasPicks && still) {
      throw new Error(
        "objects_are_for_videos: in a photo keep the main subjects with subject:true",
      );
    }
    if (hasPicks && !lane.objectAvailable) {
      throw new Error(
        "objects_unavailable: following chosen things is not installed in this copy of the app",
      );
    }
    // People are kept by default only when nothing else is asked for. With subject:true they are
    // not kept unless people:true comes along, and people:false alone leaves nothing, which is
    // refused next.
    const people = typeof args.people === "boolean" ? args.people : !subject && !hasPicks;
    if (!people && !subject && !hasPicks) {
      throw new Error("nothing_kept: keep people, subject or objects");
    }
    // Any value other than "matte" counts as alpha, so a misspelt one doesn't fail.
    const output = args.output === "matte" ? "matte" : "alpha";
    // A photo has no stretch: from and to are ignored, so they can't split one cut into two jobs.
    const [from, to] = still ? [0, 0] : spanOf(args, source);
    const track = hasPicks ? trackJob(sig, picks, from, to) : null;
    // Every choice that changes the picture must be in here. One left out would let a call be
    // answered with the file of a different cut.
    const kept = { people, subject, track: track?.key ?? null, output, from, to };
    const key = `${sig}:${JSON.stringify(kept)}`;
    // Comes before the start, so cancelling can't begin a job. It finds the job by its key and
    // therefore needs the same arguments as the call that started it.
    if (args.cancel === true) return receiptContent(jobs.cancel(ctx, NAME, key));

    const job = jobs.start(ctx, {
      kind: NAME,
      key,
      async run(report, stop) {
        // The folder goes when run ends, by success or failure, so the file must have landed by
        // then.
        await using scratch = await needs.scratch("vision", "made");
        const cut: CutOutJob = {
          path,
          out: join(scratch.path, madeName(label, endOf(output, still), "cutout")),
          still,
          from,
          to,
          people,
          subject,
          objects: track?.key ?? null,
          output,
        };
        const made = await readUnchanged([source], async () => {
          // Following comes first, because the cut names the followed things by track.key alone. A
          // false answer ends the job before any cutting.
          if (track && !(await lane.trackObjects(path, track.key, track.job, stop))) {
            throw new Error(
              "objects_unavailable: the chosen things could not be followed in this video",
            );
          }
          return lane.cutOut(cut, report, stop);
        });
        // A preview is an extra: if drawing it fails, the cut still lands and the receipt goes
        // without one.
        const preview = await cutoutPreview(needs, made, cut, stop).catch(() => null);
        const [landed] = await landFiles(needs, ctx, [made.out]);
        const { width, height, fps, frames, durationSec, emptyFrames } = made;
        // A photo's receipt leaves out frame rate, frames, length and stretch. emptyFrames is told
        // only when there are some.
        return {
          ok: true,
          status: "done",
          ...landed,
          format: formatOf(output, still),
          width,
          height,
          ...(!still && { fps, frames, durationSec, from, to }),
          kept: made.kept,
          ...(emptyFrames > 0 && { emptyFrames }),
          ...(preview && { preview }),
          next: PLACE + (output === "alpha" && !still ? READ_ALPHA : ""),
        };
      },
      // A finished cut answers a repeated call only while its file is still there; otherwise it is
      // made again.
      reuse: (receipt) => isStillThere([receipt]),
    });
    const receipt = await jobs.answer(job, waitMsOf(args.waitSec), signal);
    // No receipt means the wait ended before the job did. The job isn't stopped, and asking again
    // with the same arguments waits for it.
    if (!receipt) {
      const next = "Still cutting out; the file lands in the project by itself when done.";
      return receiptContent(await jobs.running(job.id, NAME, next));
    }
    // The preview leaves the receipt and travels as an image, so its base64 doesn't fill the text
    // that the agent reads.
    const { preview, ...told } = receipt;
    const data = asText(preview);
    return receiptContent(told, data ? [{ type: "image", data, mimeType: "image/jpeg" }] : []);
  }

  return {
    name: NAME,
    description: DESCRIPTION,
    inputSchema: obj({
      ...sourceProps(),
      people: bool("Keep every person (default true unless subject or objects is given)."),
      subject: bool("Photos: keep the main subjects."),
      objects: objectsSchema(),
      output: enumOf(["alpha", "matte"]),
      from: num("Source seconds (default the start, or the clip's).", { min: 0 }),
      to: num("Source seconds (default the end, or the clip's).", { min: 0 }),
      waitSec: waitSecSchema,
      cancel: cancelSchema,
    }),
    // Read from the lane at each question, not once when the tool is made.
    available: () => lane.cutoutAvailable,
    call: (args, ctx, signal) => call(asRecord(args), ctx, signal),
  };
}

/**
 * The ending also decides the container of the file, as it becomes part of the out path. It must
 * agree with what formatOf tells for the same choice.
 */
function endOf(output: CutOutJob["output"], still: boolean): string {
  if (output === "matte") return still ? "-matte.png" : "-matte.mp4";
  return still ? "-cutout.png" : "-cutout.webm";
}

function formatOf(output: CutOutJob["output"], still: boolean): string {
  if (output === "matte") return still ? "png gray" : "mp4 h264 gray, full range";
  return still ? "png rgba" : "webm vp9 with alpha";
}
