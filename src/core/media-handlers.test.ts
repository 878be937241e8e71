import assert from "node:assert/strict";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { test } from "node:test";
import { openEditorWindow } from "../../tests/editor-window.ts";
import { handle } from "./handle.ts";
import { IPC } from "./ipc-table.ts";
import { registerMediaHandlers } from "./media-handlers.ts";

test("opened files reach the page in their order, without the one that has gone", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-opened-"));
  const entryOf = async (sig: string) => {
    const path = join(temp.path, sig);
    const facts = { handle: "", url: "", size: 1, mtimeMs: 1, mime: "video/mp4" };
    return sig === "gone.mp4" ? null : { ...facts, path, contentSig: sig, name: basename(path) };
  };
  for (const name of ["b.mp4", "a.mp4"]) await writeFile(join(temp.path, name), name);
  registerMediaHandlers({
    extensionsFor: () => [],
    register: async () => [],
    findBySig: entryOf,
    async stillOf() {
      throw new Error("the program is broken");
    },
  });
  let opened = ["b.mp4", "gone.mp4", "a.mp4"];
  handle(IPC.openFilesTake, () => opened.splice(0));

  const { page } = await openEditorWindow();
  const take = () =>
    page.run(`(async () => {
      const files = await tavrenDesktop.openFiles.take();
      const left = document.querySelectorAll("input").length;
      return [left, ...(await Promise.all(files.map((file) => file.text())))];
    })()`);
  assert.deepEqual(await take(), [0, "b.mp4", "a.mp4"]);
  assert.deepEqual(await take(), [0]);
  opened = ["a.mp4"];
  assert.equal(
    await page.run(`tavrenDesktop.openFiles.take().then(([a]) => tavrenDesktop.stillOf(a))`),
    null,
  );
});
