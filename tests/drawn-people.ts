import sharp from "sharp";
import { writeFilm } from "./picture-film.ts";

/** Somebody whose face the true detectors find. Places are pixels. */
export type Drawn = {
  /** The middle of the face, which is about as wide as it is `size`. */
  x: number;
  y: number;
  size: number;
  skin?: "light" | "dark";
  isTalking?: boolean;
  /** In degrees, clockwise. */
  tilt?: number;
};

const SKINS = { light: "#e8bc9c", dark: "#8a5638" };
const HAIR = { light: "#4a3018", dark: "#111111" };
/** Where a face of size 1 has its eyes, from its middle. */
const [EYE_X, EYE_Y] = [0.19, -0.1];

export function drawPeople(width: number, height: number, people: readonly Drawn[]) {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <defs><radialGradient id="shade">
      <stop offset="0" stop-color="#fff" stop-opacity=".25"/><stop offset="1" stop-opacity=".2"/>
    </radialGradient></defs>
    <rect width="${width}" height="${height}" fill="#778899"/>${people.map(person).join("")}</svg>`;
  return sharp(Buffer.from(svg)).blur(0.8).ensureAlpha();
}

export async function drawnPicture(width: number, height: number, people: readonly Drawn[]) {
  return { data: await drawPeople(width, height, people).raw().toBuffer(), width, height };
}

/**
 * Two people, every half second: they come towards each other, the light one hides the dark one for
 * a moment and goes on, turns away for a second and a half and is back when the dark one has left.
 */
export function meeting(): Drawn[][] {
  const light = (x: number): Drawn => ({ x, y: 180, size: 110 });
  const dark = (x: number): Drawn => ({ x, y: 180, size: 100, skin: "dark" });
  return [
    ...[0, 1, 2].map((step) => [dark(460 - step * 60), light(100 + step * 60)]),
    [light(280)],
    ...[4, 5].map((step) => [dark(460 - step * 60), light(100 + step * 60)]),
    ...[120, 100, 100].map((x) => [dark(x)]),
    ...[400, 400, 400].map((x) => [light(x)]),
  ];
}

/** A film that shows each of the scenes for the same time. */
export async function writeDrawnFilm(path: string, scenes: readonly Drawn[][], perSecond: number) {
  return writeFilm(
    path,
    await Promise.all(scenes.map((people) => drawnPicture(640, 360, people))),
    perSecond,
  );
}

/** Where somebody's eyes are drawn, the one on the left first. */
export function eyesOf({ x, y, size, tilt = 0 }: Drawn) {
  const angle = (tilt * Math.PI) / 180;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return [-EYE_X, EYE_X].map((side) => ({
    x: x + size * (side * cos - EYE_Y * sin),
    y: y + size * (side * sin + EYE_Y * cos),
  }));
}

function person({ x, y, size, skin = "light", isTalking = false, tilt = 0 }: Drawn): string {
  const [face, hair] = [SKINS[skin], HAIR[skin]];
  const eye = (at: number) =>
    `<ellipse cx="${at}" cy="-10" rx="10" ry="5.5" fill="#fff"/>
     <circle cx="${at}" cy="-10" r="5" fill="#332211"/>`;
  const mouth = isTalking
    ? `<ellipse cy="37" rx="17" ry="13" fill="#a33"/><ellipse cy="37" rx="14" ry="10" fill="#200"/>`
    : `<path d="M-18 32q18 -8 36 0q-18 14 -36 0" fill="#a33"/>`;
  return `<g transform="translate(${x} ${y}) rotate(${tilt}) scale(${size / 100})">
    <ellipse cy="-12" rx="62" ry="78" fill="${hair}"/>
    <rect x="-22" y="50" width="44" height="50" fill="${face}"/>
    <ellipse rx="50" ry="66" fill="${face}"/><ellipse rx="50" ry="66" fill="url(#shade)"/>
    ${eye(-100 * EYE_X)}${eye(100 * EYE_X)}
    <path d="M-31 -22q12 -9 24 -2M31 -22q-12 -9 -24 -2" stroke="${hair}" stroke-width="4" fill="none"/>
    <path d="M-3 -6q-4 16 -7 20q10 7 20 0q-3 -4 -7 -20" opacity=".13"/>${mouth}</g>`;
}
