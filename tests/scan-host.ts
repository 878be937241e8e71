import "../src/platform/worker-side.ts";
import { existsSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import { serveLane } from "../src/models/host/serve-lane.ts";

/** A lane's worker that measures for as long as there is no file beside the film that lets it end. */
const kinds: Parameters<typeof serveLane>[0][number] = () => ({
  async measure({ path }, { signal }) {
    while (!existsSync(`${path}.done`)) await wait(20, undefined, { signal });
    return [1.5, 4];
  },
  scanSound: ({ want }) => ({ want, level: -20 }),
  person: () => new Uint8Array([9]),
});

await serveLane([kinds]);
