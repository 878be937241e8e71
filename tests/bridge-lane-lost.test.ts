/*
 * Drives createLanes by hand, with a made-up main process and made-up ports, to see what becomes
 * of a request when its lane is lost. Of what connectedLanes returns, ask sends a request, give
 * hands a port to whoever listens, and main counts connections and reports a loss. No request is
 * answered before a port is given, so each test decides what happens in between.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as turn } from "node:timers/promises";
import { createLanes, type LanePort } from "../src/bridge/lanes.ts";

/** A port whose other end answers each request with its kind, unless it is broken. */
function portOf({ isBroken = false } = {}): LanePort {
  const port: LanePort = {
    onmessage: null,
    onclose: null,
    postMessage(message) {
      const { id, kind } = message as { id: number; kind: string };
      if (!isBroken) setImmediate(() => port.onmessage?.({ data: { id, result: kind } }));
    },
    close() {
      isBroken = true;
    },
  };
  return port;
}

function connectedLanes() {
  const hearing = new Set<(lane: "frames", port: LanePort) => void>();
  const main = { connections: 0, lose: (_lane: "frames", _again: boolean) => {} };
  const ask = createLanes({
    async connect() {
      main.connections++;
    },
    onPort(listener) {
      hearing.add(listener);
      return () => hearing.delete(listener);
    },
    onLost(listener) {
      main.lose = listener;
    },
  });
  const give = (port: LanePort) => {
    // The set is copied first, for a listener may take itself out while it is called.
    for (const listener of [...hearing]) listener("frames", port);
  };
  return { ask, give, main };
}

test("a lane that ends while a page's way to it is made answers through the next process", {
  timeout: 10_000,
}, async () => {
  const { ask, give, main } = connectedLanes();
  const first = ask("frames", { kind: "before" });
  // This loss comes before any port was given: neither request fails for it, and no second
  // connection is made.
  main.lose("frames", false);
  const second = ask("frames", { kind: "after" });
  await turn();
  give(portOf());
  assert.deepEqual(await Promise.all([first, second]), ["before", "after"]);
  assert.equal(main.connections, 1);
});

test("a page whose way to a lane broke off gets its answer by another", {
  timeout: 10_000,
}, async (t) => {
  // Only setTimeout is faked, so turns made with setImmediate still pass, while the tick below
  // stands for ten seconds.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { ask, give, main } = connectedLanes();
  const answer = ask("frames", { kind: "matte" });
  const broken = portOf({ isBroken: true });
  give(broken);
  await turn();
  broken.onclose?.();
  t.mock.timers.tick(10_000);
  give(portOf());
  assert.equal(await answer, "matte");
  assert.equal(main.connections, 2);
});
