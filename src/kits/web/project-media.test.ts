import assert from "node:assert/strict";
import test from "node:test";
import { localProjectMedia, type WebFile } from "./project-media.ts";

const photo: WebFile = { kind: "image", label: "Sea", width: 4, height: 3, source: "" };
const files: [file: Partial<WebFile>, told: object][] = [
  [{ source: "https://www.sea.example/1" }, { tags: ["web", "sea.example"] }],
  [{ source: "a disk" }, { tags: ["web"], description: "From a disk" }],
  [
    { kind: "video", durationSec: 2 },
    { kind: "video", durationSec: 2, hasAudio: false },
  ],
  [{ durationSec: 0, hasAudio: true }, { kind: "image" }],
];
for (const [file, told] of files) {
  test(`a file from the web: ${JSON.stringify(file)}`, () => {
    const record = localProjectMedia({ ...photo, ...file }, "tavren2:1:1");
    assert.deepEqual(record, {
      ...localProjectMedia(photo, "tavren2:1:1"),
      description: `From ${file.source ?? ""}`,
      ...told,
    });
    assert.match(record.id, /^web_[0-9a-f]{12}$/);
  });
}
