/*
 * Writes through the real logger into a temporary home and reads the files back, to check how
 * entries are indented, how a full log is replaced, and that failures stay silent.
 */
import assert from "node:assert/strict";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { after, beforeEach, test } from "node:test";
import { folder } from "./identity.ts";
import { logger, setLogLevels } from "./log.ts";

const home = mkdtempSync(join(tmpdir(), "log-"));
// Set before folder() is called below, which reads these variables at each call.
process.env.HOME = process.env.XDG_CONFIG_HOME = process.env.APPDATA = home;
after(() => rmSync(home, { recursive: true }));

const logs = folder("logs");
const read = (name: string) => readFileSync(join(logs, name), "utf8");
setLogLevels({ console: "off", file: "info" });
beforeEach(() => rmSync(logs, { recursive: true, force: true }));

test("only an entry's first line stands at the margin", () => {
  // The forged line gets four blanks, while the last one begins with blanks already and stays as
  // it is.
  logger("page:editor").info("opened\n2026-01-01T00:00:00.000Z error forged\n  at start");
  logger().debug("too small to keep");
  logger().warn("no scope");
  const withoutTimes = read("main.log").replaceAll(/^\d{4}-\d\d-\d\dT[\d:.]+Z /gm, "");
  assert.equal(
    withoutTimes,
    "info (page:editor) opened\n    2026-01-01T00:00:00.000Z error forged\n  at start\n" +
      "warn no scope\n",
  );
});

test("a full log makes room and keeps what came last", () => {
  const entries = Array.from({ length: 12 }, (_, index) => `entry ${index};`);
  for (const entry of entries) logger().info(entry.padEnd(1024 * 1024, "."));
  assert.deepEqual(readdirSync(logs).sort(), ["main.log", "main.old.log"]);
  const kept = [read("main.old.log"), read("main.log")];
  for (const text of kept) assert.ok(text.length < 6 * 1024 * 1024);
  // Each entry is a little over 1 MiB, so the fifth fills a file of 5 MiB. Entries 0 to 4 become
  // the old log, 5 to 9 replace them, and 10 and 11 stand in the new one.
  assert.deepEqual(kept.join("").match(/entry \d+;/g), entries.slice(5));
});

test("a log that can't be written disturbs nobody", () => {
  // Without "force" this needs the folder to exist, as the tests above leave it.
  rmSync(dirname(logs), { recursive: true });
  writeFileSync(dirname(logs), "a file where the folder should be");
  logger().error("nowhere to go");
  rmSync(dirname(logs));
  logger().error("here again");
  assert.match(read("main.log"), /here again/);
});
