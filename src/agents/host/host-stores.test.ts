/*
 * Tests the stores that keep what agents did: conversation files, session records, event history,
 * skill marks and working folders. The file-based tests each work in a temporary folder of their
 * own, while history and skill marks live in memory. Where something has to outlast the process, a
 * second store is opened on the same file, so that the check rests on what was written and not on
 * what the first store still holds. Several tests go just past a limit and look at which entries
 * were given up.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, mkdtempDisposable, readdir, readFile, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import type { HostEvent } from "../../core/answers/agents.ts";
import { makeEvent } from "../runtimes/records.ts";
import { prepareWorkspace, readComposition, safeSegment } from "./agent-workspaces.ts";
import { EventHistory } from "./event-history.ts";
import { AgentSessionStore, type SessionRecord } from "./session-store.ts";
import { createSessionSkillTaintService } from "./skill-taint.ts";
import { ThreadFiles } from "./thread-files.ts";

/**
 * The folder is removed when the `await using` scope ends, also when an assertion throws before
 * that.
 */
const tempFolder = () => mkdtempDisposable(join(tmpdir(), "tavren-stores-"));

test("conversations lie with their project, and no chat replaces the main one", async () => {
  await using temp = await tempFolder();
  const chats = join(temp.path, "chats");
  // Only p1 has a folder of its own. For any other project the answer is null, and its
  // conversations go under `root`.
  const chatsFolder = async (projectId: string) => (projectId === "p1" ? chats : null);
  const threads = new ThreadFiles({ root: join(temp.path, "threads"), chatsFolder });
  assert.equal(await threads.read("p1"), null);
  // The folder is made only after the first read, which thus shows that a missing folder gives
  // null and no error.
  await mkdir(chats);
  // This lies directly in the chats folder and isn't JSON. The store hands the text back as it
  // stands and lists it as the main conversation, whose chatId is null.
  await writeFile(join(chats, "conversation.json"), "earlier version's");
  assert.equal(await threads.read("p1"), "earlier version's");
  assert.deepEqual(
    (await threads.list("p1")).map(({ chatId }) => chatId),
    [null],
  );

  // The same rules are tried in both places: p1 lies in its chats folder, a/b under the root.
  for (const projectId of ["p1", "a/b"]) {
    await threads.save(projectId, "main");
    await threads.save(projectId, "chat", "c1");
    // A chat with this name would land on the main conversation's file. The capital letter matters
    // too, as some file systems take both spellings for one file.
    for (const name of ["conversation", "Conversation"]) {
      await assert.rejects(threads.save(projectId, "lost", name), /can't be named/);
    }
    assert.equal(await threads.read(projectId), "main");
    const listed = await threads.list(projectId);
    // As an object key the main conversation's null becomes the string "null".
    const found = Object.fromEntries(listed.map(({ chatId, text }) => [chatId, text]));
    assert.deepEqual(found, { null: "main", c1: "chat" });
  }
  // The root holds nothing of p1. The slash of a/b becomes an underscore, and a chat's id follows
  // after a tilde.
  assert.deepEqual((await readdir(join(temp.path, "threads"))).sort(), ["a_b.json", "a_b~c1.json"]);
});

test("what was said before a project had a folder stays with it", async () => {
  await using temp = await tempFolder();
  // The lookup reads this variable at each call, so setting it later gives the project a folder
  // while the same store goes on.
  let chats: string | null = null;
  const root = join(temp.path, "threads");
  const threads = new ThreadFiles({ root, chatsFolder: async () => chats });
  await threads.save("p1", "an idea");
  await threads.save("p1", "another", "c1");
  // Nothing is moved by hand here: both texts were saved under the root and must still be found
  // once the lookup names a folder.
  chats = join(temp.path, "chats");
  assert.equal(await threads.read("p1"), "an idea");
  assert.equal(await threads.read("p1", "c1"), "another");
  // This save comes after the project got its folder. The list must then show the main
  // conversation once, with the new text: two entries, not three.
  await threads.save("p1", "an idea, a film");
  const listed = (await threads.list("p1")).map(({ text }) => text);
  assert.deepEqual(listed.sort(), ["an idea, a film", "another"]);
});

/** What this process has read so far. Only Linux knows. */
const IO = "/proc/self/io";

// The test compares a byte counter of the process before and after listing, so it notices texts
// that are read and then thrown away.
test("of a project's many conversations only the newest are read", {
  skip: !existsSync(IO),
}, async () => {
  await using temp = await tempFolder();
  const threads = new ThreadFiles({ root: temp.path, chatsFolder: async () => null });
  const text = "a".repeat(20_000);
  // Together the texts make 300 × 20,000 = 6,000,000 bytes.
  for (let n = 0; n < 300; n++) {
    await threads.save("p1", text, `c${n}`);
    // Chat n gets the time of n seconds, so c299 is the newest however fast the files were
    // written.
    await utimes(join(temp.path, `p1~c${n}.json`), n, n);
  }
  // `rchar` counts the bytes that read calls returned, also those that came from the page cache. A
  // warm cache therefore can't hide a read.
  const readBytes = async () => Number(/rchar: (\d+)/.exec(await readFile(IO, "utf8"))?.[1]);
  const before = await readBytes();
  const listed = await threads.list("p1");
  // The bound is 100 × 20,000 = 2,000,000 bytes. The 50 listed texts take about half of that,
  // while reading all 300 would take three times as much.
  assert.ok((await readBytes()) - before < 100 * text.length);
  assert.deepEqual([listed.length, listed[0]?.chatId, listed[49]?.chatId], [50, "c299", "c250"]);
});

test("the newest text of a conversation stays, in the place of its project", async () => {
  await using temp = await tempFolder();
  // The first save waits 20 ms for its folder and the second hardly at all. If saves didn't keep
  // their order, "question" would be written last and the answer lost.
  const lookups = [async () => wait(20), async () => {}];
  const threads = new ThreadFiles({
    root: join(temp.path, "threads"),
    async chatsFolder() {
      // Each save takes one lookup from the queue, so the read at the end finds it empty and gets
      // the error.
      const look = lookups.shift();
      if (!look) throw new Error("the disk does not answer");
      await look();
      return temp.path;
    },
  });
  await Promise.all([threads.save("p1", "question"), threads.save("p1", "question, answer")]);
  // A saved text goes into an `agents` folder inside the one that was looked up, unlike the
  // earlier version's file in the first test.
  const file = join(temp.path, "agents", "conversation.json");
  assert.equal(await readFile(file, "utf8"), "question, answer");
  // A page that found nothing would begin anew, and write over it.
  await assert.rejects(threads.read("p1"), /does not answer/);
});

test("only sessions that have ended are forgotten, the oldest first", async () => {
  await using temp = await tempFolder();
  const store = new AgentSessionStore(join(temp.path, "sessions.json"));
  const record = (id: number): SessionRecord => ({
    sessionId: `s${id}`,
    agentId: "codex",
    projectId: "p1",
    mode: "edit",
    createdAt: id,
  });
  // None of these has ended, so the next record makes 201 and all of them stay: sessions that are
  // still open may exceed the limit of 200.
  for (let id = 0; id < 200; id++) store.recordSession(record(id));
  store.recordSession(record(200));
  assert.equal(store.sessionsFor("p1").length, 201);
  // They end in the order 5, 4, 3, but age goes by `createdAt`. Record 201 makes 202 in all, so
  // two must go: 3 and 4, while 5 stays.
  for (const id of [5, 4, 3]) store.endSession(`s${id}`);
  store.recordSession(record(201));
  // A new store reads the file, so this also shows that the forgetting was written down. The
  // newest session comes first.
  const kept = new AgentSessionStore(join(temp.path, "sessions.json")).sessionsFor("p1");
  const gone = [3, 4, 5].filter((id) => !kept.some(({ createdAt }) => createdAt === id));
  assert.deepEqual([kept.length, kept[0]?.createdAt, gone], [200, 201, [3, 4]]);
});

test("an agent that only a newer version knows costs no other its conversations", async () => {
  await using temp = await tempFolder();
  const file = join(temp.path, "sessions.json");
  const known = { sessionId: "s1", agentId: "codex", projectId: "p1", mode: "edit", createdAt: 1 };
  const newer = { ...known, sessionId: "s2", agentId: "newer" };
  const projects = { p1: { agentId: "newer" }, p2: { agentId: "claude" } };
  // One session and one project name an agent that this version doesn't know. Only those two
  // entries may drop out, and the rest of the file must still load.
  await writeFile(file, JSON.stringify({ projects, sessions: { s1: known, s2: newer } }));
  const store = new AgentSessionStore(file);
  assert.deepEqual(store.sessionsFor("p1"), [known]);
  assert.deepEqual(
    [store.projectPrefs("p1"), store.projectPrefs("p2")?.agentId],
    [undefined, "claude"],
  );
});

test("sessions of a studio that was killed don't push out newer conversations", async () => {
  await using temp = await tempFolder();
  const file = join(temp.path, "sessions.json");
  const about = { agentId: "codex", projectId: "p1", mode: "edit" } as const;
  const record = (id: number): SessionRecord => ({
    ...about,
    sessionId: `s${id}`,
    providerSessionId: `a${id}`,
    createdAt: id,
  });
  // This store never ends a session, so its file is left with 200 records that look open.
  const killed = new AgentSessionStore(file);
  for (let id = 0; id < 200; id++) killed.recordSession(record(id));
  // Sessions found in the file at opening must count as ones that may be forgotten. Otherwise
  // s200, the only one that was ended, would have to make room for s201. As it is, s0 and s1 go
  // and 200 stay.
  const store = new AgentSessionStore(file);
  store.recordSession(record(200));
  store.endSession("s200");
  store.recordSession(record(201));
  const kept = store.sessionsFor("p1").map(({ sessionId }) => sessionId);
  assert.deepEqual([kept.length, ...kept.slice(0, 3)], [200, "s201", "s200", "s199"]);
});

test("a project that rested keeps its conversation, however often others went on", async () => {
  await using temp = await tempFolder();
  const store = new AgentSessionStore(join(temp.path, "sessions.json"));
  for (let id = 0; id < 210; id++) {
    // Session 0 is the oldest and has ended, so by age alone it would be the first to go.
    const projectId = id === 0 ? "rested" : "busy";
    // The busy sessions share one provider session, so they are one conversation taken up 209
    // times. The rested project has only this single record of its own.
    const about = { sessionId: `s${id}`, projectId, providerSessionId: projectId };
    store.recordSession({ ...about, agentId: "codex", mode: "edit", createdAt: id, endedAt: id });
  }
  assert.equal(store.sessionsFor("rested").length, 1);
  const busy = store.sessionsFor("busy");
  // Of the 200 places one stays with the rested project, which leaves 199 for the busy one: s11 to
  // s209.
  assert.deepEqual([busy.length, busy[0]?.sessionId], [199, "s209"]);

  // Of two that open at a time, the later one may be there first.
  const about = { sessionId: "earlier", projectId: "busy", providerSessionId: "busy" };
  // This one is recorded last but was created between s208 and s209. The list goes by `createdAt`
  // and not by the order of recording.
  store.recordSession({ ...about, agentId: "codex", mode: "edit", createdAt: 208.5 });
  const last = store.sessionsFor("busy").slice(0, 3);
  assert.deepEqual(
    last.map(({ createdAt }) => createdAt),
    [209, 208.5, 208],
  );
});

test("a history keeps the newest events and joins the pieces of a message", () => {
  const history = new EventHistory();
  const say = (text: string, more: object = {}) =>
    history.keepEvent({
      ...makeEvent("s1", "t1", { type: "message_delta", text }),
      ...more,
    } as HostEvent);
  // Tool events carry their text inside `tool`, so they show up here by their type.
  const texts = () => history.all().map((event) => ("text" in event ? event.text : event.type));
  say("a", { replayed: true });
  say("b");
  say("c");
  say("d", { messageId: "m2" });
  // The replayed "a" isn't joined with the live "b". Then "b" and "c" become one event, and "d"
  // stands apart because it has another messageId.
  assert.deepEqual(texts(), ["a", "bc", "d"]);

  const report = (toolCallId: string, type: "tool_updated" | "tool_finished", text: string) => {
    const tool = { toolCallId, title: "t", status: "completed" as const, text };
    history.keepEvent(makeEvent("s1", "t1", { type, tool }));
  };
  report("one", "tool_updated", "first");
  say("e");
  // The result replaces the earlier update of the same tool call and takes its place, which is why
  // it comes before "e" and not after it.
  report("one", "tool_finished", "second");
  assert.deepEqual(texts().slice(3), ["tool_finished", "e"]);

  // One result of 13 × 1024 × 1024 characters fits, two don't. The second pushes out all that came
  // before, the first heavy one included.
  const heavy = "x".repeat(13 * 1024 * 1024);
  report("two", "tool_finished", heavy);
  report("three", "tool_finished", heavy);
  assert.deepEqual(texts(), ["tool_finished"]);
  // Each piece has its own messageId, so none are joined, and the count passes the limit of 5000
  // events.
  for (let id = 0; id < 5001; id++) say("f", { messageId: String(id) });
  assert.equal(history.all().length, 5000);
});

test("what the creator said stays in a history when pictures make it too long", () => {
  const history = new EventHistory();
  history.keepEvent(makeEvent("s1", null, { type: "user_message", text: "calmer, please" }));
  // The three pictures hold 30 × 1024 × 1024 characters together, which is more than the history
  // keeps.
  for (const toolCallId of ["one", "two", "three"]) {
    const images = [{ data: "x".repeat(10 * 1024 * 1024), mimeType: "image/jpeg" }];
    const tool = { toolCallId, title: "t", status: "completed" as const, text: "a frame", images };
    history.keepEvent(makeEvent("s1", "t1", { type: "tool_finished", tool }));
  }
  const kept = history.all().map((event) => {
    if (!("tool" in event)) return "text" in event && event.text;
    return [event.tool.text, event.tool.images?.length ?? 0];
  });
  // Only the oldest picture is dropped. Its event and text remain, as does the message from before
  // it, so the agent's images cost no words.
  assert.deepEqual(kept, ["calmer, please", ["a frame", 0], ["a frame", 1], ["a frame", 1]]);
});

test("a session is marked by the skills of others that it may have followed", async () => {
  const ctx = { sessionId: "s1", projectId: "p1" };
  const record = (id: string, more: object) => ({
    id,
    slug: id,
    name: id,
    trustTier: "open-source",
    scriptPolicy: "instructions-only",
    sourceType: "github",
    repo: "ada/cuts",
    canonicalUrl: null,
    ...more,
  });
  const outside = {
    listForProject: async () => [
      record("cuts", {}),
      record("mine", { trustTier: "user-authored" }),
    ],
    // An id that is looked up isn't found, so the skill used below has no known origin.
    get: async () => null,
    originLabelFor: () => "github.com/ada/cuts",
  };
  const own = { list: async () => [{ id: "own:1", name: "notes", added: false }] };
  // With neither service given and no skill noted, there is nothing that could mark a session.
  const clean = createSessionSkillTaintService({});
  assert.equal((await clean.evaluate(ctx)).tainted, false);

  const taint = createSessionSkillTaintService({ outside, own });
  // A skill the user wrote is noted as used but leaves no mark, so it is missing from the explicit
  // skills below.
  taint.noteSkillUsed("s1", "mine");
  // The spaces around the id are cut off. Though no list knows this skill, it counts, and with a
  // high risk.
  taint.noteSkillUsed("s1", " ext:0123456789abcdef ");
  const { explicitSkills, ambientSkills, primaryBadge } = await taint.evaluate(ctx);
  assert.deepEqual(
    explicitSkills.map(({ id, riskLevel }) => [id, riskLevel]),
    [["ext:0123456789abcdef", "high"]],
  );
  // Nobody noted "cuts" as used. It is in the project, so the agent may have read it.
  assert.deepEqual(
    ambientSkills.map(({ originLabel }) => originLabel),
    ["github.com/ada/cuts"],
  );
  // The badge goes to the skill that was used, before the one that merely lies there. Its label is
  // the general one because `get` found nothing.
  assert.equal(primaryBadge?.originLabel, "external");
  taint.clearSession("s1");
  assert.deepEqual((await taint.evaluate(ctx)).explicitSkills, []);
});

test("a working folder loses an earlier version's instructions, and its pages are found", async () => {
  await using temp = await tempFolder();
  // The name becomes "_x_y", a single folder inside the temporary one, so neither the dots nor the
  // slash lead elsewhere.
  const folder = join(temp.path, safeSegment("..x/y"));
  await mkdir(join(folder, "edit"), { recursive: true });
  // Only this file begins with the earlier version's heading, so only this one is removed. The
  // creator's own CLAUDE.md stays.
  await writeFile(join(folder, "AGENTS.md"), "# Tavren Desktop agent session\n");
  await writeFile(join(folder, "CLAUDE.md"), "# The creator's own\n");
  // A page counts when its text has `frameAt` and its name ends in .html, in capitals too. That
  // leaves out plain.html, and .x.html falls away for its leading dot.
  const pages = {
    "old.html": "frameAt",
    "new.HTML": "frameAt",
    "plain.html": "",
    ".x.html": "frameAt",
  };
  for (const [name, text] of Object.entries(pages)) {
    await writeFile(join(folder, "edit", name), text);
  }
  // Being dated back to 1970 puts this page last, as the newest is listed first.
  await utimes(join(folder, "edit", "old.html"), 1, 1);
  await prepareWorkspace(folder);
  assert.deepEqual((await readdir(folder)).sort(), ["CLAUDE.md", "edit"]);
  // A named pipe blocks its reader until somebody writes. The next call therefore ends only if it
  // doesn't open whatever bears this name.
  execFileSync("mkfifo", [join(folder, "AGENTS.md")]); // whoever reads it waits
  await prepareWorkspace(folder);
  assert.deepEqual(await readComposition(folder), ["edit/new.HTML", "edit/old.html"]);
  assert.deepEqual([safeSegment("..x/y"), safeSegment("")], ["_x_y", "project"]);
});
