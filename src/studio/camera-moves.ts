type CameraMove = {
  id: string;
  /** The message key of its name. */
  name: string;
  /** How much larger the picture becomes, unless told otherwise. */
  scale: number;
};

/** How a zoom pushes into the picture. */
export const CAMERA_MOVES: readonly CameraMove[] = [
  { id: "punch", name: "common.zoomPunch", scale: 1.25 },
  { id: "instant", name: "common.zoomInstant", scale: 1.25 },
  { id: "slow-push", name: "common.zoomSlowPush", scale: 1.15 },
  { id: "in-out", name: "common.zoomInOut", scale: 1.2 },
];

export const CAMERA_MOVE_SCALE_MIN = 1.02;
export const CAMERA_MOVE_SCALE_MAX = 4;
