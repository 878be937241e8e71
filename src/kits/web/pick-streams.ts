import type { VideoStream } from "./page-details.ts";

const CODECS = ["h264", "other"];

/**
 * The streams in the order in which they are worth a try: what every player shows goes before what fits
 * into the wanted height, which is that of the short side.
 */
export function pickDouyinStream(streams: VideoStream[], maxHeight: number): VideoStream[] {
  const byUrl = new Map<string, VideoStream>();
  for (const stream of streams) {
    const url = stream.url.trim();
    if (/^https?:\/\//i.test(url) && !byUrl.has(url)) byUrl.set(url, { ...stream, url });
  }
  return [...byUrl.values()]
    .map((stream) => ({ stream, rank: rankOf(stream, maxHeight) }))
    .sort((a, b) => compare(a.rank, b.rank))
    .map(({ stream }) => stream);
}

/** The lowest goes first, and its first figure says most. */
function rankOf({ width, height, bitrate = 0, codec }: VideoStream, maxHeight: number): number[] {
  const codecRank = CODECS.includes(codec) ? CODECS.indexOf(codec) : CODECS.length;
  const side = width && height ? Math.min(width, height) : width || height;
  if (!side) return [codecRank, 1, 0, -bitrate];
  return side <= maxHeight ? [codecRank, 0, -side, -bitrate] : [codecRank, 2, side, -bitrate];
}

function compare(a: number[], b: number[]): number {
  const at = a.findIndex((figure, index) => figure !== b[index]);
  return at < 0 ? 0 : (a[at] ?? 0) - (b[at] ?? 0);
}
