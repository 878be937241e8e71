/*
 * Pins down how a file name alone yields a MIME type and a kind, and in which order extensions are
 * listed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { extensionsFor, kindFor, mimeFor } from "./media-kinds.ts";

/**
 * Only the last extension counts, in upper or lower case, and its dot must follow a character of
 * the name: in '/films/.mp4' a slash precedes it.
 */
const names: [name: string, mime: string, kind: string | null][] = [
  ["CLIP.MOV", "video/quicktime", "video"],
  ["/films/day.1/song.Mp3", "audio/mpeg", "audio"],
  ["take.mp4.heic", "image/heic", "image"],
  ["clip.mp4.txt", "application/octet-stream", null],
  ["mp4", "application/octet-stream", null],
  ["/films/.mp4", "application/octet-stream", null],
  ["/films.mp4/notes", "application/octet-stream", null],
];
for (const [name, mime, kind] of names) {
  test(`the media kind of '${name}'`, () => {
    assert.deepEqual([mimeFor(name), kindFor(name)], [mime, kind]);
  });
}

test("open dialogs list extensions in the table's order", () => {
  const audio = ["mp3", "m4a", "aac", "wav", "flac", "ogg", "opus", "aif", "aiff"];
  assert.deepEqual(extensionsFor(["audio"]), audio);
});
