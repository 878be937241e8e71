import assert from "node:assert/strict";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { messageBox, openDialog, saveDialog } from "./dialogs.ts";
import { run } from "./run.ts";

delete process.env.DISPLAY;
delete process.env.WAYLAND_DISPLAY;

await test("without a display nobody is waited for", async () => {
  const question = { message: "Leave?", buttons: ["Leave", "Stay"], defaultId: 0, cancelId: 1 };
  assert.equal(await messageBox({ type: "question", ...question }), 1);
  assert.equal(await openDialog({ files: true }), undefined);
});

// A second copy of the module starts a display, so that the dialogs take it for a real one.
const copy = "./display.ts?copy";
await (await import(copy)).ensureDisplay();

/** Types into a dialog until it answers: one that is just opening does not listen yet. */
async function typeInto<T>(dialog: Promise<T>, ...input: string[][]): Promise<T> {
  let isOpen = true;
  const closed = dialog.finally(() => {
    isOpen = false;
  });
  const pointAtWindow = ["search", "--onlyvisible", "--name", ".", "mousemove", "--window", "%1"];
  while (isOpen) {
    try {
      for (const args of [[...pointAtWindow, "20", "20"], ...input]) {
        await run("xdotool", args, AbortSignal.timeout(10_000));
      }
    } catch {
      // there is no window yet
    }
    await Promise.race([closed, sleep(300)]);
  }
  return dialog;
}

const BUTTONS = ["Leave", "Save_first & <leave>", "Stay"];
const answers: [keys: string[], defaultId: number, answer: number][] = [
  [["Return"], 0, 0],
  [["Return"], 2, 2],
  [["Escape"], 0, 2],
  [["Left", "Left", "Return"], 0, 1],
];
for (const [keys, defaultId, answer] of answers) {
  const means = `${keys.join(" ")} means '${BUTTONS[answer]}'`;
  test(`with '${BUTTONS[defaultId]}' as the default, ${means}`, async () => {
    const question = { message: "Leave?", buttons: BUTTONS, defaultId, cancelId: 2 };
    const answered = messageBox({ type: "question", ...question });
    assert.equal(await typeInto(answered, ["key", ...keys]), answer);
  });
}

test("a message box closes when its question has become pointless", async () => {
  const question = { message: "-- Wait?", buttons: ["Wait", "Stop"], defaultId: 0, cancelId: 1 };
  const signal = AbortSignal.timeout(500);
  assert.equal(await messageBox({ type: "warning", ...question, signal }), 1);
});

test("files are chosen whatever their names, or none is", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-dialogs-"));
  process.env.HOME = temp.path;
  const filter = { name: "MP4", extensions: ["mp4"] };
  const film = join(temp.path, "Ein Film\nfür 保存.mp4");
  const target = saveDialog({ defaultPath: film, filter });
  assert.equal(await typeInto(target, ["key", "Return"]), film);

  const clips = ["a.MP4", "b\n.mp4"].map((name) => join(temp.path, name));
  for (const file of [...clips, join(temp.path, "notes.txt")]) await writeFile(file, "");
  const chosen = openDialog({ files: true, multi: true, filters: [filter] });
  const paths = await typeInto(chosen, ["key", "alt+Home", "ctrl+a", "Return"]);
  assert.deepEqual(paths?.sort(), clips);

  const none = openDialog({ folders: true });
  assert.equal(await typeInto(none, ["key", "Escape"]), undefined);
});
