/**
 * Turns the clicks of a recording into camera zooms. Clicks outside the film or the frame are
 * dropped, the others are sorted and grouped, each group gets one zoom, and zooms that overlap are
 * fitted together. Sorting has to come first, because a click is compared only with the latest
 * group and a zoom only with the last one kept. Times are seconds rounded to thousandths.
 */
const SHORTEST_FILM_SEC = 1.6;
/** Clicks that are further apart, in time or in the frame, get a zoom each. */
const CLUSTER_GAP_SEC = 2.2;
const CLUSTER_RADIUS = 0.28;
const LEAD_SEC = 0.3;
const PUSH_IN_SEC = 0.45;
const SHORTEST_HOLD_SEC = 0.35;
const HOLD_AFTER_SEC = 0.85;
const PULL_OUT_SEC = 0.5;
const SHORTEST_SEC = 0.75;
const SHORTEST_AFTER_ANOTHER_SEC = 0.6;

/** Times of the camera: it goes in, holds, and is back. */
export type ZoomSegment = {
  startT: number;
  holdStartT: number;
  holdEndT: number;
  endT: number;
  /** What the view centres on, from 0 to 1. */
  focusNx: number;
  focusNy: number;
  zoom: number;
  reason: "control_focus" | "click_cluster" | "detail_inspect";
};

type Place = { nx: number; ny: number };
/** A click, and how large the control is that it was on. */
type Click = Place & {
  t: number;
  upT: number;
  count: number;
  target?: { bounds?: { nw?: number; nh?: number } };
};
type Cluster = Place & { clicks: Click[] };

const rounded = (value: number, scale: number) => Math.round(value * scale) / scale;
const seconds = (value: number) => rounded(value, 1000);
const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));

/** Where a cut of a recording may go closer: at its clicks. */
export function solveAutoZooms({
  durationSec,
  clicks,
}: {
  durationSec: number;
  clicks: Click[];
}): ZoomSegment[] {
  if (durationSec < SHORTEST_FILM_SEC) return [];
  const isIn = (value: number, most: number) => value >= 0 && value <= most;
  const usable = clicks.filter(
    ({ t, nx, ny }) => isIn(t, durationSec) && isIn(nx, 1) && isIn(ny, 1),
  );
  const inOrder = usable.toSorted((a, b) => a.t - b.t);
  const zooms = clustersOf(inOrder).map((cluster) => zoomOn(cluster, durationSec));
  // A click at 9.9 in a film of 10 s would zoom from 9.6 to 10. These 0.4 s are less than 0.75, so
  // it gets none.
  return withoutOverlaps(zooms.filter(({ startT, endT }) => endT - startT >= SHORTEST_SEC));
}

function clustersOf(clicks: Click[]): Cluster[] {
  const clusters: Cluster[] = [];
  for (const click of clicks) {
    const cluster = clusters.at(-1);
    const last = cluster?.clicks.at(-1);
    // The gap counts from the release: after a press at 1 that is let go at 3, a click up to 5.2
    // may still join.
    const isNext = last && click.t <= Math.max(last.t, last.upT || last.t) + CLUSTER_GAP_SEC;
    // Measured from the mean of the group, so a row of clicks can't drag it along. With `nx` at
    // 0.2, 0.4 and 0.6 on one height, the third is 0.3 from the mean of 0.3 and starts a new
    // group.
    if (cluster && isNext && distance(click, cluster) <= CLUSTER_RADIUS) {
      cluster.clicks.push(click);
      cluster.nx = mean(cluster.clicks.map(({ nx }) => nx));
      cluster.ny = mean(cluster.clicks.map(({ ny }) => ny));
    } else clusters.push({ clicks: [click], nx: click.nx, ny: click.ny });
  }
  return clusters;
}

const distance = (a: Place, b: Place) => Math.hypot(a.nx - b.nx, a.ny - b.ny);
const mean = (values: number[]) => values.reduce((sum, one) => sum + one, 0) / values.length;

/**
 * A single click at 5, released at 5.1 in a long film, starts at 4.7, holds from 5.15 to 5.95 and
 * is back at 6.45. Near the end of the film, the later times are cut to its duration.
 */
function zoomOn(cluster: Cluster, durationSec: number): ZoomSegment {
  const [first, last] = [cluster.clicks[0], cluster.clicks.at(-1)] as [Click, Click];
  const lastUpT = Math.max(last.t + 0.05, last.upT || last.t);
  const { zoom, reason } = closeness(cluster);
  const { nx, ny } = clampCameraFocus(cluster, zoom);
  const within = (value: number) => seconds(Math.min(value, durationSec));
  const startT = seconds(Math.max(0, first.t - LEAD_SEC));
  const holdStartT = within(startT + PUSH_IN_SEC);
  const holdEndT = within(Math.max(holdStartT + SHORTEST_HOLD_SEC, lastUpT + HOLD_AFTER_SEC));
  const endT = within(holdEndT + PULL_OUT_SEC);
  return { startT, holdStartT, holdEndT, endT, focusNx: nx, focusNy: ny, zoom, reason };
}

function closeness(cluster: Cluster): Pick<ZoomSegment, "zoom" | "reason"> {
  const { clicks } = cluster;
  const spread = Math.max(...clicks.map((click) => distance(click, cluster)));
  const boxes = clicks.map(({ target }) => target?.bounds ?? {});
  const { nw = 0, nh = 0 } = boxes.find(({ nw = 0, nh = 0 }) => nw > 0 && nh > 0) ?? {};
  if (nw > 0) {
    // Twice the spread is included so that scattered clicks on a small control stay in view. A
    // control 0.2 wide and 0.05 high, clicked once, gives 0.42 / 0.2 = 2.1.
    const span = Math.max(nw, nh, 2 * spread, 0.12);
    return { zoom: rounded(clamp(0.42 / span, 1.5, 2.35), 100), reason: "control_focus" };
  }
  if (clicks.length > 1) {
    const zoom = rounded(clamp(2.05 - 1.4 * spread, 1.55, 2.2), 100);
    return { zoom, reason: "click_cluster" };
  }
  const isDouble = (clicks[0]?.count ?? 1) > 1;
  return isDouble
    ? { zoom: 2.1, reason: "detail_inspect" }
    : { zoom: 1.75, reason: "control_focus" };
}

/** Moves a focus just so far that the closer view stays within the frame. */
function clampCameraFocus({ nx, ny }: Place, zoom: number): Place {
  // At a zoom of 2 the view is half the frame, so the focus must lie from 0.25 to 0.75, and 0.1
  // becomes 0.25.
  const half = Math.min(0.5, 0.5 / Math.max(1, zoom));
  const inFrame = (value: number) => rounded(clamp(value, half, 1 - half), 10_000);
  return { nx: inFrame(nx), ny: inFrame(ny) };
}

/** Where one begins before the other has ended, both meet half-way. */
function withoutOverlaps(zooms: ZoomSegment[]): ZoomSegment[] {
  const kept: ZoomSegment[] = [];
  for (const zoom of zooms) {
    const last = kept.at(-1);
    if (!last || zoom.startT >= last.endT) {
      kept.push(zoom);
      continue;
    }
    // If one hold ends at 5.95 and the next begins at 6.65, the earlier zoom ends and the later
    // one starts at 6.3.
    const middle = seconds((last.holdEndT + zoom.holdStartT) / 2);
    last.holdEndT = Math.min(last.holdEndT, middle);
    last.endT = middle;
    const holdStartT = seconds(Math.min(Math.max(middle + 0.2, zoom.holdStartT), zoom.holdEndT));
    // A later zoom with less than 0.6 s left is dropped, while the earlier one keeps its new end.
    if (zoom.endT >= middle + SHORTEST_AFTER_ANOTHER_SEC) {
      kept.push({ ...zoom, startT: middle, holdStartT });
    }
  }
  return kept;
}
