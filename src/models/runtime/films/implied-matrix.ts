import { probeStream } from "./probe-stream.ts";

type Stream = {
  codec_name?: string;
  height?: number;
  color_space?: string;
  color_primaries?: string;
  color_transfer?: string;
};

const HD_ROWS = 720;
const SAYS_NOTHING = [undefined, "unknown", "reserved"];
/** Films with these, such as phones make, are shown with stronger or brighter colours than others. */
const VIVID = ["bt2020", "smpte431", "smpte432", "arib-std-b67", "smpte2084"];

/**
 * What a film needs that lies over its source, to look the same: how to read the source's colours where
 * ffmpeg would take them otherwise than the editor's page, and what to say of its own.
 */
export async function sharedColours(ffprobe: string, path: string, signal?: AbortSignal) {
  const found = await probeStream<Stream>(ffprobe, path, "v:0", signal);
  const { color_primaries: primaries = "", color_transfer: transfer = "" } = found?.stream ?? {};
  return {
    matrix: spaceOf(found?.stream) === "bt709" ? ("bt709" as const) : undefined,
    ...(VIVID.includes(primaries) && { primaries }),
    ...(VIVID.includes(transfer) && { transfer }),
  };
}

/** The colour space in which pages show a film that doesn't say its own, where its size isn't all. */
export async function impliedSpace(ffprobe: string, path: string, signal?: AbortSignal) {
  return spaceOf((await probeStream<Stream>(ffprobe, path, "v:0", signal))?.stream);
}

/** In pages, H.264 and some others are HD from 720 rows on. */
function spaceOf({ codec_name: codec = "", height = 0, color_space: said }: Stream = {}) {
  if (!SAYS_NOTHING.includes(said)) return undefined;
  if (["vp9", "av1"].includes(codec)) return "smpte170m";
  return ["h264", "hevc", "vp8"].includes(codec) && height >= HD_ROWS ? "bt709" : undefined;
}
