/*
 * Marks and follows coloured rectangles on drawn frames, with graphs written to a temporary
 * folder, and compares the masks with where the rectangles were drawn. A frame is encoded first,
 * then either marked by a prompt or tracked against an `ObjectMemory`, and what comes back is put
 * into that memory for the frames that follow. All tests share one model, which the last of them
 * closes, so their order counts.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test, { after, before } from "node:test";
import { writeObjectGraphs } from "../../../../tests/object-graphs.ts";
import { OBJECT_FILES } from "../model-files.ts";
import { maskAlpha } from "./mask-alpha.ts";
import { ObjectMemory } from "./object-memory.ts";
import { OBJECT_INPUT, ObjectModel, type ObjectPrompt } from "./object-model.ts";

type Rectangle = [x: number, y: number, width: number, height: number];

let temp: Awaited<ReturnType<typeof mkdtempDisposable>>;
let model: ObjectModel;
before(async () => {
  temp = await mkdtempDisposable(join(tmpdir(), "tavren-objects-"));
  model = new ObjectModel(await writeObjectGraphs(join(temp.path, "edgetam")));
});
after(async () => {
  model.close();
  await temp.remove();
});

/** A grey frame with things on it, in 256ths of its sides. */
function frameWith(things: [colour: number[], place: Rectangle][]): Uint8Array {
  const pixels = new Uint32Array(OBJECT_INPUT * OBJECT_INPUT).fill(0xff606060);
  for (const [[red = 0, green = 0, blue = 0], place] of things) {
    const colour = 0xff000000 + blue * 0x10000 + green * 0x100 + red;
    // Places are in cells of the mask, and a cell is four pixels of the input wide: x 70 starts at
    // pixel 280.
    const [x, y, width, height] = place.map((side) => side * 4) as Rectangle;
    for (let row = y; row < y + height; row++) {
      pixels.fill(colour, row * OBJECT_INPUT + x, row * OBJECT_INPUT + x + width);
    }
  }
  return new Uint8Array(pixels.buffer);
}

/** Where a mask lies, if it is a full rectangle. */
function placeOf(logits: Float32Array): Rectangle | null {
  // Any trace of alpha counts, so a blurred edge would make the place larger. A logit that isn't a
  // number passes neither comparison in `maskAlpha` and leaves the cell at 0.
  const cells = [...maskAlpha(logits).entries()].filter(([, alpha]) => alpha > 0);
  // Without cells, the smallest and largest below would be infinite.
  if (cells.length === 0) return null;
  const xs = cells.map(([cell]) => cell % 256);
  const ys = cells.map(([cell]) => Math.floor(cell / 256));
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  const [width, height] = [Math.max(...xs) - x + 1, Math.max(...ys) - y + 1];
  // The cells fill their bounding box only if there are as many of them as its area.
  assert.equal(cells.length, width * height, "the mask has holes");
  return [x, y, width, height];
}

const [RED, BLUE] = [
  [255, 0, 0],
  [0, 0, 255],
];

test("a thing is followed both ways while it moves, hides and changes its colour", async () => {
  const frames = 30;
  const marked = 12;
  const isHidden = (at: number) => at >= 16 && at < 20;
  // At the marked frame 12 this is [70, 52, 30, 20]. The blue rectangle stays far below the path,
  // as something that must not be picked instead.
  const placeAt = (at: number): Rectangle => [10 + at * 5, 40 + at, 30, 20];
  // Green grows by 6 a frame, from 0 to 174 at frame 29, so the thing drifts away from the colour
  // it was marked with.
  const frameAt = (at: number) =>
    frameWith([
      [BLUE, [5, 200, 60, 40]],
      ...(isHidden(at) ? [] : ([[[255, at * 6, 0], placeAt(at)]] as [number[], Rectangle][])),
    ]);

  const memory = new ObjectMemory(model.temporal);
  const [x, y, width, height] = placeAt(marked);
  // The middle of the marked place as a share of the frame: 85 / 256 and 62 / 256.
  const middle = { x: (x + width / 2) / 256, y: (y + height / 2) / 256, keep: true };
  using first = await model.encode(frameAt(marked));
  const found = await model.condition(first, { points: [middle] });
  assert.deepEqual(placeOf(found.logits), placeAt(marked));
  memory.condition(marked, found.memory);

  async function follow(at: number, reverse: boolean) {
    using frame = await model.encode(frameAt(at));
    const { logits, score, memory: seen } = await model.track(frame, memory, at, reverse, frames);
    // Hidden frames are remembered as well. Frame 20 is compared with 14 to 19, of which only 14
    // and 15 show the thing, and with the marked one.
    memory.remember(at, seen, reverse);
    assert.equal(score > 0, !isHidden(at), `frame ${at}`);
    assert.deepEqual(placeOf(logits), isHidden(at) ? null : placeAt(at), `frame ${at}`);
  }
  for (let at = marked + 1; at < frames; at++) await follow(at, false);
  // Uses the same memory after the way forwards: frame 11 finds the marked 12 and the tracked 13
  // to 17 ahead of it, which were kept because they are near the mark.
  for (let at = marked - 1; at >= 0; at--) await follow(at, true);
});

const [LEFT, RIGHT]: Rectangle[] = [
  [40, 100, 40, 40],
  [120, 100, 40, 40],
];
/**
 * Prompts are in shares of the frame, places in 256ths. The point at 0.55, 0.5 is cell 140.8, 128,
 * inside the right thing. The first box spans 32 to 96 across and 96 to 160 down, all around the
 * left one. The box beyond the edge ends at 128, so it holds the left thing and just 8 columns of
 * the right. In the mixed prompt the box holds both, and the point to leave out lies in the gap
 * between them.
 */
const prompts: [what: string, ObjectPrompt, Rectangle | null][] = [
  ["a point", { points: [{ x: 0.55, y: 0.5, keep: true }] }, RIGHT as Rectangle],
  ["a box", { box: { x: 0.125, y: 0.375, w: 0.25, h: 0.25 } }, LEFT as Rectangle],
  ["a box beyond the edge", { box: { x: -0.25, y: -1, w: 0.75, h: 3 } }, LEFT as Rectangle],
  [
    "a box with a point to keep and one to leave out",
    {
      box: { x: 0.125, y: 0.375, w: 0.55, h: 0.25 },
      points: [
        { x: 0.55, y: 0.5, keep: true },
        { x: 0.4, y: 0.5, keep: false },
      ],
    },
    RIGHT as Rectangle,
  ],
  ["nothing", {}, null],
];
for (const [what, prompt, place] of prompts) {
  test(`${what} marks ${place ?? "nothing"}`, async () => {
    const things: [number[], Rectangle][] = [
      [RED as number[], LEFT as Rectangle],
      [BLUE as number[], RIGHT as Rectangle],
    ];
    using frame = await model.encode(frameWith(things));
    assert.deepEqual(placeOf((await model.condition(frame, prompt)).logits), place);
  });
}

test("what is missing or doesn't fit is said", async () => {
  const notInstalled = /^Error: the object model is not installed$/;
  const frame = frameWith([]);
  await assert.rejects(new ObjectModel().encode(frame), notInstalled);
  // The getter throws at once, while `encode` gives a promise that rejects, hence the two kinds of
  // assertion.
  assert.throws(() => new ObjectModel().temporal, notInstalled);

  // A folder of its own, since its settings are overwritten and the shared model still needs good
  // ones.
  const folder = await writeObjectGraphs(join(temp.path, "other"));
  const other = new ObjectModel(folder);
  const settings = join(folder, OBJECT_FILES.settings);
  // One row of two numbers, where an `ObjectMemory` asks for 7 times 64.
  await writeFile(settings, JSON.stringify({ temporalPositions: [[1, 2]] }));
  assert.throws(
    () => other.temporal,
    /^Error: object model: memory.json does not match the model$/,
  );

  const encoded = await model.encode(frame);
  const memory = new ObjectMemory(model.temporal);
  // The empty prompt marks nothing, so the memory holds a frame without any object.
  memory.condition(0, (await model.condition(encoded, {})).memory);
  // What was never seen has no colour, and the score isn't a number.
  const { score, logits } = await model.track(encoded, memory, 1, false, 2);
  // The strict comparison takes NaN as equal to NaN, which `===` would not.
  assert.deepEqual([score, placeOf(logits)], [Number.NaN, null]);
  // The same arguments worked just before, so only the close can make the next call reject. No
  // test after this one could use the model; the `after` hook closes it a second time.
  model.close();
  await assert.rejects(model.track(encoded, memory, 1, false, 2), notInstalled);
});
