import { parentPort } from "../src/platform/worker-side.ts";

/**
 * A lane's worker that pages ask for mattes. The first byte of a frame may end it: with 1 as if it
 * had been idle, if this is the lane's first worker, and with 2 as in a crash.
 */
const [, , start] = process.argv;
parentPort?.onPort((port) => {
  port.onmessage = ({ data }) => {
    const { id, rgba } = data as { id: number; rgba: Uint8Array };
    if (rgba[0] === 1 && start === "1") process.exit(0);
    if (rgba[0] === 2) process.exit(3);
    port.postMessage({ id, result: rgba.filter((_value, at) => at % 4 === 3) });
  };
});
