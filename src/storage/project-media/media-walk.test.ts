/*
 * Builds real folder trees in temporary directories and runs the media walk over them. One test
 * sets file ages against a fixed clock and checks which paths `discover` returns; the other goes
 * past the walk's depth and item bounds and checks where `walkMedia` stops.
 */
import assert from "node:assert/strict";
import { mkdirSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { test } from "node:test";
import type { MediaEntry } from "../project/project-manifest.ts";
import { discover, walkMedia } from "./media-walk.ts";

const NOW = Date.UTC(2030, 0, 1);

test("only media that lie still are discovered", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-walk-"));
  const file = (path: string, ageSec: number, text = "film") => {
    mkdirSync(dirname(join(temp.path, path)), { recursive: true });
    writeFileSync(join(temp.path, path), text);
    utimesSync(join(temp.path, path), NOW / 1000 - ageSec, NOW / 1000 - ageSec);
  };
  // Each age is just past its limit, which is strict: 2.1 s passes in "media" where 2 s doesn't,
  // and 10.1 s in the made folders. Distance from now counts in both directions, so an hour ahead
  // is settled too.
  const found: [path: string, ageSec: number][] = [
    ["media/Day/still.mp4", 2.1],
    ["media/from the future.mp4", -3600],
    ["generated/deep/still.mp4", 10.1],
    ["renders/still.mov", 10.1],
  ];
  const others: [path: string, ageSec: number][] = [
    ["media/known.mp4", 60],
    ["media/new.mp4", 2],
    ["media/soon.mp4", -2],
    ["media/clip.mp4.part", 60],
    ["media/notes.txt", 60],
    ["media/.hidden.mp4", 60],
    ["generated/new.mp4", 10],
    ["renders/page/still.mov", 60],
    ["docs/still.mp4", 60],
  ];
  for (const [path, ageSec] of [...found, ...others]) file(path, ageSec);
  file("media/empty.mp4", 60, "");
  // A link is judged by where it leads, not by its own name or age: this one has no extension, the
  // next a misleading one.
  symlinkSync("../docs/still.mp4", join(temp.path, "media/film link"));
  symlinkSync("notes.txt", join(temp.path, "media/text link.mp4"));

  const known = { path: "media/known.mp4" } as MediaEntry;
  const paths = await discover(temp.path, { media: [known], removed: [] }, NOW);
  assert.deepEqual(
    paths.map(({ path }) => path).sort(),
    [...found.map(([path]) => path), "media/film link"].sort(),
  );
});

test("a walk has its bounds", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-walk-"));
  const groups = Array.from({ length: 10 }, (_, i) =>
    Array(i + 1)
      .fill("g")
      .join("/"),
  );
  mkdirSync(join(temp.path, "media", String(groups.at(-1))), { recursive: true });
  for (const group of groups) writeFileSync(join(temp.path, "media", group, "a.mp4"), "");
  const deep = await walkMedia(temp.path);
  // The ninth group is named by its parent but not entered, hence one file fewer than groups.
  assert.deepEqual(deep.groups, groups.slice(0, 9));
  assert.equal(deep.files.length, 8);

  const many = join(temp.path, "many");
  mkdirSync(join(many, "media", "group"), { recursive: true });
  // Hidden files count towards the bound though they are skipped: after 19,999 of them, a.mp4 is
  // item 20,000 and b.mp4 ends the walk.
  for (let i = 1; i < 20_000; i++) writeFileSync(join(many, "media", `.${i}`), "");
  for (const name of ["a.mp4", "b.mp4", "group/c.mp4"])
    writeFileSync(join(many, "media", name), "");
  const { files } = await walkMedia(many);
  assert.deepEqual(
    files.map(({ path }) => path),
    ["media/a.mp4"],
  );
});
