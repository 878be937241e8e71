/*
 * Compares filming a scrolling page with taking as many plain captures of the same page. One page,
 * opened from a data URL, serves both, and the film goes to a temporary folder that is removed at
 * the end. The result is their ratio, which shows what scrolling and encoding add.
 */
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { recordScroll } from "../src/kits/web/record-scroll.ts";
import { openWebPage } from "../src/kits/web/web-page.ts";
import { registerSchemes } from "../src/platform/addresses.ts";
import { closeNamedSessions } from "../src/platform/browser/named-session.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import { setLogLevels } from "../src/platform/log.ts";
import { mediansMs } from "../tests/medians.ts";

const FPS = 10;
const SECONDS = 2;
const ROUNDS = 5;
/**
 * Hues past 360 wrap around, so neighbours differ clearly: card 11 has 341 and card 12 has 372,
 * which is 12.
 */
const CARDS = Array.from(
  { length: 60 },
  (_, n) => `<p style="background: hsl(${n * 31} 60% 80%)">Thing ${n}<br>costs ${n * 7}</p>`,
);
const PAGE = `<style>p { width: 30%; height: 200px; padding: 20px; display: inline-block;
  border-radius: 12px; box-shadow: 0 4px 20px #0005; font: 24px sans-serif }</style>${CARDS.join("")}`;

/** The film of a scrolling page against as many bare pictures of it. */
export default async function webScroll(): Promise<string[]> {
  setLogLevels({ console: "warn" });
  registerSchemes([{ scheme: "own" }]);
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  try {
    // Without the encoding, the "#" of the shadow's colour would start the URL's fragment and cut
    // the page off there.
    const page = await openWebPage(`data:text/html,${encodeURIComponent(PAGE)}`, "desktop");
    const recording = {
      from: 0,
      to: undefined,
      seconds: SECONDS,
      fps: FPS,
      out: join(temp.path, "scroll.mp4"),
      ffmpeg: "ffmpeg",
      signal: new AbortController().signal,
      report() {},
    };
    await page.setScale(4 / 3);
    const [filmMs = 0, picturesMs = 0] = await mediansMs(
      ROUNDS,
      () => recordScroll(page, recording),
      async () => {
        // 2 s at 10 frames a second make 20 captures, taken one after the other and without
        // scrolling.
        for (let taken = 0; taken < SECONDS * FPS; taken++) await page.capture();
      },
    );
    await page.close();
    return [
      `a film of ${SECONDS} s of a scrolling page: ${filmMs.toFixed(0)} ms`,
      `as many bare pictures of it: ${picturesMs.toFixed(0)} ms`,
      `ratio: ${(filmMs / picturesMs).toFixed(2)} (at most 1.2)`,
    ];
  } finally {
    await closeNamedSessions();
    await defaultSession.close();
  }
}
