/*
 * Checks the quick renderer against a slow one written straight from the formulas, and then checks
 * what the look does to a made scene. The slow one builds softened copies of the skin and the
 * wall, and works out each point from them: first the skin, then the blur over the result. Its
 * helpers keep each picture in bytes between steps, so that rounding happens at the same stages.
 * The remaining tests measure how much fine contrast survives in chosen places, which effects a
 * plan holds, and how the depth map is enlarged.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { portraitScene } from "../../../../tests/portrait-scene.ts";
import type { PortraitReading } from "../../runtime/portrait/look.ts";
import { ellipseBox, ellipseInside } from "./ellipse.ts";
import { depthFrame, type PortraitPlan, planPortrait, renderPortraitCpu } from "./render-look.ts";
import { smoothstep } from "./smoothstep.ts";

/**
 * Channels lie side by side as bytes, four to a point except in the depth map, which has one.
 * Values taken out of a picture run from 0 to 1.
 */
type Picture = { data: Uint8Array; width: number; height: number };
type Sides = [width: number, height: number];
type Values = number[];

/** The look worked out point by point, with nothing made ready or left out. */
function renderPlainly(rgba: Uint8Array, plan: PortraitPlan, reading: PortraitReading) {
  const { width, height, focus, blur, skin } = plan;
  const frame = { data: rgba, width, height };
  const parts = { data: reading.parts, width: 256, height: 256 };
  const depth = { data: reading.depth, width: reading.depthWidth, height: reading.depthHeight };
  const person = (at: Values) => smoothstep(0.3, 0.7, at[3] as number);
  const onSkin = (at: Values) => Math.max(at[1] as number, at[2] as number);
  // Colours are multiplied by how much a point is skin, and that weight goes into the fourth
  // channel. Softening both and dividing afterwards gives the mean of the skin alone, so hair or
  // wall doesn't bleed into it. The wall is handled in the same way, without the person.
  const skinOnly = shrunk(frame, plan.half, parts, onSkin);
  const wall = shrunk(frame, plan.half, parts, (at) => 1 - person(at));
  const fine = skin && gauss(skinOnly, skin.fine);
  const mid = skin && gauss(skinOnly, skin.mid);
  const base = skin && gauss(shrunk(skinOnly, plan.quarter), skin.base);
  const near = blur && gauss(wall, blur.near);
  const far = blur && gauss(shrunk(wall, plan.quarter), blur.far);

  const out = rgba.slice();
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const read = (picture: Picture, channels = 4) =>
        sample(picture, [width, height], x, y, channels);
      const unweighted = (picture: Picture | null, otherwise: Values) => {
        const found = picture ? read(picture) : [];
        const weight = found[3] ?? 0;
        // A colour of 0.3 at weight 0.5 is stored as 0.15 and comes back as 0.3. Near weight 0 the
        // bytes hold too little to divide, so the next finer picture stands in.
        return weight > 0.02 ? found.map((value) => value / weight) : otherwise;
      };
      const at = (y * width + x) * 4;
      let c = Array.from(rgba.subarray(at, at + 3), (value) => value / 255);
      const here = read(parts);
      // Greater depth values are nearer, so this is positive behind the focus and negative in
      // front of it.
      const behind = focus - (read(depth, 1)[0] as number);
      if (skin) {
        const within = (ellipse: typeof skin.oval, inner: number) => {
          const { left, top, right, bottom } = ellipseBox(ellipse);
          const isIn = x + 0.5 >= left && x + 0.5 <= right && y + 0.5 >= top && y + 0.5 <= bottom;
          return isIn ? ellipseInside(ellipse, x + 0.5, y + 0.5, inner) : 0;
        };
        const kept = Math.max(...skin.exclude.map((ellipse) => within(ellipse, 0.8)));
        // The second channel counts only inside the oval, the third anywhere. Both fade out inside
        // the excluded ellipses and from 0.1 to 0.22 behind the focus.
        const share =
          Math.max((here[1] as number) * within(skin.oval, 0.85), here[2] as number) *
          (1 - kept) *
          (1 - smoothstep(0.1, 0.22, behind));
        if (share > 0) {
          const f = unweighted(fine, c);
          const m = unweighted(mid, f);
          const b = unweighted(base, m);
          // Where two softened copies differ clearly there is an edge, and the damping of that
          // band is taken back.
          const e1 = smoothstep(0.02, 0.06, Math.abs(luma(f) - luma(m)));
          const e2 = smoothstep(0.02, 0.06, Math.abs(luma(m) - luma(b)));
          const amount = skin.smooth * share;
          const dark = luma(m) - luma(c);
          // Fully a spot when darker than its surroundings by 0.06 to 0.15. A difference of 0.1
          // gives 1, while one of 0.3 gives 0, so strong dark features stay.
          const isSpot = smoothstep(0.02, 0.06, dark) * (1 - smoothstep(0.15, 0.25, dark));
          const spot = skin.blemish * share * isSpot;
          // The factors say how much of each band is kept, from coarse to fine. With an amount of
          // 0.8, no edges and no spot they are 0.6, 0.52 and 0.8; with an amount and a spot of 0
          // they are all 1 and the colour comes out as it was.
          const k2 = 1 - 0.5 * amount * (1 - e2);
          const k1 = (1 - 0.6 * amount * (1 - e1)) * (1 - spot);
          const k0 = (1 - 0.25 * amount) * (1 - 0.7 * spot);
          const damped = blend(
            [b, m, f, c],
            ([b, m, f, c]) => b + (m - b) * k2 + (f - m) * k1 + (c - f) * k0,
          );
          c = damped.map((value) => Math.min(1, Math.max(0, value)));
        }
      }
      if (blur) {
        // Things in front of the focus are blurred too, but to 0.6 at most. The person isn't
        // blurred at any depth.
        const before = 0.6 * smoothstep(0.15, 0.45, -behind);
        const coc = Math.max(smoothstep(0.03, 0.3, behind), before) * (1 - person(here));
        const n = unweighted(near, c);
        const r = unweighted(far, n);
        // The first half goes from sharp to the near blur, the second from there to the far one:
        // 0.75 is halfway between the two blurs.
        const blurred = coc < 0.5 ? mix(c, n, 2 * coc) : mix(n, r, 2 * coc - 1);
        c = mix(c, blurred, smoothstep(0, 0.05, coc));
      }
      out.set(c.slice(0, 3).map(q8), at);
    }
  }
  return out;
}

/**
 * The tiny addition lifts halves that floating-point arithmetic left a hair too low, so that they
 * round up.
 */
const q8 = (value: number) => Math.min(255, Math.max(0, Math.floor(value * 255 + 0.5 + 1e-9)));
const luma = ([r = 0, g = 0, b = 0]: Values) => 0.2126 * r + 0.7152 * g + 0.0722 * b;
const blend = (all: Values[], how: (values: [number, number, number, number]) => number) =>
  [0, 1, 2].map((channel) =>
    how(all.map((one) => one[channel]) as [number, number, number, number]),
  );
const mix = (from: Values, to: Values, share: number) =>
  from.map((value, channel) => value + ((to[channel] as number) - value) * share);

function sample({ data, width, height }: Picture, to: Sides, x: number, y: number, channels = 4) {
  // Points are matched by their centres. From four columns to two, column 0 lands at 0.5 / 2 × 4 −
  // 0.5 = 0.5, halfway between the first two. Places beyond the border take the nearest edge
  // point.
  const [px, py] = [((x + 0.5) / to[0]) * width - 0.5, ((y + 0.5) / to[1]) * height - 0.5];
  const [left, top] = [Math.floor(px), Math.floor(py)];
  const at = (column: number, row: number) => {
    const inX = Math.min(width - 1, Math.max(0, column));
    const start = (Math.min(height - 1, Math.max(0, row)) * width + inX) * channels;
    return Array.from(data.subarray(start, start + channels), (value) => value / 255);
  };
  const above = mix(at(left, top), at(left + 1, top), px - left);
  return mix(above, mix(at(left, top + 1), at(left + 1, top + 1), px - left), py - top);
}

function shrunk(
  from: Picture,
  to: Sides,
  parts?: Picture,
  weigh?: (parts: Values) => number,
): Picture {
  // Takes one blended sample for each new point, not the mean of the whole area it covers.
  return drawn(to, (x, y) => {
    const found = sample(from, to, x, y);
    if (!parts || !weigh) return found;
    const weight = weigh(sample(parts, to, x, y));
    return [...found.slice(0, 3).map((value) => value * weight), weight];
  });
}

function gauss(picture: Picture, sigma: number): Picture {
  // A sigma of 2.7 gives a radius of ceil(8.1) = 9, thus 19 taps. A positive sigma below 0.3
  // leaves the picture as it is.
  const radius = sigma < 0.3 ? 0 : Math.min(32, Math.ceil(3 * sigma));
  const taps = Array.from({ length: 2 * radius + 1 }, (_, at) =>
    Math.fround(Math.exp(-((at - radius) ** 2) / (2 * sigma ** 2))),
  );
  const sum = taps.reduce((all, tap) => all + tap);
  const along = ({ data, width, height }: Picture, dx: number, dy: number) =>
    drawn([width, height], (x, y) =>
      [0, 1, 2, 3].map((channel) =>
        taps.reduce((all, tap, at) => {
          const px = Math.min(width - 1, Math.max(0, x + (at - radius) * dx));
          const py = Math.min(height - 1, Math.max(0, y + (at - radius) * dy));
          return (
            all + ((data[(py * width + px) * 4 + channel] as number) / 255) * Math.fround(tap / sum)
          );
        }, 0),
      ),
    );
  // The second pass works on the bytes of the first, so its rounding is part of the result.
  return along(along(picture, 1, 0), 0, 1);
}

function drawn([width, height]: Sides, at: (x: number, y: number) => Values): Picture {
  const data = new Uint8Array(width * height * 4);
  for (let place = 0; place < width * height; place++) {
    data.set(at(place % width, Math.floor(place / width)).map(q8), place * 4);
  }
  return { data, width, height };
}

/**
 * With all three on, both the skin and the blur branch of the plain version are run.
 */
const ALL = { blur: 1, smooth: 0.8, blemish: 0.7 };

// The first size divides evenly by four and the second has odd sides, where halves and quarters
// don't line up with whole points.
for (const [width, height] of [
  [240, 136],
  [131, 97],
] as const) {
  test(`the look on ${width} × ${height} is the one that is worked out plainly`, async () => {
    const { rgba, reading } = await portraitScene(width, height);
    const plan = planPortrait(ALL, reading, width, height);
    assert.ok(plan);
    const untouched = rgba.slice();
    const quick = renderPortraitCpu(rgba, plan, reading);
    assert.deepEqual(rgba, untouched);
    const plain = renderPlainly(rgba, plan, reading);
    const apart = plain.map((value, at) => Math.abs(value - (quick[at] as number)));
    assert.ok(apart.every((difference) => difference <= 1));
    // Halves may be rounded the other way.
    assert.ok(apart.filter(Boolean).length < plain.length / 250);
  });
}

test("the wall is softened where it is far, and the skin but not the eyes", async () => {
  const [width, height] = [640, 360];
  const { rgba, reading } = await portraitScene(width, height);
  const [x, y, size] = [288, 162, 180];
  /** How much the light changes from point to point in a square of 8 % of the face's size. */
  const contrast = (frame: Uint8Array, left: number, top: number) => {
    // Adds up the differences between horizontal neighbours in the first channel, over 14 × 14
    // points for a size of 180.
    let sum = 0;
    const side = Math.round(size * 0.08);
    for (let place = 0; place < side * side; place++) {
      const row = Math.round(top) + Math.floor(place / side);
      const at = (row * width + Math.round(left) + (place % side)) * 4;
      sum += Math.abs((frame[at] as number) - (frame[at + 4] as number));
    }
    return sum;
  };
  // A result of 1 means that the contrast is just as before; smaller ones mean softening.
  const kept = (look: object, left: number, top: number) => {
    const plan = planPortrait(look, reading, width, height);
    assert.ok(plan);
    const after = renderPortraitCpu(rgba, plan, reading);
    return contrast(after, left, top) / contrast(rgba, left, top);
  };
  const farWall = [600, 100] as const;
  const nearWall = [15, 100] as const;
  const cheek = [x - 0.3 * size, y + 0.1 * size] as const;
  const eye = [x - 0.23 * size, y - 0.14 * size] as const;
  assert.ok(kept({ blur: 1 }, ...farWall) < 0.6);
  assert.equal(kept({ blur: 1 }, ...nearWall), 1);
  assert.equal(kept({ blur: 1 }, ...cheek), 1);
  assert.ok(kept({ smooth: 1 }, ...cheek) < 0.8);
  assert.ok(kept({ blemish: 1 }, ...cheek) < 0.9);
  assert.equal(kept({ smooth: 1, blemish: 1 }, ...eye), 1);
  assert.equal(kept({ smooth: 1, blemish: 1 }, ...farWall), 1);
});

test("a plan has what applies to the frame", async () => {
  const { reading } = await portraitScene(1920, 1080);
  const plan = planPortrait({ blur: 0.5 }, reading, 1920, 1080);
  // The equal sigmas don't make equal blurs: the far one is applied to the quarter-size picture,
  // where each point covers twice the width.
  assert.deepEqual(plan?.blur, { amount: 0.5, near: 2.7, far: 2.7 });
  assert.equal(plan.skin, null);
  // The face is about a quarter as wide as the picture.
  assert.equal(planPortrait({ smooth: 1 }, reading, 80, 45), null);
  // A quarter of 80 is about 20 points, too few for the skin effects, while a quarter of 96, about
  // 24, is enough.
  assert.ok(planPortrait({ smooth: 1 }, reading, 96, 54));
  assert.equal(planPortrait({ blemish: 1 }, { ...reading, face: null }, 1920, 1080), null);
});

test("a depth frame is the depth map in the film's size", () => {
  const depth = Uint8Array.of(0, 100, 0, 200);
  const reading = { depth, depthWidth: 2, depthHeight: 2 } as PortraitReading;
  // Columns fall at −0.25, 0.25, 0.75 and 1.25 of the small map, and the outer two are held at its
  // edge. In the second row, the second value is 25 × 0.75 + 50 × 0.25 = 31.25, rounded to 31.
  const rows = [
    [0, 25, 75, 100],
    [0, 31, 94, 125],
    [0, 44, 131, 175],
    [0, 50, 150, 200],
  ];
  assert.deepEqual([...depthFrame(reading, 4, 4)], rows.flat());
});
