import { distance, handPoint, type Point } from "./body-points.ts";

const DIRECTIONS = [
  "right",
  "up-right",
  "up",
  "up-left",
  "left",
  "down-left",
  "down",
  "down-right",
] as const;

type Direction = (typeof DIRECTIONS)[number];
export type HandGesture = "open_palm" | "pointing" | "victory" | "thumbs_up" | "thumbs_down";
export type HandShape = {
  /** Thumb, index, middle, ring and pinky. */
  extended: boolean[];
  count: number;
  gesture: HandGesture | null;
  /** Where it points to. */
  direction?: Direction;
};

/** The first of the four points of each finger but the thumb. */
const FINGERS = [5, 9, 13, 17];
/** How much higher or lower than beside the hand a raised thumb ends. */
const UPRIGHT = 1.2;

/** What a hand shows, by its 21 points. */
export function handShape(hand: Float32Array, width: number, height: number): HandShape {
  const point = (at: number): Point => {
    const { x, y } = handPoint(hand, at);
    return { x: x * width, y: y * height };
  };
  const length = (a: number, b: number) => distance(point(a), point(b));
  const straightness = (a: number, b: number, c: number) => cosine(point(a), point(b), point(c));
  const palm = length(0, 9);

  const fingers = FINGERS.map(
    (mcp) =>
      straightness(mcp, mcp + 1, mcp + 3) > 0.75 &&
      straightness(mcp + 1, mcp + 2, mcp + 3) > 0.6 &&
      length(0, mcp + 3) > 1.15 * length(0, mcp + 1),
  );
  const thumb =
    straightness(2, 3, 4) > 0.8 &&
    length(4, 5) > 0.45 * palm &&
    length(4, 17) > 1.05 * length(2, 17);
  const extended = [thumb, ...fingers];
  const shape = { extended, count: extended.filter(Boolean).length };

  const [index, middle, ring, pinky] = fingers;
  if (shape.count === 5) return { ...shape, gesture: "open_palm" };
  if (index && !middle && !ring && !pinky) {
    return { ...shape, gesture: "pointing", direction: directionFrom(point(5), point(8)) };
  }
  if (index && middle && !ring && !pinky && !thumb) return { ...shape, gesture: "victory" };
  const isAway = length(2, 4) > 0.35 * palm;
  if (!thumb || fingers.some(Boolean) || !isAway) return { ...shape, gesture: null };
  const [from, to] = [point(2), point(4)];
  const [across, up] = [Math.abs(to.x - from.x), from.y - to.y];
  if (Math.abs(up) <= UPRIGHT * across) return { ...shape, gesture: null };
  return { ...shape, gesture: up > 0 ? "thumbs_up" : "thumbs_down" };
}

/** 1 where the way from a over b to c goes straight on. */
function cosine(a: Point, b: Point, c: Point): number {
  const [u, v] = [
    { x: b.x - a.x, y: b.y - a.y },
    { x: c.x - b.x, y: c.y - b.y },
  ];
  return (u.x * v.x + u.y * v.y) / Math.max(1e-6, Math.hypot(u.x, u.y) * Math.hypot(v.x, v.y));
}

function directionFrom(a: Point, b: Point): Direction {
  const eighths = Math.round((Math.atan2(a.y - b.y, b.x - a.x) * 4) / Math.PI);
  return DIRECTIONS[(eighths + 8) % 8] as Direction;
}
