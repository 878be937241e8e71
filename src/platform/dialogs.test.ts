import assert from "node:assert/strict";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test, { before } from "node:test";
import { messageBox, openDialog, saveDialog } from "./dialogs.ts";
import { run } from "./run.ts";

before(async () => {
  delete process.env.DISPLAY;
  delete process.env.WAYLAND_DISPLAY;
  // A second copy of the module starts the display, so that the dialogs take it for a real one.
  const copy = "./display.ts?copy";
  await (await import(copy)).ensureDisplay();
});

/** Types into the window that is open, or opens next, as a person would. */
async function type(how: "key" | "type", ...what: string[]) {
  const signal = AbortSignal.timeout(20_000);
  const window = ["search", "--sync", "--onlyvisible", "--name", "."];
  await run("xdotool", [...window, "mousemove", "--window", "%1", "20", "20"], signal);
  await run("xdotool", [how, ...what], signal);
}

const BUTTONS = ["Leave", "Save_first & <leave>", "Stay"];
const answers: [keys: string[], defaultId: number, answer: number][] = [
  [["Return"], 0, 0],
  [["Return"], 2, 2],
  [["Escape"], 0, 2],
  [["Left", "Left", "Return"], 0, 1],
];
for (const [keys, defaultId, answer] of answers) {
  test(`with '${BUTTONS[defaultId]}' as default, ${keys.join(" ")} answers '${BUTTONS[answer]}'`, async () => {
    const question = { message: "Leave?", buttons: BUTTONS, defaultId, cancelId: 2 };
    const answered = messageBox({ type: "question", ...question });
    await type("key", ...keys);
    assert.equal(await answered, answer);
  });
}

test("a message box closes when its question has become pointless", async () => {
  const pointless = new AbortController();
  const question = { message: "-- Wait?", buttons: ["Wait", "Stop"], defaultId: 0, cancelId: 1 };
  const answered = messageBox({ type: "warning", ...question, signal: pointless.signal });
  await type("key", "Tab");
  pointless.abort();
  assert.equal(await answered, 1);
});

test("files are chosen by any name, or none is", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-dialogs-"));
  const film = join(temp.path, "Ein Film\nfür 保存.mp4");
  const filter = { name: "MP4", extensions: ["mp4"] };
  const target = saveDialog({ defaultPath: film, filter });
  await type("key", "Return");
  assert.equal(await target, film);

  await writeFile(join(temp.path, "clip.MP4"), "");
  const chosen = openDialog({ files: true, multi: true, filters: [filter] });
  await type("type", join(temp.path, "clip.MP4\n"));
  assert.deepEqual(await chosen, [join(temp.path, "clip.MP4")]);

  const none = openDialog({ folders: true });
  await type("key", "Escape");
  assert.equal(await none, undefined);
});
