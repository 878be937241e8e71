import "../../platform/worker-side.ts";
import { kindsIn, serveLane } from "./serve-lane.ts";

/** The program of every model lane's worker. */
await serveLane(await kindsIn(new URL("./kinds/", import.meta.url)));
