/*
 * Sends four addresses through the opener in its logging mode, then reads the log file back to see
 * which were refused.
 */
import "../../tests/own-home.ts";
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { folder } from "../platform/identity.ts";
import { setLogLevels } from "../platform/log.ts";
import { openInBrowser } from "./system-browser.ts";

test("only web addresses reach the system's browser", async () => {
  process.env.TAVREN_EXTERNAL = "log";
  setLogLevels({ console: "off", file: "info" });
  for (const address of ["mailto:a@b.example", "file:///etc/passwd", "no address"]) {
    await openInBrowser(address);
  }
  // URL parsing lowers the scheme, so capitals pass the check. The logged form has lost its query,
  // here `code=1`.
  await openInBrowser("HTTPS://site.example/a?code=1");
  const refused = "warn (browser) refused to open external URL with unsupported scheme";
  // The whole file is compared, so one more line at info level or above fails the test.
  const lines = readFileSync(join(folder("logs"), "main.log"), "utf8")
    .trim()
    .split("\n");
  assert.deepEqual(
    lines.map((line) => line.slice(line.indexOf(" ") + 1)),
    [refused, refused, refused, "info (browser) would open in the browser: https://site.example/a"],
  );
});
