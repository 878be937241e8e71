/*
 * Asks for videos and sounds from within an editor window, as a page would, and checks the answers
 * that stand in for a media engine.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openEditorWindow } from "../../../tests/editor-window.ts";
import type { DesktopInfo } from "../../core/desktop-info.ts";
import { IPC } from "../../core/ipc-table.ts";
import { UI_ORIGIN } from "../../core/origins.ts";
import { answerNow } from "../../platform/browser/ipc.ts";
import { startMediaEngine } from "./start-media-engine.ts";

test("without a media engine, pages learn that they have to decode by themselves", async () => {
  // The registry fails the test when it is asked for a file, which proves that the answers come
  // without looking up the signature.
  await startMediaEngine({ resolveBySig: () => assert.fail("nobody needs the file") });
  const info: Partial<DesktopInfo> = { uiOrigin: UI_ORIGIN, videoQuality: [] };
  answerNow(IPC.getInfo, () => info);
  const { page } = await openEditorWindow();
  const ask = (call: string) => page.run(`tavrenDesktop.hostVideo.${call}`);
  const sig = `tavren2:${"a".repeat(32)}:9`;
  const source = "b".repeat(24);
  assert.equal(await ask(`open("${sig}")`), null);
  assert.equal(await ask(`probe("${sig}")`), null);
  // Sound is answered with an object where the other calls give null, so a page has to check
  // `found`.
  assert.deepEqual(await ask(`openSound("${sig}")`), { found: false });
  assert.equal(await ask(`frame("${source}", 1, "t")`), null);
  assert.equal(await ask(`readSound("${source}", 1, 1)`), null);
  // There is no value to compare: the call just has to resolve, even for a source that was never
  // opened.
  await ask(`close("${source}")`);
});
