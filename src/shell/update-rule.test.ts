/*
 * Runs the update rule against a local test site and checks when a version becomes locked, what is
 * stored, and what takes the lock away. Both tests begin with `start`, whose `startVersion` builds
 * rules around one shared `saved` object, so a later rule finds what an earlier one stored, as a
 * restarted application would. The tests change `site.routes` and `site.requiredVersion` between
 * calls, so the steps depend on their order.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { startSite } from "../../tests/site/site.ts";
import { AppRule } from "./update-rule.ts";

type Stored = ReturnType<ConstructorParameters<typeof AppRule>[0]["stored"]>;

const REFUSAL = { error: "app_update_required", min: "2.0", latest: null, download: "" };

/** An answer that would begin like a good one. */
const endless = () =>
  new ReadableStream({ pull: (stream) => stream.enqueue(Buffer.alloc(16 * 1024, '{"a":1} ')) });

/** The rule of one start of the application, and what it leaves for the next. */
async function start() {
  const site = await startSite();
  const saved: { lock?: Stored } = {};
  const lines: string[] = [];
  const startVersion = (version: string, policyTimeoutMs?: number) =>
    new AppRule({
      version,
      platform: "linux",
      siteOrigin: site.origin,
      fetch,
      stored: () => saved.lock,
      store: (lock) => {
        saved.lock = lock;
      },
      log: (line) => lines.push(line),
      ...(policyTimeoutMs && { policyTimeoutMs }),
    });
  const { origin } = site;
  return {
    site,
    saved,
    lines,
    startVersion,
    origin,
    [Symbol.asyncDispose]: () => site[Symbol.asyncDispose](),
  };
}

test("a refusal counts when the policy confirms it, and its caller gets the site's answer", async () => {
  await using place = await start();
  const { site, saved, lines, startVersion, origin } = place;
  const rule = startVersion("1.0");
  // The extra field tells the site's own answer from a repeated one: `updateRequiredResponse`
  // passes on four fields and would drop `more`.
  site.routes["GET /api/old"] = () => Response.json({ ...REFUSAL, more: 1 }, { status: 426 });
  site.routes["GET /api/proxy"] = () => new Response("upgrade to TLS", { status: 426 });

  const heard: unknown[] = [];
  rule.onPolicy((policy) => heard.push(policy.latest));
  rule.onLock((required) => heard.push(required?.min));
  const answers = await Promise.all(
    ["old", "old", "proxy"].map((name) => rule.fetch(`${origin}/api/${name}`)),
  );
  assert.deepEqual(await answers[0]?.json(), { ...REFUSAL, more: 1 });
  assert.equal(rule.mustUpdate(), null);
  // The policy still takes 1.0, so neither refusal locks it. The two `old` answers share one
  // check, which `note` keeps in `#checking` while it runs, so the policy's `latest` is heard
  // once. The proxy's 426 starts no check.
  assert.deepEqual(heard, [null]);
  assert.deepEqual(lines, [
    "/api/proxy answered 426 without the site's update rule; not taken as one",
  ]);

  site.requiredVersion = "2.0";
  assert.equal((await rule.fetch(`${origin}/api/old`)).status, 426);
  // The rule is locked by now, so `#lock` stores the new minimum without telling the listeners
  // again: `heard` ends at 2.0 while the stored `min` becomes 3.0.
  site.requiredVersion = "3.0";
  await rule.checkPolicy();
  assert.deepEqual(heard, [null, "2.0"]);
  assert.deepEqual([saved.lock?.min, saved.lock?.refusedVersion], ["3.0", "1.0"]);

  site.asked.splice(0);
  const refused = await rule.fetch(`${origin}/api/echo`);
  assert.deepEqual([refused.status, refused.headers.get("cache-control")], [426, "no-store"]);
  assert.deepEqual(site.asked, []);
});

test("a lock outlives the application, but not its version, and only the site lifts it", async () => {
  await using place = await start();
  const { site, saved, startVersion } = place;
  site.requiredVersion = "2.0";
  await startVersion("1.0").checkPolicy();

  const again = startVersion("1.0");
  assert.equal(again.mustUpdate()?.min, "2.0");
  const odd = [
    () => new Response("gone", { status: 500 }),
    () => new Response("upgrade", { status: 426 }),
    () => new Response("<p>Sign in to this network</p>"),
    () => Response.json({ latest: 3 }),
    () => new Response(endless()),
    () => new Response(endless(), { status: 426 }),
  ];
  const usual = site.routes["GET /api/desktop/policy"];
  for (const answer of odd) {
    site.routes["GET /api/desktop/policy"] = answer;
    assert.deepEqual(await again.checkPolicy(), { kind: "unreachable" });
    assert.ok(again.mustUpdate());
  }
  // This answer never comes, so the request ends by its timeout signal, here after 200 ms instead
  // of 30 seconds.
  site.routes["GET /api/desktop/policy"] = () => new Promise(() => {});
  const hasty = startVersion("1.0", 200);
  assert.deepEqual(await hasty.checkPolicy(), { kind: "unreachable" });
  assert.ok(hasty.mustUpdate());
  if (usual) site.routes["GET /api/desktop/policy"] = usual;

  // Kept aside because starting 1.1 empties the store: the lock names 1.0 as the refused version.
  // It is put back so that the last check has something to remove.
  const { lock } = saved;
  assert.equal(startVersion("1.1").mustUpdate(), null);
  assert.equal(saved.lock, undefined);
  saved.lock = lock;
  site.requiredVersion = null;
  assert.equal((await again.checkPolicy()).kind, "ok");
  assert.deepEqual([again.mustUpdate(), saved.lock], [null, undefined]);
});
