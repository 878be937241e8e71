import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as turn } from "node:timers/promises";
import { createLanes, type LanePort } from "../src/bridge/lanes.ts";

/** A port whose other end answers each request with its kind. */
function answeringPort(): LanePort {
  let isOpen = true;
  const port: LanePort = {
    onmessage: null,
    postMessage(message) {
      const { id, kind } = message as { id: number; kind: string };
      if (isOpen) setImmediate(() => port.onmessage?.({ data: { id, result: kind } }));
    },
    close() {
      isOpen = false;
    },
  };
  return port;
}

test("a lane that ends while a page's way to it is made answers through the next process", {
  timeout: 10_000,
}, async () => {
  const hearing = new Set<(lane: "frames", port: LanePort) => void>();
  const { promise: lost, resolve: hearLost } =
    Promise.withResolvers<(lane: "frames", again: boolean) => void>();
  let connections = 0;
  const ask = createLanes({
    async connect() {
      connections++;
    },
    onPort(listener) {
      hearing.add(listener);
      return () => hearing.delete(listener);
    },
    onLost: hearLost,
  });

  const first = ask("frames", { kind: "before" });
  (await lost)("frames", false);
  const second = ask("frames", { kind: "after" });
  await turn();
  const port = answeringPort();
  for (const listener of [...hearing]) listener("frames", port);
  assert.deepEqual(await Promise.all([first, second]), ["before", "after"]);
  assert.equal(connections, 1);
});
