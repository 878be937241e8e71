/*
 * Checks writeFresh on a folder, a hard link, a symbolic link and a free path. Each must end as a
 * separate file with the right text, and the file that the links shared must keep its own.
 */
import assert from "node:assert/strict";
import {
  link,
  mkdir,
  mkdtempDisposable,
  readdir,
  readFile,
  stat,
  symlink,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { writeFresh } from "./write-fresh.ts";

test("a file becomes our own, and nobody else's is written", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-fresh-"));
  const at = (name: string) => join(temp.path, name);
  await writeFile(at("creator"), "text");
  await mkdir(at("folder/inner"), { recursive: true });
  await link(at("creator"), at("hard"));
  await symlink(at("creator"), at("soft"));

  for (const name of ["folder", "hard", "soft", "new"]) {
    await writeFresh(at(name), "text");
    // A link count of 1 shows that "hard" no longer shares its data with "creator".
    const { nlink } = await stat(at(name));
    assert.deepEqual([await readFile(at(name), "utf8"), nlink], ["text", 1], name);
  }
  const before = await stat(at("new"));
  await writeFresh(at("new"), "text");
  // The same inode means that equal content was left in place, not replaced.
  assert.equal((await stat(at("new"))).ino, before.ino);
  await writeFresh(at("soft"), "other");
  assert.equal(await readFile(at("creator"), "utf8"), "text");
  // The five are creator, folder, hard, soft and new, so no partly built file is left behind.
  assert.equal((await readdir(temp.path)).length, 5);
});
