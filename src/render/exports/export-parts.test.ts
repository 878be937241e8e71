import assert from "node:assert/strict";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { until } from "../../../tests/processes.ts";
import { ExportParts } from "./export-parts.ts";
import type { PartWindow, PartWindowRequest } from "./export-windows.ts";
import { NativeExports } from "./native-exports.ts";

const EDITOR = 1;
const SIZE = { width: 16, height: 16, fps: 30 };

const telemetry = { track() {}, beginExportBusy() {}, endExportBusy() {} };
const exports = new NativeExports({ ffmpegPath: () => "ffmpeg", telemetry });
after(() => exports.abortAll());

type Opened = PartWindow & { token: string; isClosed: boolean };
let windows: Opened[] = [];
/**
 * Counts on through all tests, so a window never has the editor's id or that of an earlier window.
 */
let lastOwner = EDITOR;

async function openWindow({ token }: PartWindowRequest): Promise<PartWindow> {
  const window = { token, ownerId: ++lastOwner, isClosed: false, close: () => {} };
  window.close = () => {
    window.isClosed = true;
  };
  windows.push(window);
  return window;
}

/**
 * With `workers` at 0 the request leaves the key out, and one window is expected for each range.
 */
const start = async (count: number, { workers = 0, startMs = 60_000 } = {}) => {
  windows = [];
  const parts = new ExportParts({ exports, openWindow, log: { info() {} }, startMs });
  const target = join(tmpdir(), "never-finished.mov");
  const id = await exports.open(EDITOR, { ...SIZE, format: "prores", target });
  const begun = parts.start(
    EDITOR,
    id,
    {
      projectId: "trip",
      locale: "en",
      document: { title: "Trip" },
      render: { res: 16, fps: 30, format: "prores" },
      parts: Array.from({ length: count }, (_, i) => ({ startFrame: i, endFrame: i + 1 })),
      cover: new Uint8Array([1]),
      ...(workers && { workers }),
    },
    () => {},
  );
  // `begun` can't be awaited here: it settles once the windows have opened their ranges, which the
  // tests do later.
  await until(() => windows.length === (workers || count));
  /** Draws the range that a window has, and gives the answer to its last call. */
  const draw = async ({ ownerId, token }: Opened) => {
    const part = await parts.open(ownerId, token, SIZE);
    // One frame of 16 × 16 pixels with 4 bytes each, 1024 bytes, as each range is one frame long.
    await exports.frame(ownerId, part, new Uint8Array(16 * 16 * 4));
    return parts.finish(ownerId, token);
  };
  return { parts, id, begun, draw, windows: windows as [Opened, Opened] };
};

test("two windows draw five ranges in order, and each closes when none is left", async () => {
  const { parts, id, begun, draw, windows } = await start(5, { workers: 2 });
  const [first, second] = windows;
  // Both windows take their first range, but only the one that starts at frame 0 gets the cover.
  const taken = windows.map(({ ownerId, token }) => parts.take(ownerId, token));
  assert.deepEqual(
    taken.map(({ index, pooled, cover }) => [index, pooled, cover !== undefined]),
    [
      [0, true, true],
      [1, true, false],
    ],
  );
  // Not awaited yet, because it stays pending until the second window has answered. One that can't
  // encode makes the answer false for both.
  const encoding = parts.encoder(first.ownerId, first.token, true);
  assert.equal(await parts.encoder(second.ownerId, second.token, false), false);
  assert.equal(await encoding, false);

  const claims: (number | undefined)[] = [];
  const claim = ({ ownerId, token }: Opened) =>
    claims.push(parts.claim(ownerId, token)?.index ?? undefined);
  const begins = await Promise.all([draw(first), draw(second)]);
  assert.deepEqual([await begun, begins.map(({ more }) => more)], [true, [true, true]]);
  // Ranges 0 and 1 went out at the start, so the second window claims 2 and may not claim again
  // before drawing it. The first gets 3 and then 4, which leaves nothing for the second's next
  // claim.
  claim(second);
  assert.throws(() => parts.claim(second.ownerId, second.token), /has not finished/);
  claim(first);
  assert.equal((await draw(first)).more, true);
  claim(first);
  assert.equal((await draw(second)).more, false);
  claim(second);
  await until(() => second.isClosed);
  assert.equal(first.isClosed, false);
  assert.equal((await draw(first)).more, false);
  await parts.done(EDITOR, id);
  await until(() => first.isClosed);
  assert.deepEqual(claims, [2, 3, 4, undefined]);
  // The first `done` removed the run, so a second finds none.
  await assert.rejects(parts.done(EDITOR, id), { message: "unknown export" });
});

test("a window can only speak for itself, and once", async () => {
  const { parts, windows } = await start(2);
  const [first, second] = windows;
  assert.throws(() => parts.take(second.ownerId, first.token), { message: "unknown export part" });
  parts.take(first.ownerId, first.token);
  assert.throws(() => parts.take(first.ownerId, first.token), /was taken already/);
  await parts.open(first.ownerId, first.token, SIZE);
  await assert.rejects(parts.open(first.ownerId, first.token, SIZE), /was opened already/);
  await assert.rejects(parts.finish(second.ownerId, second.token), /has not begun/);
});

test("windows that never begin are given up, and the picture may come another way", async () => {
  const { id, begun, windows } = await start(2, { startMs: 50 });
  assert.equal(await begun, false);
  assert.ok(windows.every(({ isClosed }) => isClosed));
  // The same export still takes a frame sent straight to it after the parts were given up.
  await exports.frame(EDITOR, id, new Uint8Array(16 * 16 * 4));
});
