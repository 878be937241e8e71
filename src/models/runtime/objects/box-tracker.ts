import type { Picture } from "../picture-size.ts";
import { bestBox } from "./best-box.ts";
import { meanColour, subwindow } from "./subwindow.ts";

/** A centre and a size, in pixels of the picture. */
export type Box = { cx: number; cy: number; w: number; h: number };
export type FoundBox = {
  box: Box;
  /** How sure the place is, 0 to 1. */
  score: number;
  /** How much what is there looks like what the first box held, 0 to 1. */
  likeness: number;
};

export type TrackerNetworks = {
  features(pixels: Float32Array, side: number): Promise<Float32Array>;
  locate(
    template: Float32Array,
    search: Float32Array,
  ): Promise<{ cls: Float32Array; loc: Float32Array }>;
};

/** The sides of the square around the object, and of the one in which it is looked for. */
export const EXEMPLAR_SIDE = 127;
const SEARCH_SIDE = 255;
/** The surroundings that belong to the square, as a share of the box's width and height. */
const CONTEXT = 0.5;
const LEAST_SIDE = 10;

/** Follows one box in one direction. */
export class BoxTracker {
  #networks: TrackerNetworks;
  #template: Float32Array;
  #fill: readonly number[];
  #box: Box;

  private constructor(
    networks: TrackerNetworks,
    template: Float32Array,
    fill: readonly number[],
    box: Box,
  ) {
    this.#networks = networks;
    this.#template = template;
    this.#fill = fill;
    this.#box = box;
  }

  static async start(networks: TrackerNetworks, picture: Picture, box: Box): Promise<BoxTracker> {
    const fill = meanColour(picture);
    const template = await exemplar(networks, picture, box, fill);
    return new BoxTracker(networks, template, fill, { ...box });
  }

  /** Finds the box in the next picture. */
  async next(picture: Picture): Promise<FoundBox> {
    const { cx, cy, w, h } = this.#box;
    const context = contextSide(this.#box);
    const side = Math.round((context * SEARCH_SIDE) / EXEMPLAR_SIDE);
    const pixels = subwindow(picture, cx, cy, side, SEARCH_SIDE, this.#fill);
    const search = await this.#networks.features(pixels, SEARCH_SIDE);
    const { cls, loc } = await this.#networks.locate(this.#template, search);
    const found = bestBox(cls, loc, w, h, EXEMPLAR_SIDE / context);

    const blend = (old: number, now: number) => old * (1 - found.rate) + now * found.rate;
    const inside = (place: number, length: number) => Math.min(length, Math.max(0, place));
    this.#box = {
      cx: inside(cx + found.dx, picture.width),
      cy: inside(cy + found.dy, picture.height),
      w: Math.min(picture.width, Math.max(LEAST_SIDE, blend(w, found.w))),
      h: Math.min(picture.height, Math.max(LEAST_SIDE, blend(h, found.h))),
    };
    const seen = await exemplar(this.#networks, picture, this.#box, this.#fill);
    return {
      box: { ...this.#box },
      score: found.score,
      likeness: likeness(this.#template, seen),
    };
  }
}

/** The side of a square that holds the box and some of what is around it. */
function contextSide({ w, h }: Box): number {
  const around = CONTEXT * (w + h);
  return Math.sqrt((w + around) * (h + around));
}

/** What the networks make of the box's content. */
function exemplar(
  networks: TrackerNetworks,
  picture: Picture,
  box: Box,
  fill: readonly number[],
): Promise<Float32Array> {
  const side = Math.round(contextSide(box));
  const pixels = subwindow(picture, box.cx, box.cy, side, EXEMPLAR_SIDE, fill);
  return networks.features(pixels, EXEMPLAR_SIDE);
}

const GRID = 8;
const CELLS = GRID * GRID;

/** Compares the middle of two squares, where the object itself is. */
function likeness(one: Float32Array, other: Float32Array): number {
  let [product, energy, otherEnergy] = [0, 0, 0];
  for (let channel = 0; channel < one.length; channel += CELLS) {
    for (let row = 2; row <= 5; row++) {
      for (let column = 2; column <= 5; column++) {
        const at = channel + row * GRID + column;
        const [a, b] = [one[at] as number, other[at] as number];
        product += a * b;
        energy += a * a;
        otherEnergy += b * b;
      }
    }
  }
  if (!(energy > 0 && otherEnergy > 0)) return 0;
  return Math.min(1, Math.max(0, product / Math.sqrt(energy * otherEnergy)));
}
