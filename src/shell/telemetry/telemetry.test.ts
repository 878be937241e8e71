/*
 * Tests the telemetry manager, its queue file and the account question, mostly without a network
 * or real waiting. A helper gives each manager a temporary folder, a clock that moves only when
 * the test moves it, and a fetch that records batches. Managers started from the same world share
 * its stored settings and queue file, which is how a restart is played. The last test runs the
 * whole studio against a local site instead.
 */
import assert from "node:assert/strict";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { home } from "../../../tests/own-home.ts";
import { until } from "../../../tests/processes.ts";
import { startSite } from "../../../tests/site/site.ts";
import { Studio } from "../../../tests/studio.ts";
import type { Settings } from "../../core/settings.ts";
import { reportAccount } from "./account-watch.ts";
import type { QueueItem } from "./queue-items.ts";
import { TelemetryManager } from "./telemetry.ts";

type Batch = { installId: string; locale: string; events: QueueItem[] };

/** Telemetry with its own clock and a site that answers with the next status of a list. */
async function withTelemetry() {
  const temp = await mkdtempDisposable(join(tmpdir(), "telemetry-"));
  const queueFile = join(temp.path, "queue.jsonl");
  const world = {
    now: Date.now(),
    statuses: [] as (number | "offline")[],
    sent: [] as Batch[],
    stored: undefined as Settings["telemetry"],
    queueFile,
    // May be called more than once: a later manager finds the settings and the file that an
    // earlier one left.
    start: (version = "1.0.0", lockedByEnv = false) =>
      new TelemetryManager({
        stored: () => world.stored,
        store: (settings) => {
          world.stored = settings;
        },
        queueFile,
        version,
        // The dot is outside the allowed locale characters, so batches must carry the fallback
        // "en".
        locale: () => "en.US",
        siteOrigin: "https://site.example",
        async fetch(_url, { body }) {
          // With the list used up, the site answers 200. "offline" throws before the batch is
          // recorded, so such a batch doesn't show in the sent list.
          const status = world.statuses.shift() ?? 200;
          if (status === "offline") throw new Error("no way there");
          world.sent.push(JSON.parse(body as string));
          return new Response(null, { status });
        },
        idleSeconds: () => 0,
        log: { warn() {} },
        lockedByEnv,
        now: () => world.now,
      }),
    [Symbol.asyncDispose]: () => temp.remove(),
  };
  return world;
}

test("events wait out a site that fails, longer each time, and are sent once", async () => {
  await using world = await withTelemetry();
  const telemetry = world.start();
  // Four kinds of failure that must all keep the event: no connection, two server errors and the
  // one 4xx status that asks for a later try.
  world.statuses = ["offline", 503, 429, 500];
  telemetry.track("feature_used", { feature: "cut", path: "/home/ada" });
  telemetry.track("unheard_of");
  // The waits grow from 30 s to 2 minutes to 10 minutes, and the last one repeats. The flush 1 ms
  // before the end of a wait returns false without a request, so it takes no status from the list.
  for (const waitMs of [30_000, 120_000, 600_000, 600_000]) {
    assert.equal(await telemetry.flush(), false);
    world.now += waitMs - 1;
    assert.equal(await telemetry.flush(), false);
    world.now += 1;
  }
  world.sent = [];
  assert.equal(await telemetry.flush(), true);
  const [batch] = world.sent;
  assert.equal(batch?.locale, "en");
  // One event with one property: the unknown event name was never queued, and the path was cleaned
  // away.
  assert.deepEqual(
    batch?.events.map(({ properties }) => properties),
    [{ feature: "cut" }],
  );
  assert.equal(existsSync(world.queueFile), false);

  // What the site refuses for good is dropped, and the rest goes on.
  world.statuses = [400];
  world.sent = [];
  // The 20th event starts a flush by itself with a batch of 20, which gets the 400. The other ten
  // are queued while it runs, and the same flush sends them next with a 200.
  for (let n = 0; n < 30; n++) telemetry.track("feature_used", { n });
  await telemetry.flush();
  assert.deepEqual(
    world.sent.map(({ events }) => events.length),
    [20, 10],
  );
  assert.equal(telemetry.pendingCount, 0);
});

test("what can't be sent at the end waits in a file, of which garbage and old items are dropped", async () => {
  await using world = await withTelemetry();
  const first = world.start();
  first.setAccount({ userId: "ada", plan: "paid" });
  // The same user again gives no second identification, but events from here on carry the new
  // plan.
  first.setAccount({ userId: "ada", plan: "free" });
  first.track("project_opened");
  world.statuses = ["offline"];
  await first.shutdown();
  // Comes after the shutdown, so it must not be queued.
  first.track("project_opened");
  const lines = readFileSync(world.queueFile, "utf8");
  // The second line is the opened project; the identification was queued before it.
  const [, opened = ""] = lines.split("\n");
  const old = opened.replace(/"timestamp":"[^"]+"/, '"timestamp":"2020-01-01T00:00:00.000Z"');
  // Lacks its type and has a property that is not allowed: it must be kept as an event, with the
  // extra property gone.
  const untyped = opened.replace('"type":"event",', "").replace('"plan"', '"token":"x","plan"');
  const foreign = opened.replace("project_opened", "other_event");
  writeFileSync(world.queueFile, [lines, "{", "", old, foreign, untyped].join("\n"));

  const second = world.start("2.0.0");
  await second.flush();
  const events = world.sent.flatMap(({ events }) => events);
  const told = events.map((item) => (item.type === "event" ? item.event : item.type));
  // The first three come from the file as it was left, the fourth is the line without a type, and
  // the last is queued by the new version's constructor after loading. The broken, empty, old and
  // foreign lines are missing.
  assert.deepEqual(told, [
    "identify",
    "project_opened",
    "session_ended",
    "project_opened",
    "app_updated",
  ]);
  assert.deepEqual(events.at(3)?.properties, { plan: "free" });
  // The install id is stored, so both starts report the same one.
  assert.deepEqual(new Set(world.sent.map(({ installId }) => installId)).size, 1);
});

test("switched off or locked, nothing is kept or sent", async () => {
  await using world = await withTelemetry();
  const telemetry = world.start();
  telemetry.track("project_opened");
  const states: object[] = [];
  telemetry.onChange((state) => states.push(state));
  telemetry.setEnabled(false);
  // Repeated on purpose: listeners hear of a change only, so one state is expected below.
  telemetry.setEnabled(false);
  telemetry.track("project_opened");
  assert.equal(telemetry.pendingCount, 0);
  assert.deepEqual(states, [{ enabled: false, lockedByEnv: false }]);
  assert.equal(world.start().isEnabled, false);

  // Cleared so that the last check can show that a locked manager stores nothing, not even an
  // install id.
  world.stored = undefined;
  const locked = world.start("1.0.0", true);
  assert.deepEqual(locked.setEnabled(true), { enabled: false, lockedByEnv: true });
  locked.track("project_opened");
  await locked.shutdown();
  assert.deepEqual([world.sent, world.stored], [[], undefined]);
});

test("only the answer to the last question says who is signed in", async () => {
  const answers = [Promise.withResolvers<Response>(), Promise.withResolvers<Response>()];
  const told: object[] = [];
  let asked = 0;
  const ask = reportAccount({
    siteOrigin: "https://site.example",
    fetch: () => answers[asked++]?.promise ?? Promise.reject(new Error("offline")),
    onProfile: (profile) => told.push(profile),
  });
  // Both questions are open at once and the second is answered first. The late 401 to the first
  // must not sign the user out again, and the third question, which fails, must tell nothing.
  const both = [ask(), ask()];
  answers[1]?.resolve(Response.json({ user_id: "ada", auth_method: "email", member: true }));
  answers[0]?.resolve(new Response(null, { status: 401 }));
  await Promise.all(both);
  await ask();
  assert.deepEqual(told, [{ userId: "ada", plan: "paid" }]);
});

test("the site hears after the next start of what waited when the studio was killed", async () => {
  await using site = await startSite();
  const heard: Batch[] = [];
  let isDown = true;
  site.routes["POST /api/desktop/telemetry"] = async (request) => {
    if (isDown) return new Response(null, { status: 503 });
    heard.push((await request.json()) as Batch);
    return new Response(null, { status: 204 });
  };
  const env = { TAVREN_SITE_URL: site.origin, DISABLE_TELEMETRY: "" };
  {
    await using studio = new Studio(home, env);
    await studio.until("!!window.tavrenDesktop");
    const opened = 'tavrenDesktop.telemetry.track("project_opened")';
    // Twenty events fill a batch, so a flush starts without waiting for its timer; the 503 then
    // makes the manager write its queue file, which the test waits for.
    await studio.run(`for (let n = 0; n < 20; n++) ${opened}`);
    await until(() => existsSync(join(home, "Tavren", "telemetry-queue.jsonl")));
  }
  isDown = false;
  // The block above has disposed of the first studio by now; this one starts on the same home
  // folder and finds the file there.
  await using _again = new Studio(home, env);
  await until(() => heard.length > 0);
  const events = heard[0]?.events.map((item) => item.type === "event" && item.event);
  assert.ok(events?.includes("project_opened"));
});
