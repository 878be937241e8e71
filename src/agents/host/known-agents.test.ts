/*
 * Drives KnownAgents with made-up adapters whose connecting and installing wait until they are
 * aborted. The first test follows sign-ins and models through two instances that share their
 * files, the second an installation that is cancelled and asked for again. Counters and lists of
 * steps show how often an adapter was really called.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import type { AgentAdapter, ModelList } from "../runtimes/records.ts";
import { AgentRegistry } from "./agent-registry.ts";
import { agentModelLists, agentSignIns, KnownAgents } from "./known-agents.ts";

const quiet = { info() {}, warn() {} };

test("who has signed in and which models there are is known after a new start", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-known-"));
  let detected = 0;
  let models: ModelList | null = { options: [{ id: "m1", name: "One" }], current: "m1" };
  const signals: AbortSignal[] = [];
  const adapter = {
    id: "codex",
    name: "Codex",
    async detect() {
      detected++;
      return { id: "codex", name: "Codex", installed: true, embeddable: true };
    },
    models: () => models,
    async connect(_cwd: string, signal: AbortSignal) {
      // The first attempt ends only by its signal. If the second didn't abort it, the test would
      // hang.
      if (signals.push(signal) === 1) await once(signal, "abort");
      return "connected";
    },
  } as unknown as AgentAdapter;
  const start = () =>
    new KnownAgents({
      registry: new AgentRegistry().register(adapter),
      signIns: agentSignIns(join(temp.path, "sign-in.json")),
      modelLists: agentModelLists(join(temp.path, "models.json")),
      connectDir: join(temp.path, "connect"),
      listCacheMs: 60_000,
      log: quiet,
    });

  const agents = start();
  // Both calls share one detection, and the next one is answered from the cache, so `detected`
  // stays at 1.
  await Promise.all([agents.listAgents(), agents.listAgents()]);
  assert.equal((await agents.listAgents())[0]?.signedIn, undefined);
  assert.equal(detected, 1);
  await Promise.all([agents.connect("codex"), agents.connect("codex")]);
  assert.deepEqual(
    signals.map(({ aborted }) => aborted),
    [true, false],
  );
  const [listed] = await agents.listAgents();
  // Connecting emptied the cached list, hence the second detection.
  assert.deepEqual([listed?.signedIn, listed?.model, detected], [true, "m1", 2]);
  await assert.rejects(agents.install("codex"), { message: "Codex is not installed by Tavren" });

  // The new instance reads the stored files. An empty report must not replace the model kept
  // there.
  models = { options: [] }; // as it reports before anybody has asked it
  const [later] = await start().listAgents();
  assert.deepEqual([later?.signedIn, later?.models?.length], [true, 1]);
});

test("who gives an agent's installation up and asks for it again gets it, once", async () => {
  const installing: string[] = [];
  const adapter = {
    id: "codex",
    name: "Codex",
    async install(signal: AbortSignal) {
      installing.push("begins");
      if (installing.length === 1) {
        await once(signal, "abort");
        // The work goes on a little after the abort, as real work at files may. A second
        // installation that didn't wait would begin before "ends".
        await new Promise(setImmediate);
        installing.push("ends");
        throw new Error("given up");
      }
    },
  } as unknown as AgentAdapter;
  const registry = new AgentRegistry().register(adapter);
  const agents = new KnownAgents({ registry, connectDir: tmpdir(), log: quiet });
  const first = agents.install("codex");
  assert.equal(agents.install("codex"), first);
  agents.cancelSetup("codex");
  const again = [agents.install("codex"), agents.install("codex")];
  await assert.rejects(first, { message: "given up" });
  await Promise.all(again);
  // Both later calls share one run, so "begins" comes twice and not three times.
  assert.deepEqual(installing, ["begins", "ends", "begins"]);
});
