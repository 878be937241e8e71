import { join } from "node:path";
import { installStudioCommand } from "../../agents/runtimes/studio-command.ts";
import { browsingSession } from "../../browser/browsing-session.ts";
import { devEnv } from "../../core/dev-env.ts";
import { faultMessage, scoped } from "../../core/log.ts";
import { defaultSession } from "../../platform/browser/session.ts";
import { folder } from "../../platform/identity.ts";
import { appNode } from "../../shell/app-tools.ts";
import type { KitNeeds } from "../kit.ts";
import { createManagedYtDlp } from "./managed-yt-dlp.ts";
import { createVideoDownloader } from "./video-downloader.ts";
import { ytDlpProgram } from "./yt-dlp-program.ts";

const PROXIES = ["HTTPS_PROXY", "HTTP_PROXY", "ALL_PROXY"].flatMap((name) => [
  name,
  name.toLowerCase(),
]);

const log = scoped("agents");

const toolsFolder = () => join(folder("userData"), "tools");
/** Where agents find the command "yt-dlp", once it is there. */
export const shimFolder = () => join(toolsFolder(), "bin");

/** Where the latest release of yt-dlp is offered. */
const releases = () =>
  devEnv("TAVREN_YTDLP_RELEASES") ?? "https://github.com/yt-dlp/yt-dlp/releases/latest/download";

export function startVideoDownloader({
  ffmpeg,
  ffprobe,
  maxBytes,
}: Pick<KitNeeds, "ffmpeg" | "ffprobe"> & { maxBytes?: number }) {
  const program = ytDlpProgram({
    tools: toolsFolder(),
    releases: releases(),
    fetch: defaultSession.fetch,
  });
  return createVideoDownloader({
    ytDlp: createManagedYtDlp({ program, shimFolder: shimFolder(), log }),
    ffmpeg,
    ffprobe,
    scriptRuntime: appNode,
    programEnv,
    log,
    ...(maxBytes && { maxBytes }),
  });
}

/** Redirects and what a site embeds could else lead the program to this computer and its network. */
async function programEnv(): Promise<NodeJS.ProcessEnv> {
  if (PROXIES.some((name) => process.env[name])) return {};
  const { forPrograms } = await browsingSession().network();
  const led = Object.fromEntries(PROXIES.map((name) => [name, forPrograms]));
  return { ...led, NO_PROXY: "", no_proxy: "" };
}

/** Writes the agents' command "yt-dlp". They look into its folder last, so the creator's own comes first. */
export async function installVideoFetcher(node = appNode()) {
  if (!node) return; // nothing would run it
  try {
    await installStudioCommand({
      name: "yt-dlp",
      source: join(import.meta.dirname, "video-fetcher.ts"),
      constants: { YTDLP_RELEASES: releases() },
      script: join(toolsFolder(), "video-fetcher.mjs"),
      bin: shimFolder(),
      node,
    });
  } catch (error) {
    log.warn(`video download tool not installed: ${faultMessage(error)}`);
  }
}
