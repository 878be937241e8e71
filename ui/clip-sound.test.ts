/*
 * Checks how loud a clip sounds after a change, when clip and sound each have settings of their
 * own.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { gainOf, isHeard, soundAfter } from "./clip-sound.ts";

const audio = { clipId: "talk_sound" };
/**
 * The last entry is the expected loudness in decibels, or null where nothing is to be heard.
 */
const changed: [what: string, clip: object, changes: object, volumeDb: number | null][] = [
  ["a film that is turned down", { audio }, { volumeDb: -20 }, -20],
  [
    "a film whose sound was louder before",
    { audio: { ...audio, volumeDb: 6 } },
    { volumeDb: 0 },
    0,
  ],
  ["a muted film", { audio }, { mute: true }, null],
  ["B-roll that is to be heard", { audio: { ...audio, mute: true } }, { mute: false }, 0],
  ["a film that is turned off", { audio }, { enabled: false }, null],
  ["B-roll that is only turned up", { audio: { ...audio, mute: true } }, { volumeDb: 6 }, null],
];
for (const [what, clip, changes, volumeDb] of changed) {
  test(`${what} sounds so`, () => {
    const film = { kind: "media", ...clip };
    const after = { ...film, ...changes, ...soundAfter(film, changes) };
    // The gain is turned back into decibels: -20 gives a gain of 0.1, and its logarithm gives -20
    // again.
    assert.equal(isHeard(after) ? Math.round(20 * Math.log10(gainOf(after))) : null, volumeDb);
  });
}
