import "../src/platform/worker-side.ts";
import { existsSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import { serveLane } from "../src/models/host/serve-lane.ts";

/**
 * A lane's worker that measures for as long as there is no file beside the film that lets it end.
 * The first byte of a frame may end it: 1 as if it had been idle, if it is the lane's first worker,
 * and 2 as in a crash.
 */
const kinds: Parameters<typeof serveLane>[0][number] = ({ config }) => ({
  async measure({ path }, { signal }) {
    while (!existsSync(`${path}.done`)) await wait(20, undefined, { signal });
    return [1.5, 4];
  },
  scanSound: ({ want }) => ({
    want,
    level: -20,
    ...(String(want).includes("speech") && {
      speech: {
        durationSec: 0.015,
        frames: Float64Array.of(0, 0.01, 0.9, 0.2, 0.01, 0.015, 0.1, 0),
      },
    }),
  }),
  person({ rgba }) {
    const [end] = rgba as Uint8Array;
    if (end === 1 && config.scratch.endsWith("-0")) process.exit(0);
    if (end === 2) process.exit(3);
    return new Uint8Array([9]);
  },
});

await serveLane([kinds]);
