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
import { MAX_UPSCALE_SIZE } from "../../models/runtime/quality/limits.ts";
import { probeFile } from "../../storage/media/probe-file.ts";
import type { KitNeeds } from "../kit.ts";
import { versionOf } from "../media/file-version.ts";
import { isStillThere, landFiles } from "../media/landed-files.ts";
import type { StartedJob } from "../media/local-job-runner.ts";
import { oneSource } from "../media/media-sources.ts";
import { spanOf } from "../media/picture-source.ts";
import { IMPROVE_VIDEO } from "./improve-video-schema.ts";
import { swapInto } from "./swap-clip.ts";

const NAME = "improve_video";
const LEAST_SPAN_SEC = 0.05;
const RUNNING = "Still working; the file lands in the project by itself when done.";
const SWAPPED = "The clip plays the new file now.";
const NOT_PLACED =
  "Swap it into a clip with swap_clip_media (then set_clip_properties source [0, durationSec]), or place it with add_clips by assetId.";

/** Makes better copies of films for agents: cleaner, larger, slower or with more frames. */
export function qualityTools(needs: KitNeeds): LocalTool[] {
  const { jobs, editors } = needs;
  const lane = needs.lanes.video;
  const isOffered = {
    denoise: () => lane.videoDenoiseAvailable,
    upscale: () => lane.upscaleAvailable,
    slow_motion: () => lane.interpolateAvailable,
    frame_rate: () => lane.interpolateAvailable,
  };
  /** What calls have put into clips. The same call again doesn't mean the film that it has made. */
  type Swap = { assetId: string; key: string; job: StartedJob; doneAt: number };
  const swaps = new Map<string, Swap>();

  async function call(args: Record<string, unknown>, ctx: ToolContext, signal: AbortSignal) {
    const askedAt = performance.now();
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
    const { waitSec: _wait, cancel, clipId: _clip, ...wanted } = args;
    const same =
      target && JSON.stringify([ctx.projectId, target.id, Object.entries(wanted).sort()]);
    /** What this call asks for, if its clip shows that, or has come to show it since the call came. */
    const swapNow = () => {
      const swap = same && swaps.get(same);
      return swap && (swap.assetId === clip?.assetId || swap.doneAt > askedAt) ? swap : null;
    };
    const before = swapNow();
    if (before) {
      if (cancel === true) return jobs.cancel(ctx, NAME, before.key);
      return jobs.reply(before.job, args, signal, NAME, RUNNING);
    }

    const facts = await probeFile(needs.ffprobe(), path).catch(() => null);
    if (!facts?.video || !(facts.durationSec > 0)) {
      throw new Error("unreadable: the video could not be read; check it opens on this computer");
    }
    const { video, durationSec } = facts;
    const [from, to] = spanOf(args, { clip, durationSec }, LEAST_SPAN_SEC);
    const settings = qualitySettings(mode, args, video.fps);
    const work = JSON.stringify({ mode, from, to, ...settings });
    const key = [await versionOf(path), work, target?.id ?? ""].join(":");
    if (cancel === true) return jobs.cancel(ctx, NAME, key);
    const meanwhile = swapNow();
    if (meanwhile) return jobs.reply(meanwhile.job, args, signal, NAME, RUNNING);

    const job = jobs.start(ctx, {
      kind: NAME,
      key,
      async run(report, stop) {
        await using scratch = await needs.scratch("quality", "made");
        const size = Math.min(MAX_UPSCALE_SIZE, 2 * Math.min(video.width, video.height));
        const out = join(scratch.path, qualityName(source.label, mode, { size, ...settings }));
        const improve = { path, out, op: OP_OF[mode], from, to, ...settings };
        const made = await lane.improveVideo(improve, report, stop);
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
        if (!target || !same || !assetId) return { ...receipt, next: NOT_PLACED };
        stop.throwIfAborted();
        const swap = { assetId, key, job, doneAt: Number.POSITIVE_INFINITY };
        swaps.set(same, swap);
        const silent = mode === "slow_motion";
        const film = { assetId, durationSec: made.durationSec, silent };
        const swapped = await swapInto(editors, ctx, target, film).catch((error) => {
          swaps.delete(same);
          throw error;
        });
        swap.doneAt = performance.now();
        return { ...receipt, swapped, next: SWAPPED };
      },
      // A clip that no longer shows what was made for it wants it again.
      reuse: (receipt) => !receipt.swapped && isStillThere([receipt]),
    });
    return jobs.reply(job, args, signal, NAME, RUNNING);
  }

  return [
    {
      name: NAME,
      ...IMPROVE_VIDEO,
      available: () => QUALITY_MODES.some((mode) => isOffered[mode]()),
      call: async (args, ctx, signal) => receiptContent(await call(asRecord(args), ctx, signal)),
    },
  ];
}
