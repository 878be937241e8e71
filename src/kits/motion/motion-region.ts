import { asRecord } from "../../agents/runtimes/loosely.ts";
import { fitLongEdge, type Size } from "../../models/runtime/picture-size.ts";
import { obj } from "../../studio/tool-schemas/builders.ts";

const LONG_EDGE_PX = 160;

/** A part of the picture, in fractions from its top left corner. */
export type Region = { x: number; y: number; w: number; h: number };

const place = { type: "number", minimum: 0, exclusiveMaximum: 1 };
const side = { type: "number", exclusiveMinimum: 0, maximum: 1 };
export const regionSchema = obj(
  { x: place, y: place, w: side, h: side },
  ["x", "y", "w", "h"],
  "Motion measurement area in fractions of the picture from the top left. Defaults to the full picture.",
);

/** The region in a call's arguments, if it has one. */
export function parseRegion(value: unknown): Region | undefined {
  if (value === undefined) return undefined;
  const { x, y, w, h } = asRecord(value) as Region;
  const isInside = [x, y, w, h].every(Number.isFinite) && x >= 0 && y >= 0 && x + w <= 1;
  if (!isInside || w <= 0 || h <= 0 || y + h > 1) {
    throw new Error("region must be {x,y,w,h} in fractions, with positive size inside the picture");
  }
  return { x, y, w, h };
}

/** Which pixels of a picture are measured, and the size that they are measured in. */
export function measuredPart({ width, height }: Size, region?: Region) {
  const { x, y, w, h } = region ?? { x: 0, y: 0, w: 1, h: 1 };
  const left = Math.floor(x * width);
  const top = Math.floor(y * height);
  const crop = {
    x: left,
    y: top,
    width: Math.ceil((x + w) * width) - left,
    height: Math.ceil((y + h) * height) - top,
  };
  return { crop, shape: fitLongEdge(crop, LONG_EDGE_PX, 1) };
}
