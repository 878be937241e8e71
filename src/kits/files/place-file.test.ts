import assert from "node:assert/strict";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { copyIntoProject } from "./place-file.ts";

test("what comes from the web twice at once lies in the project once", async () => {
  await using home = await mkdtempDisposable(join(tmpdir(), "tavren-place-"));
  const place = { home: home.path, dir: "library", elsewhere: "", isNamedAnew: true } as const;
  const fetched = ["first.jpg", "second.jpg"].map((name) => join(home.path, name));
  for (const path of fetched) await writeFile(path, "picture");
  const [first, second] = await Promise.all(fetched.map((path) => copyIntoProject(place, path)));
  assert.equal(first, second);
});
