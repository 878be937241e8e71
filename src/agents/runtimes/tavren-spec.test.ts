/*
 * Checks the product's own agent in two ways. The first test starts the real program against a
 * local relay and has it run a command and write a file, to see that the sign-in, the models and
 * the environment reach it. The second only asks the spec's stale check about pairs of tokens, the
 * one a running agent holds and the one the app has now, with the clock fixed at 0.
 */
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import test from "node:test";
import { studioHome } from "../../../tests/agent-programs/studio-home.ts";
import { explainAgentFault } from "./agent-faults.ts";
import { tavrenSpec } from "./tavren-spec.ts";

const part = (text: string) => Buffer.from(text).toString("base64url");
const HOUR = 3600;
/**
 * The expiry is written in seconds, so against a clock at 0 the hours given are the hours left: 10
 * becomes 36000.
 */
const agentToken = (user: string, session: string, hoursLeft: number) =>
  `v1.${part(user)}.${hoursLeft * HOUR}.${part(session)}.signature`;

test("the real Claude Code works for the product's own agent", async () => {
  await using studio = await studioHome();
  // The creator's own way to the service is not the agent's.
  process.env.ANTHROPIC_BASE_URL = "http://127.0.0.1:9";
  // Stands in for a login shell whose profile exports a secret and then runs the command it was
  // given; the agent's tools must not see that variable.
  process.env.SHELL = join(studio.home, "shell");
  await writeFile(process.env.SHELL, '#!/bin/sh\nexport COMPANY_API_KEY=x\neval "$2"\n', {
    mode: 0o755,
  });
  const expiresAt = Date.now() / 1000 + 99 * HOUR;
  // Here the clock is real, so the hours count from 1970, rounded up to a whole hour.
  const token = agentToken("u1", "s1", Math.ceil(expiresAt / HOUR));
  const { adapter, open } = studio.start(
    tavrenSpec(studio.paths, {
      relayUrl: studio.relay.url,
      token: async () => ({ token, expiresAt }),
    }),
  );

  const { signedIn, models = [] } = await adapter.detect();
  assert.equal(signedIn, true);
  const use = await open("edit");
  const offered = adapter.models()?.options.map(({ id }) => id) ?? [];
  for (const { id } of models) assert.ok(offered.includes(id), id);
  const env = await use({ tool: "Bash", input: { command: "expr 6 '*' 7; env" } });
  assert.match(env, /42/);
  assert.doesNotMatch(env, /COMPANY_API_KEY/);
  // The agent's memory folder is known only from the instructions that reached the relay. The file
  // name is joined to it directly, so the path has to end in a separator.
  const [, memory] = /file-based memory at `([^`]+)/.exec(studio.relay.instructions()) ?? [];
  const learned = { file_path: `${memory}captions.md`, content: "always blue" };
  assert.match(await use({ tool: "Write", input: learned }), /created successfully/);
  assert.deepEqual([...studio.relay.askers], [`Bearer ${token}`]);
});

test("the product's own agent is started anew when its sign-in no longer holds", async () => {
  const fresh = agentToken("u1", "s1", 99);
  const failing = new Error("no network");
  // Against the limits of five minutes and one day, 10 hours left is soon enough to wait for an
  // idle moment, while 0.05 hours, 180 seconds, is already too late to wait. An Error in the
  // second place makes the token lookup throw.
  const runtimes: [held: string, current: string | null | Error, verdict: string | null][] = [
    [fresh, fresh, null],
    [agentToken("u1", "s1", 10), agentToken("u1", "s1", 10), null],
    [agentToken("u1", "s1", 0), agentToken("u1", "s1", 0), null], // the computer's clock is wrong
    [agentToken("u1", "s1", 10), fresh, "when-idle: the Tavren sign-in was renewed"],
    [agentToken("u1", "s1", 0.05), fresh, "now: the Tavren sign-in was renewed"],
    [agentToken("u2", "s1", 99), fresh, "now: another account signed in to Tavren"],
    [agentToken("u1", "s2", 99), fresh, "now: signed in to Tavren again"],
    ["", fresh, "now: another account signed in to Tavren"],
    [fresh, null, "now: signed out of Tavren"],
    [fresh, failing, null],
    [agentToken("u1", "s1", 0), failing, "now: the Tavren sign-in of this app has expired"],
  ];
  const paths = { homesRoot: "", codexAcpScript: "", claudeAcpScript: "" };
  for (const [held, current, expected] of runtimes) {
    const token = async () => {
      if (current instanceof Error) throw current;
      return current === null ? null : { token: current, expiresAt: 99 * HOUR };
    };
    const spec = tavrenSpec(paths, { relayUrl: "", token, now: () => 0 });
    const verdict = await spec.stale?.({ ANTHROPIC_AUTH_TOKEN: held });
    assert.equal(verdict ? `${verdict.when}: ${verdict.reason}` : null, expected);
    // Each reason must also be one that the creator gets a useful explanation for.
    if (verdict) assert.match(explainAgentFault(verdict.reason), /sign in, then|send it again/);
  }
});
