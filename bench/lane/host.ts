import "../../src/platform/worker-side.ts";
import { serveLane } from "../../src/models/host/serve-lane.ts";

const matte = new Uint8Array(1920 * 1080);

/** A lane whose model takes no time. */
await serveLane([() => ({ person: () => matte })]);
