import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import { BLINKING_GIF } from "../../../tests/blinking-gif.ts";
import { home } from "../../../tests/own-home.ts";
import { processesFor, until } from "../../../tests/processes.ts";
import { registerSchemes } from "../addresses.ts";
import { closeNamedSessions, namedSession } from "../browser/named-session.ts";
import { PageStuck } from "./frame-clock.ts";
import { LastingPage } from "./lasting-page.ts";
import { PaintedPage } from "./painted-page.ts";

/** From then on the browser owes its frames for good. */
async function stopPainting() {
  const [launcher] = processesFor(home).keys(); // its group has the browser's helpers
  const found = execFileSync("pgrep", ["-g", String(launcher), "-f", "type=gpu-process"]);
  process.kill(Number(found), "SIGSTOP");
  // On a busy computer some of its threads go on for a moment.
  const threads = ["-L", "-o", "stat=", "-p", String(found).trim()];
  await until(() => !/^[^T]/m.test(execFileSync("ps", threads, { encoding: "utf8" })));
}

test("a page whose browser gets stuck is opened anew, once for each frame", async () => {
  registerSchemes([{ scheme: "drawn" }]);
  const session = namedSession("drawn");
  // No style stops a GIF that is a border.
  const html = `<p style="border: 20px solid; border-image: url(${BLINKING_GIF}) 1">`;
  const headers = { "content-type": "text/html" };
  session.schemes.handle("drawn", () => new Response(html, { headers }));
  let opened = 0;
  const page = await LastingPage.open(async (how) => {
    const painted = await PaintedPage.open(session, { width: 320, height: 180, ...how });
    await painted.load("drawn://page/");
    opened++;
    return painted;
  });
  try {
    for (let i = 0; i < 60; i++) {
      await page.ask(async (painted) => {
        await painted.run(`document.body.style.paddingTop = "${i}px"`);
        await painted.picture("png");
      });
    }
    assert.ok(opened <= 2); // the GIF gets most browsers stuck, and not all

    let before = opened;
    await page.ask(async (painted) => {
      if (opened === before) await stopPainting();
      await painted.picture("png");
    });
    assert.equal(opened, before + 1);

    before = opened;
    const stuck = page.ask(async (painted) => {
      await painted.picture("png"); // before its first, a page may be stuck itself, and not only its browser
      await stopPainting();
      await painted.picture("png");
    });
    await assert.rejects(stuck, PageStuck);
    assert.equal(opened, before + 1);
    await page.ask((painted) => painted.picture("png"));

    // Rarely one never gives a picture and isn't known to be stuck.
    before = opened;
    const tooLate = "no picture came";
    const never = page.ask((painted, { isLast }) =>
      painted.inTime(painted.run("new Promise(() => {})"), { waitMs: 99, tooLate, isLast }),
    );
    await assert.rejects(never, { message: tooLate });
    assert.equal(opened, before + 1);
  } finally {
    await page.close();
    await closeNamedSessions();
  }
  await until(() => processesFor(home).size === 0);
});
