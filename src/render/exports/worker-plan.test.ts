/*
 * Checks the planning of export windows with plain inputs, so that no result depends on the
 * computer running the tests. A table of changes to one base computer goes through
 * smartExportWorkerCount; the other tests cover the hardware caps and the two text parsers
 * directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  availableFromVmStat,
  hardwareExportCap,
  parseWorkerOverride,
  smartExportWorkerCount,
} from "./worker-plan.ts";

const GIB = 1024 ** 3;
type Computer = Parameters<typeof smartExportWorkerCount>[0];

const mac: Computer = {
  platform: "darwin",
  cpuModel: "Apple M2 Max",
  cores: 12,
  availableBytes: 32 * GIB,
  editorBytes: 2 * GIB,
  hint: { width: 1920, height: 1080, durationSec: 600 },
  override: undefined,
};
const fourK = { width: 3840, height: 2160, heavy: true };

/**
 * The optional last number is the expected memory per window. In the first row 2 GiB / 4 + 384 MiB
 * is 896 MiB, or 939,524,096 bytes.
 */
const plans: [what: string, computer: Partial<Computer>, workers: number, perWorker?: number][] = [
  ["ten minutes", {}, 3, 939_524_096],
  ["half a minute", { hint: { durationSec: 30 } }, 1],
  ["a minute", { hint: { durationSec: 60 } }, 2],
  ["half a minute that takes long", { hint: { durationSec: 30, heavy: true } }, 3],
  [
    "4K where two windows just fit",
    { hint: fourK, editorBytes: undefined, cores: 16, availableBytes: 6 * GIB },
    2,
    2_415_919_104,
  ],
  [
    "4K where only one does",
    { hint: fourK, editorBytes: undefined, cores: 16, availableBytes: 5.9 * GIB },
    1,
  ],
  ["no memory left", { availableBytes: GIB }, 1],
  ["unknown memory", { availableBytes: Number.NaN }, 1],
  ["the creator's own number", { override: 5, availableBytes: GIB }, 5],
];
for (const [what, computer, workers, perWorker] of plans) {
  test(`windows planned for ${what}: ${workers}`, () => {
    // The spread is shallow: a row's hint replaces the base hint whole. A row with just a duration
    // therefore has no width or height and is planned as 1920x1080.
    const plan = smartExportWorkerCount({ ...mac, ...computer });
    assert.equal(plan.workers, workers);
    if (perWorker) assert.equal(plan.perWorkerBytes, perWorker);
  });
}

test("what a processor is good for, light and heavy", () => {
  const caps = (...computer: [NodeJS.Platform, string, number]) =>
    [false, true].map((heavy) => hardwareExportCap(...computer, heavy).cap);
  // A heavy export gets a quarter of the cores here, within 2 to 4: 16 cores give 4, while 4 cores
  // are raised to 2.
  assert.deepEqual(caps("linux", "Some CPU", 16), [2, 4]);
  assert.deepEqual(caps("linux", "Some CPU", 4), [2, 2]);
  assert.deepEqual(caps("darwin", "Apple M3 Ultra", 32), [4, 6]);
  assert.deepEqual(caps("darwin", "Apple M1 Max", 10), [3, 4]);
  assert.deepEqual(caps("darwin", "Apple M4 Pro", 14), [2, 3]);
  assert.deepEqual(caps("darwin", "Apple M1", 8), [2, 2]);
  assert.equal(hardwareExportCap("darwin", "Intel Core i9 Max", 16, false).tier, "other");
});

test("free memory as macOS tells it, and a number of windows from outside", () => {
  const lines = ["free: 1000.", "inactive:   2000.", "speculative: 500."];
  const text = (shown: string[]) =>
    `Mach Virtual Memory Statistics: (page size of 16384 bytes)\n${shown.map((line) => `Pages ${line}\n`).join("")}`;
  // 1000 + 2000 + 500 pages of 16,384 bytes each make 57,344,000. With the speculative line left
  // out, the next check expects no figure rather than a partial sum.
  assert.equal(availableFromVmStat(text(lines)), 57_344_000);
  assert.equal(availableFromVmStat(text(lines.slice(0, 2))), undefined);
  assert.deepEqual([" 5 ", "7", "05", "two", undefined].map(parseWorkerOverride), [
    5,
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
});
