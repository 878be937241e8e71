import assert from "node:assert/strict";
import { readdir, readFile } from "node:fs/promises";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import sharp from "sharp";
import { callTool, kitNeeds } from "../../../tests/kit-needs.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import { exactRate, watchTools } from "./watch-tools.ts";

const FPS = 30_000 / 1001;
const FRAMES = 1200;
const ASK_EVERY_MS = 20;

let media: Awaited<ReturnType<typeof mediaFolder>>;
let film: Buffer;
/** Frames 700 to 759 come twice each, 900 is white, and from 20 to 24 seconds it is silent. */
const greyOf = (frame: number) => 60 + 2 * Math.abs((frame % 80) - 40);
before(async () => {
  media = await mediaFolder();
  // Rounds down to an even frame within the stretch, so 724 and 725 both show 724. That halves the
  // cadence there without changing the film's length.
  const shown = "if(between(N,700,759),floor(N/2)*2,N)";
  // The same triangle wave as greyOf, which has to change along with it: neighbouring frames
  // differ by 2, and the grey swings between 60 and 140 every 80 frames. Frame 900 breaks out to
  // 235.
  const grey = `lum='if(eq(N,900),235,60+2*abs(mod(${shown},80)-40))'`;
  const picture = `color=s=64x36:r=30000/1001:d=${FRAMES / FPS},format=gray,geq=${grey}`;
  const sound = `sine=d=${FRAMES / FPS},volume='if(between(t,20,24),0,1)':eval=frame`;
  const sources = ["-f", "lavfi", "-i", picture, "-f", "lavfi", "-i", sound];
  // Lossless coding keeps the greys exact enough to tell one frame from the next.
  film = await readFile(await media.make("cut.mp4", ...sources, "-c:v", "libx264", "-qp", "0"));
});
after(() => media[Symbol.asyncDispose]());

type Render = Record<string, unknown>;
type Answer = (sink: string) => Render;
const leave = (sink: string) =>
  fetch(sink, {
    method: "PUT",
    body: new Uint8Array(film),
    headers: { origin: "tavren-app://app" },
  });

/** An editor that answers each question about its render in turn, the last one for good. */
function editorThat(start: Answer, ...statuses: Answer[]) {
  const actions: string[] = [];
  let sink = "";
  // Handed out to the tests as well, so that one can change what get_state tells before it calls
  // the tool.
  const state = { canvas: { fps: FPS }, durationFrames: FRAMES };
  const { needs } = kitNeeds({
    editor: {
      get_state: () => ({ ok: true, data: state }),
      "tavren/render": ({ action, sink_url }) => {
        actions.push(String(action));
        // A cancel is recorded but uses up no scripted status. The empty answer makes the render's
        // own question throw, which it ignores for a cancel.
        if (action === "cancel") return {};
        if (action === "start") sink = String(sink_url);
        const answer =
          action === "start" ? start : statuses.length > 1 ? statuses.shift() : statuses[0];
        return answer?.(sink);
      },
    },
  });
  const tools = watchTools(needs, ASK_EVERY_MS);
  const watch = (args: object, signal = new AbortController().signal) =>
    callTool(tools, "watch_cut", args, { signal });
  return { watch, actions, state };
}
const running = () => ({ status: "running" });
const uploads: Answer = (sink) => {
  // Not awaited: the start has to be answered while the film is still on its way, as with a real
  // editor.
  void leave(sink);
  return running();
};

test("an agent sees the very frames of a cut, what disturbs its motion, and hears where it is silent", async () => {
  const { watch, actions } = editorThat(uploads, running);
  const { receipt, images } = await watch({
    fromFrame: 500,
    toFrame: 1100,
    pictures: 4,
    motion: true,
  });
  const { range, motion, cells, grid, sound, notes } = receipt;
  assert.deepEqual(range, { fromFrame: 500, toFrame: 1100, fps: FPS });
  // Findings come in seconds and are turned back into frames, with an exclusive end: the doubled
  // frames 700 to 759 read as 700–760.
  const found = motion.findings.map(({ kind, from, to }: Record<string, number>) => {
    return [kind, Math.round((from ?? 0) * FPS), Math.round((to ?? 0) * FPS)];
  });
  assert.deepEqual(
    [motion.frames, motion.hardCuts, found],
    [
      600,
      0,
      [
        ["low_cadence", 700, 760],
        ["flash", 900, 901],
      ],
    ],
  );

  // Four pictures from 600 frames come from the middles of slices of 150: 500 + 75 = 575, then
  // 725, 875 and 1025.
  assert.deepEqual(
    cells.map(({ frame }: { frame: number }) => frame),
    [575, 725, 875, 1025],
  );
  assert.deepEqual(grid, { columns: 2, rows: 2 });
  const picture = Buffer.from(images[0]?.type === "image" ? images[0].data : "", "base64");
  const { data, info } = await sharp(picture)
    .greyscale()
    .raw()
    .toBuffer({ resolveWithObject: true });
  // The centres of the four cells of a 2 by 2 sheet, row by row, which is the order of the cells.
  const shown = [0.25, 0.75].flatMap((y) =>
    [0.25, 0.75].map(
      (x) => data[Math.round(info.height * y) * info.width + Math.round(info.width * x)],
    ),
  );
  // The cell is labelled 725, but its picture is that of 724, because the film doubles frames
  // there.
  for (const [at, frame] of [575, 724, 875, 1025].entries()) {
    // Stretches video luma of 16 to 235 to the 0 to 255 of the JPEG: frame 575 has grey 110, which
    // becomes about 109.5. One frame's step of 2 becomes about 2.3, so a tolerance of 1.2 still
    // catches a picture taken one frame off.
    const wanted = ((greyOf(frame) - 16) * 255) / 219;
    assert.ok(
      Math.abs((shown[at] ?? 0) - wanted) < 1.2,
      `picture ${at}: ${shown[at]}, not ${wanted}`,
    );
  }

  const [silence] = sound.silences;
  // Silence from 20 to 24 seconds is about frames 599 to 719. Detection may be off by less than 4
  // frames.
  assert.ok(Math.abs(silence.fromFrame - 20 * FPS) < 4 && Math.abs(silence.toFrame - 24 * FPS) < 4);
  assert.ok(
    notes.includes(`Long silences: frame ${silence.fromFrame}–${silence.toFrame}.`),
    String(notes),
  );
  assert.equal(actions[0], "start");
  assert.ok(!actions.includes("cancel"));
  // The scratch folder has to be gone once the call has answered. A parent folder that was never
  // made counts as empty.
  assert.deepEqual(await readdir(join(tmpdir(), "tavren-watch")).catch(() => []), []);
});

test("only the whole film counts, and only from who knows the address", async () => {
  const { watch } = editorThat(
    running,
    (sink) => {
      const { origin } = new URL(sink);
      // Promises the whole film's length but sends 1000 bytes and hangs up. The sink must neither
      // take this for the film nor give up, because the proper upload follows later.
      const broken = request(sink, { method: "PUT", headers: { "content-length": film.length } });
      broken.on("error", () => {});
      broken.write(film.subarray(0, 1000), () => broken.destroy());
      broken.on("close", async () => {
        assert.equal((await leave(`${origin}/other`)).status, 404);
        const asked = await fetch(sink, {
          method: "OPTIONS",
          headers: { origin: "tavren-app://app" },
        });
        assert.equal(asked.status, 204);
        assert.equal(asked.headers.get("access-control-allow-private-network"), "true");
        await leave(sink);
      });
      return running();
    },
    running,
  );
  const { receipt } = await watch({ look: false, listen: false, motion: true, toFrame: 30 });
  assert.equal(receipt.motion.frames, 30);
});

/**
 * Each case scripts the start and then the statuses. The last column is the final action the
 * editor saw: "cancel" appears just where the render was still thought to be running when the call
 * failed.
 */
const failures: [what: string, answers: [Answer, ...Answer[]], message: string, lastly: string][] =
  [
    [
      "another one is under way",
      [() => ({ status: "busy" })],
      "Another watch_cut is rendering this cut right now. Wait for its answer instead of starting a second one.",
      "start",
    ],
    [
      "it doesn't begin",
      [() => ({ status: "no" })],
      "The cut could not be rendered: the editor did not start it",
      "start",
    ],
    [
      "it fails",
      [running, () => ({ status: "failed", error: "no room" })],
      "The cut could not be rendered: no room",
      "status",
    ],
    [
      "the project is opened anew",
      [running, running, () => ({ status: "idle" })],
      "The project was reopened while the cut was rendering; watch it again.",
      "status",
    ],
    [
      "nothing arrives",
      [running, () => ({ status: "done" })],
      "The render finished but did not reach the app; try again.",
      "status",
    ],
    [
      "the editor doesn't know how",
      [() => ({})],
      "The editor could not render the cut; reload the project and try again.",
      "start",
    ],
    [
      "the editor is too slow",
      [running, () => ({ content: [{ text: "too slow" }] })],
      "too slow",
      "cancel",
    ],
  ];
for (const [what, answers, message, lastly] of failures) {
  test(`a cut that can't be watched: ${what}`, async () => {
    const { watch, actions } = editorThat(...answers);
    await assert.rejects(watch({}), { message });
    assert.equal(actions.at(-1), lastly);
  });
}

test("a call that is given up stops the editor's render", async () => {
  const controller = new AbortController();
  // The abort comes while a status question is open, and the answer still says "running". The
  // render then stops at its next check, with a cancel as its last word.
  const { watch, actions } = editorThat(running, () => {
    controller.abort();
    return running();
  });
  await assert.rejects(watch({}, controller.signal), {
    message: "The call was given up, so the render was stopped.",
  });
  assert.equal(actions.at(-1), "cancel");
});

test("what can't be asked is refused before anything is rendered", async () => {
  const { watch, actions, state } = editorThat(running);
  await assert.rejects(watch({ motion: "yes" }), { message: "motion must be true or false" });
  await assert.rejects(watch({ region: null }), { message: /^region must be/ });
  // Changes the state that get_state hands out, so the next call finds an empty timeline.
  state.durationFrames = 0;
  await assert.rejects(watch({}), {
    message: "The timeline is empty: there is nothing to watch yet.",
  });
  // Reading the state isn't recorded here, so an empty list proves that no render was started for
  // the refused calls.
  assert.deepEqual(actions, []);
  // 23.98 is the tightest case: it lies 0.004 from 24000/1001, just within the allowed 0.005.
  assert.deepEqual([29.97, 23.98, 30, 4, 12.5].map(exactRate), [FPS, 24_000 / 1001, 30, 4, 12.5]);
});
