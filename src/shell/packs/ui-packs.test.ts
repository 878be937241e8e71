/*
 * Tests the pack keeper with real archives and a real folder, but with a download that only copies
 * a local file. Each call of start makes a new keeper on the same root, which stands for a restart
 * of the application: what it knows comes from the state file alone. The tests cover the way from
 * offer to use, the refusals and whether they are remembered, a pack abandoned in the middle of
 * its download, and a damaged state file.
 */
import assert from "node:assert/strict";
import { existsSync, readdirSync } from "node:fs";
import { copyFile, mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { makePack, packMaker } from "../../../tests/made-pack.ts";
import type { UiPackRef } from "../site-policy.ts";
import { readState } from "./pack-state.ts";
import { UiPacks } from "./ui-packs.ts";

/** Packs made by `tar`, signed as the maker does it, and a keeper for them. */
async function withPacks() {
  const temp = await mkdtempDisposable(join(tmpdir(), "packs-"));
  const root = join(temp.path, "ui-packs");
  const archives = new Map<string, string>();
  const lines: string[] = [];
  const world = {
    root,
    lines,
    // A test can replace this to act while a download is under way. It is looked up on the world
    // at each download, so a later replacement takes effect.
    beforeDownload: async () => {},
    start: (builtIn: number | null = 1) =>
      new UiPacks({
        root,
        builtIn: builtIn === null ? null : { number: builtIn, shellLevel: 12, commit: null },
        shellLevel: 12,
        keys: [packMaker.publicKey],
        allowUrl: (url) => url.startsWith("https://packs/"),
        async download(url, target) {
          await world.beforeDownload();
          await copyFile(archives.get(url) ?? "", target);
        },
        log: (line) => lines.push(line),
        report() {},
      }),
    // The text goes into the page, the address and the build folder, so packs with the same number
    // can still differ. The change overrides what the offer says of the pack.
    async make(number: number, change: Partial<UiPackRef> = {}, text = "page"): Promise<UiPackRef> {
      const url = `https://packs/${number}-${text}`;
      const folder = join(temp.path, `build-${number}-${text}`);
      const pages = { "index.html": text, "assets/main.js": "" };
      const { ref, archive } = await makePack(folder, number, pages, { url, ...change });
      archives.set(url, archive);
      return ref;
    },
    [Symbol.asyncDispose]: () => temp.remove(),
  };
  return world;
}

test("a pack is used from the next start on, until it does not start", async () => {
  await using world = await withPacks();
  const first = world.start();
  assert.equal(first.chooseAtLaunch(), null);
  const [two, three] = [await world.make(2), await world.make(3)];
  assert.equal((await first.offer(two)).kind, "ready");
  assert.deepEqual(await first.offer(two), { kind: "ignored", why: "already here" });
  // Being ready changes nothing in this run. The pack is used only by the next keeper.
  assert.equal(first.runningPack, null);

  const second = world.start();
  const dir = second.chooseAtLaunch() ?? "";
  assert.equal(await readFile(join(dir, "index.html"), "utf8"), "page");
  // Both offers start together but are handled in turn, so 3 becomes current first and 2 then
  // replaces it. Pack 2 is running from its short folder name, so its new copy goes into one with
  // the full digest.
  const both = await Promise.all([second.offer(three), second.offer(two)]);
  assert.deepEqual(
    both.map(({ kind }) => kind),
    ["ready", "ready"],
  );

  // Pack 2 is both running and current here, so abandoning it leaves nothing for the next start.
  assert.equal(second.abandon("a test"), true);
  assert.equal(second.abandon("a test"), false);
  assert.deepEqual(await second.offer(two), { kind: "ignored", why: "did not start before" });
  assert.equal(world.start().chooseAtLaunch(), null);
});

test("a pack that is needed now is taken while the application runs", async () => {
  await using world = await withPacks();
  const packs = world.start();
  packs.chooseAtLaunch();
  await packs.offer(await world.make(5));
  packs.takeNow();
  const older = await world.make(4, { required: true });
  // Only the required flag differs. With 5 already used, pack 4 is ignored as optional and
  // accepted as required.
  const optional = { ...older, required: false };
  const why = "older than one already used";
  assert.deepEqual(await packs.offer(optional), { kind: "ignored", why });
  assert.equal((await packs.offer(older)).kind, "switch");
  // A switch is only announced by the offer. Pack 5 runs on until takeNow is called.
  assert.equal(packs.runningPack?.number, 5);
  assert.ok(existsSync(packs.takeNow() ?? ""));
  assert.equal(packs.runningPack?.number, 4);
  // The number follows the pack in use downwards too, from 5 to 4.
  assert.equal(readState(world.root).taken, 4);
});

test("what the archive holds is refused for good, and everything else looked at again", async () => {
  await using world = await withPacks();
  const packs = world.start();
  // Each case gives the outcome of the first offer and of the same offer repeated. Faults found
  // inside a correctly signed archive are remembered, so the second answer differs.
  const offers: [Partial<UiPackRef>, first: string, then: string][] = [
    [{ files: 4 }, "refused: it holds other files than it says", "ignored: refused before"],
    [
      { commit: "d".repeat(40) },
      "refused: what it holds is not the interface it names",
      "ignored: refused before",
    ],
    [
      { files: 2 },
      "refused: the archive has more files than a pack may",
      "ignored: refused before",
    ],
    ...[
      [{ signature: "A".repeat(86) }, "refused: its signature does not hold"] as const,
      [
        { url: "https://elsewhere/" },
        "refused: its address is not one the app downloads from",
      ] as const,
      [{ size: 2 ** 30 }, "refused: larger than a pack may be"] as const,
      [{ sha256: "a".repeat(64) }, "failed: what arrived is not the signed pack"] as const,
      [{ number: 1 }, "ignored: not newer than the app's own"] as const,
      [{ shellLevel: 11 }, "ignored: made for another version of the app"] as const,
    ].map(([change, said]): [Partial<UiPackRef>, string, string] => [change, said, said]),
  ];
  for (const [at, [change, first, then]] of offers.entries()) {
    // Numbers from 10 up are newer than the built-in one, and the page text differs per case, so a
    // remembered refusal can't affect the next case.
    const ref = await world.make(10 + at, change, `page ${at}`);
    for (const expected of [first, then]) {
      const outcome = await packs.offer(ref);
      assert.equal("why" in outcome && `${outcome.kind}: ${outcome.why}`, expected);
    }
  }
  // Refused and failed packs must leave neither a pack folder nor a staging folder behind.
  const left = readdirSync(world.root).filter((name) => name !== "downloads");
  assert.deepEqual(left, ["state.json"]);
  assert.deepEqual(readdirSync(join(world.root, "downloads")), []);
});

test("a pack set aside while it comes again is not used", async () => {
  await using world = await withPacks();
  const packs = world.start();
  const two = await world.make(2, { required: true });
  await packs.offer(two);
  packs.takeNow();
  // An empty ui.json makes the current pack unfit. Otherwise the next offer would be answered with
  // "already here" and nothing would be downloaded.
  await writeFile(join(world.root, packs.runningPack?.dir ?? "", "ui.json"), "");
  // The pack is abandoned after the offer has passed the first check, so the check after the
  // download has to notice it.
  world.beforeDownload = async () => void packs.abandon("a test");
  assert.deepEqual(await packs.offer(two), { kind: "ignored", why: "did not start before" });
  assert.equal(packs.currentPack, null);
});

test("a state file is believed as far as it makes sense", async () => {
  await using world = await withPacks();
  const packs = world.start();
  await packs.offer(await world.make(2));
  const good = readState(world.root);
  const digests = Array.from({ length: 60 }, (_, n) => String(n).padStart(64, "0"));
  const write = (state: object) => writeFile(join(world.root, "state.json"), JSON.stringify(state));
  // The folder name doesn't fit its pattern, so the whole current pack is dropped while the number
  // 7 survives. Of 60 digests the last 50 stay, which are those from index 10 on.
  await write({ ...good, current: { ...good.current, dir: "../x" }, taken: 7, refused: digests });
  const { current, taken, refused } = readState(world.root);
  assert.deepEqual([current, taken, refused], [null, 7, digests.slice(10)]);
  await write(good);
  // Without a built-in number the pack can't be compared, so it isn't used but stays in the state
  // file.
  assert.equal(world.start(null).chooseAtLaunch(), null);
  assert.ok(readState(world.root).current); // the next version may know better
  // Built-in number 2 is as new as pack 2, so the pack is forgotten for good.
  assert.equal(world.start(2).chooseAtLaunch(), null);
  assert.equal(readState(world.root).current, null);
});
