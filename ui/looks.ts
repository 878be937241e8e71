/*
 * Shows a picture with a colour look and an effect on it, which can be kept to boxes drawn by
 * hand. The form's fields hold what is chosen, while the stage, the boxes and the pending
 * animation frame are kept beside it. An input event goes through opening, grading and painting in
 * that order, as far as the changed field needs it. Letting go of the pointer changes the boxes
 * and only paints again.
 */
import { CREATIVE_LOOKS } from "../src/studio/color/creative-looks.ts";
import { lutFromFunction } from "../src/studio/color/cube-lut.ts";
import {
  MAX_PICTURE_EFFECT_REGIONS,
  MIN_PICTURE_EFFECT_REGION,
  PICTURE_EFFECTS,
} from "../src/studio/picture-effects/picture-effects.ts";
import { corner } from "./corner.ts";
import { PictureStage, type Region } from "./picture-stage.ts";

const LOOK_POINTS = 33;
const MAX_EDGE_PX = 1920;

const options = (ids: string[]) => ids.map((id) => `<option>${id}</option>`).join("");
const section = corner(
  "Effects and looks",
  `<form>
     <input type="file" name="picture" accept="image/*" aria-label="Picture" />
     <label>Look <select name="look"><option value="">none</option>
       ${options(CREATIVE_LOOKS.map(({ id }) => id))}</select></label>
     <label>Effect <select name="effect"><option value="">none</option>
       ${options(PICTURE_EFFECTS.map(({ id }) => id))}</select></label>
     <label>Strength <input type="range" name="strength" min="0" max="1" step="0.01" /></label>
   </form>
   <canvas hidden></canvas>
   <output>Pick a picture. Draw a box on it to keep an effect to that part, click to forget the boxes.</output>`,
  "picture",
);
section.className = "looks";

const canvas = section.querySelector("canvas") as HTMLCanvasElement;
const said = section.querySelector("output") as HTMLOutputElement;
const form = section.querySelector("form") as HTMLFormElement;
const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
/**
 * Stays undefined until the first picture is opened, and until then grading and painting do
 * nothing.
 */
let stage: PictureStage | undefined;
let regions: Region[] = [];
let next = 0;

form.addEventListener("submit", (event) => event.preventDefault());
form.addEventListener("input", async ({ target }) => {
  try {
    // Opening has to be finished first, as it makes the stage that the steps below work on.
    if (target === field("picture")) await open(field("picture").files?.[0]);
    const effect = PICTURE_EFFECTS.find(({ id }) => id === field("effect").value);
    // A newly chosen effect brings its own strength. Moving the slider afterwards doesn't come
    // through here, so the creator's value stays.
    if (target === field("effect") && effect) field("strength").value = String(effect.strength);
    // A look may have been chosen before there was a stage to take it, so a new picture is graded
    // too.
    if (target === field("picture") || target === field("look")) grade();
    draw();
  } catch (error) {
    said.textContent = `That failed: ${(error as Error).message}`;
  }
});

async function open(file?: File) {
  if (!file) return;
  const whole = await createImageBitmap(file);
  // Large pictures are scaled down and small ones stay as they are: 3840 by 2160 gives 0.5 and a
  // width of 1920, while 800 by 600 stays at 1.
  const scale = Math.min(1, MAX_EDGE_PX / Math.max(whole.width, whole.height));
  // A very narrow picture could round to no width at all: 1 by 5000 gives 0.384, which is raised
  // to 1.
  const resizeWidth = Math.max(1, Math.round(whole.width * scale));
  // Only the width is given, so the height follows in proportion.
  const picture = await createImageBitmap(whole, { resizeWidth, premultiplyAlpha: "none" });
  stage ??= new PictureStage(canvas);
  stage.show(picture);
  canvas.hidden = false;
  // Boxes are shares of the picture they were drawn on and don't carry over to the next.
  regions = [];
  said.textContent = "";
}

function grade() {
  const look = CREATIVE_LOOKS.find(({ id }) => id === field("look").value);
  // With no look chosen this hands over undefined, not a table.
  stage?.grade(look && lutFromFunction(LOOK_POINTS, look.colorOf));
}

/** An effect that moves is drawn on and on, as it is on a film. */
function draw() {
  // Input and pointer events call this as well as the animation. Dropping the pending frame keeps
  // it to one loop, however often it is called.
  cancelAnimationFrame(next);
  if (!stage) return;
  const effect = PICTURE_EFFECTS.find(({ id }) => id === field("effect").value);
  // Without an effect the picture still has to be painted for its look, so some effect is named at
  // strength 0. Boxes are passed only to an effect that can be kept to a part, but they are
  // remembered for the next one.
  stage.paint({
    id: effect?.id ?? "bw",
    strength: effect ? field("strength").valueAsNumber : 0,
    regions: effect?.regional ? regions : [],
    timeSec: performance.now() / 1000,
  });
  if (effect?.moving) next = requestAnimationFrame(draw);
}

/**
 * Gives a place as shares of the canvas as it is shown, from 0 to 1, so its size on the page
 * doesn't matter. A pointer outside is moved to the nearest edge.
 */
const share = (event: PointerEvent) => {
  const box = canvas.getBoundingClientRect();
  const within = (value: number) => Math.min(1, Math.max(0, value));
  return {
    x: within((event.clientX - box.left) / box.width),
    y: within((event.clientY - box.top) / box.height),
  };
};

canvas.addEventListener("pointerdown", (down) => {
  const from = share(down);
  // With the pointer captured, letting go outside the canvas still ends the box.
  canvas.setPointerCapture(down.pointerId);
  const finish = (up: PointerEvent) => {
    const to = share(up);
    // The box may be drawn in any direction: from (0.8, 0.6) to (0.2, 0.1) gives x 0.2, y 0.1, w
    // 0.6 and h 0.5.
    const region = {
      x: Math.min(from.x, to.x),
      y: Math.min(from.y, to.y),
      w: Math.abs(to.x - from.x),
      h: Math.abs(to.y - from.y),
    };
    const isBox = Math.min(region.w, region.h) >= MIN_PICTURE_EFFECT_REGION;
    // The shorter side decides whether it is a box. Beyond the limit the oldest box is dropped,
    // and anything too small counts as a click and clears them all.
    regions = isBox ? [...regions, region].slice(-MAX_PICTURE_EFFECT_REGIONS) : [];
    draw();
  };
  canvas.addEventListener("pointerup", finish, { once: true });
});
