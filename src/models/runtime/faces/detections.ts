import type { Picture } from "../picture-size.ts";
import { cropToTensor, type Point, type TensorKind } from "./crop-tensor.ts";

export type Box = { x: number; y: number; w: number; h: number };
/** Something found in a picture; places are shares of its width and height. */
export type Detection = { rel: Box; score: number; keypoints: Point[] };

/** How a detector of this family looks at a picture. */
export type DetectorSpec = {
  side: number;
  strides: readonly number[];
  interpolated: boolean;
  /** Values for each anchor: the box, then the keypoints. */
  coords: number;
  keypoints: number;
  range: TensorKind["range"];
};
export type Found = { regressors: Float32Array; logits: Float32Array };

const MOST_LOGIT = 100;

export const sigmoid = (logit: number) => 1 / (1 + Math.exp(-logit));

/** The same angle between −π and π. */
export function normalizeRadians(angle: number): number {
  return angle - 2 * Math.PI * Math.floor((angle + Math.PI) / (2 * Math.PI));
}

/** The places to which a detector's answers refer, in shares of its input. */
export function ssdAnchors({ side, strides, interpolated }: DetectorSpec): Point[] {
  const anchors: Point[] = [];
  for (let first = 0; first < strides.length; ) {
    const stride = strides[first] as number;
    let next = first;
    while (strides[next] === stride) next++;
    const perCell = (next - first) * (interpolated ? 2 : 1);
    const cells = Math.ceil(side / stride);
    for (let cell = 0; cell < cells * cells; cell++) {
      const x = ((cell % cells) + 0.5) / cells;
      const y = (Math.floor(cell / cells) + 0.5) / cells;
      for (let copy = 0; copy < perCell; copy++) anchors.push({ x, y });
    }
    first = next;
  }
  return anchors;
}

/** What a detector finds, the surest first. */
export async function detectSsd(
  image: Picture,
  spec: DetectorSpec,
  anchors: readonly Point[],
  run: (tensor: Float32Array, dims: number[]) => Promise<Found>,
  minScore: number,
  minSuppression: number,
): Promise<Detection[]> {
  const { width, height } = image;
  const { side, range, coords } = spec;
  const longest = Math.max(width, height);
  const whole = { cx: width / 2, cy: height / 2, w: longest, h: longest, rotation: 0 };
  const tensor = cropToTensor(image, whole, { side, range, border: "zero" });
  const { regressors, logits } = await run(tensor, [1, side, side, 3]);

  /** From a share of the square to one of the picture in its middle. */
  const inPicture = (share: number, length: number) => {
    const pad = (1 - length / longest) / 2;
    return (share - pad) / (1 - 2 * pad);
  };
  const found: Detection[] = [];
  for (const [index, anchor] of anchors.entries()) {
    const logit = logits[index] as number;
    const score = sigmoid(Math.min(MOST_LOGIT, Math.max(-MOST_LOGIT, logit)));
    if (!(score >= minScore)) continue;
    const value = (at: number) => (regressors[index * coords + at] as number) / side;
    const point = (at: number) => ({ x: value(at) + anchor.x, y: value(at + 1) + anchor.y });
    const centre = point(0);
    const [w, h] = [value(2), value(3)];
    const left = inPicture(centre.x - w / 2, width);
    const top = inPicture(centre.y - h / 2, height);
    found.push({
      rel: {
        x: left,
        y: top,
        w: inPicture(centre.x + w / 2, width) - left,
        h: inPicture(centre.y + h / 2, height) - top,
      },
      score,
      keypoints: Array.from({ length: spec.keypoints }, (_, k) => {
        const { x, y } = point(4 + 2 * k);
        return { x: inPicture(x, width), y: inPicture(y, height) };
      }),
    });
  }
  return weightedNms(found, minSuppression);
}

/** Makes one of those that lie over each other, each counting as much as it is sure. */
export function weightedNms(detections: readonly Detection[], threshold: number): Detection[] {
  let rest = detections.toSorted((a, b) => b.score - a.score);
  const kept: Detection[] = [];
  for (let [leader] = rest; leader; [leader] = rest) {
    const { rel, score } = leader;
    const others = Map.groupBy(rest.slice(1), (other) => iou(rel, other.rel) > threshold);
    kept.push({ ...meanOf([leader, ...(others.get(true) ?? [])]), score });
    rest = others.get(false) ?? [];
  }
  return kept;
}

function meanOf(group: Detection[]): Omit<Detection, "score"> {
  const [leader] = group as [Detection];
  if (group.length === 1) return leader;
  const weight = group.reduce((sum, { score }) => sum + score, 0);
  const mean = (value: (one: Detection) => number) =>
    group.reduce((sum, one) => sum + value(one) * one.score, 0) / weight;
  const [x, y] = [mean(({ rel }) => rel.x), mean(({ rel }) => rel.y)];
  const right = mean(({ rel }) => rel.x + rel.w);
  const bottom = mean(({ rel }) => rel.y + rel.h);
  return {
    rel: { x, y, w: right - x, h: bottom - y },
    keypoints: leader.keypoints.map((_, k) => ({
      x: mean(({ keypoints }) => keypoints[k]?.x ?? 0),
      y: mean(({ keypoints }) => keypoints[k]?.y ?? 0),
    })),
  };
}

/** How much of two boxes together lies in both. */
export function iou(a: Box, b: Box): number {
  const w = Math.min(a.x + a.w, b.x + b.w) - Math.max(a.x, b.x);
  const h = Math.min(a.y + a.h, b.y + b.h) - Math.max(a.y, b.y);
  return w > 0 && h > 0 ? (w * h) / (a.w * a.h + b.w * b.h - w * h) : 0;
}

export type PixelBox = { originX: number; originY: number; width: number; height: number };

/** A box in whole pixels, cut to a picture's size. */
export function pixelBox({ x, y, w, h }: Box, width: number, height: number): PixelBox {
  const inside = (share: number, side: number) =>
    Math.min(side, Math.max(0, Math.trunc(share * side)));
  return {
    originX: inside(x, width),
    originY: inside(y, height),
    width: inside(w, width),
    height: inside(h, height),
  };
}
