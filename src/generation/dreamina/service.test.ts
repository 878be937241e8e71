import assert from "node:assert/strict";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import test from "node:test";
import { dreaminaAccount } from "../../../tests/dreamina/account.ts";
import { until } from "../../../tests/processes.ts";
import { DreaminaSignInRequired } from "./faults.ts";

const DAY_MS = 24 * 60 * 60_000;

test("a creator connects, comes back, and signs out", async () => {
  await using account = await dreaminaAccount();
  const { global, opened } = account;
  const { service, states } = account.open();
  assert.deepEqual(await service.state(), { status: "off" });
  assert.deepEqual(await service.disconnect(), { status: "off" });

  const connected = service.connect("global");
  // The second call gets the very same promise, though it names another region.
  assert.equal(service.connect("cn"), connected); // one at a time
  await until(() => opened.length === 1);
  assert.match(opened[0] ?? "", /^https:\/\/global\.service\.example\/device\?code=/);
  global.signIn();
  const facts = { name: "User 7", vip: false, credits: "100" };
  const state = { status: "connected", region: "global", account: facts } as const;
  assert.deepEqual(await connected, state);
  const seen = states.map(({ status }) => status);
  assert.deepEqual(seen, ["off", "off", "installing", "signing-in", "connected"]);

  // A second service on the same account finds the sign-in that the first one made, without
  // connecting again.
  let now = Date.now();
  const later = account.open(() => now);
  const both = await Promise.all([later.service.state(), later.service.state()]);
  assert.deepEqual(both, [state, state]);
  assert.equal(later.states.length, 1); // one look for both

  global.signIn({ id: "7", credits: 60 });
  now += DAY_MS;
  // The old facts, with 100 credits, are given at once even though a day has passed; the look that
  // this call starts brings the 60 later, as a new state.
  assert.deepEqual(await later.service.state(), state); // nobody waits for the fresh facts
  await until(() => later.states.at(-1)?.account?.credits === "60");
  global.signIn(null);
  now += DAY_MS;
  await later.service.state();
  await until(() => later.states.at(-1)?.status === "signed-out");

  await service.disconnect();
  // The chosen region outlives a disconnect, so a newly opened service says "signed-out" with a
  // region, where the first one, before any choice, said "off" without one.
  assert.deepEqual(await account.open().service.state(), {
    status: "signed-out",
    region: "global",
  });
});

test("a sign-in can be cancelled at any time, and says how it failed", async () => {
  await using account = await dreaminaAccount();
  const { site, cn, opened, releases } = account;
  const { service, states } = account.open();
  const inPhase = (status: string) => until(() => states.at(-1)?.status === status);
  const [path = ""] = Object.keys(releases.cn.programs).map(
    (platform) => `GET /canvas-cli/cn/dreamina-canvas_${platform}`,
  );
  // Kept so that the proper download can be put back after two broken ones.
  const right = site.routes[path];
  assert.ok(right);

  // This body never sends a byte nor closes, which holds the service in "installing" until the
  // cancel.
  site.routes[path] = () => new Response(new ReadableStream());
  let connected = service.connect("cn");
  await inPhase("installing");
  await service.cancel();
  assert.deepEqual(await connected, { status: "off", region: "cn" });
  site.routes[path] = () => new Response("damaged");
  const failed = { status: "off", region: "cn", failed: "install" };
  assert.deepEqual(await service.connect("cn"), failed);

  site.routes[path] = right;
  connected = service.connect("cn");
  await inPhase("signing-in");
  // Set for the next connect: the cancelled one ends without a failed field, while a wait that
  // ends with exit 12 gives failed "sign-in".
  cn.oddly({ "auth wait": { exitCode: 12, error: { code: "40012" } } });
  await service.cancel();
  assert.deepEqual(await connected, { status: "signed-out", region: "cn" });
  const unfinished = { status: "signed-out", region: "cn", failed: "sign-in" };
  assert.deepEqual(await service.connect("cn"), unfinished);
  // Only the two connects that got past installing opened the browser.
  assert.equal(opened.length, 2);
});

test("models and voices come as the account has them, and a lost sign-in shows", async () => {
  await using account = await dreaminaAccount();
  account.cn.signIn();
  let now = Date.now();
  const { service, states } = account.open(() => now);
  // The account is signed in, but no region has been connected yet, so there is nothing to ask.
  await assert.rejects(service.models("image"), DreaminaSignInRequired);
  await service.connect("cn");
  const [pictures] = await Promise.all([service.models("image"), service.models("image")]);
  assert.deepEqual(pictures, [
    {
      id: "seedream-4",
      name: "Seedream 4",
      modes: ["t2i", "i2i"],
      ratios: ["16:9", "1:1", "9:16"],
      resolutions: ["1K", "2K"],
      textMax: 800,
      references: { i2i: { min: 1, max: 2, kinds: { image: { min: 1, max: 2 } } } },
    },
  ]);
  const voices = await service.voices("speaker");
  // Index 129 is the last of 130, so a list that was cut short would fail here.
  assert.deepEqual([voices.length, voices[129]], [130, { id: "130", name: "Voice 130" }]);
  const listed = account.log.filter((line) => line.startsWith("model ls")).length;
  assert.equal(listed, 1);

  account.cn.signIn(null); // on another computer
  // The list is still fresh, so it is given without noticing the lost sign-in. Only after a day is
  // the account asked again, which rejects and changes the state as well.
  assert.equal((await service.models("image")).length, 1);
  now += DAY_MS;
  await assert.rejects(service.models("image"), DreaminaSignInRequired);
  assert.deepEqual(states.at(-1), { status: "signed-out", region: "cn" });
});

test("each project keeps its canvas, on which agents work", async () => {
  await using account = await dreaminaAccount();
  const { global, root } = account;
  global.signIn();
  const { service } = account.open();
  await service.connect("global");
  // Asked for twice at once, a project still gets one canvas.
  const [first, same] = await Promise.all([service.canvasFor("p/1"), service.canvasFor("p/1")]);
  assert.deepEqual(same, first);
  assert.equal(first.name, "title of p/1");
  const other = await service.canvasFor("p2");
  assert.notEqual(other.canvasId, first.canvasId);

  // The project's cli is passed as the run's options, so its stateDir takes the place of the
  // region's shared one. Each project's current canvas lives there, which is why making p2's
  // canvas leaves that of "p/1" current.
  const currentFor = async (projectId: string) => {
    const cli = await service.projectCli(projectId);
    assert.ok(cli);
    const shown = await service.run("global", ["canvas", "show"], cli);
    return shown.ok && shown.data?.canvas;
  };
  assert.deepEqual(
    [await currentFor("p/1"), await currentFor("p2")],
    [first.canvasId, other.canvasId],
  );
  // The slash can't stand in a folder's name, so "p/1" becomes "p_1"; it sorts after "p2" because
  // "_" comes after the digits.
  assert.deepEqual((await readdir(join(root, "global", "projects"))).sort(), ["p2", "p_1"]);

  await service.disconnect();
  assert.equal(await service.projectCli("p2"), null);
  global.signIn({ id: "8", credits: 1 });
  await service.connect("global");
  // Another account has signed in, so the project's earlier canvas is not reused.
  assert.notEqual((await service.canvasFor("p2")).canvasId, other.canvasId);

  const file = join(root, "global", "canvases.json");
  // Three entries: "p/1" and "p2" for the first account, and "p2" again for the second.
  assert.equal(Object.keys(JSON.parse(await readFile(file, "utf8"))).length, 3);
});
