import { probeStream } from "./probe-stream.ts";

type Stream = { codec_name?: string; height?: number; color_space?: string };

const HD_ROWS = 720;
const SAYS_NOTHING = [undefined, "unknown", "reserved"];

/**
 * How the colours of a film are meant that doesn't say it, where ffmpeg would take them otherwise than
 * the editor's page: there, H.264 and some others are HD from 720 rows on. Who writes a film that lies over
 * its source has to read that as the page does.
 */
export async function impliedMatrix(
  ffprobe: string,
  path: string,
  signal?: AbortSignal,
): Promise<"bt709" | undefined> {
  const space = await impliedSpace(ffprobe, path, signal);
  return space === "bt709" ? space : undefined;
}

/** The colour space in which pages show a film that doesn't say its own, where its size isn't all. */
export async function impliedSpace(
  ffprobe: string,
  path: string,
  signal?: AbortSignal,
): Promise<"bt709" | "smpte170m" | undefined> {
  const entries = "stream=codec_name,height,color_space";
  const found = await probeStream<Stream>(ffprobe, path, "v:0", entries, signal);
  const { codec_name: codec = "", height = 0, color_space: said } = found?.stream ?? {};
  if (!SAYS_NOTHING.includes(said)) return undefined;
  if (["vp9", "av1"].includes(codec)) return "smpte170m";
  return ["h264", "hevc", "vp8"].includes(codec) && height >= HD_ROWS ? "bt709" : undefined;
}
