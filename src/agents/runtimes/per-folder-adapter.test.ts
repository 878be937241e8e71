/*
 * Checks when PerFolderAdapter makes, shares and disposes the clients of its folders, and which
 * list of models it remembers. A fake agent stands in for the real one and keeps sets that the
 * tests read or change. A client's name is in `live` from its making until its disposal begins,
 * and in `ending` while that lasts. Names put into `busy` keep a client from counting as idle.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { PerFolderAdapter } from "./per-folder-adapter.ts";
import {
  type AgentAdapter,
  type AgentEventSink,
  type AgentSessionOptions,
  type ModelList,
  makeEvent,
} from "./records.ts";

/** An agent with one client for each folder; `live` tells which have one. */
function agentOfFolders() {
  const live = new Set<string>();
  const ending = new Set<string>();
  const busy = new Set<string>();
  const models: Record<string, ModelList> = {};
  const sinks = new Map<string, AgentEventSink>();
  const adapter = new PerFolderAdapter((cwd) => {
    // The adapter asks for a client without a folder in its constructor, so "base" is the first
    // name in `live`.
    const name = cwd ?? "base";
    live.add(name);
    const client: Partial<AgentAdapter> = {
      id: "workbuddy",
      name: "WorkBuddy",
      connect: async () => "connected",
      learnModels: async () => {},
      models: () => models[name] ?? null,
      createSession: async ({ sessionId, projectId, mode }, sink) => {
        if (sessionId === "refused") throw new Error("not signed in");
        sinks.set(sessionId, sink);
        const createdAt = Date.now();
        return { sessionId, projectId, mode, agentId: "workbuddy", status: "ready", createdAt };
      },
      prompt: async (sessionId) => `${sessionId} in ${name}`,
      closeSession: async () => {},
      idle: () => !busy.has(name),
      // The name leaves `live` at once but `ending` only after 20 ms, which shows whether a caller
      // waited for the end.
      async dispose() {
        live.delete(name);
        ending.add(name);
        await wait(20);
        ending.delete(name);
      },
    };
    return client as AgentAdapter;
  });
  const open = (sessionId: string, cwd: string) =>
    adapter.createSession({ sessionId, cwd } as AgentSessionOptions, () => {});
  /** The agent ends a session by itself, as it does when it dies. */
  const lose = (sessionId: string) =>
    sinks.get(sessionId)?.(makeEvent(sessionId, null, { type: "state_changed", status: "closed" }));
  return { adapter, open, lose, live, ending, busy, models };
}

test("a folder's client lives as long as something needs it", async () => {
  const { adapter, open, lose, live, ending } = agentOfFolders();
  // All three open at the same time, so s1 and s2 must share a client before either session
  // exists.
  await Promise.all([open("s1", "/a"), open("s2", "/a"), open("s3", "/b")]);
  assert.deepEqual([...live], ["base", "/a", "/b"]);
  assert.equal(await adapter.prompt("s3", "hi"), "s3 in /b");

  await adapter.closeSession("s1");
  // The second close must not count: a count lowered twice would end the client that s2 still
  // needs.
  await adapter.closeSession("s1");
  assert.ok(live.has("/a"));
  await adapter.closeSession("s2");
  assert.ok(!live.has("/a"));
  await assert.rejects(adapter.prompt("s2", "hi"), /^Error: unknown session s2$/);

  await open("s4", "/a");
  lose("s4");
  // Nothing is awaited after the loss, so the disposal has to begin while the event is being
  // handled.
  assert.ok(!live.has("/a"));

  await assert.rejects(open("refused", "/c"), /not signed in/);
  await adapter.connect("/c");
  // Neither the refused session nor the mere connection left a client for /c behind.
  assert.deepEqual([...live], ["base", "/b"]);
  await assert.rejects(adapter.install(), /WorkBuddy is not installed by Tavren/);
  // The client of /b is still ending when the whole adapter is disposed.
  lose("s3");
  await adapter.dispose();
  assert.equal(live.size, 0);
  assert.equal(ending.size, 0);
});

test("models are remembered, and asked anew without ending a running turn", async () => {
  const { adapter, open, live, busy, models } = agentOfFolders();
  await Promise.all([open("s1", "/busy"), open("s2", "/idle")]);
  busy.add("/busy");
  const known = { options: [{ id: "m1", name: "One" }], current: "m1" };
  models["/new"] = known;
  await adapter.learnModels("/new", { fresh: true });
  // /idle went although it had a session, since its client was idle; /new went when its models had
  // been learned.
  assert.deepEqual([...live], ["base", "/busy"]);
  // An empty list that comes later must not displace the known one.
  models["/busy"] = { options: [] };
  assert.deepEqual(adapter.models(), known);
});
