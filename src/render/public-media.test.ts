/*
 * Registers paths in a temporary folder with a real registry and checks which of them come back
 * and in what form, then runs the address parser over good and bad addresses. The parser is also
 * given a URL that registration made, so the two have to agree on the form of an address.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, realpath, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { LocalMediaRegistry } from "../storage/media/media-registry.ts";
import { mediaHandleOf, registerPaths } from "./public-media.ts";

test("pages get the media files among the paths, each under an address of its own", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-public-"));
  // The registry gives back resolved paths, as link.mov shows below, so the expected ones must not
  // go through a link either.
  const folder = await realpath(temp.path);
  const registry = new LocalMediaRegistry(join(folder, "local-media.json"));
  const at = (name: string) => join(folder, name);
  await writeFile(at("clip.MOV"), "film");
  await writeFile(at("notes.txt"), "text");
  await mkdir(at("folder.mp4"));
  await symlink(at("clip.MOV"), at("link.mov"));
  // Only the last two come back: the first is no media, the second doesn't exist and the third is
  // a folder.
  const paths = ["notes.txt", "gone.mp4", "folder.mp4", "link.mov", "clip.MOV"].map(at);

  const media = await registerPaths(registry, paths);
  assert.deepEqual(
    media.map(({ path }) => path),
    [at("clip.MOV"), at("clip.MOV")],
  );
  assert.deepEqual(media[0], media[1]);
  assert.equal(mediaHandleOf(`${media[0]?.url}?v=1`), media[0]?.handle);

  // With anyFile set, the kind of file no longer matters, and the text gets a general type.
  const [notes] = await registerPaths(registry, paths, true);
  assert.equal(notes?.mime, "application/octet-stream");
  await registry.flush();
});

const addresses: [string, string | null][] = [
  ["tavren-media://local//ab12", "ab12"],
  ["tavren-media://local/", null],
  ["tavren-media://elsewhere/ab12", null],
  ["https://local/ab12", null],
  ["ab12", null],
];
for (const [address, handle] of addresses) {
  test(`the handle in '${address}'`, () => assert.equal(mediaHandleOf(address), handle));
}
