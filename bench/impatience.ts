import { playInOwnNetwork } from "./day/in-own-network.ts";

/**
 * What agents ask for while the studio is killed, quit and loses its page: each wish comes true once,
 * and is paid for once. `npm run bench impatience STEPS SEED` plays one again.
 */
export default () => playInOwnNetwork("impatience.ts");
