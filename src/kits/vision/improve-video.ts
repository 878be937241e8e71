/*
 * Offers agents a tool that makes a better copy of a film and, if asked, puts it into the clip it
 * came from. A call is checked, its source found and probed, and its range and settings worked
 * out; these form the key under which a job is started or an earlier one found again. The job
 * works in a scratch folder, lands the result in the project and only then tries the swap. Swaps
 * have a second kind of key, made of the clip and the arguments, because a finished swap changes
 * what the clip plays.
 */
import { join } from "node:path";
import { asRecord } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import {
  OP_OF,
  QUALITY_MODES,
  qualityName,
  qualitySettings,
} from "../../models/quality/quality-settings.ts";
import { probeFile } from "../../models/runtime/films/probe-file.ts";
import { MAX_UPSCALE_SIZE } from "../../models/runtime/quality/limits.ts";
import type { KitNeeds } from "../kit.ts";
import { versionOf } from "../media/file-version.ts";
import { isStillThere, landFiles } from "../media/landed-files.ts";
import type { JobReceipt } from "../media/local-job-runner.ts";
import { clipNow, oneSource } from "../media/media-sources.ts";
import { spanOf } from "../media/picture-source.ts";
import { IMPROVE_VIDEO } from "./improve-video-schema.ts";
import { refuseTransparent } from "./refuse-transparent.ts";
import { swapInto } from "./swap-clip.ts";

const NAME = "improve_video";
const LEAST_SPAN_SEC = 0.05;
const RUNNING = "Still working; the file lands in the project by itself when done.";
const SWAPPED = "The clip plays the new file now.";
const CHANGED = "The clip was changed meanwhile, so it keeps what it plays.";
const NOT_PLACED =
  "Swap it into a clip with swap_clip_media (then set_clip_properties source [0, durationSec]), or place it with add_clips by assetId.";

/** Makes better copies of films for agents: cleaner, larger, slower or with more frames. */
export function qualityKit(needs: KitNeeds): LocalTool[] {
  const { jobs, editors } = needs;
  const lane = needs.lanes.video;
  // These are functions so that the lane is asked at each call, not once when the kit is made.
  // Slower films and higher frame rates both depend on interpolation.
  const isOffered = {
    denoise: () => lane.videoDenoiseAvailable,
    upscale: () => lane.upscaleAvailable,
    slow_motion: () => lane.interpolateAvailable,
    frame_rate: () => lane.interpolateAvailable,
  };

  async function call(args: Record<string, unknown>, ctx: ToolContext, signal: AbortSignal) {
    const mode = QUALITY_MODES.find((one) => one === args.mode);
    if (!mode) throw new Error(`mode_needed: mode is one of ${QUALITY_MODES.join(", ")}`);
    if (!isOffered[mode]()) {
      throw new Error(`unavailable: ${mode} is not available on this computer`);
    }
    const source = await oneSource(needs, args, ctx);
    const { path, clip } = source;
    if (source.kind !== "video") throw new Error("not_video: pass a video");
    const target = args.swap === true ? clip : undefined;
    if (args.swap === true && !target) {
      throw new Error("swap_needs_clip: swap works with clipId, the clip that takes the new file");
    }
    // The wait and the cancel flag are left out of the swap's key, so that a call that waits
    // longer or cancels still means the same job. The clip goes in by its own id, and sorting
    // makes the order of the arguments irrelevant.
    const { waitSec: _wait, clipId: _clip, cancel, ...wanted } = args;
    let playing = target?.assetId;
    // The same call again doesn't mean the film that it has put into the clip, unless that has gone from there.
    const swap = target && {
      kind: NAME,
      key: JSON.stringify([target.id, Object.entries(wanted).sort()]),
      // Reads "playing" when it is called, not when it is made, so the later look at the clip
      // counts too.
      reuse: ({ swapped }: JobReceipt) => playing === asRecord(swapped).assetId,
    };
    if (swap && cancel === true) return jobs.cancel(ctx, NAME, swap.key);
    // Has to come before the film is probed. After a swap the clip plays the new file, so a key
    // made from its present source would differ, and repeating the call would slow down the slowed
    // film once more.
    const before = swap && jobs.find(ctx, swap);
    if (before) return jobs.reply(before, args, signal, NAME, RUNNING);

    // A failed probe, a file without a picture and a length that isn't above zero all end in the
    // same error; the negated comparison also catches NaN.
    const facts = await probeFile(needs.ffprobe(), path).catch(() => null);
    if (!facts?.video || !(facts.durationSec > 0)) {
      throw new Error("unreadable: the video could not be read; check it opens on this computer");
    }
    await refuseTransparent(needs, path, signal);
    const { video, durationSec } = facts;
    const [from, to] = spanOf(args, { clip, durationSec }, LEAST_SPAN_SEC);
    const settings = qualitySettings(mode, args, video.fps);
    // Uses the range as worked out, not as passed, so leaving out from and to means the same job
    // as spelling out the clip's own stretch.
    const work = JSON.stringify({ mode, from, to, ...settings });
    const key = [await versionOf(path), work].join(":");
    if (cancel === true) return jobs.cancel(ctx, NAME, key);
    // A swap may have ended since the clip was looked at.
    if (target) playing = (await clipNow(editors, ctx, target.id))?.assetId;

    const job = jobs.start(ctx, {
      kind: NAME,
      key,
      // A plain copy is given again only while its landed file is still there. With a swap, the
      // spread that follows replaces both key and reuse; without one it adds nothing.
      reuse: (receipt) => isStillThere([receipt]),
      ...swap,
      async run(report, stop) {
        await using scratch = await needs.scratch("quality", "made");
        // Serves the file name when the settings bring no size of their own, since they are spread
        // after it: 1280×720 gives 1440.
        const size = Math.min(MAX_UPSCALE_SIZE, 2 * Math.min(video.width, video.height));
        const out = join(scratch.path, qualityName(source.label, mode, { size, ...settings }));
        const improve = { path, out, op: OP_OF[mode], from, to, ...settings };
        const made = await lane.improveVideo(improve, report, stop);
        // The scratch folder goes when the job ends, so the result must be in the project before
        // that.
        const [landed] = await landFiles(needs, ctx, [made.out]);
        const receipt = {
          mode,
          ...landed,
          width: made.width,
          height: made.height,
          fps: made.fps,
          durationSec: made.durationSec,
          from,
          to,
          ...(mode === "denoise" && { strength: made.noise }),
          ...(made.made > 0 && { newFrames: made.made }),
          sound: made.sound,
          ...(made.hdr && { hdr: true }),
        };
        const assetId = landed?.assetId;
        if (!target || !assetId) return { ...receipt, next: NOT_PLACED };
        // The last point at which a stop keeps the clip as it is; the landed file stays in the
        // project.
        stop.throwIfAborted();
        const film = { assetId, durationSec: made.durationSec, silent: mode === "slow_motion" };
        const swapped = await swapInto(editors, ctx, target, film);
        if (!swapped) return { ...receipt, next: `${CHANGED} ${NOT_PLACED}` };
        return { ...receipt, swapped, next: SWAPPED };
      },
    });
    return jobs.reply(job, args, signal, NAME, RUNNING);
  }

  return [
    {
      name: NAME,
      ...IMPROVE_VIDEO,
      // One workable mode is enough for the tool to be offered; the call itself refuses a mode
      // that isn't available.
      available: () => QUALITY_MODES.some((mode) => isOffered[mode]()),
      call: async (args, ctx, signal) => receiptContent(await call(asRecord(args), ctx, signal)),
    },
  ];
}
