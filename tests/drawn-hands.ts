/*
 * Draws hands as an SVG and turns it into raw pixels with sharp. Each hand is laid out once at
 * size 100 around its own middle, and a group transform then scales, tilts and moves it, in that
 * order.
 */
import sharp from "sharp";

/** An open hand that the true models find. Places are pixels, the angle is in degrees. */
export type DrawnHand = { x: number; y: number; size: number; tilt?: number };

const FINGERS: [x: number, y: number, length: number, angle: number, width: number][] = [
  [-30, -42, 62, -12, 17],
  [-10, -48, 72, -3, 18],
  [11, -46, 66, 5, 17],
  [30, -38, 50, 15, 15],
  [-38, 14, 62, -52, 20],
];

/** A hand of size 100 is about that wide. A red disc stands for a body: see body-graphs.ts. */
export async function drawnHands(
  width: number,
  height: number,
  hands: readonly DrawnHand[],
  body: { x: number; y: number } | null = null,
) {
  // Without a body this is null, which `?? ""` below keeps from being printed into the SVG. The
  // disc comes last, so it covers any hand it meets.
  const disc = body && `<circle cx="${body.x}" cy="${body.y}" r="30" fill="#f00"/>`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <defs><linearGradient id="shade" x2="1" y2="0"><stop stop-color="#c98f6c"/>
      <stop offset=".5" stop-color="#efc3a4"/><stop offset="1" stop-color="#c08763"/>
    </linearGradient></defs>
    <rect width="${width}" height="${height}" fill="#33424f"/>${hands.map(hand).join("")}${disc ?? ""}</svg>`;
  // The alpha channel makes it four bytes a pixel: 640 by 360 gives 921600 bytes.
  const drawn = sharp(Buffer.from(svg)).blur(1).ensureAlpha();
  return { data: await drawn.raw().toBuffer(), width, height };
}

function hand({ x, y, size, tilt = 0 }: DrawnHand): string {
  // A finger is drawn upwards from its joint, then turned about it. The first is 17 wide and
  // reaches from y -62 to 12, 74 in all; the 12 below the joint go under the palm, which is drawn
  // later.
  const fingers = FINGERS.map(
    ([at, top, length, angle, width]) =>
      `<rect x="${-width / 2}" y="${-length}" width="${width}" height="${length + 12}"
        rx="${width / 2}" transform="translate(${at} ${top}) rotate(${angle})" fill="url(#shade)"
        stroke="#a06a4a" stroke-width="1.5"/>`,
  );
  return `<g transform="translate(${x} ${y}) rotate(${tilt}) scale(${size / 100})">
    <rect x="-24" y="40" width="48" height="120" rx="14" fill="url(#shade)"/>${fingers.join("")}
    <path d="M-40 -44Q0 -62 40 -40Q46 10 28 56H-26Q-50 20 -40 -44Z" fill="#eabd9d"/>
    <path d="M-26 -8Q0 -22 34 -14M-30 8Q0 -4 22 34M-24 -14Q-6 10 -14 44" fill="none"
      stroke="#b98262" stroke-width="2"/></g>`;
}
