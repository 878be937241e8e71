/*
 * Draws a picture and works out its depth, parts and face points from the same geometry, so that
 * both agree without a model being run. The pixel loop, the parts grid and the depth map ask one
 * function what lies at a place, while the points are scaled from the same middle and size.
 */
import {
  PORTRAIT_PARTS_SIZE,
  PORTRAIT_POINT_NAMES,
  type PortraitPoint,
  type PortraitReading,
} from "../src/models/runtime/portrait/look.ts";
import { type Drawn, drawPeople } from "./drawn-people.ts";

/** Where a face of size 100 has its points, from its middle. Side B mirrors side A. */
const POINTS: { [name in PortraitPoint]?: [x: number, y: number] } = {
  eyeAOuter: [-29, -10],
  eyeAInner: [-9, -10],
  eyeAUpper: [-19, -16],
  eyeALower: [-19, -4],
  browAOuter: [-31, -22],
  browAMid: [-19, -28],
  browAInner: [-7, -24],
  noseTip: [0, 10],
  noseBase: [0, 16],
  nostrilA: [-8, 14],
  mouthA: [-18, 32],
  lipTop: [0, 28],
  lipBottom: [0, 40],
  forehead: [0, -62],
  chin: [0, 66],
  cheekA: [-50, 0],
  jawA: [-38, 40],
};
const ellipse = (x: number, y: number, rx: number, ry: number) => (x / rx) ** 2 + (y / ry) ** 2 < 1;

/**
 * Somebody with spots and pores before a chequered wall that is further away on the right, and what a
 * portrait model would read there.
 */
export async function portraitScene(width: number, height: number) {
  const person: Drawn = { x: width * 0.45, y: height * 0.45, size: height * 0.5 };
  const { x, y, size } = person;
  const data = await drawPeople(width, height, [person]).raw().toBuffer();
  /** What is drawn at a point. */
  const partAt = (px: number, py: number) => {
    // In units of a face of size 100, as in the table above. The order of the tests matters: the
    // hair's ellipse also covers the face, and the body begins inside it.
    const [u, v] = [((px - x) / size) * 100, ((py - y) / size) * 100];
    if (ellipse(u, v, 50, 66)) return "face";
    if (Math.abs(u) < 22 && v > 50 && v < 100) return "body";
    return ellipse(u, v + 12, 62, 78) ? "hair" : "wall";
  };

  const square = size / 8;
  for (let py = 0, at = 0; py < height; py++) {
    for (let px = 0; px < width; px++, at += 4) {
      const part = partAt(px, py);
      const isOdd = (Math.floor(px / square) + Math.floor(py / square)) % 2 === 1;
      if (part === "wall") data.set(isOdd ? [255, 250, 170] : [40, 70, 110], at);
      // Hair stays as it was drawn.
      if (part !== "face" && part !== "body") continue;
      const isSpot = Math.hypot((px % square) - square / 2, (py % square) - square / 2) < size / 90;
      // Pores shift by −6 to 6, computed from the place so that each run gives the same: at (1,
      // 0), 7919 % 13 is 2, so −4. A spot, in the middle of a square, is 25 darker still.
      const shade = ((px * 7919 + py * 104_729) % 13) - 6 - (isSpot ? 25 : 0);
      for (let channel = at; channel < at + 3; channel++) {
        data[channel] = Math.min(255, Math.max(0, (data[channel] as number) + shade));
      }
    }
  }

  const cells = PORTRAIT_PARTS_SIZE;
  const parts = new Uint8Array(cells * cells * 4);
  for (let cell = 0; cell < cells * cells; cell++) {
    const part = partAt(
      (((cell % cells) + 0.5) * width) / cells,
      ((Math.floor(cell / cells) + 0.5) * height) / cells,
    );
    if (part === "wall") continue;
    // Hair goes to the first channel, face to the second, body to the third; wall cells stay zero,
    // also in the fourth.
    parts[cell * 4 + ["hair", "face", "body"].indexOf(part)] = 255;
    parts[cell * 4 + 3] = 255;
  }
  const [depthWidth, depthHeight] = [126, 70];
  const depth = Uint8Array.from({ length: depthWidth * depthHeight }, (_, at) => {
    const share = ((at % depthWidth) + 0.5) / depthWidth;
    const row = (Math.floor(at / depthWidth) + 0.5) / depthHeight;
    // The wall falls from nearly 200 on the left towards 0: in column 31 the share is 31.5 / 126 =
    // 0.25, which gives 150.
    return partAt(share * width, row * height) === "wall" ? 200 * (1 - share) : 200;
  });
  const points = PORTRAIT_POINT_NAMES.flatMap((name) => {
    // Only a B before a capital or at the end names a side: "eyeBOuter" becomes "eyeAOuter", but
    // "lipBottom" stays.
    const mirrored = name.replace(/B(?=[A-Z]|$)/, "A") as PortraitPoint;
    const [px, py] = POINTS[mirrored] as [number, number];
    const across = mirrored === name ? px : -px;
    return [(x + (across * size) / 100) / width, (y + (py * size) / 100) / height];
  });
  const face = { points: Float32Array.from(points) };
  const reading: PortraitReading = { depth, depthWidth, depthHeight, parts, focus: 200, face };
  return { rgba: new Uint8Array(data), width, height, reading };
}
