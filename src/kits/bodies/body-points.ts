export type Point = { x: number; y: number };
export type Side = "left" | "right";
/** What is seen of a person in one frame. */
type Body = { pose: Float32Array | null; hands: { side: Side; points: Float32Array }[] };

/** Left and right are always the person's own. */
export const POSE_NAMES =
  "nose left_eye_inner left_eye left_eye_outer right_eye_inner right_eye right_eye_outer left_ear right_ear mouth_left mouth_right left_shoulder right_shoulder left_elbow right_elbow left_wrist right_wrist left_pinky right_pinky left_index right_index left_thumb right_thumb left_hip right_hip left_knee right_knee left_ankle right_ankle left_heel right_heel left_foot_index right_foot_index".split(
    " ",
  );
export const HAND_NAMES =
  "wrist thumb_cmc thumb_mcp thumb_ip thumb_tip index_mcp index_pip index_dip index_tip middle_mcp middle_pip middle_dip middle_tip ring_mcp ring_pip ring_dip ring_tip pinky_mcp pinky_pip pinky_dip pinky_tip".split(
    " ",
  );
/** What an agent may ask for. */
export const POINT_NAMES = [
  ...POSE_NAMES,
  ...["head", "chest", "mouth"],
  ...["left", "right"].flatMap((side) =>
    ["palm", ...HAND_NAMES.slice(1)].map((part) => `${side}_${part}`),
  ),
];

export const LEFT_SHOULDER = 11;
export const RIGHT_SHOULDER = 12;
export const LEFT_WRIST = 15;
export const RIGHT_WRIST = 16;
export const MIN_VISIBLE = 0.5;

/** The wrist and the four knuckles. */
const PALM = [0, 5, 9, 13, 17];

export function palmOf(hand: Float32Array): Point {
  const mean = (axis: 0 | 1) =>
    PALM.reduce((sum, point) => sum + (hand[2 * point + axis] as number), 0) / PALM.length;
  return { x: mean(0), y: mean(1) };
}

export const handPoint = (hand: Float32Array, point: number): Point => ({
  x: hand[2 * point] as number,
  y: hand[2 * point + 1] as number,
});

/** A point of the body, unless too little of it is seen. */
export function posePoint(
  pose: Float32Array | null,
  point: number,
  minVisible = MIN_VISIBLE,
): Point | null {
  if (!pose || (pose[3 * point + 2] as number) < minVisible) return null;
  return { x: pose[3 * point] as number, y: pose[3 * point + 1] as number };
}

/** Where a point that is asked for by its name lies, in shares of the picture; null when it isn't seen. */
export function pointOf({ pose, hands }: Body, name: string): Point | null {
  const seen = (one: string) => posePoint(pose, POSE_NAMES.indexOf(one));
  const [, side, part = ""] = /^(left|right)_(.+)$/.exec(name) ?? [];
  const hand = hands.find((one) => one.side === side);
  if (hand && part === "palm") return palmOf(hand.points);
  if (hand && HAND_NAMES.includes(part)) return handPoint(hand.points, HAND_NAMES.indexOf(part));
  if (side && (part === "palm" || part === "wrist")) return seen(`${side}_wrist`);
  switch (name) {
    case "head":
      return seen("nose");
    case "chest":
      return between(seen("left_shoulder"), seen("right_shoulder"));
    case "mouth":
      return between(seen("mouth_left"), seen("mouth_right"));
  }
  return POSE_NAMES.includes(name) ? seen(name) : null;
}

export function between(a: Point | null, b: Point | null): Point | null {
  return a && b && { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 };
}

export const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y);
