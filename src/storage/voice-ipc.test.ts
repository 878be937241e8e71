/*
 * Follows a voice from a page's request through the storage handlers to the lane defined here and
 * into the media keep. The lane writes into each mix how it was made, so the stored text shows
 * whether a cleaned voice was reused. The steps build on each other: the mix at 0.4 needs the
 * cleaned voice that the one at 0.3 left behind, and the last requests run with the lane switched
 * off.
 */
import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { openEditorWindow } from "../../tests/editor-window.ts";
import { home } from "../../tests/own-home.ts";
import { createStorage } from "./storage.ts";
import { registerStorageIpc } from "./storage-ipc.ts";
import type { VoiceLane } from "./voice-ipc.ts";

/** Says in its files what it was asked for, and cleans a full voice until it is stopped. */
const lane: VoiceLane & { denoiseAvailable: boolean } = {
  denoiseAvailable: true,
  async cleanVoice({ path, strength, wet, wetOut, mixOut }, progress, signal) {
    if (readFileSync(path, "utf8") === "silence") return null;
    progress(0.5);
    writeFileSync(mixOut, `${strength} of ${wet ? readFileSync(wet, "utf8") : "new"}`);
    if (wetOut) writeFileSync(wetOut, "wet");
    // Full strength waits for up to a minute, so the page has time to cancel; the signal ends the
    // wait with an error.
    if (strength === 1) await wait(60_000, undefined, { signal });
    return { samples: 1, wetMade: wetOut !== null };
  },
};

test("a voice is cleaned once and then only mixed, and a page can stop its own cleaning", async () => {
  const storage = createStorage();
  registerStorageIpc(storage, { models: lane });
  const sigOf = async (text: string) => {
    writeFileSync(join(home, `${text}.wav`), text);
    return (await storage.registry.register(join(home, `${text}.wav`))).contentSig;
  };
  const [voice, silence] = [await sigOf("voice"), await sigOf("silence")];
  const keep = join(home, "Tavren", "media");
  // Made beforehand, so that listing it works while nothing has been kept.
  mkdirSync(keep, { recursive: true });

  const window = await openEditorWindow();
  // Gives the answer followed by the fractions heard, such as `done 0.5`. The ticket is ten times
  // the strength, so strength 1 is cancelled as `t10`.
  const clean = (sig: string | undefined, strength: number, then = "") =>
    window.page.run(`(async () => {
      const heard = [];
      const request = {
        sig: ${JSON.stringify(sig)}, strength: ${strength}, ticket: "t${strength * 10}",
        wetKey: "wet", mixKey: "mix ${strength}",
      };
      const { voice } = tavrenDesktop;
      const hear = (fraction) => { heard.push(fraction); ${then} };
      const answer = await voice.clean(request, hear).catch((error) => error.message);
      return [answer, ...heard].join(" ");
    })()`);
  const kept = async (key: string) => {
    const found = await storage.media.find(key);
    return found && readFileSync(found.path, "utf8");
  };

  assert.equal(await clean(silence, 0.3), "no-sound");
  assert.match(String(await clean(voice, 1, "voice.cancel('t10')")), /aborted 0.5$/);
  assert.deepEqual(readdirSync(keep), []);

  assert.equal(await clean(voice, 0.3), "done 0.5");
  assert.equal(await clean(voice, 0.4), "done 0.5");
  // The request at 0.3 found no cleaned voice and had one made; the one at 0.4 got it as `wet`.
  assert.deepEqual([await kept("mix 0.3"), await kept("mix 0.4")], ["0.3 of new", "0.4 of wet"]);
  lane.denoiseAvailable = false;
  // This mix is already kept, so it is answered without the lane and no 0.5 is heard.
  assert.equal(await clean(voice, 0.4), "done");
  // No mix is kept for 0.5 and the lane is off: the answer is empty, and `join` turns it into
  // empty text.
  assert.equal(await clean(voice, 0.5), "");
  assert.equal(readdirSync(keep).filter((name) => name.endsWith(".part")).length, 0);
});
