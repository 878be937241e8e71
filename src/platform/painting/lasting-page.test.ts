import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import { home } from "../../../tests/own-home.ts";
import { processesFor } from "../../../tests/processes.ts";
import { registerSchemes } from "../addresses.ts";
import { closeNamedSessions, namedSession } from "../browser/named-session.ts";
import { PageStuck } from "./frame-clock.ts";
import { LastingPage } from "./lasting-page.ts";
import { PaintedPage } from "./painted-page.ts";

/** From then on the browser owes its frames for good. */
function stopPainting() {
  const [launcher] = processesFor(home).keys(); // its group has the browser's helpers
  const found = execFileSync("pgrep", ["-g", String(launcher), "-f", "type=gpu-process"]);
  process.kill(Number(found), "SIGSTOP");
}

test("a page whose browser gets stuck is opened anew, once for each frame", {
  timeout: 120_000,
}, async () => {
  registerSchemes([{ scheme: "drawn" }]);
  const session = namedSession("drawn");
  const html = "<body style='background: red'>";
  const headers = { "content-type": "text/html" };
  session.schemes.handle("drawn", () => new Response(html, { headers }));
  let opened = 0;
  const page = await LastingPage.open(async () => {
    const painted = await PaintedPage.open(session, { width: 320, height: 180 });
    await painted.load("drawn://page/");
    opened++;
    return painted;
  });
  stopPainting();
  await page.ask((painted) => painted.picture("png"));
  assert.equal(opened, 2);
  const stuck = page.ask(async (painted) => {
    stopPainting();
    await painted.picture("png");
  });
  await assert.rejects(stuck, PageStuck);
  assert.equal(opened, 3);
  await page.ask((painted) => painted.picture("png"));
  await page.close();
  await closeNamedSessions();
  assert.equal(processesFor(home).size, 0);
});
