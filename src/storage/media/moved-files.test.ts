/*
 * Searches for missing films among folders made in a temporary place, which is removed as each
 * test ends. Where `find` is called directly, the films exist only as paths, and the `isIt` handed
 * to it decides which place counts as found. Some tests replace `stat` on `fs`;
 * `syncBuiltinESMExports` carries that over to modules that import it by name, so it has to be
 * called again after each restore, or later tests would keep the replacement.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, mkdtempDisposableSync, rmSync, writeFileSync } from "node:fs";
import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import path, { dirname, join } from "node:path";
import { test } from "node:test";
import { LocalMediaRegistry } from "./media-registry.ts";
import { MovedFiles } from "./moved-files.ts";

test("however many films of a disk are away, few places are tried for them", async () => {
  using temp = mkdtempDisposableSync(join(tmpdir(), "tavren-moved-"));
  const days = Array.from({ length: 25 }, (_, day) => `day ${day}`);
  for (const disk of days) {
    for (const day of days) mkdirSync(join(temp.path, disk, day), { recursive: true });
  }
  const moved = new MovedFiles();
  let tried = 0;
  // With 25 folders beside `away`, 250 films would make 6250 tries. As `away` itself is missing,
  // all days share one search, which gives up after 1000 tries in vain. The limit of 2000 leaves
  // room for a second search, begun when the first is over 10 seconds old.
  for (const day of days) {
    for (let film = 0; film < 10; film++) {
      const path = join(temp.path, "away", day, `${film}.mp4`);
      assert.equal(await moved.find(path, async () => ++tried < 0), null);
    }
  }
  assert.ok(tried > 0 && tried < 2000, `${tried} places were tried`);
});

test("however many folders lie beside a film's, its disk is asked for few of them", async (t) => {
  using temp = mkdtempDisposableSync(join(tmpdir(), "tavren-moved-"));
  for (let job = 0; job < 4000; job++) mkdirSync(join(temp.path, `${job}`));
  const { stat } = fs;
  // The real `stat` is taken out first: `fs.stat` in here would call the mock again.
  const { mock } = t.mock.method(fs, "stat", (path: string) => stat(path));
  syncBuiltinESMExports();
  await new MovedFiles().find(join(temp.path, "7/film.mp4"), async () => false);
  const asked = mock.callCount();
  mock.restore();
  syncBuiltinESMExports();
  // 3999 folders lie beside `7`, and each would be asked for twice, for itself and for a `7`
  // inside: 7998 looks. Only 1000 of them are taken, so about 2000 looks remain, besides those
  // around the temporary folder.
  assert.ok(asked > 0 && asked < 6000, `${asked} folders were asked for`);
});

test("while a shoot is put away, the library beside it isn't looked through for its films", async (t) => {
  using temp = mkdtempDisposableSync(join(tmpdir(), "tavren-moved-"));
  const library = join(temp.path, "Disk/Videos/Work/Shoots");
  for (let film = 0; film < 1000; film++) {
    const day = join(library, "2026", `${film % 50}`);
    mkdirSync(day, { recursive: true });
    writeFileSync(join(day, `${film}.mp4`), "film");
  }
  const registry = new LocalMediaRegistry(join(temp.path, "local-media.json"));
  const path = join(library, "Beach/film.mp4");
  mkdirSync(dirname(path));
  writeFileSync(path, "the film");
  const { contentSig = "" } = await registry.register(path);
  rmSync(dirname(path), { recursive: true });
  const { stat } = fs;
  // Counting begins only now, so the looks that `register` takes don't add to it.
  const { mock } = t.mock.method(fs, "stat", (path: string) => stat(path));
  syncBuiltinESMExports();
  assert.equal(await registry.originalBySig(contentSig), null);
  const asked = mock.callCount();
  mock.restore();
  syncBuiltinESMExports();
  await registry.flush();
  assert.ok(asked > 0 && asked < 100, `${asked} files were asked for`);
});

test("films of a disk that has another name now are found beside one that doesn't answer", async (t) => {
  using temp = mkdtempDisposableSync(join(tmpdir(), "tavren-moved-"));
  const at = (...path: string[]) => join(temp.path, ...path);
  for (const disk of ["network", "ssd 1"]) mkdirSync(at(disk));
  const answer = <T>(path: string, found: () => T) =>
    path.startsWith(at("network")) ? new Promise<T>(() => {}) : found();
  const { stat } = fs;
  const { mock } = t.mock.method(fs, "stat", (path: string) => answer(path, () => stat(path)));
  syncBuiltinESMExports();
  const goOn = setInterval(() => {}, 1000);
  // This never settles for a place on `network`, so a try there would hang: that disk has to be
  // dropped once its look has gone unanswered for 5 seconds.
  const isIt = async (path: string) => answer(path, () => existsSync(dirname(path)));
  assert.equal(await new MovedFiles().find(at("ssd", "film.mp4"), isIt), at("ssd 1", "film.mp4"));
  clearInterval(goOn);
  mock.restore();
  syncBuiltinESMExports();
});

test("films of several cards are found in the folder where one of them is now", async () => {
  using temp = mkdtempDisposableSync(join(tmpdir(), "tavren-moved-"));
  const at = (...path: string[]) => join(temp.path, ...path);
  mkdirSync(at("ssd/Trip"), { recursive: true });
  const moved = new MovedFiles();
  moved.hear(at("camera/1.mp4"), at("ssd/Trip/1.mp4"));
  const copy = at("ssd/Trip/2.mp4");
  // `drone` doesn't lie inside `camera`, so only the bare name is tried in the folder heard of:
  // `2.mp4` in `ssd/Trip`.
  assert.equal(await moved.find(at("drone/2.mp4"), async (path) => path === copy), copy);
});

test("films of a disk that has another letter on Windows now are found", async (t) => {
  using temp = mkdtempDisposableSync(join(tmpdir(), "tavren-moved-"));
  const own = { cwd: process.cwd(), path: { ...path } };
  const speak = ({ basename, dirname, join, relative }: typeof own.path) => {
    // These four are what `moved-files.ts` imports from `node:path`.
    Object.assign(path, { basename, dirname, join, relative });
    syncBuiltinESMExports();
  };
  process.chdir(temp.path); // where a folder of such a name stands for the disk
  mkdirSync("F:\\");
  t.mock.property(process, "platform", "win32");
  speak(path.win32);
  try {
    // The search climbs from `E:\DCIM\100` to `E:\`, as nothing of it is there, and asks for the
    // 22 other letters from D to Z. Only `F:\` answers, and it takes the place of `E:\` in the
    // path.
    const film = "F:\\DCIM\\100\\sea.mp4";
    const isIt = async (place: string) => place === film;
    assert.equal(await new MovedFiles().find("E:\\DCIM\\100\\sea.mp4", isIt), film);
  } finally {
    speak(own.path);
    process.chdir(own.cwd);
  }
});
