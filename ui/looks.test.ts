/*
 * Tries the corner for looks and effects as a creator would, by sending input and pointer events
 * to the real page. One picture of a single colour is used throughout, so a change in any pixel
 * read back comes from a look or an effect. The steps build on each other: the look, the effect
 * and the boxes stay set until a later step changes them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { PICTURE_EFFECT_IDS } from "../src/studio/picture-effects/picture-effects.ts";
import { home } from "../tests/own-home.ts";
import { Studio } from "../tests/studio.ts";

type Pixel = [red: number, green: number, blue: number, alpha: number];

/** Stands in the page: a creator's picture, of 64 by 36 pixels, and what becomes of it. */
const HANDS = `
  const inLooks = (selector) => document.querySelector(".looks " + selector);
  const choose = (name, value) => {
    const field = inLooks("[name=" + name + "]");
    if (value instanceof FileList) field.files = value;
    else field.value = value;
    field.dispatchEvent(new Event("input", { bubbles: true }));
  };
  const pixels = () => {
    const copy = new OffscreenCanvas(64, 36).getContext("2d");
    copy.drawImage(inLooks("canvas"), 0, 0);
    const at = (x, y) => [...copy.getImageData(x, y, 1, 1).data];
    return { left: at(8, 18), right: at(56, 18), top: at(32, 0) };
  };
  const drawBox = (...corners) => {
    const { left, top, width, height } = inLooks("canvas").getBoundingClientRect();
    inLooks("canvas").setPointerCapture = () => {};
    for (const [i, [x, y]] of corners.entries()) {
      const at = { clientX: left + x * width, clientY: top + y * height };
      inLooks("canvas").dispatchEvent(new PointerEvent(i ? "pointerup" : "pointerdown", at));
    }
  };
`;

test("a creator tries looks and effects on a picture, and an effect on a part of it", async () => {
  await using studio = new Studio(home);
  // Each script gets its own copy of the helpers in a function of its own, so their names don't
  // clash from one call to the next.
  const inPage = (script: string) => studio.run(`(async () => {${HANDS}${script}})()`);
  await studio.until("Boolean(document.querySelector('.looks'))");
  // A file field takes only a `FileList`, which can't be built directly. The `DataTransfer`
  // supplies one.
  await inPage(`
    const picture = new OffscreenCanvas(64, 36);
    const brush = picture.getContext("2d");
    brush.fillStyle = "rgb(200, 80, 40)";
    brush.fillRect(0, 0, 64, 36);
    const files = new DataTransfer();
    files.items.add(new File([await picture.convertToBlob()], "clay.png"));
    choose("picture", files.files);
  `);
  // The canvas is shown only after the picture has been decoded and handed to the stage, so there
  // are pixels to read from here on.
  await studio.until("!document.querySelector('.looks canvas').hidden");

  const plain: Pixel = [200, 80, 40, 255];
  // Two steps of 255 either way are allowed in each channel, for rounding on the way through the
  // canvas.
  const near = (pixel: Pixel, expected: Pixel) =>
    assert.ok(
      expected.every((value, i) => Math.abs(value - (pixel[i] as number)) <= 2),
      `${pixel} is not ${expected}`,
    );
  type Pixels = { left: Pixel; right: Pixel; top: Pixel };
  const draw = (script: string) => inPage(`${script}; return pixels();`) as Promise<Pixels>;

  near((await draw('choose("strength", "1")')).left, plain);
  const mono = await draw('choose("look", "look-mono")');
  // The exact grey isn't fixed: it is enough that green and blue equal red.
  near(mono.left, [mono.left[0], mono.left[0], mono.left[0], 255]);
  // Without this the look would still colour the checks of the effects.
  await inPage('choose("look", "")');

  for (const id of PICTURE_EFFECT_IDS) {
    await inPage(`choose("effect", "${id}")`);
    // A failed drawing writes its message into the output, which opening the picture had emptied.
    assert.equal(await studio.run("document.querySelector('.looks output').textContent"), "", id);
  }

  near((await draw('choose("effect", "letterbox")')).top, [0, 0, 0, 255]);
  // The corners outside the canvas are clamped, so the box covers x from 0 to 0.5 over the whole
  // height. The left pixel at 8 / 64 = 0.125 lies in it, the right one at 56 / 64 = 0.875 doesn't.
  const half = await draw('choose("effect", "bw"); drawBox([-0.1, -0.1], [0.5, 1.1])');
  near(half.left, [half.left[1], half.left[1], half.left[1], 255]);
  near(half.right, plain);
  // Pressing and letting go at one point is a click, which drops the boxes. The effect then covers
  // the right side too.
  const whole = await draw("drawBox([0.5, 0.5], [0.5, 0.5])");
  near(whole.right, whole.left);
});
