import { execFileSync } from "node:child_process";

const WIDTH = 320;
const HEIGHT = 180;
const SIDE = 40;
const TOP = 60;
const STEP_PX = 8;
const HIDDEN = { first: 6, end: 9 };

/**
 * Makes a film in which a red square goes right, 30 frames a second, and can't be seen for three
 * frames from the seventh on, or never again. Its sound may last longer than its picture.
 */
export function filmHidingThing(path: string, { frames = 16, soundSec = 0, returns = true } = {}) {
  const duration = `r=30:d=${frames / 30}`;
  const dark = ["-f", "lavfi", "-i", `color=0x101018:s=${WIDTH}x${HEIGHT}:${duration}`];
  const red = ["-f", "lavfi", "-i", `color=red:s=${SIDE}x${SIDE}:${duration}`];
  const sound = ["-f", "lavfi", "-i", `sine=d=${soundSec || frames / 30}`];
  const frame = "round(t*30)";
  const seen = `enable='lt(${frame},${HIDDEN.first})+gte(${frame},${returns ? HIDDEN.end : frames})'`;
  const place = `overlay=x='${STEP_PX}*${frame}':y=${TOP}:${seen},format=yuv420p`;
  const args = ["-filter_complex", place, "-c:v", "libx264", "-qp", "0", "-g", "8"];
  execFileSync("ffmpeg", ["-v", "error", ...dark, ...red, ...sound, ...args, path]);
  return path;
}

/** Where the square is at a time, as shares of the picture; null while it hides. */
export function placeOfThing(t: number) {
  const frame = Math.floor(t * 30 + 1e-6);
  if (frame >= HIDDEN.first && frame < HIDDEN.end) return null;
  const x = (STEP_PX * frame) / WIDTH;
  return { x, y: TOP / HEIGHT, w: SIDE / WIDTH, h: SIDE / HEIGHT };
}

/** A point on the square. */
export function pointOnThing(t: number) {
  const place = placeOfThing(t);
  if (!place) throw new Error("it can't be seen then");
  return { x: place.x + place.w / 2, y: place.y + place.h / 2, keep: true };
}
