/*
 * Calls the host video functions from the page of an editor window and follows them through IPC to
 * a media engine that loads the tests' own media modules. The tests share one page, one engine and
 * one folder, and their order matters. The first needs the folder without modules and then
 * installs them; the last waits for the count of open sources to reach zero, which includes the
 * two that the second test leaves open.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { writeFile } from "node:fs/promises";
import { after, before, test } from "node:test";
import { openEditorWindow } from "../../../tests/editor-window.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import { installMediaModules } from "../../../tests/media-modules/install.ts";
import type { MadeFilm } from "../../../tests/media-modules/tavren-media.ts";
import { mediaState } from "../../../tests/media-modules/tavren-present.ts";
import { browserWithTextures } from "../../../tests/media-modules/textures.ts";
import { processesFor, until } from "../../../tests/processes.ts";
import type { HostSound, HostVideo } from "../../core/answers/media.ts";
import type { DesktopInfo } from "../../core/desktop-info.ts";
import { IPC } from "../../core/ipc-table.ts";
import { UI_ORIGIN } from "../../core/origins.ts";
import { answerNow } from "../../platform/browser/ipc.ts";
import type { Page } from "../../platform/browser/pages.ts";
import { probeWith } from "../../storage/media/media-facts.ts";
import { registerHostVideoIpc } from "./host-video-ipc.ts";
import { MediaEngine, type ShareTexture } from "./media-engine.ts";

const media = await mediaFolder();
const modules = media.path("");
const sigOf = (letter: string) => `tavren2:${letter.repeat(32)}:9`;
const files = new Map<string, string>();
const registry = {
  // An unknown signature gives null at once. The one made from "d" is held back until the page has
  // left, so that its film opens too late.
  async resolveBySig(sig: string) {
    if (sig === sigOf("d")) await once(page, "left");
    const path = files.get(sig);
    return path === undefined ? null : { path };
  },
};
const { shown, shareTexture } = browserWithTextures();
const lines: string[] = [];
/**
 * The default applies only to undefined, so an explicit null really makes an engine that can't
 * share textures.
 */
const makeEngine = (platform?: string, share: ShareTexture | null = shareTexture) =>
  new MediaEngine(modules, (line) => lines.push(line), share, platform);
const engine = makeEngine("darwin");

let page: Page;
before(async () => {
  registerHostVideoIpc(
    engine,
    registry,
    probeWith(() => "ffprobe"),
  );
  const info: Partial<DesktopInfo> = { uiOrigin: UI_ORIGIN, videoQuality: [] };
  answerNow(IPC.getInfo, () => info);
  ({ page } = await openEditorWindow());
  // The IPC handlers don't close a page's sources when it leaves, so this has to be done here.
  page.on("left", () => engine.closeAllFor(page.id));

  // Half-transparent red in VP9 gives a film with alpha, and the second file has full-range
  // colours. Both are made as actual films because ffprobe reads their codec and colour range.
  const picture = ["-f", "lavfi", "-i", "color=red@0.5:s=64x36:d=0.2,format=yuva420p"];
  files.set(sigOf("a"), await media.make("glass.webm", ...picture, "-c:v", "libvpx-vp9"));
  const full = [...picture, "-pix_fmt", "yuvj420p", "-c:v", "mjpeg"];
  files.set(sigOf("b"), await media.make("camera.mov", ...full));
  const film: MadeFilm = { name: "song", durationSec: 10, hasSound: true };
  await writeFile(media.path("song.json"), JSON.stringify(film));
  files.set(sigOf("c"), media.path("song.json"));
});
after(async () => {
  await engine.stop();
  await media[Symbol.asyncDispose]();
});

const ask = <T>(call: string) => page.run(`tavrenDesktop.hostVideo.${call}`) as Promise<T>;

test("where there is no media engine, pages learn that and nothing starts", async () => {
  assert.equal(await ask(`open("${sigOf("b")}")`), null);
  assert.equal(await ask(`probe("${sigOf("b")}")`), null);
  assert.deepEqual(await ask(`openSound("${sigOf("c")}")`), { found: false });
  assert.equal(processesFor(modules).size, 0);

  // The shared engine was made before the modules were there, and the next tests play films with
  // it. Whether it is available must therefore not be settled in its constructor.
  installMediaModules(modules);
  assert.deepEqual(
    [makeEngine("darwin"), makeEngine("linux"), makeEngine("darwin", null)].map(
      ({ available }) => available,
    ),
    [true, false, false],
  );
});

test("a page plays what it can't decode itself", async () => {
  assert.equal(await ask(`open("${sigOf("f")}")`), null);
  assert.equal(await ask(`open("${sigOf("a")}")`), null, "the browser shows transparent VP9");
  // The film lasts 0.2 seconds and isn't rotated, so these values can only come from the test
  // modules. The range alone is from ffprobe.
  const facts = { hasVideo: true, width: 64, height: 36, rotation: 90, fileDuration: 1 };
  assert.deepEqual(await ask(`probe("${sigOf("a")}")`), { ...facts, fullRange: false });
  assert.deepEqual(await ask(`probe("${sigOf("b")}")`), { ...facts, fullRange: true });

  const { source, ...video } = await ask<HostVideo>(`open("${sigOf("b")}")`);
  assert.deepEqual(video, { fileDuration: 1, startTime: 0, origin: 0, duration: 1 });
  const frame = await ask(`frame("${source}", 0.5, "t-1", true)`);
  assert.deepEqual(frame, { time: 0.5, duration: 0.04, width: 64, height: 36 });
  const [texture] = shown;
  assert.equal(texture?.page, page.id);
  assert.equal(texture?.ticket, "t-1");
  assert.equal(texture?.picture, "camera.mov 0.5 near");
  texture?.close();

  // A known file without sound answers differently from an unknown one, which gives found as
  // false.
  const silent = await ask(`openSound("${sigOf("b")}")`);
  assert.deepEqual(silent, { found: true, sound: null });
  const { sound } = await ask<{ sound: HostSound }>(`openSound("${sigOf("c")}")`);
  const read = `readSound("${sound.source}", 2, 0.02).then(({ data }) => [...data])`;
  // Samples are 32-bit floats, so 2.01 has to be rounded the same way before it is compared.
  assert.deepEqual(await ask(read), [2, Math.fround(2.01)]);
  // The film from "b" and the sound from "c" are open. Probing, and asking for the sound of a
  // silent film, left nothing behind.
  assert.equal(mediaState().open, 2);
});

test("a page that loads again leaves nothing open, not even what opens afterwards", async () => {
  files.set(sigOf("d"), files.get(sigOf("b")) ?? "");
  const late = Promise.withResolvers<unknown>();
  const open = engine.open.bind(engine);
  // Wrapping the method lets the test see what was opened for a page that no longer hears the
  // answer.
  engine.open = (...asked) => {
    const opened = open(...asked);
    late.resolve(opened);
    return opened;
  };
  // With void, the run ends at once instead of waiting for a film that opens only after the
  // reload.
  await page.run(`void tavrenDesktop.hostVideo.open("${sigOf("d")}")`);
  await page.reload();
  // Without this check, a count of zero could also mean that the film had never been opened.
  assert.ok(await late.promise);
  await until(() => mediaState().open === 0);
  assert.deepEqual(lines, []);
});
