import assert from "node:assert/strict";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { setImmediate as nextTurn, setTimeout as wait } from "node:timers/promises";
import type { StandIn } from "../../../tests/agent/agent.ts";
import { inShort, standInAdapter } from "../../../tests/agent/stand-in.ts";
import { isRunning, until } from "../../../tests/processes.ts";
import { explainAgentFault } from "./agent-faults.ts";
import type { AgentEvent, AgentSessionOptions, AgentSpec } from "./records.ts";

/**
 * Used with `await using`, which removes the folder when the test ends, also when it fails.
 */
const tempFolder = () => mkdtempDisposable(join(tmpdir(), "tavren-agent-"));
const ASKS_FOR_SHELL = 'ask {"toolCallId":"t1","title":"rm -r clips","kind":"execute"}';
const ASKS_TO_READ = 'ask {"toolCallId":"t2","title":"notes.md","kind":"read"}';
/**
 * Claims to be of the kind "read", but its title names a tool that generates an image. Plan mode
 * has to go by more than the kind.
 */
const ASKS_FOR_CREDITS =
  'ask {"toolCallId":"t3","title":"Run mcp_tavren_desktop_generate_image","kind":"read"}';
/**
 * The reverse case: the title names a tool that only looks, while the name and kind say that a
 * shell command would run.
 */
const ASKS_IN_DISGUISE =
  'ask {"toolCallId":"t4","title":"Run mcp_tavren_desktop_get_state","name":"Bash","kind":"execute"}';

test("a message sent on ready begins the next turn", async () => {
  await using agent = standInAdapter();
  const { prompt, events, told } = await agent.open();
  told();
  const next = Promise.withResolvers<string>();
  const push = events.push.bind(events);
  // Sends the second message from inside the delivery of "ready", before that event is stored. The
  // new turn's "*running" passes through first, which is why the expected list has it ahead of
  // "ready". Once that has happened, the original `push` is put back.
  events.push = (event) => {
    const isReady = event.type === "state_changed" && event.status === "ready";
    if (isReady) prompt("say two").then(next.resolve, next.reject);
    events.push = isReady ? push : events.push;
    return push(event);
  };
  assert.equal(await prompt("say one"), "end_turn");
  assert.equal(await next.promise, "end_turn");
  assert.deepEqual(told(), [
    ...["*running", "*message_delta one", "*completed", "*running", "ready"],
    ...["*message_delta two", "*completed", "ready"],
  ]);
});

for (const isolateSessions of [false, true]) {
  const kind = isolateSessions ? "a process of its own" : "a shared process";
  test(`an ignored cancel ends a session in ${kind}, with all it started`, async () => {
    await using temp = await tempFolder();
    const file = join(temp.path, "pid");
    // The agent gets 100 ms to obey a cancel, so that the "hang" below runs into the limit
    // quickly.
    await using agent = standInAdapter({}, { isolateSessions }, { timeouts: { cancelGrace: 100 } });
    const { info, prompt, told } = await agent.open();
    told();
    const turn = prompt(`run sleep 600 & echo $! > ${file}`, "hang");
    // Until the shell has written the file, the text is empty and `Number("")` is 0, which keeps
    // `until` waiting.
    const pid = await until(async () => Number(await readFile(file, "utf8").catch(() => "")));
    assert.ok(isRunning(pid));

    await agent.adapter.cancel(info.sessionId);
    // The turn itself counts as cancelled and not as failed; that the session was lost is told
    // separately, by the "closed" event and its reason.
    assert.equal(await turn, "cancelled");
    const reason = "Stand-in did not stop when asked; its session was closed";
    assert.deepEqual(told(), ["*running", "*cancelled", `closed: ${reason}`]);
    assert.match(explainAgentFault(reason), /goes on with your next message/);
    await agent.adapter.dispose();
    // The background `sleep` would run for ten minutes, so it can only be gone because the adapter
    // ended it along with the agent.
    assert.ok(!isRunning(pid));
    await assert.rejects(prompt("say more"), /unknown session/);
  });
}

const CLOSES = { agentCapabilities: { sessionCapabilities: { close: {} } } };

test("a closed session ends its turn and leaves the agent, and others go on", async () => {
  await using agent = standInAdapter(CLOSES);
  const { info, prompt, told } = await agent.open();
  const other = await agent.open();
  told();
  const turn = prompt("say begun", "wait");
  // Closing must hit a turn that is under way, or there would be nothing to cancel.
  await until(() => info.status === "running");
  await agent.adapter.closeSession(info.sessionId);
  assert.equal(await turn, "cancelled");
  assert.deepEqual(told().slice(-2), ["*cancelled", "closed"]);
  await assert.rejects(prompt("say more"), /unknown session/);
  await other.prompt("sessions");
  assert.ok(other.told().includes("*message_delta 1 open"));
});

test("a session that its agent has lost is closed, so that the next one brings it back", async () => {
  await using agent = standInAdapter();
  const { prompt, told } = await agent.open();
  await prompt("crash");
  told();
  // The first message after the loss still finds the session, fails and closes it. The next is
  // turned away as unknown, without another attempt.
  await assert.rejects(prompt("say more"), /ended unexpectedly/);
  assert.match(told().join(), /^\*running,\*failed: the agent ended .*,closed: the agent ended /);
  await assert.rejects(prompt("say more"), /unknown session/);
});

test("a session that can't be opened as asked leaves nothing behind", async () => {
  // The words of an agent that nobody is signed in to, but it did open a session.
  const refuses = { method: "session/set_mode", code: -32000, message: "no such mode" };
  // Opening succeeds at first and then fails at the mode, so there is a half-opened session to
  // clear away.
  const presents = { ...CLOSES, modes: ["ask", "work"], refuses };
  const plan = { mode: { plan: "ask", edit: "work" } };
  await using agent = standInAdapter(presents, { plan });
  const events: AgentEvent[] = [];
  const sessionId = "s1";
  await assert.rejects(agent.open({ sessionId }, events), { message: "no such mode" });
  // The error code alone must not make this "auth_required", the event that a signed-out agent
  // gives.
  assert.deepEqual(events.map(inShort), ["starting", "error: no such mode"]);

  const { prompt, told } = await agent.open({ sessionId, mode: "plan" }); // its id is free again
  await prompt("sessions");
  // Only the second session is open, so the agent was told to close the one that failed.
  assert.ok(told().includes("*message_delta 1 open"));
});

test("a session that opens after its time is closed again", async () => {
  await using temp = await tempFolder();
  const opensWith = join(temp.path, "open");
  await using agent = standInAdapter(
    { ...CLOSES, opensWith },
    {},
    { timeouts: { newSession: 500 } },
  );
  await assert.rejects(agent.open(), /Stand-in did not open a session in time/);
  await writeFile(opensWith, "");
  // Openings may go on failing for a moment after the file is there, so the test tries until one
  // succeeds.
  const { prompt, told } = await until(() => agent.open().catch(() => null));
  // The late session is closed in the background. Asking again and again waits for that, and as
  // `told` gives only new events, each round judges its own answer.
  await until(async () => {
    await prompt("sessions");
    return told().includes("*message_delta 1 open");
  });
});

test("a session opens although the models are asked anew meanwhile", async () => {
  await using temp = await tempFolder();
  const opensWith = join(temp.path, "open");
  await using agent = standInAdapter({ ...CLOSES, opensWith });
  await agent.adapter.warm();
  const opening = agent.open();
  // Gives the opening 50 ms to get under way, so that the models are asked for while it is still
  // waiting for the file.
  await Promise.race([opening, wait(50)]);
  const learning = agent.adapter.learnModels(temp.path, { fresh: true });
  await writeFile(opensWith, "");
  const [{ info }] = await Promise.all([opening, learning]);
  assert.equal(info.status, "ready");
});

test("after Stop an agent may do nothing more", async () => {
  await using agent = standInAdapter();
  const { info, prompt, told } = await agent.open();
  const turn = prompt("say begun", "defy", ASKS_FOR_SHELL);
  const heard: string[] = [];
  // `push` returns the new length, so the events are gathered over several looks until there are
  // five. Those of opening count here, as they weren't skipped.
  await until(() => heard.push(...told()) === 5); // "begun" is the last of them
  await agent.adapter.cancel(info.sessionId);
  await turn;
  // The agent goes on after the cancel and asks for the shell. It is told "cancelled", although
  // edit mode would otherwise allow it.
  const answer = '*message_delta {"outcome":{"outcome":"cancelled"}}';
  assert.deepEqual(told(), [answer, "*completed", "ready"]);
  // The refusal belongs to the stopped turn only: the same question in the next one is allowed
  // again.
  await prompt(ASKS_FOR_SHELL);
  assert.match(told().join(), /allow_always/);
});

test("an agent that is stuck holds up no session for long", async () => {
  const timeouts = { cancelGrace: 50, closeSession: 100, newSession: 1000 };
  await using agent = standInAdapter({}, {}, { timeouts });
  // The greedy `.*` finds the last pid in the log, so that after a restart the newest process is
  // the one stopped. SIGSTOP leaves it alive but no longer reading or answering.
  const freeze = () => {
    const [, pid] = agent.log.join().match(/.*pid (\d+)/) ?? [];
    process.kill(Number(pid), "SIGSTOP");
  };
  const { info, prompt } = await agent.open();
  const { info: other } = await agent.open();
  freeze();
  const turn = prompt(`say ${"x".repeat(5_000_000)}`); // more than fits into its input
  await nextTurn();
  const stopping = agent.adapter.cancel(info.sessionId);
  assert.equal(await turn, "cancelled");
  // With `ref: false` the timer doesn't keep the test process alive once the race is over.
  const late = wait(10_000, "late", { ref: false });
  assert.equal(await Promise.race([stopping, late]), undefined);
  // Both sessions shared the stuck process, so the other one ends with it.
  assert.equal(other.status, "closed");

  // Opening and connecting must both give up in time. Each round warms a process first and then
  // freezes it, so that the wait is for an agent that had already started.
  for (const use of [agent.open, () => agent.adapter.connect(import.meta.dirname)]) {
    await agent.adapter.warm();
    freeze();
    await assert.rejects(use(), /did not open a session in time/);
  }
  // After all that a new session works, so nothing is still waiting for a frozen process.
  const { prompt: ask } = await agent.open();
  assert.equal(await ask("say hello"), "end_turn");
});

test("who listens badly doesn't hold up a session", async () => {
  await using agent = standInAdapter();
  const { events, prompt } = await agent.open();
  // Every event from here on throws in the listener. The second prompt shows that the first turn
  // was still brought to its proper end.
  events.push = () => {
    throw new Error("no room");
  };
  assert.equal(await prompt("say one"), "end_turn");
  assert.equal(await prompt("say two"), "end_turn");
});

test("a turn ends as the agent says, but a message cancelled in time never reaches it", async () => {
  const asked = Promise.withResolvers<void>();
  // Holds up the check that comes before a message is sent until `asked` is resolved; its null
  // means that the sign-in is still good.
  const stale = () => asked.promise.then(() => null);
  await using agent = standInAdapter({}, { stale });
  const { info, prompt, told } = await agent.open();
  told();
  const early = prompt("say never");
  await agent.adapter.cancel(info.sessionId);
  // The cancel is reported at once, while the check is still pending.
  assert.deepEqual(told(), ["*running", "*cancelled", "ready"]);
  asked.resolve();
  assert.equal(await early, "cancelled");
  // Once the check is through, the message is dropped: neither "never" nor a second ending
  // arrives.
  assert.deepEqual(told(), []);

  const late = prompt("say begun", "wait");
  const heard: string[] = [];
  await until(() => heard.push(...told()) === 2);
  await agent.adapter.cancel(info.sessionId);
  assert.equal(await late, "cancelled");
  heard.push(...told());
  // This time the agent had begun, and the turn still ends just once.
  assert.deepEqual(heard, ["*running", "*message_delta begun", "*cancelled", "ready"]);

  // An error reported by the agent fails the turn, but the session ends on "error" and not on
  // "closed" as with a lost process.
  await assert.rejects(prompt("fail out of credits"), { message: "out of credits" });
  assert.deepEqual(told(), ["*running", "*failed: out of credits", "error: out of credits"]);
});

test("sessions in two folders share a process, and its end in mid-turn fails both", async () => {
  await using one = await tempFolder();
  await using other = await tempFolder();
  await using agent = standInAdapter();
  const first = await agent.open({ cwd: one.path });
  const second = await agent.open({ cwd: other.path });
  for (const [session, folder] of [[first, one] as const, [second, other] as const]) {
    await session.prompt("opened");
    const opened = session.told().find((text) => text.startsWith("*message_delta"));
    assert.ok(opened?.includes(folder.path));
  }

  const waiting = second.prompt("wait");
  const reason = "agent runtime exited (3)";
  // What the agent said just before it exited must still arrive ahead of the failure, as the list
  // for the first session shows.
  await assert.rejects(first.prompt("say last words", "exit 3"), { message: reason });
  await assert.rejects(waiting, { message: reason });
  const ends = [`*failed: ${reason}`, `closed: ${reason}`];
  assert.deepEqual(first.told(), ["*running", "*message_delta last words", ...ends]);
  assert.deepEqual(second.told(), ["*running", ...ends]);

  const third = await agent.open(); // in a new process
  assert.equal(await third.prompt("say hello"), "end_turn");
});

test("a process that was started ahead serves the next session alone", async () => {
  await using agent = standInAdapter({}, { isolateSessions: true });
  // Counts the processes started so far by their lines in the log.
  const started = () => agent.log.filter((line) => line.includes("runtime up")).length;
  await agent.adapter.warm();
  const first = await agent.open();
  // Still one: the session took the process that `warm` had started. The second session finds none
  // waiting and gets a process of its own.
  assert.equal(started(), 1);
  const second = await agent.open();
  assert.equal(started(), 2);
  await assert.rejects(first.prompt("exit 0"), /agent runtime exited/);
  assert.equal(await second.prompt("say still here"), "end_turn");

  const warming = agent.adapter.warm();
  // The expectation is attached before `dispose` is called, so that the rejection doesn't go
  // unhandled.
  const disposed = assert.rejects(warming, /adapter disposed during startup/);
  await nextTurn(); // the start is under way
  await agent.adapter.dispose();
  await disposed;
  assert.equal(second.info.status, "closed");
});

test("no message goes to a process that holds an old sign-in", async () => {
  // The first check finds nothing wrong, the second ends the session. After that the list is empty
  // and each check gives null again, so a new session can work.
  const verdicts = [null, { when: "now" as const, reason: "signed out" }];
  const stale = async () => verdicts.shift() ?? null;
  await using agent = standInAdapter({}, { stale });
  await agent.adapter.warm();
  const { prompt, told } = await agent.open();
  told();
  await assert.rejects(prompt("say hello"), /the session ended before the message was sent/);
  // The events carry the reason "signed out", while the caller learns that the message was never
  // sent.
  assert.deepEqual(told(), ["*running", "*failed: signed out", "closed: signed out"]);
  const { prompt: ask } = await agent.open();
  assert.equal(await ask("say hello"), "end_turn");
});

test("an earlier conversation is told again, or else a new one begins", async () => {
  const earlier = { resumeProviderSessionId: "c1" };
  // Only an agent that declares `loadSession` can bring a conversation back. Its earlier messages
  // are told before "ready", outside of any turn.
  await using able = standInAdapter({ agentCapabilities: { loadSession: true } });
  const resumed = await able.open(earlier);
  assert.deepEqual(resumed.told(), [
    ...["starting", "user_message earlier question", "message_delta earlier answer"],
    ...["ready", "session_metadata"],
  ]);
  assert.equal(resumed.info.meta?.resumed, true);
  assert.equal(resumed.info.meta?.providerSessionId, "c1");

  await using unable = standInAdapter();
  const fresh = await unable.open(earlier);
  // Without that ability the wish is passed over quietly: the session opens under a new
  // conversation id and isn't marked as resumed.
  assert.equal(fresh.info.meta?.resumed, undefined);
  assert.notEqual(fresh.info.meta?.providerSessionId, "c1");
});

test("a report with the most pictures that are allowed comes whole", async () => {
  await using agent = standInAdapter();
  const { events, prompt } = await agent.open();
  // Two reports: nine pictures of 6,000,000 characters, of which eight are kept, and then one
  // picture that is a single character over the size allowed.
  assert.equal(await prompt("pictures 9x6000000", "pictures 1x6000001"), "end_turn");
  const images = events.flatMap((event) => ("tool" in event ? [event.tool.images ?? []] : []));
  assert.deepEqual(
    images[0]?.map(({ data }) => data.length),
    Array(8).fill(6_000_000),
  );
  // Compares by identity: the pictures kept before are handed on as they were, not replaced by an
  // empty list.
  assert.equal(images[1], images[0]); // the one that is too large changes nothing
});

test("pictures that an agent's adapter can't read are refused before they end it", async () => {
  await using agent = standInAdapter({
    agentCapabilities: { promptCapabilities: { image: true } },
  });
  const { info } = await agent.open();
  // Three of these make 33 million characters and are refused, two make 22 million and pass. It is
  // the sum that counts, since the same picture is used in both.
  const picture = { data: "A".repeat(11_000_000), mimeType: "image/png" as const };
  const prompt = (count: number) =>
    agent.adapter.prompt(info.sessionId, "say seen", Array(count).fill(picture));
  await assert.rejects(prompt(3), /too large for Stand-in: send fewer/);
  // The refusal comes before a turn begins, so the session is ready for a smaller message.
  assert.equal(info.status, "ready");
  assert.equal(await prompt(2), "end_turn");
});

test("a signed-out agent says so, and can sign in", async () => {
  const account = { id: "account", name: "Account" };
  const key = { id: "key", name: "Key" };
  await using agent = standInAdapter({ signedOut: true, authMethods: [account, key] });
  const events: AgentEvent[] = [];
  const message = "Stand-in: could not create session: Authentication required";
  await assert.rejects(agent.open({}, events), { message });
  // The event has the agent's bare words, while the error thrown to the caller also says which
  // step failed.
  assert.deepEqual(events.map(inShort), ["starting", "auth_required: Authentication required"]);
  // With two ways to sign in the adapter doesn't pick one; somebody has to call `authenticate`.
  assert.equal(await agent.adapter.connect(import.meta.dirname), "signed-out");
  assert.deepEqual(await agent.adapter.authMethods(), [account, key]);
  await agent.adapter.authenticate("key");
  assert.equal(await agent.adapter.connect(import.meta.dirname), "connected");

  await using withOneWay = standInAdapter({ signedOut: true, authMethods: [account] });
  // With a single way there is nothing to choose, so connecting signs in by itself.
  assert.equal(await withOneWay.adapter.connect(import.meta.dirname), "connected");
});

/**
 * Edit mode allows a shell command that plan mode rejects, and plan mode allows plain reading.
 * Both misleading questions are rejected in plan mode, and "ask 5", which isn't a proper question,
 * gets "cancelled".
 */
const answers: [mode: "plan" | "edit", question: string, answer: string][] = [
  ["edit", ASKS_FOR_SHELL, "allow_always"],
  ["plan", ASKS_FOR_SHELL, "reject_once"],
  ["plan", ASKS_TO_READ, "allow_always"],
  ["plan", ASKS_FOR_CREDITS, "reject_once"],
  ["plan", ASKS_IN_DISGUISE, "reject_once"],
  ["edit", "ask 5", "cancelled"],
];
test("an agent's own questions are answered by the mode", async () => {
  await using agent = standInAdapter();
  for (const [mode, question, answer] of answers) {
    const { prompt, told } = await agent.open({ mode });
    await prompt(question);
    const heard = told().find((text) => text.startsWith("*message_delta"));
    assert.ok(heard?.includes(`"${answer}"`), `${question} in ${mode} mode: ${heard}`);
  }
});

test("mode, model and effort are chosen from what the agent has", async () => {
  const select = (id: string, category: string, currentValue: string, values: string[]) => ({
    id,
    category,
    currentValue,
    name: id,
    type: "select",
    options: values.map((value) => ({ value, name: value.toUpperCase() })),
  });
  const presents: StandIn = {
    modes: ["ask", "look", "work"],
    configOptions: [
      select("model", "model", "vendor/small-2", ["vendor/small-2", "vendor/Large-3"]),
      select("thinking", "thought_level", "low", ["low", "max", "medium"]),
    ],
  };
  // Translates the product's two modes into names that this agent has; "ask" is offered too but
  // isn't used.
  const plan = { mode: { plan: "look", edit: "work" } };
  await using agent = standInAdapter(presents, { plan });
  const { info, prompt, told } = await agent.open({ model: "large" });
  // "large" leads to "vendor/Large-3" in spite of the vendor's prefix, the capital and the number,
  // while `info.model` keeps the word that was asked for.
  assert.equal(info.model, "large");
  assert.equal(info.meta?.currentModeId, "work");
  assert.equal(agent.adapter.models()?.options[1]?.name, "VENDOR/LARGE-3");
  told();
  // A model that fits nothing on offer is passed over: the mode still changes and "large" stays.
  await agent.adapter.setConfig(info.sessionId, { mode: "plan", model: "unheard-of" });
  assert.deepEqual(told(), ["session_metadata"]);
  assert.deepEqual([info.mode, info.model], ["plan", "large"]);
  await prompt("options");
  // The effort has gone from "low" to "medium" without the test asking for it, although "max" is
  // on offer. Index 1 skips "*running".
  assert.equal(told()[1], "*message_delta model=vendor/Large-3 thinking=medium");
});

/**
 * Three ways to hand over instructions, by what the agent declares: a system prompt in the
 * protocol, a key under `_meta` that is merged with the spec's own `sessionMeta`, or else a file.
 */
const ways: [name: string, agentCapabilities: object, spec: Partial<AgentSpec>, told: string][] = [
  [
    "as a system prompt",
    { sessionCapabilities: { systemPrompt: {} } },
    {},
    '"systemPrompt":{"mode":"append","content":[{"type":"text","text":"Cut well."}]}',
  ],
  [
    "under a key of its own",
    { _meta: { antigravity: { systemPrompt: { append: true } } } },
    { sessionMeta: async () => ({ more: 1 }) },
    '"_meta":{"antigravity":{"systemPrompt":{"append":"Cut well."}},"more":1}',
  ],
  ["in a file", {}, { instructionFile: "OWN.md" }, "Common rules.\n\nCut well.\n"],
];
for (const [name, agentCapabilities, spec, expected] of ways) {
  test(`an agent gets its instructions ${name}`, async () => {
    await using temp = await tempFolder();
    await writeFile(join(temp.path, "AGENTS.md"), "Common rules.\n\n");
    await using agent = standInAdapter({ agentCapabilities }, spec);
    const options: Partial<AgentSessionOptions> = { cwd: temp.path, systemPrompt: "Cut well." };
    const { prompt, told } = await agent.open(options);
    await prompt("opened");
    const file = await readFile(join(temp.path, "OWN.md"), "utf8").catch(() => "");
    // The file is read from the working folder and stays "" for the first two ways, so one search
    // covers both places. In the third, the text of "AGENTS.md" comes first in "OWN.md" and the
    // instructions follow it.
    assert.ok(`${told().join()}${file}`.includes(expected));
  });
}
