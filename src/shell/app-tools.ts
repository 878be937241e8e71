import { existsSync } from "node:fs";
import { join } from "node:path";
import { devEnv } from "../core/dev-env.ts";
import { IS_PACKAGED } from "../core/origins.ts";
import { folder } from "../platform/identity.ts";

/** The programs and models that come with the application. Whoever lacks one does without it. */

const { platform } = process;
const HAS_DESKTOP_TOOLS = platform === "darwin" || platform === "win32";

export function appToolsDir(): string {
  if (IS_PACKAGED) return join(folder("resources"), "tools");
  const ours = join(folder("application"), "vendor", `${platform}-${process.arch}`);
  return devEnv("TAVREN_TOOLS") ?? ours;
}

/** The application's own script runtime. */
export function appNode(): string | null {
  return tool("node");
}

/** The programs' folder, when that is in it. */
export function appToolsBin(): string | null {
  return appNode() && binDir();
}

export function mediaEngineDir(): string | null {
  const dir = join(appToolsDir(), "media");
  return found(join(dir, "tavren-media.node")) && dir;
}

export function modelsDir(): string | null {
  const named = devEnv("TAVREN_MODELS");
  return named ?? found(join(folder(IS_PACKAGED ? "resources" : "application"), "models"));
}

export function visionHelperPath(): string | null {
  return platform === "darwin" ? tool("tavren-vision") : null;
}

export function stretchHelperPath(): string | null {
  return tool("tavren-stretch");
}

/** What recognises speech, and what finds the voices in a sound. One is no use without the other. */
export function speechProgramPaths(): { recognize: string; voices: string } | null {
  const recognize = tool("whisper-cli");
  const voices = tool("whisper-vad-speech-segments");
  return recognize && voices ? { recognize, voices } : null;
}

/** Where programs lie that stand in for those that see and operate other applications. */
export const desktopToolsStandIn = () => devEnv("TAVREN_DESKTOP_TOOLS");

export function agentDesktopPath(): string | null {
  if (desktopToolsStandIn()) return desktopTool("agent-desktop");
  if (platform === "darwin" && !desktopTool("agent-desktop-macos-helper")) return null;
  return desktopTool("agent-desktop");
}

export function recorderHelperPath(): string | null {
  return desktopTool("tavren-recorder");
}

export function ffmpegPath(): string {
  return (appToolsBin() && tool("ffmpeg")) ?? "ffmpeg";
}

export function ffprobePath(): string {
  return (appToolsBin() && tool("ffprobe")) ?? "ffprobe";
}

function binDir(): string {
  return join(appToolsDir(), "bin");
}

function tool(name: string): string | null {
  return found(join(binDir(), programName(name)));
}

function desktopTool(name: string): string | null {
  const standIn = desktopToolsStandIn();
  if (standIn) return found(join(standIn, name));
  return HAS_DESKTOP_TOOLS ? found(join(appToolsDir(), "desktop", programName(name))) : null;
}

function programName(name: string): string {
  return platform === "win32" ? `${name}.exe` : name;
}

function found(path: string): string | null {
  return existsSync(path) ? path : null;
}
