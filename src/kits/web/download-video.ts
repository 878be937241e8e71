/*
 * Offers agents a tool that downloads the video behind a link as a job and answers with a receipt.
 * A call turns its arguments into a link, a range, a height and a name, and these form the key by
 * which a job is started or cancelled. The job downloads into a scratch folder, hands the file to
 * the project and returns what an agent needs to go on with it.
 */
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import { checkPublicUrl } from "../../platform/public-address.ts";
import { clampInt, parseRange, saying } from "./arguments.ts";
import { keptIn, placeOf, rounded, type WebKitNeeds } from "./keep-material.ts";
import { extractVideoUrl } from "./share-links.ts";
import { toProject } from "./to-project.ts";
import { DEFAULT_MAX_VIDEO_HEIGHT, NO_LINK, type VideoDownloader } from "./video-downloader.ts";
import { DOWNLOAD_VIDEO, MAX_VIDEO_HEIGHT, MIN_VIDEO_HEIGHT } from "./web-tool-schemas.ts";

const NAME = "download_video";

/** Brings a public video from a link into the project. */
export function downloadVideoTool(needs: WebKitNeeds, downloader: VideoDownloader): LocalTool {
  const { jobs } = needs;
  return {
    name: NAME,
    ...DOWNLOAD_VIDEO,
    available: () => true,
    async call(given, ctx, signal) {
      const args = asRecord(given);
      const input = asText(args.url).trim();
      const link = extractVideoUrl(input);
      if (!link) throw new Error(NO_LINK);
      const { href } = await checkPublicUrl(link);
      const range = parseRange(args.range);
      const least = MIN_VIDEO_HEIGHT;
      const maxHeight = clampInt(args.maxHeight, least, MAX_VIDEO_HEIGHT, DEFAULT_MAX_VIDEO_HEIGHT);
      const name = saying(args.name)?.trim();
      // Built from the parsed values, so blanks around a name make no difference. To cancel a
      // download, a call must repeat the link, range, height and name that started it.
      const key = JSON.stringify([href, range ?? null, maxHeight, name ?? null]);
      if (args.cancel === true) return receiptContent(jobs.cancel(ctx, NAME, key));

      const job = jobs.start(ctx, {
        kind: NAME,
        key,
        reuse: await keptIn(needs, ctx),
        async run(report, stop) {
          // The folder is disposed of when run ends, also by an error, so toProject has to be
          // awaited in here.
          await using folder = await needs.scratch("web", "video");
          const request = { input, outDir: folder.path, name, range, maxHeight };
          // The download listens to the job's own stop signal; the signal of the call is only
          // handed to jobs.reply.
          const video = await downloader.download({ ...request, signal: stop, report });
          const { path, label, title, uploader, width, height, durationSec, hasAudio } = video;
          const { source } = video;
          const length = durationSec ? { durationSec } : {};
          const about = {
            kind: "video",
            label,
            width,
            height,
            ...length,
            hasAudio,
            source,
          } as const;
          const kept = await toProject(needs, ctx, path, about);
          // The receipt says 12.3 for 12.34 seconds, while the project is given the exact length.
          // An unknown or zero length is left out.
          const seconds = durationSec && rounded(durationSec);
          return {
            assetId: kept.assetId,
            kind: "video",
            label,
            ...(title && { title }),
            ...(uploader && { uploader }),
            ...placeOf(kept),
            width,
            height,
            ...(seconds && { durationSec: seconds, seconds }),
            hasAudio,
            source,
            next: "Inspect it with read_footage or place it with add_clips using this assetId.",
          };
        },
      });
      return receiptContent(await jobs.reply(job, args, signal, NAME, "Downloading the video."));
    },
  };
}
