import type { MixSegment } from "./mix-plan.ts";

/** A larger step in the source is worth a decoder of its own. */
const READER_JUMP_GAP_SEC = 10;

/** A segment with its place on the timeline. */
export type TimedSegment = {
  segment: MixSegment;
  start: number;
  end: number;
  /** How many seconds of the source pass in one of the timeline. */
  rate: number;
};

/** Segments that one decoder can read one after the other. */
export type ReaderCluster = { srcFrom: number; srcTo: number; timelineEnd: number };

/** Finds the pieces of a take that run forward both in the film and in the source. */
export function buildReaderClusters(inOrder: TimedSegment[]): Map<TimedSegment, ReaderCluster> {
  const clusters = new Map<TimedSegment, ReaderCluster>();
  const latest = new Map<string, ReaderCluster>();
  for (const timed of inOrder) {
    const { segment, start, end } = timed;
    const { key, srcStart, srcEnd } = segment;
    let cluster = latest.get(key);
    const goesOn =
      cluster &&
      start >= cluster.timelineEnd - 1e-6 &&
      srcStart >= cluster.srcTo &&
      srcStart <= cluster.srcTo + READER_JUMP_GAP_SEC;
    if (!cluster || !goesOn) {
      cluster = { srcFrom: srcStart, srcTo: srcEnd, timelineEnd: end };
      latest.set(key, cluster);
    }
    cluster.srcTo = Math.max(cluster.srcTo, srcEnd);
    cluster.timelineEnd = Math.max(cluster.timelineEnd, end);
    clusters.set(timed, cluster);
  }
  return clusters;
}
