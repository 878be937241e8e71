import assert from "node:assert/strict";
import test from "node:test";
import type { StandIn } from "../../../tests/agent/agent.ts";
import { standInAdapter } from "../../../tests/agent/stand-in.ts";
import { explainAgentFault } from "./agent-faults.ts";
import { runLoginCommand } from "./commands.ts";

const offline = { method: "session/new", code: -32603, message: "API Error: Connection error." };
const faults: [presents: StandIn, told: RegExp][] = [
  [
    { signedOut: true },
    /^this agent needs your account .*\(Stand-in: .*Authentication required\)$/,
  ],
  [{ refuses: offline }, /^the internet can't be reached.* \(Stand-in: .*Connection error.\)$/],
  [{ opensWith: "/never" }, /^the agent took too long.* \(Stand-in: .*in time\)$/],
  [{}, /^the agent ended unexpectedly.* \(agent runtime exited \(3\)\)$/],
];
test("what an agent fails with is told with what creators can do about it", async () => {
  for (const [presents, told] of faults) {
    // Only the opening that is meant to hang gets 100 ms. The others keep a minute, so that a slow
    // machine can't turn their own failure into a timeout.
    const newSession = presents.opensWith ? 100 : 60_000;
    await using agent = standInAdapter(presents, {}, { timeouts: { newSession } });
    const work = agent.open().then(({ prompt }) => prompt("exit 3"));
    await assert.rejects(work, ({ message }: Error) => told.test(explainAgentFault(message)));
  }
});

test("a lost network is known by all that Claude Code says of it", () => {
  const words = [
    "No internet route — check your connection or VPN (ENETUNREACH)",
    "Can't reach the API server — check your internet or DNS (ENOTFOUND)",
    "Connection refused — a firewall or proxy may be blocking it (ECONNREFUSED)",
    "Unable to connect to API. Check your internet connection",
  ];
  for (const said of words)
    assert.match(explainAgentFault(`API Error: ${said}`), /^the internet can't be reached/);
});

test("who leaves a sign-in unfinished is told to begin it again", async () => {
  // Ten minutes of sleep far outlast the 100 ms limit, so the command can't end by itself first.
  const waiting = { command: "sleep", args: ["600"], env: { PATH: process.env.PATH ?? "" } };
  const signIn = runLoginCommand(waiting, { timeoutMs: 100 });
  const told = /^the sign-in was not finished in time: begin it again/;
  await assert.rejects(signIn, ({ message }: Error) => told.test(explainAgentFault(message)));
});
