import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { ProjectFolders } from "../src/storage/project-folders.ts";

async function studio() {
  const home = await mkdtempDisposable(join(tmpdir(), "timeline-"));
  // Whatever the folders log fails the test, since log is assert.fail.
  const projects = new ProjectFolders({
    root: join(home.path, "Videos"),
    dataRoot: join(home.path, "projects"),
    trash: async () => {},
    log: assert.fail,
  });
  // Set before page() can load the module, which needs a window. Both windows of a test share
  // these folders.
  Object.assign(globalThis, { window: { tavrenDesktop: { projects } } });
  // Node keeps modules by their full address, so "?editor" and "?hidden" load the same code twice,
  // each with its own variables.
  const address = new URL("./timeline.ts", import.meta.url).href; // it has a page's types
  return {
    /** What each window has of its own. */
    page: (name: string) => import(`${address}?${name}`),
    [Symbol.asyncDispose]: () => home[Symbol.asyncDispose](),
  };
}

test("what an agent's hidden window and the editor change at the same time is all kept", async () => {
  await using at = await studio();
  const editor = await at.page("editor");
  const hidden = await at.page("hidden");
  // Even numbers go to the hidden window and odd ones to the editor, all started without waiting.
  // A change that overwrote another would leave fewer than 20 clips.
  const changes = Array.from({ length: 20 }, (_, i) =>
    (i % 2 ? editor : hidden).changeClips("film", (clips: object[]) => [...clips, { id: i }]),
  );
  await Promise.all(changes);
  assert.equal((await editor.readTimeline("film")).comp.clips.length, 20);
});

test("an hour's talk of three microphones and a thousand cuts can be changed and undone again and again", async () => {
  await using at = await studio();
  const { changeClips, readTimeline, undoClips } = await at.page("editor");
  const clips = Array.from({ length: 3000 }, (_, i) => ({
    id: `clip_${i}`,
    assetId: "file_54b836d96d55",
    label: "Episode 41, Anja's microphone.wav",
    locator: { localSig: "tavren2:0123456789abcdef0123456789abcdef:345600078" },
    kind: "audio",
    role: "narration",
    trackId: `narration-${i % 3}`,
    startFrame: i * 40,
    durationFrames: 40,
    source: [i * 1.3, i * 1.3 + 1.333],
    speed: 1,
  }));
  // Writes all 3000 clips 22 times, with gains from 0 to 21. One undo must therefore bring back
  // 20.
  for (let gain = 0; gain < 22; gain++) {
    await changeClips("talk", () => clips.map((clip) => ({ ...clip, gain })));
  }
  await undoClips("talk");
  assert.equal((await readTimeline("talk")).comp.clips[0].gain, 20);
});
