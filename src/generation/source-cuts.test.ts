/*
 * Follows one cut through its life with the real ffmpeg and ffprobe, which must be on the path: it
 * is made, dropped when idle, made again, shared by two calls and kept while one still reads it.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { test } from "node:test";
import { toolContext } from "../../tests/kit-needs.ts";
import { mediaFolder } from "../../tests/made-media.ts";
import { until } from "../../tests/processes.ts";
import { scratchFolder } from "../platform/files/scratch-folder.ts";
import { SourceCuts } from "./source-cuts.ts";

test("a cut that nobody asks for goes after a while, but not while it is sent", async () => {
  await using media = await mediaFolder();
  // Both sides are odd and the pixels are yuv444p, so the cut only succeeds if it is cropped to
  // even sides, here 64 by 36.
  const odd = ["-f", "lavfi", "-i", "testsrc=s=65x37:d=2", "-pix_fmt", "yuv444p"];
  const path = await media.make("odd.mp4", ...odd);
  const scratch = (kit: string, name: string) => scratchFolder(kit, name, media.path("scratch"));
  const cuts = new SourceCuts(
    { ffmpeg: () => "ffmpeg", ffprobe: () => "ffprobe", scratch },
    { idleMs: 1 },
  );
  const piece = { path, version: "1" };
  const { signal } = new AbortController();
  const [one, other] = [toolContext(), toolContext()];
  const pathOf = async (file: { path: string }) => file.path;

  const first = await cuts.lend(one, piece, signal, pathOf);
  await until(() => !existsSync(first));
  await cuts.lend(one, piece, signal, async (file) => {
    assert.notEqual(file.path, first); // it is made again
    // An equal piece gives the same key, so the second call gets the file that is already there.
    assert.equal(await cuts.lend(other, piece, signal, pathOf), file.path);
    await cuts.release(other);
    await assert.rejects(cuts.lend(other, piece, AbortSignal.abort(), pathOf));
    // 50 ms is far longer than the idle time of 1 ms, so only the read in progress keeps the file.
    await new Promise((resolve) => setTimeout(resolve, 50));
    assert.ok(existsSync(file.path));
  });
  await cuts.end();
});
