/*
 * Bundles one small script again and again while its sources and its kept copy change, and checks
 * what the script says when run. The steps build on each other: each one finds what the last one
 * left in `kept`.
 */
import assert from "node:assert/strict";
import { readdir, rm, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { runInNewContext } from "node:vm";
import { home } from "../../tests/own-home.ts";
import { until } from "../../tests/processes.ts";
import { bundle } from "./bundle.ts";
import { folder } from "./identity.ts";

// With this set, the bundler would keep its scripts elsewhere than in `kept`.
delete process.env.BUNDLED_SCRIPTS;
const kept = join(folder("userData"), "scripts");
const entry = join(home, "entry.ts");
const part = join(home, "part.ts");

/** Files that were there long before. */
async function source(path: string, text: string) {
  await writeFile(path, text);
  // A script is kept only if its sources are older than the start of its build, and one second
  // after 1970 surely is.
  await utimes(path, 1, 1);
}

const run = async () =>
  runInNewContext(`${await bundle(entry, { given: "with" })}; globalThis.said`);

test("a script that is kept is the one that its sources make now", async () => {
  await source(entry, `import { word } from "./part.ts"; globalThis.said = given + word;`);
  await source(part, `export const word: string = " one";`);
  assert.equal(await run(), "with one");
  await until(async () =>
    (await readdir(kept).catch(() => [])).some((name) => /^\w+\.json$/.test(name)),
  );
  assert.equal(await run(), "with one");

  await source(part, `export const word: string = " two";`);
  assert.equal(await run(), "with two", "after a change");

  await until(async () => (await readdir(kept)).length === 1);
  const [name = ""] = await readdir(kept);
  // The empty sources would pass as unchanged, so it is the missing digest on the second line that
  // gives the damage away.
  await writeFile(join(kept, name), `{"code":"globalThis.said = 'damaged'","sources":{}}\n`);
  assert.equal(await run(), "with two", "after the kept script was damaged");

  await rm(kept, { recursive: true });
  await writeFile(kept, "no folder");
  assert.equal(await run(), "with two", "where none can be kept");
});
