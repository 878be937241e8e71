/*
 * Checks where references are found and how they are read from a call and written back. The first
 * test puts real files in a temporary folder, fakes the project's assets and the lookup by
 * signature, and runs a table of references through locate. The second needs no files: it reads
 * the fields of one generate_video call and then replaces two of them.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, realpath, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { kitNeeds, toolContext } from "../../tests/kit-needs.ts";
import type { MediaKind } from "../core/answers/media.ts";
import { locate, referenceFields, referencesIn, withReferences } from "./references.ts";

test("a reference is a file here, an asset of the project, or somebody else's to find", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-references-"));
  // The found paths are compared exactly, and a temp folder can be reached through a link, so the
  // expected ones start from the resolved folder.
  const folder = await realpath(temp.path);
  const [face, song] = [join(folder, "face.png"), join(folder, "song.mp3")];
  for (const path of [face, song, join(folder, "notes.txt")]) await writeFile(path, "x");
  // Only a1 can serve as an image: a2 is of another kind, and no file is known for the signature
  // of a3.
  const assets = [
    { id: "a1", kind: "image", contentSig: "here" },
    { id: "a2", kind: "audio", contentSig: "here" },
    { id: "a3", kind: "image", contentSig: "elsewhere" },
  ];
  const { needs, asked } = kitNeeds({
    editor: {
      "tavren/media": ({ ids }) => ({
        media: assets.filter(({ id }) => [ids].flat().includes(id)),
      }),
    },
    pathForSig: async (sig) => (sig === "here" ? face : null),
  });
  const ctx = toolContext({ workspace: folder });
  const find = (ref: string, kind: MediaKind, from = ctx) => locate(needs, from, ref, [kind]);

  const [kept, missing] = [{ keep: true }, { missing: true }];
  const cases: [ref: string, kind: MediaKind, found: object][] = [
    ["HTTPS://example.com/a.png", "image", kept],
    ["face.png", "image", { path: face }],
    ["song.mp3", "image", missing],
    ["notes.txt", "image", missing],
    [join(folder, "none.png"), "image", missing],
    ["@local:a1", "image", { path: face }],
    ["a2", "image", kept],
    ["a3", "image", kept],
    ["none.png", "image", kept],
  ];
  for (const [ref, kind, found] of cases) {
    assert.deepEqual(await find(ref, kind), { ref, ...found }, ref);
  }
  assert.deepEqual(asked[0], { name: "tavren/media", args: { ids: ["a1"] } });
  // Without a workspace a relative name isn't looked for on disk, though the file exists.
  assert.deepEqual(await find("face.png", "image", toolContext()), { ref: "face.png", keep: true });
});

test("references are read from a call and written back beside what else it says", () => {
  const args = {
    prompt: "sea",
    referenceImages: [" a.png ", "", 3, "b.png"],
    firstFrame: { image: "c.png", atSec: 2 },
    lastFrame: "d.png",
  };
  const fields = referenceFields("generate_video");
  const read = fields.map((field) => referencesIn(args, field));
  // One list for each field, in order. The blank and the number are dropped, and lastFrame gives
  // nothing because it is a text, not a record with an image.
  assert.deepEqual(read, [["a.png", "b.png"], [], [], ["c.png"], []]);
  const [images, , , firstFrame] = fields;
  assert.ok(images && firstFrame);
  assert.deepEqual(withReferences(withReferences(args, images, ["u"]), firstFrame, ["v"]), {
    ...args,
    referenceImages: ["u"],
    firstFrame: { image: "v", atSec: 2 },
  });
});
