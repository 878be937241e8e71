import { z } from "zod";
import { asList, asRecord } from "../../agents/runtimes/loosely.ts";
import { solveAutoZooms, type ZoomSegment } from "./auto-zooms.ts";

export const TRACE_FORMAT = "tavren-pointer-trace";
/** The shapes that a move's index means, unless the recorder names others. */
export const CURSOR_SHAPES = [
  "arrow",
  "pointer",
  "ibeam",
  "crosshair",
  "grab",
  "grabbing",
  "resize-ew",
  "resize-ns",
];
/** A pointer that moves less than this, in pixels, rests. */
const REST_PX = 0.5;
/** Not quite as many a second as a display shows, so that none of its frames goes without one. */
const SHORTEST_STEP_SEC = 1 / 125;
const SHORTEST_REST_SEC = 0.024;
const SHORTEST_PRESS_SEC = 0.016;

type Size = { width: number; height: number };

/**
 * When, where in the frame (from 0 to 1) and where in pixels the pointer was, the index of its shape, and
 * flags of the recorder's own.
 */
type PointerMove = [
  t: number,
  nx: number,
  ny: number,
  px: number,
  py: number,
  shapeIndex: number,
  flags: number,
];

type PointerClick = {
  t: number;
  upT: number;
  nx: number;
  ny: number;
  px: number;
  py: number;
  button: "left" | "right" | "middle";
  count: number;
  source: "human" | "agent-physical" | "agent-semantic";
  target?: { role?: string; bounds?: { nw?: number; nh?: number; [more: string]: unknown } };
};

type TraceCapture = {
  platform: string;
  sourceKind: "display" | "window";
  sourceId: string;
  appName: string;
  bundleId?: string;
  windowTitle?: string;
  fps: number;
  durationSec: number;
  frameCount: number;
  videoSize: Size;
  /** In points of the screen. */
  logicalSize: Size;
  scaleFactor: number;
  cursorInVideo: "shown" | "hidden";
};

/** What the pointer did in a recording. Times are seconds from its first frame. */
export type PointerTrace = {
  format: typeof TRACE_FORMAT;
  version: 1;
  recordingId: string;
  assetId?: string;
  capture: TraceCapture;
  cursorShapes: string[];
  moves: PointerMove[];
  clicks: PointerClick[];
  drags: unknown[];
  scrolls: unknown[];
  windows: unknown[];
  suggestedZooms: ZoomSegment[];
};

export function fixed(value: unknown, decimals: number): number {
  const scale = 10 ** decimals;
  const rounded = Math.round(Number(value) * scale) / scale;
  return Number.isFinite(rounded) ? rounded : 0;
}

/**
 * Thins the recorder's samples out. Of a rest its begin and end are left, of a movement one sample for
 * each frame of a display, and whatever changes the pointer's shape.
 */
export function deduplicatePointerMoves(raw: unknown[]): PointerMove[] {
  const samples = raw.filter(isSample);
  const isInOrder = samples.every((one, i) => i === 0 || one[0] >= (samples[i - 1]?.[0] ?? 0));
  if (!isInOrder) samples.sort(([a], [b]) => a - b);
  const moves: PointerMove[] = [];
  let resting: PointerMove | null = null;
  let fast: PointerMove | null = null;
  const endRest = (last: PointerMove, at: PointerMove) =>
    moves.push([at[0], last[1], last[2], last[3], last[4], last[5], last[6]]);

  for (const sample of samples) {
    const move = tidied(sample);
    const last = moves.at(-1);
    if (!last) {
      moves.push(move);
      continue;
    }
    const isSame = move[5] === last[5] && move[6] === last[6];
    if (isSame && Math.hypot(move[3] - last[3], move[4] - last[4]) < REST_PX) {
      if (fast) moves.push(fast);
      fast = null;
      resting = move;
    } else if (isSame && !resting && move[0] - last[0] < SHORTEST_STEP_SEC) {
      fast = move;
    } else {
      fast = null;
      if (resting && resting[0] - last[0] > SHORTEST_REST_SEC) endRest(last, resting);
      resting = null;
      moves.push(move);
    }
  }
  if (fast) moves.push(fast);
  const last = moves.at(-1);
  if (last && resting && resting[0] > last[0]) endRest(last, resting);
  return moves;
}

function isSample(one: unknown): one is PointerMove {
  return Array.isArray(one) && one.length >= 7 && Number.isFinite(one[0]) && one[0] >= 0;
}

function tidied([t, nx, ny, px, py, shapeIndex, flags]: PointerMove): PointerMove {
  const whole = (value: number) => Math.max(0, Math.trunc(Number(value)) || 0);
  return [
    fixed(t, 3),
    fixed(nx, 4),
    fixed(ny, 4),
    fixed(px, 1),
    fixed(py, 1),
    whole(shapeIndex),
    whole(flags),
  ];
}

const number = z.number().catch(0);
const size = z.number().optional().catch(undefined);
const Click = z.object({
  t: number,
  upT: z.number().optional().catch(undefined),
  nx: number,
  ny: number,
  px: number,
  py: number,
  button: z.enum(["left", "right", "middle"]).catch("left"),
  count: z.number().catch(1),
  source: z.enum(["human", "agent-physical", "agent-semantic"]).catch("human"),
  target: z
    .object({
      role: z.string().optional().catch(undefined),
      bounds: z.looseObject({ nw: size, nh: size }).optional().catch(undefined),
    })
    .optional()
    .catch(undefined),
});

function tidiedClick(raw: unknown): PointerClick {
  const { t, upT, target, ...click } = Click.parse(asRecord(raw));
  const at = fixed(Math.max(0, t), 3);
  const { role, bounds } = target ?? {};
  return {
    t: at,
    upT: fixed(Math.max(at + SHORTEST_PRESS_SEC, upT ?? at + 0.05), 3),
    nx: fixed(click.nx, 4),
    ny: fixed(click.ny, 4),
    px: fixed(click.px, 1),
    py: fixed(click.py, 1),
    button: click.button,
    count: Math.max(1, Math.trunc(click.count)),
    source: click.source,
    ...(target && { target: { ...(role !== undefined && { role }), ...(bounds && { bounds }) } }),
  };
}

/** Makes the recorder's raw trace the one that is kept. */
export function finalizePointerSidecar(
  raw: Record<string, unknown>,
  { assetId }: { assetId?: string } = {},
): PointerTrace {
  const given = asRecord(raw.capture);
  const capture = {
    ...given,
    fps: given.fps === 30 ? 30 : 60,
    durationSec: fixed(Math.max(0, Number(given.durationSec) || 0), 3),
    cursorInVideo: given.cursorInVideo === "shown" ? "shown" : "hidden",
  } as TraceCapture;
  const id = assetId ?? (typeof raw.assetId === "string" ? raw.assetId : undefined);
  const shapes = asList(raw.cursorShapes).filter((shape) => typeof shape === "string");
  const clicks = asList(raw.clicks).map(tidiedClick);
  const zooms = asList(raw.suggestedZooms) as ZoomSegment[];
  return {
    format: TRACE_FORMAT,
    version: 1,
    recordingId: String(raw.recordingId ?? ""),
    ...(id && { assetId: id }),
    capture,
    cursorShapes: shapes.length > 0 ? shapes : CURSOR_SHAPES,
    moves: deduplicatePointerMoves(asList(raw.moves)),
    clicks,
    drags: asList(raw.drags),
    scrolls: asList(raw.scrolls),
    windows: asList(raw.windows),
    suggestedZooms:
      zooms.length > 0 ? zooms : solveAutoZooms({ durationSec: capture.durationSec, clicks }),
  };
}

/** What a film's note tells of its trace. */
export function summarizePointerSidecar(file: string, trace: PointerTrace) {
  return {
    file,
    cursorInVideo: trace.capture.cursorInVideo,
    clickCount: trace.clicks.length,
    dragCount: trace.drags.length,
    scrollCount: trace.scrolls.length,
    suggestedZooms: trace.suggestedZooms,
  };
}
export type PointerSummary = ReturnType<typeof summarizePointerSidecar>;
