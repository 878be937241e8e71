import assert from "node:assert/strict";
import test from "node:test";
import type { AgentSessionStatus } from "../../core/answers/agents.ts";
import { makeEvent } from "../runtimes/records.ts";
import { checkpointsBeforeTurns } from "../tool-server/checkpoints-before-turns.ts";
import type { RpcRequest } from "../tool-server/json-rpc.ts";
import { ProjectTurns } from "./project-turns.ts";

test("a project is as agents found it, once for each turn that may change it", async () => {
  const done: string[] = [];
  const log: string[] = [];
  const turns: Record<string, number> = { s1: 100, s2: 200 };
  let isDiskFull = false;
  const editors = checkpointsBeforeTurns(
    {
      async ask(projectId, { method, params }: RpcRequest) {
        const { name = method } = Object(params) as { name?: string };
        // The release answers late, so a copy that didn't wait for it would show up before it in
        // `done`.
        if (name === "tavren/release") await new Promise(setImmediate);
        done.push(`${projectId} ${name}`);
        return null;
      },
    },
    {
      turnOf: (sessionId) => turns[sessionId] ?? null,
      async keep(projectId, turnAt) {
        if (isDiskFull) throw new Error("no space left");
        done.push(`${projectId} kept at ${turnAt}`);
      },
      log: (line) => log.push(line),
    },
  );
  const call = (name: string, sessionId?: string) => {
    const request = { jsonrpc: "2.0", id: 1, method: "tools/call", params: { name } };
    return editors.ask("p1", request, { waitMs: 0, timeoutMs: 0, ...(sessionId && { sessionId }) });
  };
  // Empties the list at each look, so a check sees only what came since, and cuts off the leading
  // "p1 ".
  const told = () => done.splice(0).map((line) => line.slice(3));

  for (const name of ["get_state", "preview", "compose_component", "render_frames"]) {
    await call(name, "s1");
  }
  await call("add_clips");
  await call("add_clips", "idle");
  // Six calls and nothing else: four that need no copy, one without a session and one whose
  // session has no turn.
  assert.equal(told().length, 6);

  await Promise.all(["mcp__tavren_desktop__add_clips", "undo"].map((name) => call(name, "s1")));
  const [copied, kept, ...calls] = told();
  // The two calls arrive together, yet there is one release and one copy, both ahead of the calls.
  // The tool's long prefix makes no difference.
  assert.deepEqual([copied, kept, calls.length], ["tavren/release", "kept at 100", 2]);
  await call("undo", "s1");
  await call("undo", "s2");
  assert.deepEqual(told(), ["undo", "tavren/release", "kept at 200", "undo"]);

  turns.s1 = 300;
  isDiskFull = true;
  await call("undo", "s1");
  await call("undo", "s1");
  // A copy that fails doesn't hold up the work. It is tried and logged once for the turn, not
  // again at the second undo.
  assert.deepEqual(told(), ["tavren/release", "undo", "undo"]);
  assert.deepEqual(log, ["the edit of p1 before this turn was not kept: no space left"]);
});

test("what changes during a turn or just after it is the agent's", () => {
  let now = 0;
  const turns = new ProjectTurns({ now: () => now });
  const tell = (sessionId: string, status: AgentSessionStatus) =>
    turns.observe(makeEvent(sessionId, null, { type: "state_changed", status }), (id) =>
      id === "stranger" ? null : "p1",
    );
  // This session belongs to no project, so its state must not count for p1.
  tell("stranger", "running");
  assert.equal(turns.active("p1"), false);
  for (const sessionId of ["s1", "s2"]) tell(sessionId, "running");
  tell("s1", "ready");
  now = 60_000;
  // s1 is long done, but s2 still runs, and one running session is enough.
  assert.deepEqual([turns.active("p1"), turns.active("p2")], [true, false]);
  tell("s2", "awaiting_approval");
  tell("s2", "closed");
  now += 2000;
  // The turn ended at 60,000. At 62,000 the project still counts as active, at 64,000 no longer.
  assert.equal(turns.active("p1"), true);
  now += 2000;
  assert.equal(turns.active("p1"), false);
});
