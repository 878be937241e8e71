/*
 * Offers a tool that renders a new film with portrait effects, or a film of its depth. A call
 * finds the source, settles the effects and the span, and makes a key from them, under which the
 * work is started or cancelled. The job renders into a scratch folder, lands the file in the
 * project and builds the receipt. The call itself waits for that receipt only for a while, then
 * answers that the job is running.
 */
import { join } from "node:path";
import { asRecord } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { madeName } from "../../models/quality/made-name.ts";
import { probeFile } from "../../models/runtime/films/probe-file.ts";
import {
  describePortrait,
  normalizePortrait,
  portraitWantsFace,
} from "../../models/runtime/portrait/look.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";
import { enumOf, num, obj, say } from "../../studio/tool-schemas/builders.ts";
import type { KitNeeds } from "../kit.ts";
import { cancelSchema, waitMsOf, waitSecSchema } from "../media/job-arguments.ts";
import { isStillThere, landFiles } from "../media/landed-files.ts";
import { pictureOf, sourceProps, spanOf } from "../media/picture-source.ts";
import { refuseTransparent } from "./refuse-transparent.ts";

/**
 * Also the kind of the jobs, so starting, cancelling and reporting must all use this same name.
 */
const NAME = "portrait_video";
const SHARE = { min: 0, max: 1 };

const DESCRIPTION = say(
  "Applies portrait effects to a video file, on this computer, free: blur (background blur by depth; the people stay sharp), smooth (skin smoothing that keeps pores and shading), blemish (lightens small dark spots; stubble too), each 0–1.",
  "Never apply them unless the creator asks.",
  "output video (default): a new MP4 (H.264, the source sound kept) up to 1920 px at the source frame rate.",
  "output depth: an MP4 of the depth, white near and black far, for depth-aware layouts (text or graphics between the person and the background, parallax).",
  "The file lands in the project's generated/ as media with an assetId (inProject is its path there); on the timeline prefer set_clip_properties portrait, which stays editable.",
  "About 0.5 s of work per 1080p frame (a 20 s clip ≈ 5 min), depth alone about 0.1 s.",
  "A call waits up to waitSec, otherwise answers running with a jobId for wait_jobs.",
);

/** Makes copies of films with portrait effects, or of their depth. */
export function portraitVideo(needs: KitNeeds): LocalTool {
  const { jobs } = needs;
  const lane = needs.lanes.models;

  async function call(args: Record<string, unknown>, ctx: ToolContext, signal: AbortSignal) {
    const source = await pictureOf(needs, args, ctx);
    const { path, sig, label } = source;
    if (source.kind === "image") throw new Error("video_only: portrait effects work on a video");
    // Anything but "depth" means video.
    const output = args.output === "depth" ? "depth" : "video";
    const look = normalizePortrait(args) ?? {};
    // An empty look is refused for video, since the copy would have no effect in it. Depth needs
    // none.
    const isOn = Object.keys(look).length > 0;
    if (output === "video" && !isOn) {
      throw new Error(
        "nothing_to_do: give at least one of blur, smooth, blemish above 0, or output depth",
      );
    }
    const [from, to] = spanOf(args, source);
    // Holds all that changes the resulting file: the same source with blur 0.3 and with blur 0.6
    // are two jobs. An option that alters the result must be added here, or a call could be given
    // the file of another.
    const key = `${sig}:${JSON.stringify({ look, output, from, to })}`;
    // The work to cancel is found by its key, so a cancelling call has to repeat the source,
    // effects, output and span of the call that began it. It also passes the checks above first.
    if (args.cancel === true) return jobs.cancel(ctx, NAME, key);

    const job = jobs.start(ctx, {
      kind: NAME,
      key,
      async run(report, stop) {
        // The folder is disposed of when `run` ends, also by an error, so the film has to be
        // landed before the return.
        await using scratch = await needs.scratch("vision", "made");
        // Only the words about sound in the receipt rest on these facts, so a failed probe doesn't
        // end the job.
        const facts = await probeFile(needs.ffprobe(), path, stop).catch(() => null);
        // A depth film doesn't show the picture itself, so a source that can be seen through is
        // refused for video alone.
        if (output === "video") await refuseTransparent(needs, path, stop);
        const end = output === "depth" ? "-depth.mp4" : "-portrait.mp4";
        const out = join(scratch.path, madeName(label, end, "cutout"));
        const made = await readUnchanged([source], () =>
          lane.portraitFile({ path, out, from, to, output, look }, report, stop),
        );
        const [landed] = await landFiles(needs, ctx, [made.out]);
        const { width, height, fps, frames, durationSec, facesSeen } = made;
        // With 100 frames and faces in 80, skin work missed 20, and the receipt says so. Blur
        // alone needs no face and gets no note.
        const lacksFaces = output === "video" && portraitWantsFace(look) && facesSeen < frames;
        return {
          ok: true,
          status: "done",
          ...landed,
          format: formatOf(output, facts?.hasAudio === true),
          ...(output === "video" && { effects: describePortrait(look) }),
          width,
          height,
          fps,
          frames,
          durationSec,
          from,
          to,
          ...(lacksFaces && {
            facesSeen,
            note: "skin work needs a face in the frame; frames without one only got the background blur",
          }),
        };
      },
      // An earlier receipt is judged by whether its file is still there.
      reuse: (receipt) => isStillThere([receipt]),
    });
    // Used when the wait ends without an answer from the job, which goes on by itself.
    const next = "Still working; the file lands in the project by itself when done.";
    return (
      (await jobs.answer(job, waitMsOf(args.waitSec), signal)) ??
      (await jobs.running(job.id, NAME, next))
    );
  }

  return {
    name: NAME,
    description: DESCRIPTION,
    inputSchema: obj({
      ...sourceProps(),
      blur: num("0.3 soft, 0.6 portrait mode, 1 strong.", SHARE),
      smooth: num("0.3–0.5 natural, 1 pronounced.", SHARE),
      blemish: num(undefined, SHARE),
      output: enumOf(["video", "depth"]),
      from: num("Source seconds (default the start, or the clip's).", { min: 0 }),
      to: num("Source seconds (default the end, or the clip's).", { min: 0 }),
      waitSec: waitSecSchema,
      cancel: cancelSchema,
    }),
    // A function, so that the lane is asked each time and not just when the tool is made.
    available: () => lane.portraitAvailable,
    call: async (args, ctx, signal) => receiptContent(await call(asRecord(args), ctx, signal)),
  };
}

/**
 * The sound matters for video only; depth is described the same with or without it.
 */
function formatOf(output: "video" | "depth", hasSound: boolean): string {
  if (output === "depth") return "mp4 h264 gray, full range, white near";
  return hasSound ? "mp4 h264 with the source sound" : "mp4 h264, no sound (the source has none)";
}
