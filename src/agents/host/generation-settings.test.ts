/*
 * Tests the settings against plain variables in place of a settings file, with Base64 standing in
 * for the sealer. A new setting opened over the same variable plays the part of a later run, which
 * shows what was stored and what was only remembered.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { modelSetting, pickConnectedMakerDefaults, spendSetting } from "./generation-settings.ts";

test("consent to spend lasts where it can be sealed, and for this run elsewhere", async () => {
  let stored: string | undefined;
  const unlocked = Promise.withResolvers<void>();
  // `asked` holds back the sealer's first reply, so that a test can act while `set` is still
  // waiting.
  const open = (isAvailable: boolean, asked = Promise.resolve()) =>
    spendSetting({
      read: () => stored,
      write: (sealed) => {
        stored = sealed;
      },
      sealer: {
        isAvailable: () => asked.then(() => isAvailable),
        seal: async (text) => btoa(text),
        open: async (text) => atob(text),
      },
    });
  for (const isAvailable of [false, true]) {
    const { spendCredits } = await open(isAvailable).set({ spendCredits: "allow" });
    assert.equal(spendCredits, "allow");
    const later = await open(isAvailable).get();
    // Without a sealer nothing was written, so a fresh setting asks again.
    assert.equal(later.spendCredits, isAvailable ? "allow" : "ask");
  }
  // This opens without an error, but to a text other than the consent sentence, so it allows
  // nothing.
  stored = btoa("allow");
  assert.equal((await open(true).get()).spendCredits, "ask");

  const setting = open(true, unlocked.promise);
  const allowing = setting.set({ spendCredits: "allow" });
  assert.equal((await setting.get()).spendCredits, "allow"); // while the keyring asks for its password
  await setting.set({ spendCredits: "ask" });
  unlocked.resolve();
  // The late sealing sees that the setting changed after it began, and writes nothing over the
  // "ask".
  assert.deepEqual([(await allowing).spendCredits, stored], ["ask", undefined]);
});

function storedPicks(picks: unknown = {}) {
  return modelSetting({
    read: () => picks,
    write: (next) => {
      picks = next;
    },
  });
}

test("only valid picks of models are kept", () => {
  const models = storedPicks({ imageModelId: "i1", videoModelId: 5, other: "x" });
  // The stored 5 is no string and 101 characters exceed the limit of 100, so no video pick is
  // left; `other` is not a known key.
  assert.deepEqual(models.set({ videoModelId: "v".repeat(101), speechVoiceId: "s1" }), {
    imageModelId: "i1",
    speechVoiceId: "s1",
  });
  assert.deepEqual(models.set({ imageModelId: null }), { speechVoiceId: "s1" });
});

test("a maker's account brings models for what has none yet", async () => {
  const offered = [{ id: "best", vip: true }, { id: "paid", paidTierOnly: true }, { id: "open" }];
  const pick = (hasPaidAccess?: boolean, list = async () => offered, models = storedPicks()) =>
    pickConnectedMakerDefaults({ models, list, value: (id) => `maker:${id}`, hasPaidAccess });
  const both = (id: string) => ({ imageModelId: `maker:${id}`, videoModelId: `maker:${id}` });
  assert.deepEqual(await pick(), both("best"));
  // Only a definite false looks for an open model; unknown access takes the first offered. With no
  // open model among the two, the first is taken again.
  assert.deepEqual(await pick(false), both("open"));
  assert.deepEqual(await pick(false, async () => offered.slice(0, 2)), both("best"));
  assert.equal(await pick(true, () => Promise.reject(new Error("offline"))), null);

  const models = storedPicks({ imageModelId: "mine" });
  const slowly = async () => {
    models.set({ videoModelId: "chosen" });
    return offered;
  };
  // The image pick exists beforehand and the video pick appears during the listing, so nothing is
  // left to set.
  assert.equal(await pick(true, slowly, models), null);
});
