/*
 * Checks which ends of a process are logged and which are also reported, and drives the stall
 * meter with a clock that the test sets by hand.
 */
import "../../tests/own-home.ts";
import assert from "node:assert/strict";
import { test } from "node:test";
import { type GoneProcess, howItEnded } from "../platform/process-ends.ts";
import { goneLine, goneReport, stallMeter } from "./process-watch.ts";

const ended: [
  code: number | null,
  signal: NodeJS.Signals | null,
  line: string,
  isReported: boolean,
][] = [
  [0, null, "", false],
  [3, null, "frames (worker) ended: abnormal-exit, exit 3", true],
  [null, "SIGKILL", "frames (worker) ended: killed, exit 9", false],
  [null, "SIGSEGV", "frames (worker) ended: crashed, exit 11", false],
];
for (const [code, signal, line, isReported] of ended) {
  test(`a worker that ends with ${code ?? signal}`, () => {
    const gone: GoneProcess = { type: "worker", name: "frames", ...howItEnded(code, signal) };
    assert.equal(goneLine(gone) ?? "", line);
    assert.equal(goneReport(gone) !== null, isReported);
  });
}

test("a stall is told of when it was long and the computer awake", () => {
  let now = 0;
  const meter = stallMeter(6000, () => now);
  const after = (ms: number) => {
    now += ms;
    return meter.tick();
  };
  // With a threshold of 6000, a gap of 5900 is passed over and 7300 is told. The next gap counts
  // from that tick.
  assert.deepEqual([after(5900), after(7300), after(1000)], [undefined, 7300, undefined]);
  meter.pause();
  assert.equal(after(3_600_000), undefined);
  // These ten seconds pass while the meter is paused, and resume drops them.
  now += 10_000;
  meter.resume();
  assert.equal(after(1000), undefined);
});
