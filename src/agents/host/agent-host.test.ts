/*
 * Tests the host that runs agents for projects: how sessions open, close and resume, how turns go,
 * and how approvals are asked for and answered. Each test starts a host on a folder of its own and
 * steers a scripted agent by prompts whose lines are commands, such as "say", "call" or "wait".
 * The helper next waits for an event still to come, so it is called before the step that causes
 * it. The helper told hands over what was heard since its last call, and a bare call of it
 * discards what came before.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { agentHost } from "../../../tests/agent/host.ts";
import { until } from "../../../tests/processes.ts";
import type { ExternalSkillApproval } from "../../core/answers/skills.ts";
import type { GenerationHooks } from "../tool-server/tool-contract.ts";
import type { SkillsService } from "./skill-services.ts";

/**
 * Tests declare the folder before the host. "await using" disposes in reverse order, so the host
 * has stopped before its folder is deleted.
 */
const tempFolder = () => mkdtempDisposable(join(tmpdir(), "tavren-host-"));
const ASKS = 'call generate_image {"prompt":"sea"}';
const PICTURE = { hosted: () => ({ content: [{ type: "text", text: "a picture" }] }) };

test("a project has one conversation with an agent, for as long as its window is there", async () => {
  await using temp = await tempFolder();
  await using studio = await agentHost(temp.path);
  const { host, open } = studio;
  // Both openings are under way at once and must still end in one session, though they ask for
  // different modes.
  const [first, again] = await Promise.all([open(), open({ mode: "plan" })]);
  assert.equal(again.sessionId, first.sessionId);
  assert.equal((await open()).sessionId, first.sessionId);
  const chat = await open({ chatId: "c1" });
  // The second argument is the window that owns the session. A chatId or "fresh" each leads to a
  // session apart from the project's usual one, hence three ids.
  const fresh = await open({ fresh: true }, 2);
  assert.equal(new Set([first, chat, fresh].map(({ sessionId }) => sessionId)).size, 3);

  await host.closeOwnedBy(1);
  // Window 1 owned the first session and the chat; the fresh one belongs to window 2 and stays.
  // The history of a closed session reads as empty instead of throwing.
  assert.deepEqual(host.listLive("p1"), [fresh]);
  assert.deepEqual(host.history(first.sessionId), []);
  const message = "the window that asked for this session has closed";
  // A window that has closed can't open anything again, and the refused attempt must leave no
  // session behind.
  await assert.rejects(open({ fresh: true }, 1), { message });
  assert.equal(host.listLive().length, 1);
});

test("a removed project keeps no agent, not even one that was just opening", async () => {
  await using temp = await tempFolder();
  const removed: string[] = [];
  const onProjectRemoved = (projectId: string) => void removed.push(projectId);
  await using studio = await agentHost(temp.path, { onProjectRemoved });
  const { host, open } = studio;
  await open({ chatId: "open" });
  // Its folder may go at the very moment in which it is made.
  const opening = assert.rejects(open(), /^Error: (the project was removed|ENOENT)/);
  // Not awaited yet, so that the removal meets an opening still in progress. The callback must
  // have run by the time this call returns its promise.
  const removing = host.removeWorkspaces("p1");
  assert.deepEqual(removed, ["p1"]); // before its agents have closed
  await Promise.all([opening, removing]);
  assert.deepEqual(host.listLive(), []);
  await open(); // it has been brought back
});

test("a conversation is told to all, kept for those who come later, and brought back", async () => {
  await using temp = await tempFolder();
  const presents = { agentCapabilities: { loadSession: true } };
  await using studio = await agentHost(temp.path, { presents });
  const { host, open, next, told } = studio;
  const { sessionId, mode } = await open({ mode: "plan", model: "m1" });
  told();
  host.prompt(sessionId, "say one\nsay two");
  // The prompt returns while its turn goes on, and a second one is refused at once by a throw, not
  // by an event or a rejected promise.
  assert.throws(() => host.prompt(sessionId, "say three"), /a turn is already running/);
  // If the host knew no turn, NaN would make the comparison below false and so fail the test,
  // where 0 would pass unnoticed.
  const turnAt = host.turnOf(sessionId) ?? Number.NaN;
  const { at } = await next("completed");
  assert.deepEqual([turnAt <= at, host.turnOf(sessionId)], [true, at]); // it may go on by itself
  const heard = ["*running", "*message_delta one", "*message_delta two", "*completed", "ready"];
  // "ready" follows "completed", so the events are read only once the turn counts as over.
  await until(() => host.turnRunning(sessionId) === false);
  assert.deepEqual(told(), ["user_message say one\nsay two", ...heard]);
  // Live, the two pieces came as two events. The history joins them into one, so latecomers get
  // "onetwo".
  const kept = host.history(sessionId).filter(({ type }) => type === "message_delta");
  assert.deepEqual(
    kept.map((event) => "text" in event && event.text),
    ["onetwo"],
  );

  await host.closeSession(sessionId);
  // Three hosts use the same folder in turn. This one's agent refuses to load the old
  // conversation: opening still succeeds, but without being marked as resumed.
  const refuses = { method: "session/load", code: -32603, message: "not now" };
  await using broken = await agentHost(temp.path, { presents: { ...presents, refuses } });
  assert.equal((await broken.open()).meta?.resumed, undefined); // the next time it may go well
  // The host had put the news about the folder ahead of the creator's words. In the replay that
  // first paragraph is taken off, while the blank line within the message itself must survive.
  const earlier = "The project's folder is now /Videos/Sea.\n\nWaves,\n\nplease";
  await using later = await agentHost(temp.path, { presents: { ...presents, earlier } });
  const back = await later.open();
  assert.deepEqual([mode, back.mode, back.meta?.resumed], ["plan", "plan", true]);
  const replayed = later.host.history(back.sessionId).filter((event) => event.replayed);
  assert.deepEqual(
    replayed.map((event) => "text" in event && event.text),
    ["Waves,\n\nplease", "earlier answer"],
  );
  // The third host resumed a conversation, so three openings have left only two.
  assert.equal(later.host.conversations("p1").length, 2);
});

test("an agent learns of the folder that a project got with its new title", async () => {
  await using temp = await tempFolder();
  let folder = "/Videos/Untitled";
  await using studio = await agentHost(temp.path, { projectFolder: async () => folder });
  const { host, open, next, told } = studio;
  const { sessionId } = await open();
  const heard = [];
  // Three turns: one before the folder changes, the first after it, and one more in the new
  // folder. Only the second may bring the news.
  for (const title of ["Untitled", "Voyage", "Voyage"]) {
    folder = `/Videos/${title}`;
    told();
    host.prompt(sessionId, "say done");
    await next("completed");
    heard.push(told().filter((event) => event.startsWith("*message")));
  }
  const [done, now] = ["*message_delta done", "*message_delta The project's folder is now"];
  const old = "The old path, /Videos/Untitled, is no longer the project's";
  // The shift takes the news out of the second turn's messages, so that all three turns can then
  // be compared as equal.
  assert.equal(heard[1]?.shift()?.startsWith(`${now} /Videos/Voyage. ${old}`), true);
  assert.deepEqual(heard, [[done], [done], [done]]);
});

test("agents at work learn of the project's new folder with their next tool's answer, once", async () => {
  await using temp = await tempFolder();
  // The tool's answer is an error on purpose: the news has to be added to failed answers too.
  const hosted = () => ({ content: [{ type: "text", text: "failed" }], isError: true });
  const projectFolder = async (id: string) => `/Videos/${id}`;
  await using studio = await agentHost(temp.path, { projectFolder, server: { hosted } });
  const { host, open, next, told } = studio;
  const here = [await open({ chatId: "a" }), await open({ chatId: "b" })];
  const elsewhere = await open({ projectId: "p2" });
  const go = join(temp.path, "go");
  const look = "call inspect_timeline";
  for (const { sessionId } of [...here, elsewhere]) {
    // Each agent makes one call, waits until the file "go" exists, and then calls twice more. The
    // moves happen during that wait, so both later calls could carry the news, but only one may.
    host.prompt(sessionId, [look, `until ${go}`, look, look].join("\n"));
    // The first call has finished before the next agent starts, so none of these answers can
    // contain the news.
    await next("tool_finished");
  }
  told();
  host.projectMoved("p1", "/Videos/Voyage");
  // Two moves before any answer count as one. The agents hear the latest folder, and as the old
  // path the one they knew, /Videos/p1, never the "Voyage" in between.
  host.projectMoved("p1", "/Videos/Voyage 2");
  await writeFile(go, "");
  await until(() => !host.listLive().some(({ sessionId }) => host.turnRunning(sessionId)));
  const news = /failed\nThe project's folder is now (.*?)\. The old path, (.*?), is no/;
  const heard = studio.events.flatMap((event) => {
    const [, now, old] =
      event.type === "tool_finished" ? (news.exec(event.tool.text ?? "") ?? []) : [];
    return now ? [[event.sessionId, now, old]] : [];
  });
  const expected = here.map(({ sessionId }) => [sessionId, "/Videos/Voyage 2", "/Videos/p1"]);
  // Which agent's call ends first isn't fixed, so both lists are sorted. The session of p2 must be
  // missing, as its project didn't move.
  assert.deepEqual(heard.sort(), expected.sort());
});

test("a conversation goes on in another mode, however long its agent takes to close it", async () => {
  await using temp = await tempFolder();
  // The agent doesn't finish closing until this file exists, which lets the test hold a close open
  // for as long as it needs.
  const closesWith = join(temp.path, "closes");
  const agentCapabilities = { loadSession: true, sessionCapabilities: { close: {} } };
  const presents = { agentCapabilities, closesWith };
  await using studio = await agentHost(temp.path, { presents });
  const { host, open } = studio;
  const { sessionId } = await open();
  const closing = host.closeSession(sessionId);
  const opening = open({ mode: "plan" });
  // If the opening is refused within 300 ms, the race rejects and the test fails here. Otherwise
  // the file is written and both can finish.
  await Promise.race([opening, wait(300)]); // one that comes too early is refused
  await writeFile(closesWith, "");
  const [{ mode, meta }] = await Promise.all([opening, closing]);
  assert.deepEqual([mode, meta?.resumed], ["plan", true]);
});

test("the model in use stays when the agent doesn't offer the one that is asked for", async () => {
  await using temp = await tempFolder();
  const options = ["small", "large"].map((value) => ({ value, name: value }));
  const model = { id: "model", name: "Model", type: "select", currentValue: "small", options };
  await using studio = await agentHost(temp.path, { presents: { configOptions: [model] } });
  const { host, open } = studio;
  const { sessionId } = await open();
  await host.setModel(sessionId, "large");
  const message = "Stand-in does not offer the model huge";
  // The refusal names the agent and the model, and it must leave "large", chosen just before, in
  // place.
  await assert.rejects(host.setModel(sessionId, "huge"), { message });
  assert.equal(host.listLive()[0]?.model, "large");
  assert.equal((await open({ fresh: true })).model, "large"); // as it was last time
});

test("a new window has its sessions to itself while those of the last one still go", async () => {
  await using temp = await tempFolder();
  const closesWith = join(temp.path, "closes");
  const agentCapabilities = { sessionCapabilities: { close: {} } };
  await using studio = await agentHost(temp.path, { presents: { agentCapabilities, closesWith } });
  const { host, open } = studio;
  await open({ chatId: "first" });
  await open({ chatId: "second" });
  // The rejection is handled from the start, because it may arrive while the test awaits something
  // else, and an unhandled one would fail the run.
  const opening = assert.rejects(open({ chatId: "third" }), /the window .* has closed/);
  const closing = host.closeOwnedBy(1);
  // Checked without an await in between: closing takes all sessions off the list at once, though
  // their agents are still held by the missing file.
  assert.deepEqual(host.listLive(), []); // none works on while the first takes its time
  // Window 2 asks for one chat that was open and one that was still opening in window 1. Neither
  // may be refused or handed the old, closing session.
  const back = Promise.all(["second", "third"].map((chatId) => open({ chatId }, 2)));
  await Promise.race([back, wait(300)]);
  await writeFile(closesWith, "");
  const [opened] = await Promise.all([back, opening, closing]);
  assert.deepEqual(new Set(host.listLive()), new Set(opened));
});

test("Stop before the agent has the message means that it never gets it", async () => {
  await using temp = await tempFolder();
  // The list of installed skills stays pending until the test resolves it. That holds the first
  // prompt at a point where the agent hasn't received it.
  const ready = Promise.withResolvers<[]>();
  const skills = { installed: () => ready.promise, forSession: async () => {} };
  const about = { skills: skills as unknown as SkillsService };
  await using studio = await agentHost(temp.path, about);
  const { host, open, next, told } = studio;
  const { sessionId } = await open();
  told();
  host.prompt(sessionId, "say never", [], ["cutting"]);
  await host.cancel(sessionId);
  // Resolved only after Stop. A host that merely waited for the list and then went on would now
  // send the cancelled message.
  ready.resolve([]);
  host.prompt(sessionId, "say now");
  await next("completed");
  // No "*running" stands between the first message and "cancelled", so the agent never began it;
  // the second prompt runs as usual.
  assert.deepEqual(told().slice(0, 5), [
    ...["user_message say never", "cancelled", "user_message say now", "*running"],
    "*message_delta now",
  ]);
});

test("an agent that dies in mid-turn is started anew by the next opening", async () => {
  await using temp = await tempFolder();
  await using studio = await agentHost(temp.path);
  const { host, open, next, told } = studio;
  const { sessionId } = await open();
  told();
  host.prompt(sessionId, "exit 3");
  assert.equal((await next("failed")).error, "agent runtime exited (3)");
  // The session leaves the list only when the agent's end has been dealt with; an opening before
  // that might still find the dead one.
  await until(() => host.listLive().length === 0);
  const reason = "agent runtime exited (3)";
  // The turn fails first and the session closes after it, both for the same reason.
  assert.deepEqual(told().slice(-2), [`*failed: ${reason}`, `closed: ${reason}`]);
  const again = await open();
  host.prompt(again.sessionId, "say hello");
  await next("completed");
});

test("a card is shown once, and its answer holds whenever the agent asks again", async () => {
  await using temp = await tempFolder();
  // A confirm gives up after 20 ms with "unanswered", but its card stays open. The agent may ask
  // again and pick up the answer later.
  await using studio = await agentHost(temp.path, { confirmHoldMs: 20 });
  const { host, open, next, told } = studio;
  const { sessionId } = await open();
  const ask = (prompt: string) => {
    const { signal } = new AbortController();
    const call = {
      name: "generate_image",
      kind: "spend_credits",
      args: { prompt },
      signal,
    } as const;
    return host.approvals.confirm(sessionId, call);
  };
  const cards = () => told().filter((text) => text.includes("approval_requested")).length;

  host.prompt(sessionId, "wait");
  await until(() => host.turnRunning(sessionId));
  const card = next("approval_requested");
  assert.equal(await ask("sea"), "unanswered");
  // The same name and arguments make it the same question, so no second card appears.
  assert.equal(await ask("sea"), "unanswered");
  assert.equal(cards(), 1);
  host.approvals.respondApproval(sessionId, (await card).request.approvalId, "allow");
  // The first answer stands; a later one to the same card is ignored, as the next ask shows.
  host.approvals.respondApproval(sessionId, (await card).request.approvalId, "reject");
  assert.equal(await ask("sea"), true);
  // Other arguments are another question. The yes for "sea" doesn't cover "land", which gets its
  // own card: the one counted below.
  assert.equal(await ask("land"), "unanswered");
  assert.equal(cards(), 1);

  const over = next("cancelled");
  await host.cancel(sessionId);
  // Stop is over only when the turn is. Open cards go with it, so "land" must then raise a new
  // card instead of finding the old one.
  await over;
  assert.equal(await ask("land"), "unanswered"); // the last turn's card has gone
  assert.equal(cards(), 1);
});

test("a yes is only for the skill that the card showed", async () => {
  await using temp = await tempFolder();
  await using studio = await agentHost(temp.path, { confirmHoldMs: 20 });
  const { host, open, next } = studio;
  const { sessionId } = await open();
  const { signal } = new AbortController();
  const declined: string[] = [];
  const ask = (skillMarkdown: string) => {
    const about = { name: "manage_external_skills", kind: "load_external_skill", signal } as const;
    const externalSkill = { skillMarkdown } as ExternalSkillApproval;
    const call = {
      ...about,
      args: {},
      externalSkill,
      // Called when the skill won't be loaded after all, here to record which texts were given up.
      declined: () => declined.push(skillMarkdown),
    };
    return host.approvals.confirm(sessionId, call);
  };
  const answer = async (card: ReturnType<typeof next<"approval_requested">>, optionId: string) =>
    host.approvals.respondApproval(sessionId, (await card).request.approvalId, optionId);

  const first = next("approval_requested");
  // Softly is allowed after its call has given up waiting. The next ask has the same name and
  // arguments but another text, so that yes can't be used for it.
  assert.equal(await ask("Softly."), "unanswered");
  await answer(first, "allow");
  const second = next("approval_requested");
  assert.equal(await ask("Hard."), "unanswered");
  const third = next("approval_requested");
  // A third text replaces the card of the second, which counts as declined without anybody
  // answering it.
  assert.equal(await ask("Harder."), "unanswered");
  assert.deepEqual(declined, ["Hard."]);
  await answer(second, "allow"); // its card has gone
  assert.equal(await ask("Harder."), "unanswered");
  await answer(third, "reject");
  // A no reaches further than a yes: it also answers for a text that its card didn't show.
  assert.equal(await ask("Once more."), false);
});

test("what the creator allows is the price on the card, not that of a model picked since", async () => {
  await using temp = await tempFolder();
  await using studio = await agentHost(temp.path, { confirmHoldMs: 20 });
  const { host, open, next } = studio;
  const { sessionId } = await open();
  const ask = (credits: number) => {
    const { signal } = new AbortController();
    const dreamina = { region: "global", what: "image", credits };
    const call = { name: "generate_image", kind: "dreamina_credits", args: {}, signal } as const;
    return host.approvals.confirm(sessionId, { ...call, dreamina });
  };
  const card = next("approval_requested");
  assert.equal(await ask(4), "unanswered");
  host.approvals.respondApproval(sessionId, (await card).request.approvalId, "allow");
  // With 50 credits in place of 4 it is a new question, although the name and arguments are equal.
  // The yes for 4 isn't lost by it, as the next line shows.
  assert.equal(await ask(50), "unanswered");
  assert.equal(await ask(4), true);
});

test("a job doesn't wait for an answer that no call came back for", async () => {
  await using temp = await tempFolder();
  const ended: unknown[] = [];
  // The check asks for approval of 3 credits. Going ahead would fail the test, since no call comes
  // back to collect an answer; declined notes each job that was let go.
  const hooks: GenerationHooks = {
    resolve: async () => null,
    check: async (_name, { prompt }) => ({
      approve: { credits: 3, proceed: assert.fail, declined: () => ended.push(prompt) },
    }),
    prepare: async () => null,
    answered: (_name, response) => response,
  };
  await using studio = await agentHost(temp.path, { confirmHoldMs: 20, server: { hooks } });
  const { host, open, next } = studio;
  const { sessionId } = await open();
  // A yes, a no and no answer at all. In each case the job must be let go once, even after the
  // yes.
  const answers = { sea: "allow", land: "reject", sky: null };
  for (const [prompt, optionId] of Object.entries(answers)) {
    // Both waits begin before the prompt. The message shows that the agent has been told
    // "unanswered", so the answer below comes too late for that call.
    const [card, unanswered] = [next("approval_requested"), next("message_delta")];
    host.prompt(sessionId, `call generate_image {"prompt":"${prompt}"}\nwait`);
    const { approvalId } = (await card).request;
    await unanswered;
    if (optionId) host.approvals.respondApproval(sessionId, approvalId, optionId);
    // The turn's end is what lets an allowed or unanswered job go: without it, such a job would
    // wait for a call that never comes.
    const over = next("cancelled");
    await host.cancel(sessionId);
    await over;
  }
  assert.deepEqual(ended, ["sea", "land", "sky"]);
});

test("what the creator allows once is done once, however often the agent asks at a time", async () => {
  await using temp = await tempFolder();
  await using studio = await agentHost(temp.path);
  const { host, open, next } = studio;
  const { sessionId } = await open();
  const { signal } = new AbortController();
  const call = { name: "generate_image", kind: "spend_credits", args: {}, signal } as const;
  const verdicts: unknown[] = [];
  const answer = async (card: ReturnType<typeof next<"approval_requested">>, optionId: string) =>
    host.approvals.respondApproval(sessionId, (await card).request.approvalId, optionId);

  const first = next("approval_requested");
  // Four equal calls wait at the same time, and each notes its verdict as it arrives, so the list
  // shows their order.
  const asked = Array.from({ length: 4 }, async () => {
    verdicts.push(await host.approvals.confirm(sessionId, call));
  });
  await first;
  // Awaited from before the first answer, because the remaining calls raise their next card as
  // soon as one of them has used up the yes.
  const second = next("approval_requested");
  await answer(first, "allow");
  await until(() => verdicts.length > 0);
  assert.deepEqual(verdicts, [true]);
  await answer(second, "reject");
  await Promise.all(asked);
  // One yes lets one call through, but one no settles all three that are left.
  assert.deepEqual(verdicts, [true, false, false, false]);
});

test("one card does for all calls at a time that get the same picture", async () => {
  await using temp = await tempFolder();
  await using studio = await agentHost(temp.path);
  const { host, open, next } = studio;
  const { sessionId } = await open();
  const { signal } = new AbortController();
  // With isShared the calls get one result between them, so a single yes can cover all three.
  // Without it, as in the test before, each would need its own.
  const about = { name: "generate_image", args: {}, signal, isShared: true };
  const card = next("approval_requested");
  const asked = Array.from({ length: 3 }, () =>
    host.approvals.confirm(sessionId, { ...about, kind: "dreamina_credits" }),
  );
  host.approvals.respondApproval(sessionId, (await card).request.approvalId, "allow");
  assert.deepEqual(await Promise.all(asked), [true, true, true]);
});

/**
 * The order matters: after "allow-always" no further card appears, so a row below it would wait
 * for one in vain.
 */
const answers: [optionId: string | null, heard: RegExp][] = [
  ["allow", /a picture/],
  ["reject", /did not allow "generate_image"/],
  ["allow-always", /a picture/],
];
test("what the creator answers reaches the agent in words, and always means always", async () => {
  await using temp = await tempFolder();
  await using studio = await agentHost(temp.path, { server: PICTURE });
  const { host, open, next, told } = studio;
  const { sessionId } = await open();
  for (const [optionId, heard] of answers) {
    const card = next("approval_requested");
    const done = next("completed");
    host.prompt(sessionId, ASKS);
    const { request } = await card;
    assert.equal(host.listLive()[0]?.status, "awaiting_approval");
    host.approvals.respondApproval(sessionId, request.approvalId, optionId);
    await done;
    // Reading the events also empties them, so each pattern is matched against its own turn only.
    assert.match(told().join(), heard);
  }
  const done = next("completed");
  host.prompt(sessionId, ASKS);
  // Nobody answers in this turn, so it can complete only because the earlier "always" still holds.
  await done;
  assert.doesNotMatch(told().join(), /approval_requested/);
});

test("Stop takes an open card back", async () => {
  await using temp = await tempFolder();
  await using studio = await agentHost(temp.path, { server: PICTURE });
  const { host, open, next, told } = studio;
  const { sessionId } = await open();
  const card = next("approval_requested");
  // The "wait" keeps the turn going after the call, so that it ends by Stop and not by itself.
  host.prompt(sessionId, `${ASKS}\nwait`);
  await card;
  told();
  const stopped = next("cancelled");
  await host.cancel(sessionId);
  await stopped;
  await until(() => host.listLive()[0]?.status === "ready");
  const heard = told();
  // The card is withdrawn before anything else is told, so no window goes on showing a question
  // whose answer no longer counts.
  assert.equal(heard[0], "*approval_resolved");
  assert.match(heard.join(), /stopped: this call was given up/);
  assert.deepEqual(heard.slice(-2), ["*cancelled", "ready"]);
});

test("an agent that goes on after Stop changes nothing until it is asked again", async () => {
  await using temp = await tempFolder();
  await using studio = await agentHost(temp.path, { server: PICTURE });
  const { host, open, next } = studio;
  const { sessionId } = await open();
  const { forwarded } = studio.studio;
  const calls = () => forwarded.filter(({ method }) => method === "tools/call").length;
  const running = next("message_delta");
  // "defy" has the agent carry on after Stop. That is why the test waits for "completed" here and
  // not for "cancelled".
  host.prompt(sessionId, "say on it\ndefy\ncall add_clips");
  await running;
  const done = next("completed");
  await host.cancel(sessionId);
  await done;
  // The call came after Stop, so it was held back before it reached the tools' server.
  assert.equal(calls(), 0);
  const again = next("completed");
  // A new prompt lifts the block: the same call now goes through, and the count rises to 1.
  host.prompt(sessionId, "call add_clips");
  await again;
  assert.equal(calls(), 1);
});

test("a call that no page could take over reaches no tool, and hides no conversation", async () => {
  await using temp = await tempFolder();
  await using studio = await agentHost(temp.path, { server: PICTURE });
  const { host, open, next, told } = studio;
  const { sessionId } = await open();
  const done = next("completed");
  // A thousand arrays inside one object. The agent gets a reason in words, and the turn still
  // completes.
  host.prompt(sessionId, `call generate_image {"a":${"[".repeat(1000)}${"]".repeat(1000)}}`);
  await done;
  assert.match(told().join(), /could not be answered: it is nested too deep/);
  assert.ok(studio.studio.forwarded.every(({ method }) => method !== "tools/call"));
  // The input is left out of the history as well, since one event that can't be passed on would
  // keep the whole conversation from being shown.
  const inputs = host.history(sessionId).filter((event) => "tool" in event && event.tool.input);
  assert.deepEqual(inputs, []);
});

test("a helper makes media for another session and leaves nothing behind", async () => {
  await using temp = await tempFolder();
  await using studio = await agentHost(temp.path, { server: PICTURE });
  const { host, open, told, log } = studio;
  const { sessionId: from } = await open();
  told();
  const { signal } = new AbortController();
  const order = { agentId: "codex" as const, from, signal };
  const prompt = "say draft\ncall get_state\nsay  done \nsay now";
  const result = await host.helpers.delegate({ ...order, prompt });
  // "draft" was said before the tool call and is dropped. What follows is joined with its inner
  // spaces kept and the outer ones trimmed.
  assert.deepEqual([result.text, result.media], ["a picture done now", []]);
  const more = [null, "say second"];
  // Items are taken from the end: first "say second", then null, which ends the helper's work.
  // Only the last answer is returned.
  const again = async () => more.pop() ?? null;
  const last = await host.helpers.delegate({ ...order, prompt: "say first", again });
  assert.equal(last.text, "second");
  const asked = "say sorry\nfail no credits";
  const message = "Stand-in failed: no credits. Its last words: sorry";
  await assert.rejects(host.helpers.delegate({ ...order, prompt: asked }), { message });
  for (const moment of ["while it opens", "in mid-turn"]) {
    const stop = new AbortController();
    // Earlier helpers have logged the line that is looked for below, so the log is emptied first,
    // or the wait would end too soon.
    log.length = 0;
    const stopped = host.helpers.delegate({ ...order, signal: stop.signal, prompt: "hang" });
    const message = "Stand-in failed: it was stopped.";
    // Attached before the abort, so the rejection has a handler whenever it comes.
    const isRefused = assert.rejects(stopped, { message }, moment);
    if (moment === "in mid-turn") await until(() => log.some((line) => /makes media/.test(line)));
    // The abort waits for the next round of the event loop: the first time the helper is still
    // opening, the second time its turn is running.
    setImmediate(() => stop.abort());
    await isRefused;
  }
  // Nothing was told since the session opened, and it is the only one alive: helpers, even failed
  // or stopped ones, never show up as sessions.
  assert.deepEqual([told(), host.listLive().length], [[], 1]);
});
