import { impliedSpace } from "../films/implied-matrix.ts";
import { probeAll } from "../films/probe-stream.ts";
import { probeVideo } from "../films/probe-video.ts";
import { quotient } from "../films/video-rate.ts";
import { thousandths } from "../rounded.ts";
import { MAX_FPS } from "./limits.ts";

const USUAL_FPS = 30;
/** Smaller pictures without a colour space have that of television before HD. */
const HD_SIDE = 720;
const HDR_TRANSFERS = ["arib-std-b67", "smpte2084"];

type Stream = {
  codec_type?: string;
  avg_frame_rate?: string;
  r_frame_rate?: string;
  color_space?: string;
  color_primaries?: string;
  color_transfer?: string;
  color_range?: string;
};

/** How a film's colours are to be understood, and the tags that say so on a copy of it. */
export type Colour = {
  matrix: "bt709" | "bt601" | "bt2020";
  tag: { primaries: string; transfer: string; space: string };
  hdr: boolean;
};

export type SourceVideo = Colour & {
  /** As shown. */
  width: number;
  height: number;
  /** In seconds. */
  duration: number;
  fps: number;
  range: "pc" | "tv";
  sound: boolean;
};

/** What has to be known of a film to make a better copy of it; null for a file without a picture. */
export async function probeQuality(
  ffprobe: string,
  path: string,
  signal?: AbortSignal,
): Promise<SourceVideo | null> {
  const [video, implied, told] = await Promise.all([
    probeVideo(ffprobe, path, signal),
    impliedSpace(ffprobe, path, signal),
    probeAll(ffprobe, path, signal),
  ]);
  if (!video || !(video.duration > 0)) return null;
  const streams: Stream[] = told.streams;
  const picture = streams.find((stream) => stream.codec_type === "video");
  if (!picture) return null;
  const rates = [picture.avg_frame_rate, picture.r_frame_rate].map((rate) => quotient(rate ?? ""));
  const fps = rates.find((rate) => rate > 1 && rate <= 240) ?? USUAL_FPS;
  return {
    width: video.width,
    height: video.height,
    duration: video.duration,
    fps: Math.min(MAX_FPS, thousandths(fps)),
    // Beside its source, a copy must look the same: pages go by more than the size.
    ...colourOf(
      { ...picture, color_space: implied ?? picture.color_space },
      Math.min(video.width, video.height),
    ),
    range: picture.color_range === "pc" ? "pc" : "tv",
    sound: streams.some((stream) => stream.codec_type === "audio"),
  };
}

function colourOf(picture: Stream, shorterSide: number): Colour {
  const space = told(picture.color_space);
  const primaries = told(picture.color_primaries);
  const transfer = told(picture.color_transfer);
  const hdr = HDR_TRANSFERS.includes(transfer ?? "");
  const tagged = (space: string, usualPrimaries = space, usualTransfer = space) => ({
    primaries: primaries ?? usualPrimaries,
    transfer: transfer ?? usualTransfer,
    space,
  });
  if (hdr || space === "bt2020nc" || space === "bt2020c") {
    return { matrix: "bt2020", tag: tagged("bt2020nc", "bt2020", "bt709"), hdr };
  }
  const isOld = space === "smpte170m" || space === "bt470bg" || (!space && shorterSide < HD_SIDE);
  if (isOld) {
    const name = space ?? "smpte170m";
    return { matrix: "bt601", tag: tagged(name, name, "smpte170m"), hdr };
  }
  return { matrix: "bt709", tag: tagged("bt709"), hdr };
}

/** A colour tag, unless it says nothing. Encoders refuse "reserved". */
function told(tag: string | undefined): string | undefined {
  return tag && tag !== "unknown" && tag !== "reserved" ? tag : undefined;
}
