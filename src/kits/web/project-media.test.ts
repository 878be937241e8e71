/*
 * Lays small changes over one sample photo and compares the whole record that localProjectMedia
 * makes of it, so a surplus key fails as well.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { localProjectMedia, type WebFile } from "./project-media.ts";

const photo: WebFile = { kind: "image", label: "Sea", width: 4, height: 3, source: "" };
const told = {
  id: "web_0b80b77b66b3",
  localSig: "tavren2:1:1",
  kind: "image",
  label: "Sea",
  width: 4,
  height: 3,
  description: "From ",
  tags: ["web"],
  collection: "Web",
};
/**
 * The first object changes the file, the second the expected record. A duration of 0 drops both
 * `durationSec` and `hasAudio`; the id stays the same throughout, as it hangs on the signature
 * alone.
 */
const files: [file: Partial<WebFile>, more: object][] = [
  [
    { source: "https://www.sea.example/1" },
    { tags: ["web", "sea.example"], description: "From https://www.sea.example/1" },
  ],
  [{ source: "a disk" }, { tags: ["web"], description: "From a disk" }],
  [
    { kind: "video", durationSec: 2 },
    { kind: "video", durationSec: 2, hasAudio: false },
  ],
  [{ durationSec: 0, hasAudio: true }, { kind: "image" }],
];
for (const [file, more] of files) {
  test(`a file from the web: ${JSON.stringify(file)}`, () => {
    const record = localProjectMedia({ ...photo, ...file }, "tavren2:1:1");
    assert.deepEqual(record, { ...told, ...more });
  });
}
