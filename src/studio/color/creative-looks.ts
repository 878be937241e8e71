/*
 * Defines the creative looks as plain functions from one gamma-encoded colour to another, built
 * from the shared colour helpers.
 */
import {
  balanced,
  clamp01,
  eachChannel,
  luma709,
  mixTriple,
  saturated,
  sCurve,
} from "./color-math.ts";
import type { Rgb } from "./cube-lut.ts";

type CreativeLook = { id: string; colorOf: (color: Rgb) => Rgb };

function tealOrange(color: Rgb): Rgb {
  const luma = clamp01(luma709(color));
  // Squared weights keep the tints near the ends: black gets 1 and 0, white 0 and 1, while a luma
  // of 0.5 gets 0.25 of each.
  const shadow = (1 - luma) ** 2;
  const high = luma ** 2;
  const toned: Rgb = [
    color[0] - 0.035 * shadow + 0.045 * high,
    color[1] + 0.012 * shadow + 0.01 * high,
    color[2] + 0.045 * shadow - 0.05 * high,
  ];
  return saturated(eachChannel(toned, clamp01), 1.08);
}

function bleach(color: Rgb): Rgb {
  const luma = luma709(color);
  // Uses the luma of the whole colour, not the channel, to choose the branch. With luma 0.25, a
  // channel of 0.4 becomes 2 * 0.4 * 0.25 = 0.2.
  const overlay = (value: number) =>
    luma < 0.5 ? 2 * value * luma : 1 - 2 * (1 - value) * (1 - luma);
  const mixed = mixTriple(color, eachChannel(color, overlay), 0.6);
  return saturated(
    eachChannel(mixed, (value) => sCurve(value, 0.25)),
    0.6,
  );
}

function mono(color: Rgb): Rgb {
  const gray = sCurve(luma709(color), 0.2);
  return [gray, gray, gray];
}

export const CREATIVE_LOOKS: readonly CreativeLook[] = [
  { id: "look-warm", colorOf: (color) => saturated(balanced(color, [1.07, 1, 0.9]), 1.04) },
  { id: "look-cool", colorOf: (color) => balanced(color, [0.93, 1, 1.08]) },
  { id: "look-teal-orange", colorOf: tealOrange },
  {
    id: "look-fade",
    // Black lands on 0.06 and white on 0.06 + 0.88 = 0.94.
    colorOf: (color) =>
      saturated(
        eachChannel(color, (value) => 0.06 + 0.88 * sCurve(value, -0.15)),
        0.88,
      ),
  },
  { id: "look-bleach", colorOf: bleach },
  { id: "look-mono", colorOf: mono },
  {
    id: "look-punch",
    colorOf: (color) =>
      saturated(
        eachChannel(color, (value) => sCurve(value, 0.45)),
        1.12,
      ),
  },
];
