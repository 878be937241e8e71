import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import { capturePageTool } from "./capture-page.ts";
import { downloadVideoTool } from "./download-video.ts";
import type { WebKitNeeds } from "./keep-material.ts";
import { openPageTool } from "./open-page.ts";
import { saveImageTool } from "./save-image.ts";
import { startVideoDownloader } from "./start-video-downloader.ts";

/** Lets agents see the open web, and keep pages, pictures and videos of it as material. */
export function webTools(needs: WebKitNeeds): LocalTool[] {
  const { ffmpeg, ffprobe } = needs;
  return [
    openPageTool(),
    capturePageTool(needs),
    saveImageTool(needs),
    downloadVideoTool(needs, startVideoDownloader({ ffmpeg, ffprobe })),
  ];
}
