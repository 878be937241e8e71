/*
 * Drives the gate over HTTP through a real tool server, with three sessions and scripted answers
 * from the creator. The order of the calls matters: each card shown takes the next verdict from
 * one shared list, and the sessions' state changes along the way.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { post, toolServer } from "../../../tests/tool-server.ts";
import type { ConfirmCall, Verdict } from "./tool-contract.ts";

test("a command asks in the conversation that it came from", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-gate-"));
  const at = (name: string) => join(temp.path, name);
  for (const name of ["one/inner", "two", "elsewhere"]) await mkdir(at(name), { recursive: true });
  // s1 is opened by the link while its command runs in the real folder, so they match only once
  // both paths are resolved.
  await symlink(at("one"), at("link"));

  await using studio = await toolServer();
  const asked: string[] = [];
  const running = new Set<string>();
  const verdicts: Verdict[] = [true, "unanswered", false];
  const confirmIn = (id: string) => async (call: ConfirmCall) => {
    asked.push(`${id} ${(call.args as { command: string }).command} ${call.kind}`);
    return verdicts.shift() ?? false;
  };
  studio.open({ sessionId: "s1", workspace: at("link") }, confirmIn("s1"));
  studio.open({ sessionId: "s2", workspace: at("two") }, confirmIn("s2"));
  // A helper shares the folder of s2 but is never a candidate, so "two" still points to s2 alone.
  studio.open({ sessionId: "s3", workspace: at("two"), helper: true });
  const { url, token } = studio.server.serveDreamina({
    region: () => "cn",
    where: async (projectId) => ({ binary: "/bin/dreamina", stateDir: projectId }),
    signIn: async () => "no-region",
    running: (sessionId) => running.has(sessionId),
  });
  const gate = (path: string, body: unknown, authorization = `Bearer ${token}`) =>
    post({ name: "", url, headers: { authorization } }, body, { path });
  const spend = async (cwd: string, credits: unknown = 5) => {
    const body = { cwd, credits, command: ["image"], args: ["image", "--sea"] };
    const { json } = await gate("/dreamina/spend", body);
    return json.ok || json.code;
  };

  assert.equal((await gate("/dreamina/where", {}, "Bearer x")).status, 401);
  assert.equal(await spend(at("one/inner")), true);
  // No workspace surrounds this folder and no session is running, so nothing can be chosen.
  assert.equal(await spend(at("elsewhere")), "tavren_no_conversation");
  running.add("s2");
  // Now s2 is the only running session, so it gets the card, whose verdict is "unanswered".
  assert.equal(await spend(at("elsewhere")), "tavren_awaiting_creator");
  // Zero credits is a valid amount and still asks; this takes the last verdict, false.
  assert.equal(await spend(at("two"), 0), "tavren_declined");
  // Turned down before any session is looked for, so no card is shown.
  assert.equal(await spend(at("two"), -1), "tavren_bad_request");
  studio.server.setStopped("s1", true);
  assert.equal(await spend(at("one")), "tavren_declined"); // without a card
  const command = "dreamina-canvas image --sea dreamina_credits";
  // Three cards for all the calls so far: the unmatched, malformed and stopped ones added none.
  assert.deepEqual(asked, [`s1 ${command}`, `s2 ${command}`, `s2 ${command}`]);

  studio.open({ sessionId: "s2", workspace: at("two"), mode: "plan" }, confirmIn("s2"));
  assert.equal(await spend(at("two")), "tavren_plan_mode");
  assert.equal((await gate("/dreamina/sign-in", {})).json.code, "tavren_not_set_up");
  // The gate above returns the project id as stateDir, which shows that s2's project was passed
  // on.
  const found = (await gate("/dreamina/where", { cwd: at("two") })).json;
  assert.deepEqual(found, { ok: true, binary: "/bin/dreamina", stateDir: "p1" });
});
