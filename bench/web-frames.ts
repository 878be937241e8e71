/*
 * Times an overlay's captured frames against bare captures of the same HTML, and then the
 * conversion of pixels for a nearly empty and a full picture. The counter n is shared by the frame
 * closures: capturing a changed frame moves it on, and the other two derive their times from it.
 * Each ratio is reported beside its limit, but nothing here fails when a limit is passed.
 */
import { registerSchemes } from "../src/platform/addresses.ts";
import { closeNamedSessions, namedSession } from "../src/platform/browser/named-session.ts";
import { setLogLevels } from "../src/platform/log.ts";
import { PaintedPage } from "../src/platform/painting/painted-page.ts";
import { OverlayRenderer } from "../src/render/capture/overlay-renderer.ts";
import { bgraToRgba } from "../src/render/capture/pixels.ts";
import { WorkFolders } from "../src/render/work-folders/work-folders.ts";
import { installWorkProtocol } from "../src/render/work-folders/work-scheme.ts";
import { mediansMs } from "../tests/medians.ts";
import { overlayPage } from "../tests/overlay-page.ts";

const SIZE = { width: 1920, height: 1080 };
const ROUNDS = 41;
const OWNER = 1;

/** Frames of overlays against the bare picture of the same page, and their colours. */
export default async function webFrames(): Promise<string[]> {
  setLogLevels({ console: "warn" });
  registerSchemes([{ scheme: "tavren-work" }, { scheme: "tavren-app" }]);
  const workFolders = new WorkFolders();
  installWorkProtocol(workFolders, { mimeFor: () => "" });
  const overlays = new OverlayRenderer({ workFolders, loadAnimationLibrary: async () => null });
  const html = overlayPage();
  try {
    const id = await overlays.open(OWNER, { ...SIZE, html });
    const bare = await PaintedPage.open(namedSession("bare"), SIZE);
    await bare.run(`document.write(${JSON.stringify(html)}); document.close()`);
    let n = 0;
    const changed = () => overlays.captureFrame(OWNER, id, (n++ % 256) / 30);
    // Adding 255 modulo 256 steps back by one, to the time that the last changed frame had. With n
    // at 0, changed asks for 0 / 30 and leaves n at 1; then (1 + 255) % 256 is 0 again.
    const unchanged = () => overlays.captureFrame(OWNER, id, ((n + 255) % 256) / 30);
    const alone = async () => {
      await bare.run(`void __hfPreview.seekTimelines(${n / 30})`);
      return bare.capture();
    };
    // One untimed call of each, so that the cost of a first frame stays out of the medians.
    await changed();
    await alone();
    const [changedMs = 0, unchangedMs = 0, aloneMs = 0] = await mediansMs(
      ROUNDS,
      changed,
      unchanged,
      alone,
    );

    const bytes = SIZE.width * SIZE.height * 4;
    // Every fourth byte is the alpha, 128, and the colours stay below it, as they must when they
    // are premultiplied: byte 20 gets 140 % 128 = 12.
    const full = new Uint8Array(bytes).map((_, i) => (i % 4 === 3 ? 128 : (i * 7) % 128));
    const empty = new Uint8Array(bytes);
    // The picture has 8,294,400 bytes. A twentieth, 414,720 bytes or 54 rows, is copied in from
    // row 540 on. Both numbers divide by 4, so each alpha stays in its place.
    empty.set(full.subarray(0, bytes / 20), bytes / 2);
    const target = new Uint8Array(bytes);
    const [emptyMs = 0, fullMs = 0] = await mediansMs(
      ROUNDS,
      async () => bgraToRgba(empty, target),
      async () => bgraToRgba(full, target),
    );
    const ratio = (part: number, whole: number) => (part / whole).toFixed(2);
    const ms = (time: number) => `${time.toFixed(1)} ms`;
    return [
      `an overlay's frame that changed: ${ms(changedMs)}, its bare picture: ${ms(aloneMs)}`,
      `ratio: ${ratio(changedMs, aloneMs)} (at most 1.5)`,
      `one that didn't change: ${ms(unchangedMs)}`,
      `ratio: ${ratio(unchangedMs, changedMs)} (at most 0.2)`,
      `colours of a mostly empty picture: ${ms(emptyMs)}, of one that is half-transparent all over: ${ms(fullMs)}`,
      `ratio: ${ratio(emptyMs, fullMs)} (at most 0.25)`,
    ];
  } finally {
    await overlays.closeAll();
    await closeNamedSessions();
  }
}
