/*
 * Feeds untar an archive from the real tar program and others made by hand, to check which paths
 * come out and which archives fail.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdir, mkdtempDisposable, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { untar } from "./untar.ts";

/** One entry, as an old or a hostile program may write it. */
function entry(path: string, { type = "0", size = "3", text = "abc" } = {}) {
  // A header block and one block of data. Without the "ustar" mark no prefix is read, and the
  // checksum may stay empty because tarEntries doesn't look at it.
  const block = Buffer.alloc(1024);
  block.write(path, 0);
  block.write(size, 124);
  block.write(type, 156);
  block.write(text, 512);
  return block;
}
const paths = (tar: Buffer<ArrayBuffer>) => [...untar(tar).keys()];

test("the files of a tar program's archive come out as they went in", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-untar-"));
  const deep = join("cut", "a".repeat(60), "b".repeat(60)); // too long for the name alone
  await mkdir(join(temp.path, deep), { recursive: true });
  await writeFile(join(temp.path, deep, "é.md"), "x".repeat(1000));
  await writeFile(join(temp.path, "cut", "SKILL.md"), "# Cut");
  await symlink("/etc/passwd", join(temp.path, "cut", "link"));
  // In this format a path of over 100 bytes is split into prefix and name, which readHeader has to
  // join again.
  const tar = execFileSync("tar", ["--format=ustar", "-cf", "-", "-C", temp.path, "cut"]);
  const files = Array.from(untar(tar), ([path, bytes]) => [path, String(bytes)]);
  assert.deepEqual(
    new Map(files as [string, string][]),
    new Map([
      [`${deep}/é.md`, "x".repeat(1000)],
      ["cut/SKILL.md", "# Cut"],
    ]),
  );
});

test("no path leads out of an archive", () => {
  // These are judged after normalizing: "a/../../b" becomes "../b", and "a/.." becomes ".", which
  // is no file.
  const out = ["../a", "a/../../b", "/etc/a", "a\\..\\b", ".", "..", "a/.."];
  assert.deepEqual(paths(Buffer.concat(out.map((path) => entry(path)))), []);
  assert.deepEqual(paths(entry("a/../b")), ["b"]);
  for (const path of ["../a", "a/../b", "/a", "a\\b"]) {
    // With `strict` even a folder's path fails, and "a/../b" too, though it ends up inside. The
    // empty size counts as 0.
    const folder = entry(path, { type: "5", size: "" });
    assert.throws(() => untar(folder, { strict: true }), /points outside its folder: /);
  }
});

test("a damaged archive is refused", () => {
  assert.throws(() => untar(entry("a", { size: "12a" })), /an invalid size/);
  // Sizes are octal: "10000" asks for 4096 bytes, but only 512 follow the header.
  assert.throws(() => untar(entry("a", { size: "10000" })), /truncated/);
});
