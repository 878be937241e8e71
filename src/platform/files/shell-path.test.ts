/*
 * Runs each written path through fromShell for both systems: Windows must get the second form,
 * Linux the text unchanged.
 */
import assert from "node:assert/strict";
import { tmpdir } from "node:os";
import test from "node:test";
import { fromShell } from "./shell-path.ts";

/**
 * The last three rows must stay as they are: a longer first name, a path with a drive already, and
 * a relative one.
 */
const paths: [written: string, onWindows: string][] = [
  ["/c/Users/Ann/clip.mp4", "C:/Users/Ann/clip.mp4"],
  ["/D", "D:/"],
  ["/tmp/cut.mp4", `${tmpdir()}/cut.mp4`],
  ["/clips/a.mp4", "/clips/a.mp4"],
  ["c:\\clips\\a.mp4", "c:\\clips\\a.mp4"],
  ["c/a.mp4", "c/a.mp4"],
];
test("a path from Git's shell on Windows is one that the system finds", () => {
  for (const [written, onWindows] of paths) {
    assert.equal(fromShell(written, "win32"), onWindows);
    assert.equal(fromShell(written, "linux"), written);
  }
});
