import { playInOwnNetwork } from "./day/in-own-network.ts";

/** A studio that is used for a long day, in minutes. `npm run bench long-day ROUNDS SEED` plays one again. */
export default () => playInOwnNetwork("day.ts");
