/*
 * Checks the settings and the names of better copies against two tables. Each row becomes a test
 * of its own, so a new case needs only a new row.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type QualityMode, qualityName, qualitySettings } from "./quality-settings.ts";

/**
 * A pattern in the third place means that the call must throw. The text "50" counts as not given,
 * which is why that row expects empty settings and no error.
 */
const asks: [mode: QualityMode, asked: object, settings: object | RegExp][] = [
  ["denoise", { strength: 12.6 }, { noise: 13 }],
  ["denoise", { strength: "50" }, {}],
  ["denoise", { strength: 4 }, /^Error: bad_strength: strength is 5–55$/],
  ["upscale", { size: 1440 }, { size: 1440 }],
  ["upscale", { size: 1200 }, /^Error: bad_size: size is one of 1080, 1440, 2160, the shorter/],
  ["slow_motion", {}, { slowdown: 2 }],
  ["slow_motion", { slowdown: 8, fps: 50 }, { slowdown: 8, fps: 50 }],
  ["slow_motion", { slowdown: 1.2 }, /^Error: bad_slowdown: slowdown is 1.5–8 \(2 = half speed\)$/],
  ["slow_motion", { slowdown: 9 }, /^Error: bad_slowdown/],
  ["slow_motion", { fps: 121 }, /^Error: bad_fps: fps is 1–120$/],
  ["frame_rate", { fps: 30 }, { slowdown: 1, fps: 30 }],
  ["frame_rate", { fps: 25 }, /^Error: not_faster: the video already has 25 frames a second/],
  ["frame_rate", { slowdown: 2 }, /^Error: fps_needed: frame_rate needs fps, the new frame rate/],
];
for (const [mode, asked, settings] of asks) {
  test(`${mode} with ${JSON.stringify(asked)}`, () => {
    // The source has 25 frames a second in each case, so asking for 25 is refused and 30 passes.
    const check = () => qualitySettings(mode, { ...asked }, 25);
    // The pattern is matched against the error as text, hence the "Error: " at its start.
    if (settings instanceof RegExp) assert.throws(check, settings);
    else assert.deepEqual(check(), settings);
  });
}

/**
 * The last row is about length in bytes: 80 characters of 3 bytes and an ending of 13 make 253,
 * just under the 255 that many file systems allow.
 */
const names: [label: string, mode: QualityMode, settings: object, name: string][] = [
  ["Beach Day.MOV", "slow_motion", { slowdown: 2 }, "Beach Day-slow 2x.mp4"],
  ["a<b>c.mp4", "frame_rate", { fps: 29.97 }, "a b c-29.97fps.mp4"],
  ["??.mp4", "denoise", {}, "video-denoised.mp4"],
  ["", "upscale", { size: 1440 }, "video-1440p.mp4"],
  ["海".repeat(200), "denoise", {}, `${"海".repeat(80)}-denoised.mp4`],
];
for (const [label, mode, settings, name] of names) {
  test(`the copy of "${label.slice(0, 20)}" is called ${name.slice(-20)}`, () => {
    assert.equal(qualityName(label, mode, settings), name);
  });
}
