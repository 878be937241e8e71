/*
 * Checks both ways in which a scratch folder goes, by disposal and by a sweep, and that making one
 * copes with the shared folder vanishing. Each test has a root of its own, so sweeps don't touch
 * the computer's real temporary files.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { access, mkdir, mkdtempDisposable, readdir, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { scratchFolder, sweepScratch } from "./scratch-folder.ts";

test("a scratch folder goes with its work, or with the start after a kill", async () => {
  await using home = await mkdtempDisposable(join(tmpdir(), "scratch-"));
  // spawnSync returns once the program has ended, so this number belongs to a process that is
  // gone.
  const gonePid = spawnSync("true").pid;
  const left = join(home.path, "kit-films", `cut-${gonePid}-AbC123`);
  const other = join(home.path, "kit-films", "notes-by-hand");
  for (const path of [left, other]) await mkdir(path, { recursive: true });

  await using running = await scratchFolder("kit-films", "cut", home.path);
  await writeFile(join(running.path, "half.mp4"), "…");
  // Only `left` counts: the notes carry no process number, and the running folder carries that of
  // this test.
  assert.equal(await sweepScratch("kit-", home.path), 1);
  await assert.rejects(access(left));
  await access(other);
  await access(join(running.path, "half.mp4"));

  {
    await using two = await Promise.all(
      ["a", "b"].map((name) => scratchFolder("kit-sound", name, home.path)),
    ).then((folders) => {
      const stack = new AsyncDisposableStack();
      for (const folder of folders) stack.use(folder);
      return stack;
    });
    assert.equal(two.disposed, false);
    assert.equal((await readdir(join(home.path, "kit-sound"))).length, 2);
  }
  // The second of the two to go found "kit-sound" empty and took it along; "kit-films" still holds
  // the notes and the running work.
  assert.deepEqual(await readdir(home.path), ["kit-films"]);
});

test("work begins also while the last other one of its kind ends", async () => {
  await using home = await mkdtempDisposable(join(tmpdir(), "scratch-"));
  const workAgainAndAgain = async () => {
    for (let times = 0; times < 200; times++) {
      await using _ = await scratchFolder("kit-films", "cut", home.path);
    }
  };
  // Four loops share one folder, so one may remove it between another's mkdir and mkdtemp, which
  // then has to begin again.
  await Promise.all(Array.from({ length: 4 }, workAgainAndAgain));
});
