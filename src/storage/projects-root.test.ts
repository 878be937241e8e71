/*
 * Checks that a project is found with its film both while its files still lie in the former Videos
 * folder and once they have been moved to the newly named one.
 */
import assert from "node:assert/strict";
import { mkdirSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { makeFilm, studio } from "../../tests/creator.ts";
import { createStorage } from "./storage.ts";

test("projects keep their films when the desktop names the Videos folder in another language", async () => {
  const at = studio();
  await at.save([]);
  makeFilm(join(at.folder, "media", "sea.mp4"), "blue");
  assert.equal((await at.open()).length, 1);

  const other = join(at.own, "Vídeos");
  mkdirSync(other);
  writeFileSync(join(at.own, "user-dirs.dirs"), `XDG_VIDEOS_DIR="${other}"\n`);
  // Each call creates its own storage, so the second answer doesn't come from an object made
  // before the move.
  const after = async () => {
    const { projects } = createStorage();
    const { context } = JSON.parse(String(await projects.read("trip", "project")));
    return [await projects.folderOf("trip"), context.localAssets.length];
  };
  assert.deepEqual(await after(), [at.folder, 1]);

  // The film keeps its place within the project, `media/sea.mp4`: the folder answered changes, the
  // count stays 1.
  renameSync(join(at.root, "Tavren"), join(other, "Tavren"));
  assert.deepEqual(await after(), [join(other, "Tavren", "Trip"), 1]);
});
