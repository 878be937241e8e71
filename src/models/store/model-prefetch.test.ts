/*
 * Runs the prefetch against a hand-driven store: package rows and open downloads live in plain
 * variables, and a test settles the downloads itself. A change to a row reaches the prefetch
 * through the listeners synchronously, so giving way can be asserted without waiting. Starts and
 * pauses come after timers, which is why the tests poll for them with `until`.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { until } from "../../../tests/processes.ts";
import type { ModelPackageState } from "../../core/answers/models.ts";
import { ModelPrefetch, type PrefetchNeeds } from "./model-prefetch.ts";

/** A store whose downloads go on until the test says how they end. */
function startPrefetch(own: Partial<PrefetchNeeds> = {}) {
  const rows: ModelPackageState[] = ["portrait", "dfn3", "whisper"].map((id) => ({
    id,
    bytes: 1e6,
    state: "missing",
  }));
  const running = new Map<string, PromiseWithResolvers<void>>();
  const listeners = new Set<() => void>();
  const change = (id: string, changes: Partial<ModelPackageState>) => {
    Object.assign(rows.find((row) => row.id === id) ?? {}, changes);
    for (const listener of listeners) listener();
  };
  // Tells of the row's new state before settling the promise that `ensure` awaits. An id with no
  // download under way gets a fresh promise that nobody handles, so ending it as anything but
  // "installed" would be an unhandled rejection; `yieldBackground` checks `running` first.
  const end = (id: string, changes: Partial<ModelPackageState>) => {
    change(id, { background: undefined, ...changes });
    const { resolve, reject } = running.get(id) ?? Promise.withResolvers<void>();
    running.delete(id);
    if (changes.state === "installed") resolve();
    else reject(new Error("it didn't come"));
  };
  const isReady = (id: string) => rows.some((row) => row.id === id && row.state === "installed");
  let enabled = true;
  const prefetch = new ModelPrefetch({
    store: {
      list: () => rows.map((row) => ({ ...row })),
      ready: (ids) => ids.every(isReady),
      async ensure([id = ""]) {
        const job = running.get(id) ?? Promise.withResolvers<void>();
        // Set before the change is told: a listener may give the download up during that call, and
        // `yieldBackground` has to find it here.
        running.set(id, job);
        change(id, { state: "downloading", received: 0, background: true });
        await job.promise;
      },
      onChange(listener) {
        const once = () => listener(rows);
        listeners.add(once);
        return () => void listeners.delete(once);
      },
      yieldBackground(id) {
        if (running.has(id)) end(id, { state: "missing" });
        return true;
      },
    },
    order: ["portrait", "dfn3"],
    online: () => true,
    enabled: () => enabled,
    setEnabled(choice) {
      enabled = choice;
    },
    delayMs: 1,
    pollMs: 1,
    laterMs: 60_000,
    ...own,
  });
  return { prefetch, running, change, end };
}

test("what a first session needs comes one by one, after what somebody waits for", async () => {
  const { prefetch, running, change, end } = startPrefetch();
  change("whisper", { state: "downloading" });
  prefetch.start();
  await until(() => prefetch.state.paused === "busy");
  assert.equal(running.size, 0);
  change("whisper", { state: "installed" });
  await until(() => running.has("portrait"));
  assert.deepEqual(prefetch.state, {
    enabled: true,
    current: "portrait",
    paused: null,
    left: ["portrait", "dfn3"],
  });
  change("whisper", { state: "downloading" }); // it gives way and takes it up again
  // No wait is needed: the change on whisper runs the prefetch's listener, which yields portrait
  // and empties `running` within the same call.
  assert.equal(running.size, 0);
  change("whisper", { state: "installed" });
  await until(() => running.has("portrait"));
  end("portrait", { state: "installed" });
  await until(() => running.has("dfn3"));
  end("dfn3", { state: "installed" });
  await until(() => prefetch.state.current === null);
  assert.deepEqual([prefetch.state.left, prefetch.state.paused], [[], null]);
});

test("switched off and on at once, it goes on", async () => {
  const { prefetch, running } = startPrefetch();
  prefetch.start();
  await until(() => running.size === 1);
  prefetch.setEnabled(false);
  assert.deepEqual([running.size, prefetch.state.paused], [0, "stopped"]);
  // The choice is still off, so this begins nothing. The next switch comes before the first run
  // has settled, whose end must then leave the new run alone.
  prefetch.start();
  assert.equal(running.size, 0);
  prefetch.setEnabled(true);
  await until(() => running.size === 1);
  prefetch.close();
});

test("a slow or failing download waits for later, and who isn't signed in for that", async () => {
  let signedIn = false;
  // With -1 the time limit is past from the start, and the first report has 0 bytes received, so 0
  // bytes per second counts as slow at once. The 60 s poll leaves it to `resume` to get the run
  // going in time.
  const slow = startPrefetch({ slowAfterMs: -1, pollMs: 60_000, readyToFetch: () => signedIn });
  slow.prefetch.start();
  await until(() => slow.prefetch.state.paused === null && slow.prefetch.state.left.length === 2);
  signedIn = true;
  await until(() => {
    slow.prefetch.resume();
    return slow.prefetch.state.paused === "slow";
  });
  slow.prefetch.close();

  const failing = startPrefetch();
  failing.prefetch.start();
  await until(() => failing.running.size === 1);
  failing.end("portrait", { state: "failed" });
  await until(() => failing.prefetch.state.paused === "failed");
  failing.prefetch.close();
});
