import assert from "node:assert/strict";
import { mkdirSync, mkdtempDisposableSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { MovedFiles } from "./moved-files.ts";

test("however many films of a disk are away, few places are tried for them", async () => {
  using temp = mkdtempDisposableSync(join(tmpdir(), "tavren-moved-"));
  const days = Array.from({ length: 25 }, (_, day) => `day ${day}`);
  for (const disk of days) {
    for (const day of days) mkdirSync(join(temp.path, disk, day), { recursive: true });
  }
  const moved = new MovedFiles();
  let tried = 0;
  for (const day of days) {
    for (let film = 0; film < 10; film++) {
      const path = join(temp.path, "away", day, `${film}.mp4`);
      assert.equal(await moved.find(path, async () => ++tried < 0), null);
    }
  }
  assert.ok(tried > 0 && tried < 2000, `${tried} places were tried`);
});
