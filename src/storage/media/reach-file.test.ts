/*
 * Checks how looks at folders behave when a disk is missing or never answers, with `stat` replaced
 * by a promise that doesn't settle for the latter. The module under test keeps its missing and
 * silent folders for the whole process, so what one test leaves there is still known in the next.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import fs, { mkdir, mkdtempDisposable } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { disks, reachFile } from "./reach-file.ts";

test("a disk whose films were away is heard of once it is connected", async () => {
  await using places = await mkdtempDisposable(join(tmpdir(), "tavren-places-"));
  const shoot = join(places.path, "SSD", "Shoot");
  await assert.rejects(reachFile(join(shoot, "take.mp4")), /ENOENT/);
  await mkdir(shoot, { recursive: true });
  const signal = AbortSignal.timeout(60_000);
  // The timer for the next look and the one of `AbortSignal.timeout` don't keep the process
  // running, so this one has to.
  const goOn = setInterval(() => {}, 1000);
  await once(disks, "answered", { signal });
  clearInterval(goOn);
});

test("films that are away hold up one look while their disk doesn't answer", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const films = Array.from({ length: 9 }, (_, day) => `/nas/day ${day}/film.mp4`);
  await Promise.allSettled(films.map((film) => reachFile(film)));
  const { mock } = t.mock.method(fs, "stat", () => new Promise(() => {}));
  syncBuiltinESMExports();
  // This starts the look at all nine missing folders. They are asked one after another, so the
  // first, unanswered, holds back the other eight.
  t.mock.timers.tick(2000);
  assert.equal(mock.callCount(), 1);
  mock.restore();
  syncBuiltinESMExports();
});

test("films in many folders of a disk that doesn't answer leave threads for all else", async (t) => {
  const { mock } = t.mock.method(fs, "stat", () => new Promise(() => {}));
  syncBuiltinESMExports();
  // Each film has a folder of its own, as films in the same one would share a single look.
  const films = Array.from({ length: 99 }, (_, day) => `/disk/day ${day}/film.mp4`);
  const goOn = setInterval(() => {}, 1000);
  const found = await sideBySide(films, 16, (film) => reachFile(film).catch(() => null));
  clearInterval(goOn);
  assert.ok(found.every((file) => file === null));
  // Those that begin at once, and as many as may wait before it is known that nobody answers.
  assert.ok(mock.callCount() < 16 + 8, `${mock.callCount()} looks wait`);
  mock.restore();
  syncBuiltinESMExports();
});
