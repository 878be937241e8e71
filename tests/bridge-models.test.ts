/*
 * Tests the page's side of model work without any model process: how lanes pair answers with
 * requests and survive losses, and when ModelPackages asks for a download. For the lanes, each
 * connection is a real message channel whose far end the test holds, so it can answer late, in
 * another order or not at all. For the packages, the test passes a function that notes each
 * request for a download, and reports new states through take.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MessageChannel, type MessagePort } from "node:worker_threads";
import { createLanes, type LaneName, type LanePort } from "../src/bridge/lanes.ts";
import { ModelPackages } from "../src/bridge/packages.ts";
import type { ModelPackageState } from "../src/core/answers/models.ts";

/** The bridge's side of the lanes, with their far ends in the test's hand. */
function openLanes() {
  const ports: MessagePort[] = [];
  /** Each request as the lane got it. */
  const asked: { id: number; kind: string; port: MessagePort }[] = [];
  const waiting = new Set<(lane: LaneName, port: LanePort) => void>();
  let lose: (lane: LaneName, again: boolean) => void = () => {};
  const lanes = {
    refusal: undefined as Error | undefined,
    ask: createLanes({
      async connect(lane) {
        // Read at each connection, so a test can refuse some and let later ones through.
        if (lanes.refusal) throw lanes.refusal;
        const { port1: port, port2 } = new MessageChannel();
        ports.push(port);
        // The port is kept with the request, because after a loss the answer has to go through the
        // newer channel.
        port.on("message", (request) => asked.push({ ...request, port }));
        for (const listener of waiting) listener(lane, port2 as unknown as LanePort);
      },
      onPort(listener) {
        waiting.add(listener);
        return () => waiting.delete(listener);
      },
      onLost: (listener) => {
        lose = listener;
      },
    }),
    lose: (again: boolean) => lose("models", again),
    async nextRequest() {
      // Messages cross a channel asynchronously, so this gives up its turn until one has come.
      while (asked.length === 0) await new Promise(setImmediate);
      return asked.shift() as (typeof asked)[number];
    },
    ports,
    [Symbol.dispose]() {
      for (const port of ports) port.close();
    },
  };
  return lanes;
}

/**
 * Makes a result or an error into plain text, so both can stand in one list; a null result becomes
 * "null". It also handles a rejection from the start, even if the test looks at it much later.
 */
const outcome = (call: Promise<unknown>) => call.then(String, (error: Error) => error.message);

test("a lane is opened once, and every answer finds who asked", async () => {
  using lanes = openLanes();
  const calls = ["one", "two"].map((kind) => outcome(lanes.ask("models", { kind })));
  const [one, two] = [await lanes.nextRequest(), await lanes.nextRequest()];
  assert.equal(lanes.ports.length, 1);
  one.port.postMessage({ id: 99, result: "nobody asked for this" });
  // The second request is answered before the first, which only works if answers are matched by id
  // and not by order.
  one.port.postMessage({ id: two.id, error: "not a request this process takes" });
  one.port.postMessage({ id: one.id, result: null });
  assert.deepEqual(await Promise.all(calls), ["null", "not a request this process takes"]);
});

test("a lane that left idle is asked once more, and one that crashed is not", async () => {
  using lanes = openLanes();
  const lucky = lanes.ask("models", { kind: "lucky" });
  const first = await lanes.nextRequest();
  lanes.lose(true);
  const second = await lanes.nextRequest();
  assert.deepEqual([second.kind, lanes.ports.length], ["lucky", 2]);
  // The repeated request has a new id, so a late answer to the old one can't be taken for it.
  assert.notEqual(second.id, first.id);

  const unlucky = outcome(lanes.ask("models", { kind: "unlucky" }));
  await lanes.nextRequest();
  // Lucky has had its one repeat, so it must be answered before the next loss, which would end it.
  second.port.postMessage({ id: second.id, result: "found" });
  assert.equal(await lucky, "found");
  lanes.lose(true);
  await lanes.nextRequest();
  // Unlucky was sent again after the loss above; this second one uses up its chance.
  lanes.lose(true);
  assert.equal(await unlucky, "the model process ended");

  const crashed = outcome(lanes.ask("models", { kind: "crashed" }));
  await lanes.nextRequest();
  lanes.lose(false);
  assert.equal(await crashed, "the model process ended");
});

test("a lane that can't be opened tells all who wait, and is tried again", async () => {
  using lanes = openLanes();
  lanes.lose(true); // one that this page never opened
  lanes.refusal = new Error("the app is closing");
  const calls = ["one", "two"].map((kind) => outcome(lanes.ask("models", { kind })));
  assert.deepEqual(await Promise.all(calls), ["the app is closing", "the app is closing"]);
  lanes.refusal = undefined;
  void lanes.ask("models", { kind: "three" });
  assert.equal((await lanes.nextRequest()).kind, "three");
});

const row = (id: string, state: ModelPackageState["state"], more = {}): ModelPackageState => ({
  id,
  bytes: 1,
  state,
  ...more,
});

test("missing packages are asked for once, until they are there or their download has ended", async () => {
  const asked: string[][] = [];
  const packages = new ModelPackages([row("depth", "missing")], async (ids) => {
    asked.push(ids);
    return [row("depth", "downloading")];
  });
  // A package that isn't in the list counts as being there.
  assert.equal(packages.wantModels(["unlisted"]), true);
  assert.equal(packages.wantModels(["depth"]), false);
  const waiting = packages.whenModels(["depth"]);
  // This turn lets the reply to the download request come in before the states pushed below.
  await new Promise(setImmediate);
  packages.take([row("depth", "downloading", { received: 1 })]);
  packages.take([row("depth", "failed", { failure: "offline" })]);
  await assert.rejects(waiting, { message: "depth could not be downloaded (offline)" });
  assert.deepEqual(asked, [["depth"]]);

  const second = packages.whenModels(["depth"]);
  await new Promise(setImmediate);
  packages.take([row("depth", "installed")]);
  await second;
  assert.equal(asked.length, 2);
});

test("a package that the creator stops stays away while an effect wants it for every frame", (t) => {
  // The test never awaits, so states change only through take, and time only through tick.
  t.mock.timers.enable({ apis: ["Date"] });
  let asked = 0;
  const packages = new ModelPackages([row("a", "missing")], async () => {
    asked++;
    return [row("a", "downloading")];
  });
  packages.wantModels(["a"]);
  packages.take([row("a", "downloading")]);
  packages.take([row("a", "missing", { failure: "cancelled" })]);
  // These wishes go on for 9.9 seconds without a download, yet 6 seconds with no wish are enough
  // below. The pause is thus counted from the last wish and not from the moment of the stop.
  for (let frame = 0; frame < 300; frame++) {
    t.mock.timers.tick(33);
    assert.equal(packages.wantModels(["a"]), false);
  }
  assert.equal(asked, 1);
  t.mock.timers.tick(6000);
  packages.wantModels(["a"]);
  assert.equal(asked, 2);
  packages.take([row("a", "downloading")]);
  packages.take([row("a", "failed", { failure: "offline" })]); // by which the creator said nothing
  packages.wantModels(["a"]);
  assert.equal(asked, 3);
});

test("a refused download ends the waits for it, and can be asked for again", async () => {
  let refusals = 0;
  const packages = new ModelPackages([row("a", "missing"), row("b", "downloading")], async () => {
    refusals++;
    throw new Error("update required");
  });
  // The second wait also names b, which was already downloading, and the refusal ends it all the
  // same.
  const waits = [packages.whenModels(["a"]), packages.whenModels(["b", "a"])];
  for (const wait of waits) await assert.rejects(wait, { message: "update required" });
  assert.equal(packages.wantModels(["a"]), false);
  assert.equal(refusals, 3);
});
