/*
 * Both tests talk through the page to a scripted agent that takes each line of a message as an
 * order, such as `say`, `call`, `wait` or `exit`. The first follows two projects through slow
 * starts, a reload, a killed studio and a new start on the same home. The second has the agent
 * refuse to load an earlier session and then die, in a studio set to Korean. The steps build on
 * the conversation that the ones before them left, so their order matters.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import test from "node:test";
import { agentsRunning, installAgent } from "../tests/agent/installed.ts";
import { hands, makeProject } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { until } from "../tests/processes.ts";
import { Studio } from "../tests/studio.ts";

test("a creator makes a film with an agent, over a reload, a crash and a new start", async () => {
  // The agent opens no session until this file exists. The test writes it later, and so decides
  // how long both agents stay on their way.
  const opensWith = join(home, "opens");
  const env = installAgent({ agentCapabilities: { loadSession: true }, opensWith });
  {
    await using studio = new Studio(home, env);
    const { type, click, press, shows } = hands(studio, ".agents");
    const write = async (...lines: string[]) => {
      await shows("output", "");
      await type("message", lines.join("\n"));
      await click("[value=send]");
    };
    await makeProject(studio, "Harbour");
    await studio.until("document.querySelector('.agents [value=workbuddy]')");
    await type("agent", "workbuddy");

    await write("say Welcome");
    await shows("output", "is coming");
    await makeProject(studio, "Quay");
    // The word that Harbour's agent is coming must not stand over Quay.
    await studio.until("!document.querySelector('.agents output').textContent");
    await write("say Elsewhere");
    writeFileSync(opensWith, "");
    await shows(".agent", "Elsewhere");
    // Harbour's message was sent while its agent was still coming and the page had gone on to
    // Quay. It must have reached its own session all the same.
    await press("Harbour");
    await shows(".agent", "Welcome");

    // Three orders in one message. The last one renames the project, so from here on its button is
    // called "Harbour at night".
    await write(
      "say Hello",
      'call set_texts {"items":[{"id":"notes","text":"Boats."}]}',
      'call manage_project {"scope":"project","action":"rename","title":"Harbour at night"}',
    );
    await shows(".conversation", "Hello");
    await shows(".tool", "✓ set_texts");
    await studio.until("document.querySelector('textarea[name=notes]').value === 'Boats.'");

    await write('call manage_project {"action":"delete"}');
    await shows(".card", "wants to delete something for good: manage_project\ndelete");
    // Another mode would end the session while its question is still open, so the choice is
    // locked.
    assert.equal(await studio.run("document.querySelector('.agents [name=mode]').disabled"), true);
    await press("Allow");
    await shows(".card", "— allow");
    await studio.until("document.querySelector('textarea[name=notes]').value === ''");

    // `wait` keeps the agent at work, so the reload falls in the middle of its turn.
    await write("say Working", "wait");
    await shows(".agent:last-child", "Working");
    await studio.run("location.reload()");
    await studio.until("document.querySelector('.agents [value=workbuddy]')");
    await press("Harbour at night");
    // The reloaded page has heard nothing itself, so this comes out of the session's history.
    await shows(".agent:last-child", "Working");
    // Three presses must leave a single note, which is counted further down.
    await studio.run(`for (let presses = 0; presses < 3; presses++) {
      document.querySelector(".agents [value=stop]").click();
    }`);
    await shows(".note", "You stopped the agent.");

    await write("say On it", "hang");
    await shows(".agent:last-child", "On it");
    assert.equal(await studio.run("document.querySelectorAll('.agents .note').length"), 1);
    assert.equal(agentsRunning().length, 2); // one for each project
    // The studio gets no chance to stop its agents, and yet they must not outlive it.
    studio.process.kill("SIGKILL");
    await until(() => agentsRunning().length === 0);
  }

  await using studio = new Studio(home, env);
  const { type, click, press, shows } = hands(studio, ".agents");
  await press("Harbour at night");
  await studio.until("document.querySelector('.agents [value=workbuddy]')?.selected");
  await type("message", "say Again");
  await click("[value=send]");
  // The earlier question is back although this studio never heard it asked: the conversation was
  // loaded again.
  await shows(".creator", "earlier question");
  await shows(".agent:last-child", "Again");
  await studio.until("document.querySelector('.agents [value=send]').checkVisibility()"); // or it asks first
  studio.process.kill("SIGTERM"); // as a computer does that shuts down
  assert.deepEqual(await studio.ended, [0, null]);
  assert.deepEqual(agentsRunning(), []);
});

test("a creator hears in their language when the agent has died, and when a conversation can't be brought back", async () => {
  // -32603 is JSON-RPC's code for an internal error. It answers the attempt to load a session,
  // while new ones still open.
  const refuses = { method: "session/load", code: -32603, message: "it was tidied up" };
  const env = installAgent({ agentCapabilities: { loadSession: true }, refuses });
  await using studio = new Studio(home, { ...env, LANG: "ko_KR.UTF-8", LC_ALL: "" });
  const { type, click, shows } = hands(studio, ".agents");
  await makeProject(studio, "Lighthouse");
  await studio.until("document.querySelector('.agents [value=workbuddy]')");
  await type("agent", "workbuddy");
  // The first round has no conversation to bring back, so nothing is told. Changing the mode ends
  // that session, and the next one fails to load it: the creator is told so, and the agent answers
  // all the same.
  for (const [mode, told] of [
    ["edit", ""],
    ["plan", "couldn't bring your conversation back"],
  ] as const) {
    await type("mode", mode);
    await type("message", `say In ${mode}`);
    await click("[value=send]");
    await shows(".agent:last-child", `In ${mode}`);
    const said = String(await studio.run("document.querySelector('.agents output').textContent"));
    // Every text includes the empty one, so the first round has to compare for equality.
    assert.ok(told ? said.includes(told) : said === "", said);
  }

  await type("message", "exit 3");
  await click("[value=send]");
  // The sentence says that the agent ended unexpectedly.
  await shows(".conversation", "에이전트가 예기치 않게 종료되었습니다.");
});
