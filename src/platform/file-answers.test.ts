/*
 * Checks how Range headers turn into statuses, headers and bytes, first on a buffer in memory and
 * then on a real file that is streamed. The last test looks for open descriptors under /proc, so
 * it needs Linux.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readdir, readlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { answerFile, streamFile } from "./file-answers.ts";

const SIZE = 1000;
/**
 * The pattern repeats after 251 bytes, so a part that begins a little off has other bytes.
 */
const content = Buffer.from(Array.from({ length: SIZE }, (_, at) => at % 251));

/**
 * An absent first byte means 416. For "bytes=-100" the start is 1000 - 100 = 900; for "bytes=-0"
 * it is 1000, past the end at 999.
 */
const ranges: [header: string, first: number | undefined, last?: number][] = [
  ["bytes=0-", 0, 999],
  ["bytes=0-0", 0, 0],
  ["bytes=990-5000", 990, 999],
  ["bytes=-100", 900, 999],
  ["bytes=-5000", 0, 999],
  [" bytes=0-9,20-29", 0, 9],
  ["bytes=1000-", undefined],
  ["bytes=-0", undefined],
  ["bytes=5-2", undefined],
];
test("a range gives its bytes and says which they are", async () => {
  for (const [range, first, last = 0] of ranges) {
    const asked = { method: "GET", headers: new Headers({ range }) };
    const answer = answerFile(asked, SIZE, new Headers(), ({ start, end }) =>
      content.subarray(start, end + 1),
    );
    const isThere = first !== undefined;
    const part = isThere ? content.subarray(first, last + 1) : Buffer.alloc(0);
    const said = isThere ? `bytes ${first}-${last}/${SIZE}` : `bytes */${SIZE}`;
    assert.equal(answer.status, isThere ? 206 : 416, range);
    assert.equal(answer.headers.get("content-range"), said, range);
    assert.deepEqual(Buffer.from(await answer.bytes()), part, range);
  }
});

test("what is no range gives the whole file, and an empty file has no part", async () => {
  // "bytes=-" fits the pattern but names neither end; "bytes=1-2;" fails since only a comma or the
  // end may follow.
  for (const range of ["", "bytes=-", "bytes=abc", "bytes=1-2;", "lines=1-2"]) {
    const headers = new Headers({ range });
    const whole = answerFile({ method: "GET", headers }, SIZE, new Headers(), () => content);
    assert.deepEqual([whole.status, whole.headers.get("content-length")], [200, "1000"], range);
  }
  const ofEmpty = (range: string) => {
    const headers = new Headers({ range });
    // With a length of 0 nothing may be read, so the reader fails the test if it is called.
    return answerFile({ method: "GET", headers }, 0, new Headers(), () => assert.fail());
  };
  assert.deepEqual([ofEmpty("").status, ofEmpty("").body], [200, null]);
  assert.equal(ofEmpty("bytes=0-").status, 416);
});

test("a file is streamed byte for byte, and let go when nobody reads on", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-files-"));
  const path = join(temp.path, "film");
  const film = Buffer.alloc(3_000_000, content);
  await writeFile(path, film);
  // These 2,899,994 bytes outgrow the pieces that double from 64 KiB to 1 MiB, so growth, the cap
  // and a short last piece all take part.
  const range = { start: 7, end: 2_900_000 };
  const read = await new Response(streamFile(path, range)).bytes();
  assert.ok(film.subarray(7, 2_900_001).equals(read));

  const reader = streamFile(path, range).getReader();
  await reader.read();
  // Cancelling ends the generator at its yield, which closes the file.
  await reader.cancel();
  const open = await readdir("/proc/self/fd");
  const files = await Promise.all(
    open.map((fd) => readlink(`/proc/self/fd/${fd}`).catch(() => "")),
  );
  assert.ok(!files.includes(path));
});
