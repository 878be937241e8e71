/*
 * Starts the whole studio under conditions in which it can't open, and checks that it ends with
 * code 1 after giving the reason.
 */
import assert from "node:assert/strict";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { home } from "../../tests/own-home.ts";
import { Studio } from "../../tests/studio.ts";

test("without a settings folder the studio says why it can't open", async () => {
  // An empty file stands where the settings folder's parent should be, so nothing can be created
  // below it.
  await writeFile(join(home, "full"), "");
  await using studio = new Studio(join(home, "full"));
  assert.deepEqual(await studio.ended, [1, null]);
  assert.match(studio.output, /Opening Tavren failed.*full\/Tavren/s);
});

test("without a browser the studio says that it can't open, and ends when that was read", async () => {
  const programs = join(home, "programs");
  const read = join(home, "read");
  // Writing only after a second proves that the studio waited for the dialog. `sleep` needs its
  // full path because PATH holds nothing but this folder.
  const zenity = `#!/bin/sh\n/bin/sleep 1\nprintf "%s" "$*" >'${read}'\nexit 1\n`;
  await mkdir(programs);
  await writeFile(join(programs, "zenity"), zenity, { mode: 0o755 });
  await using studio = new Studio(home, { PATH: programs, DISPLAY: ":0" });
  assert.deepEqual(await studio.ended, [1, null]);
  assert.match(await readFile(read, "utf8"), /Opening Tavren failed.*no Chromium or Chrome/s);
});
