import { delimiter, dirname, join } from "node:path";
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
import { type YtDlpProgram, ytDlpProgram } from "./yt-dlp-program.ts";

const PROXIES = ["HTTPS_PROXY", "HTTP_PROXY", "ALL_PROXY"].flatMap((name) => [
  name,
  name.toLowerCase(),
]);

const CHECK_LIMIT_MS = 30_000;

const log = scoped("agents");

const toolsFolder = () => join(folder("userData"), "tools");
/** Where the agents' command "yt-dlp" lies, once it is there. */
export const shimFolder = () => join(toolsFolder(), "bin");

/** Where the latest release of yt-dlp is offered. */
const releases = () =>
  devEnv("TAVREN_YTDLP_RELEASES") ?? "https://github.com/yt-dlp/yt-dlp/releases/latest/download";

const ownProgram = () =>
  ytDlpProgram({ tools: toolsFolder(), releases: releases(), fetch: defaultSession.fetch });

/**
 * Where agents look for "yt-dlp". On Windows they find the program itself before the command, once it has been
 * fetched: PowerShell gives batch files nothing behind a "&" or "<", as many addresses and formats have them.
 */
export function agentsVideoPath(): string {
  const folders = process.platform === "win32" ? [dirname(ownProgram().path)] : [];
  return [...folders, shimFolder()].join(delimiter);
}

export function startVideoDownloader({
  ffmpeg,
  ffprobe,
  maxBytes,
}: Pick<KitNeeds, "ffmpeg" | "ffprobe"> & { maxBytes?: number }) {
  return createVideoDownloader({
    ytDlp: createManagedYtDlp({ program: ownProgram(), shimFolder: shimFolder(), log }),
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
export async function installVideoFetcher(node = appNode(), program: YtDlpProgram = ownProgram()) {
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
    // The command keeps the program new, but agents on Windows run that without it.
    const isLeftAlone = process.platform === "win32" && (await program.isThere());
    if (isLeftAlone && (await program.isDue())) {
      await program.update(() => {}, { checkLimitMs: CHECK_LIMIT_MS }).catch(() => {}); // the old one runs
    }
  } catch (error) {
    log.warn(`video download tool not installed: ${faultMessage(error)}`);
  }
}
