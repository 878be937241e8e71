import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, readdir, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { withJimengSkill } from "./jimeng-skill.ts";

test("the skill for the creator's account stands beside the product's own while it is there", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-skill-"));
  const skill = join(temp.path, "skill");
  const target = join(temp.path, "skills");
  await mkdir(skill);
  await writeFile(join(skill, "SKILL.md"), "");
  // The source asks for this at each call, so setting it later changes the answers of the same
  // source.
  let folder: string | null = null;
  const product = {
    ensure: async () => {},
    names: async () => ["base"],
    versions: async () => ["base@1:a"],
    writeTo: (place: string, names: string[]) => writeFile(join(place, names.join()), ""),
  };
  const source = withJimengSkill(product, () => folder);
  assert.deepEqual([await source.names(), source.session?.()], [["base"], []]);

  folder = skill;
  assert.deepEqual(await source.names(), ["base", "dreamina-canvas-cli"]);
  assert.deepEqual(source.session?.(), ["dreamina-canvas-cli"]);
  assert.match((await source.versions?.())?.[1] ?? "", /^dreamina-canvas-cli@\d+(\.\d+)?:\//);
  // The target doesn't exist yet and the product's `writeTo` would fail there, so this passes only
  // if the product is left out and the folder is made.
  await source.writeTo(target, ["dreamina-canvas-cli"]);
  assert.deepEqual(await readdir(target), ["dreamina-canvas-cli"]);
  await source.writeTo(target, ["base", "dreamina-canvas-cli"]);
  assert.deepEqual(await readdir(join(target, "dreamina-canvas-cli")), ["SKILL.md"]);
  assert.deepEqual((await readdir(target)).sort(), ["base", "dreamina-canvas-cli"]);
});
