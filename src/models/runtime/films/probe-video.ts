import { mediaAddon } from "../media-engine.ts";
import { zeroOf } from "./film-entry.ts";
import { withDuration } from "./packet-duration.ts";
import { probeStream } from "./probe-stream.ts";

export type VideoFacts = {
  /** In seconds; 0 when nobody knows. */
  duration: number;
  /** As shown: a phone's upright video may be stored lying. */
  width: number;
  height: number;
};

type Stream = {
  width?: number;
  height?: number;
  duration?: string;
  start_time?: string;
  side_data_list?: { rotation?: number }[];
  tags?: { rotate?: string };
};

/** What has to be known of a video to read its frames; null for a file without one. */
export async function probeVideo(
  ffprobe: string,
  path: string,
  signal?: AbortSignal,
): Promise<VideoFacts | null> {
  const told = await mediaAddon()
    ?.probe(path)
    .catch(() => null);
  const facts = told
    ? toldFacts(told.hasVideo ? told : {}, told.rotation, told.fileDuration)
    : await probedFacts(ffprobe, path, signal);
  return facts && withDuration(facts, ffprobe, path, signal);
}

async function probedFacts(ffprobe: string, path: string, signal?: AbortSignal) {
  const found = await probeStream<Stream>(ffprobe, path, "v:0", signal);
  if (!found) return null;
  const { stream, format } = found;
  const turned = stream.side_data_list?.find(({ rotation }) => rotation !== undefined)?.rotation;
  return toldFacts(
    stream,
    turned ?? (Number(stream.tags?.rotate) || 0),
    stream.duration ? pictureEnd(stream, await zeroOf(path, format)) : Number(format.duration),
  );
}

/** A picture may begin later than its sound, and ends as much later. */
function pictureEnd(stream: Stream, zero: number): number {
  const late = Math.max(0, (Number(stream.start_time) || 0) - zero);
  return Number((late + Number(stream.duration)).toFixed(6));
}

function toldFacts(
  { width, height }: { width?: number; height?: number },
  rotation: number,
  duration: number,
): VideoFacts | null {
  if (!width || !height) return null;
  const isSideways = Math.abs(rotation) % 180 === 90;
  return {
    duration: Number.isFinite(duration) && duration > 0 ? duration : 0,
    width: isSideways ? height : width,
    height: isSideways ? width : height,
  };
}
