import { probeStream } from "./probe-stream.ts";

type Stream = { codec_name?: string; height?: number; color_space?: string };

const HD_ROWS = 720;
const SAYS_NOTHING = [undefined, "unknown", "reserved"];

/**
 * How the colours of a film are meant that doesn't say it, where ffmpeg would take them otherwise than
 * the editor's page: there, H.264 and its kin are HD from 720 rows on. Who writes a film that lies over
 * its source has to read that as the page does.
 */
export async function impliedMatrix(
  ffprobe: string,
  path: string,
  signal?: AbortSignal,
): Promise<"bt709" | undefined> {
  const entries = "stream=codec_name,height,color_space";
  const found = await probeStream<Stream>(ffprobe, path, "v:0", entries, signal);
  const { codec_name: codec = "", height = 0, color_space: said } = found?.stream ?? {};
  const isImplied = SAYS_NOTHING.includes(said) && ["h264", "hevc"].includes(codec);
  return isImplied && height >= HD_ROWS ? "bt709" : undefined;
}
