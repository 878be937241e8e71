/*
 * The tests call the functions that work out which media a timeline needs, and those that keep two
 * lists of a project's book: the swaps of replaced assets and the tombstones of removed ones. All
 * run on plain objects in memory, without files. The functions under test change the book they are
 * given in place, so the steps within a test build on each other and can't be put in another
 * order.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { MediaEntry, ProjectManifest } from "../project/project-manifest.ts";
import { noteSwaps, settleSwaps } from "./asset-swaps.ts";
import { dropOldTombstones, tombstone } from "./media-book.ts";
import { wantedOf } from "./wanted-media.ts";

test("a timeline wants what the editor lists and what its clips name", () => {
  const drone = `tavren2:${"0123456789abcdef".repeat(4)}:9`;
  const wanted = wantedOf({
    videoSig: "gen:main",
    comp: {
      clips: [{ src: { contentSig: drone } }, { locator: { localSig: "stock:sea" }, label: "Sea" }],
      more: [{ locator: { localSig: "stock:sea" }, label: "Other" }, { localSig: "gen:listed" }],
    },
    context: {
      localAssets: [
        { assetId: "a", contentSig: "gen:listed", label: "Listed" },
        { assetId: "b" },
        7,
      ],
      outputs: [{ contentSig: "gen:out" }],
    },
  });
  // What the editor lists comes first, and 7 is passed over as it is no record. `gen:listed` isn't
  // repeated for the clip that names it, "Sea" wins over the later "Other", and `videoSig` comes
  // last. The id of a medium nobody lists has 20 characters: `doc_` and 16 hex digits.
  assert.deepEqual(
    wanted.map(({ assetId, ...asset }) => [assetId.length, ...Object.values(asset)]),
    [
      [1, "gen:listed", "Listed", true],
      [1, "", "", true],
      [20, drone, "0123456789abcdef".repeat(4).slice(0, 60), false],
      [20, "stock:sea", "Sea", false],
      [20, "gen:out", "out", false],
      [20, "gen:main", "main", false],
    ],
  );
  assert.equal(wanted[5]?.assetId, "doc_218108c79541be27");
});

test("each replaced asset leads to the newest one of its file", () => {
  const manifest = {
    media: [{ assetId: "c", path: "media/x" }] as MediaEntry[],
  } as ProjectManifest;
  const replace = (assetId: string, next?: string) => {
    manifest.media = next ? [{ assetId: next, path: "media/x" } as MediaEntry] : [];
    noteSwaps(manifest, [{ assetId, path: "media/x" }]);
    return manifest.replaced?.map(({ from, to }) => `${from}→${to}`).join();
  };
  assert.equal(replace("a", "b"), "a→b");
  assert.equal(replace("b", "c"), "a→c,b→c");
  assert.equal(replace("c", "d"), "a→d,b→d,c→d");
  // The clip still shows `b`, so its swap stays. `a` is named just below `assets`, which doesn't
  // count as being shown.
  settleSwaps(manifest, { comp: { clips: [{ assetId: "b" }], assets: [{ assetId: "a" }] } });
  assert.deepEqual(manifest.replaced, [{ from: "b", to: "d" }]);
  assert.equal(replace("d"), undefined);

  // With 101 swaps the oldest one goes, and 100 stay.
  const many = Array.from({ length: 101 }, (_, i) => ({ from: `${i}`, to: "x" }));
  manifest.replaced = many;
  noteSwaps(manifest, []);
  assert.deepEqual(manifest.replaced, many.slice(1));
});

test("tombstones stand where they were last set", () => {
  const book = { media: [], removed: ["a", "c"] };
  // An id that is set again moves to the end: `a` goes behind `b`.
  tombstone(book, ["a", "b", "a"]);
  assert.deepEqual(book.removed, ["c", "b", "a"]);
  tombstone(
    book,
    Array.from({ length: 998 }, (_, i) => `${i}`),
  );
  // Now there are 3 + 998 = 1001, and the oldest, `c`, has to go.
  dropOldTombstones(book, {});
  assert.deepEqual(book.removed.slice(0, 2), ["b", "a"]);
});

test("of thousands of films that went at once none comes back", () => {
  const ids = Array.from({ length: 1100 }, (_, i) => `${i}`);
  const book = { media: [], removed: [] };
  tombstone(book, ["earlier", ...ids]);
  // The timeline still lists all 1100, so none of their tombstones may go, however many there are.
  // `earlier` is listed nowhere and goes.
  dropOldTombstones(book, { context: { localAssets: ids.map((assetId) => ({ assetId })) } });
  assert.deepEqual(book.removed, ids);
});
