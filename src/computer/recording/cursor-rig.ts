/*
 * Turns a trace's raw moves into a function that tells, for a time, where the pointer and the
 * camera are. `createCursorRig` first lets a spring follow the moves at a fixed rate and stores
 * places, speeds and shapes. `sampleAt` then interpolates between two stored samples and adds the
 * press, the ripple and the camera. It changes nothing that it reads, so frames can be asked for
 * in any order.
 */
import type { PointerTrace } from "./pointer-trace.ts";

/** Draws the pointer of a recording smoothly. It runs in pages of agents. */

const SHAPES = [
  "arrow",
  "pointer",
  "ibeam",
  "crosshair",
  "grab",
  "grabbing",
  "resize-ew",
  "resize-ns",
];
const SUB_STEPS = 4;
const PRESS_DEPTH = 0.16;
const PRESS_SEC = 0.045;
const BOUNCE_SEC = 0.16;
const RIPPLE_SEC = 0.42;
const CLICK_BEFORE_SEC = 0.02;
const CLICK_AFTER_SEC = 0.6;

type Options = {
  /** How tightly the drawn pointer follows the real one. */
  omega?: number;
  sampleRateHz?: number;
};

/** The pointer and the camera at one moment. Places are parts of the frame, from 0 to 1. */
type CursorRigSample = {
  nx: number;
  ny: number;
  /** In pixels of the film. */
  px: number;
  py: number;
  vx: number;
  vy: number;
  tiltDeg: number;
  scale: number;
  cursorShape: string;
  visible: boolean;
  rippleProgress: number | null;
  rippleNx: number | null;
  rippleNy: number | null;
  camera: { zoom: number; focusNx: number; focusNy: number };
};

type Trace = Partial<Omit<PointerTrace, "capture">> & {
  capture?: Partial<PointerTrace["capture"]>;
};

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));

function smootherstep(from: number, to: number, x: number): number {
  // A stretch without length becomes a step, which avoids dividing by zero.
  if (to <= from) return x >= to ? 1 : 0;
  const u = clamp((x - from) / (to - from), 0, 1);
  return u * u * u * (u * (6 * u - 15) + 10);
}

/** Where the pointer really was. */
function sampleRawMoveAt(moves: PointerTrace["moves"], t: number) {
  // A move has its time at index 0, its place at 1 and 2 and its shape at 5. The search below
  // needs moves in order of time.
  const [first, last] = [moves[0], moves.at(-1)];
  if (!first || !last) return { x: 0.5, y: 0.5, shape: 0 };
  if (t <= first[0]) return { x: first[1], y: first[2], shape: first[5] };
  if (t >= last[0]) return { x: last[1], y: last[2], shape: last[5] };
  let [low, high] = [0, moves.length - 1];
  // Throughout, `low` is at or before `t` and `high` is after it, so the loop ends with the two
  // neighbours of `t`.
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if ((moves[middle]?.[0] ?? 0) <= t) low = middle;
    else high = middle;
  }
  const [a, b] = [moves[low] ?? first, moves[high] ?? last];
  const gap = b[0] - a[0];
  const u = gap > 0.000001 ? clamp((t - a[0]) / gap, 0, 1) : 0;
  return {
    x: a[1] + u * (b[1] - a[1]),
    y: a[2] + u * (b[2] - a[2]),
    shape: u < 0.5 ? a[5] : b[5],
  };
}

/** Works a recording's smooth path out once, so that each frame is quick. */
export function createCursorRig(trace: Trace, options: Options = {}) {
  // With `||`, a 0 or NaN falls back to the default too; other values are forced into the range,
  // so -5 becomes 4.
  const omega = clamp(options.omega || 28, 4, 80);
  const rate = clamp(Math.trunc(options.sampleRateHz || 120), 30, 240);
  const step = 1 / rate;
  const durationSec = Math.max(trace.capture?.durationSec || 0.01, step);
  // Ten seconds at 120 Hz give 1201 samples, as both ends count. There are at least two, because
  // `sampleAt` needs a pair.
  const sampleCount = Math.max(2, Math.ceil(durationSec * rate) + 1);
  const moves = trace.moves ?? [];
  const [xs, ys] = [new Float32Array(sampleCount), new Float32Array(sampleCount)];
  const [vxs, vys] = [new Float32Array(sampleCount), new Float32Array(sampleCount)];
  const shapes = new Uint8Array(sampleCount);

  // A spring without overshoot pulls the drawn pointer after the real one.
  const h = step / SUB_STEPS;
  const decay = Math.exp(-omega * h);
  let { x, y } = sampleRawMoveAt(moves, 0);
  let [vx, vy] = [0, 0];
  for (let i = 0; i < sampleCount; i++) {
    const t = i * step;
    // Stored before the spring moves on, so sample `i` is the state at `i * step` and the first
    // one rests on the raw place.
    xs[i] = x;
    ys[i] = y;
    vxs[i] = vx;
    vys[i] = vy;
    // Clamped because a `Uint8Array` would wrap 256 round to 0.
    shapes[i] = clamp(Math.trunc(sampleRawMoveAt(moves, t).shape), 0, 255);
    for (let s = 1; s <= SUB_STEPS; s++) {
      const target = sampleRawMoveAt(moves, t + s * h);
      const [dx, dy] = [x - target.x, y - target.y];
      // This is the exact solution of a critically damped spring for a target that stands still
      // during `h`, so it stays stable for stiff springs and low rates. Place and speed must both
      // use the `cx` and `cy` from before the update.
      const [cx, cy] = [vx + omega * dx, vy + omega * dy];
      x = target.x + (dx + cx * h) * decay;
      y = target.y + (dy + cy * h) * decay;
      vx = (vx - cx * omega * h) * decay;
      vy = (vy - cy * omega * h) * decay;
    }
  }

  const { videoSize } = trace.capture ?? {};
  const width = Math.max(1, videoSize?.width || 1920);
  const height = Math.max(1, videoSize?.height || 1080);
  const names = trace.cursorShapes?.length ? trace.cursorShapes : SHAPES;
  const latestFirst = (trace.clicks ?? []).toReversed();
  const zooms = trace.suggestedZooms ?? [];

  function evaluateCameraAt(t: number): CursorRigSample["camera"] {
    // The first match wins. Outside the zooms the whole frame is shown, and a zoom's weight is 0
    // at its own ends, so the camera doesn't jump there.
    const zoom = zooms.find(({ startT, endT }) => t >= startT && t <= endT);
    if (!zoom) return { zoom: 1, focusNx: 0.5, focusNy: 0.5 };
    const { startT, holdStartT, holdEndT, endT } = zoom;
    const isOut = t > holdEndT;
    const near = isOut ? 1 - smootherstep(holdEndT, endT, t) : smootherstep(startT, holdStartT, t);
    const weight = t >= holdStartT && t <= holdEndT ? 1 : near;
    return {
      zoom: 1 + (zoom.zoom - 1) * weight,
      focusNx: 0.5 + (zoom.focusNx - 0.5) * weight,
      focusNy: 0.5 + (zoom.focusNy - 0.5) * weight,
    };
  }

  /** How the clicks around a moment press the pointer down, and the ripple of one. */
  function pressAt(t: number) {
    let scale = 1;
    let ripple: { progress: number; nx: number; ny: number } | null = null;
    for (const click of latestFirst) {
      if (click.t > t + CLICK_BEFORE_SEC) continue;
      const upT = Math.max(click.t + 0.04, click.upT || click.t + 0.05);
      const since = t - click.t;
      const bounce = (t - upT) / BOUNCE_SEC;
      if (since >= 0 && t <= upT) {
        // A click shorter than 0.045 s still reaches full depth, by its release.
        const down = smootherstep(click.t, Math.min(upT, click.t + PRESS_SEC), t);
        scale = 1 - PRESS_DEPTH * down;
      } else if (bounce > 0 && bounce <= 1) {
        // Carries on from the pressed 0.84, passes 1 after a third of the bounce, goes slightly
        // above it and is back at exactly 1 at the end.
        scale = 1 - PRESS_DEPTH * Math.exp(-5 * bounce) * Math.cos(1.5 * Math.PI * bounce);
      }
      if (since >= 0 && since <= RIPPLE_SEC) {
        const progress = Math.round((since / RIPPLE_SEC) * 10_000) / 10_000;
        ripple = { progress, nx: click.nx, ny: click.ny };
      }
      // The list runs from the latest click back, so the remaining ones are older still. The check
      // comes after the work, so a button held longer than 0.6 s still shows as pressed.
      if (since > CLICK_AFTER_SEC) break;
    }
    return { scale, ripple };
  }

  function sampleAt(time: number): CursorRigSample {
    const t = clamp(Number.isFinite(time) ? time : 0, 0, durationSec);
    const scaled = t * rate;
    // Stops at the last but one sample, so that `i + 1` exists at the very end, where `u` becomes
    // 1.
    const i = clamp(Math.trunc(scaled), 0, sampleCount - 2);
    const u = clamp(scaled - i, 0, 1);
    const [u2, u3] = [u * u, u * u * u];
    const at = (list: Float32Array, j: number) => list[j] ?? 0;
    // A cubic Hermite curve through both places that also meets their speeds, so the motion has no
    // kinks at the samples. Speeds are per second and are multiplied by `step` to fit `u`, which
    // runs from 0 to 1.
    const between = (places: Float32Array, speeds: Float32Array) =>
      (2 * u3 - 3 * u2 + 1) * at(places, i) +
      (u3 - 2 * u2 + u) * at(speeds, i) * step +
      (3 * u2 - 2 * u3) * at(places, i + 1) +
      (u3 - u2) * at(speeds, i + 1) * step;
    const [nx, ny] = [between(xs, vxs), between(ys, vys)];
    const speed = (speeds: Float32Array) => at(speeds, i) + (at(speeds, i + 1) - at(speeds, i)) * u;
    const [vx, vy] = [speed(vxs), speed(vys)];
    const { scale, ripple } = pressAt(t);
    // A pointer up to 2% outside the frame still counts as visible.
    const isNear = (value: number) => value >= -0.02 && value <= 1.02;
    return {
      nx,
      ny,
      px: nx * width,
      py: ny * height,
      vx,
      vy,
      tiltDeg: clamp(-8.5 * vx, -14, 14),
      scale,
      cursorShape: names[shapes[u < 0.5 ? i : i + 1] ?? 0] ?? "arrow",
      visible: isNear(nx) && isNear(ny),
      rippleProgress: ripple?.progress ?? null,
      rippleNx: ripple?.nx ?? null,
      rippleNy: ripple?.ny ?? null,
      camera: evaluateCameraAt(t),
    };
  }

  return { durationSec, sampleCount, sampleAt };
}
