/*
 * Keeps the first port that arrives in a promise, so `ask` may come before it; each `ask` resolves
 * with the next message.
 */
import { expose, on } from "../../src/platform/page-side/bridge-world.ts";
import type { SocketPort } from "../../src/platform/socket-port.ts";

const arrived = Promise.withResolvers<SocketPort>();
on("port", (_payload, port) => port && arrived.resolve(port));

expose("studio", {
  async ask(value: unknown) {
    const port = await arrived.promise;
    return new Promise((resolve) => {
      port.onmessage = ({ data }) => resolve(data);
      port.postMessage(value);
    });
  },
});
