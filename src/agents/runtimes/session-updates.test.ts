/*
 * Feeds raw session updates to `eventOfUpdate` and compares the events that come out, null
 * standing for an update that tells nothing. Updates that stand alone are checked from tables.
 * Tests on tool calls hand the same `tools` map to several reports, because each report is
 * completed from what the map holds of earlier ones. Replayed messages are told with `isInTurn`
 * false, which decides whether a creator's message becomes an event at all.
 */
import assert from "node:assert/strict";
import test from "node:test";
import type { SkillDelivery } from "../../core/skill-names.ts";
import { pickedSkillNote } from "../../skills/installed-skills.ts";
import { themeBlock } from "../../skills/theme-text.ts";
import { ProjectPlaces } from "../host/project-places.ts";
import type { ToolCallRecord } from "./records.ts";
import { eventOfUpdate } from "./session-updates.ts";

const text = (value: string) => ({ type: "text", text: value });
/**
 * Each call without `tools` gets a new, empty map, so nothing carries over between cases unless a
 * test passes its own.
 */
const told = (update: object, tools = new Map<string, ToolCallRecord>(), isInTurn = true) =>
  eventOfUpdate({ ...update }, { isInTurn, tools });

/**
 * The comparison is strict and deep: fields that the event doesn't know, such as `more` or the `x`
 * in the cost, must not get through.
 */
const updates: [update: object, event: object | null][] = [
  [
    { sessionUpdate: "agent_message_chunk", content: text("Hi"), messageId: "m1", more: 1 },
    { type: "message_delta", text: "Hi", messageId: "m1" },
  ],
  [{ sessionUpdate: "agent_message_chunk", content: text("") }, null],
  [{ sessionUpdate: "agent_message_chunk", content: { type: "image", text: "no" } }, null],
  [
    { sessionUpdate: "agent_thought_chunk", content: text("Hm") },
    { type: "thought_delta", text: "Hm" },
  ],
  [{ sessionUpdate: "user_message_chunk", content: text("mine") }, null],
  [
    { sessionUpdate: "current_mode_update", currentModeId: "plan" },
    { type: "session_metadata", meta: { currentModeId: "plan" } },
  ],
  [
    { sessionUpdate: "usage_update", used: 5, size: 9, cost: { amount: 1, currency: "EUR", x: 1 } },
    { type: "usage_updated", usage: { used: 5, size: 9, cost: { amount: 1, currency: "EUR" } } },
  ],
  [{ sessionUpdate: "session_info_update", title: null }, null],
  [{ sessionUpdate: "something_new", content: text("Hi") }, null],
  [{}, null],
];
for (const [update, event] of updates) {
  test(`what ${JSON.stringify(update)} tells`, () => assert.deepEqual(told(update), event));
}

test("earlier messages of the creator are told without the agent's own notes", () => {
  const replay = (message: string) =>
    told({ sessionUpdate: "user_message_chunk", content: text(message) }, new Map(), false);
  // A "<" inside the text doesn't make it a note; the reminder below is one, even with a space
  // before its tag.
  assert.deepEqual(replay("a < b"), { type: "user_message", text: "a < b" });
  assert.equal(replay(" <system-reminder>\nBe brief."), null);
  const summary =
    "This session is being continued from a previous conversation that ran out of context. The summary below covers the earlier portion of the conversation.\n\nSummary:\nBoats.";
  assert.equal(replay(summary), null);
  // The notes are made by the same functions that write them for agents. If their wording changes
  // and the reader no longer recognises it, this test fails.
  const places = new ProjectPlaces();
  places.isAt("p1", "/Videos/Sea");
  const skill = (name: string, delivery: SkillDelivery) =>
    pickedSkillNote({ name, description: "", file: `/${name}/SKILL.md`, delivery });
  const notes = [
    places.newsFor("p1", "/Videos/Untitled")() ?? "",
    themeBlock({ name: "noir", file: "/noir.md", text: "# Noir\n\nDark.", methods: [] }),
    `${skill("cut", "skill-tool")}\n${skill("dub", "skill-mention")}\n${skill("mix", "skill-file")}`,
  ];
  // Each note goes before the message by itself, then all of them together.
  for (const before of [...notes.map((note) => [note]), notes]) {
    // The creator's text has a blank line of its own, the same separator that stands between the
    // notes, and must come out whole.
    const kept = replay([...before, "Waves,\n\nplease"].join("\n\n"));
    assert.deepEqual(kept, { type: "user_message", text: "Waves,\n\nplease" });
  }
  assert.equal(replay(notes.join("\n\n")), null); // a message may be a skill alone
});

test("plans with the same entries are known by their hash", () => {
  const plan = (...entries: object[]) => {
    const event = told({ sessionUpdate: "plan", entries });
    assert.ok(event?.type === "plan_snapshot");
    return event.plan;
  };
  // The second entry has no content and is dropped. The unknown status "odd" becomes "pending",
  // and the missing priority "medium".
  const first = plan({ content: "Cut", status: "odd" }, { status: "completed" });
  assert.deepEqual(first.entries, [{ content: "Cut", priority: "medium", status: "pending" }]);
  assert.match(first.hash, /^[0-9a-f]{16}$/);
  // Only the status differs from the first plan, so progress on an entry leaves the hash as it
  // was, while new wording changes it.
  assert.equal(plan({ content: "Cut", status: "completed" }).hash, first.hash);
  assert.notEqual(plan({ content: "Cut it" }).hash, first.hash);
});

test("each report on a tool call adds to what is known", () => {
  const tools = new Map<string, ToolCallRecord>();
  const report = (sessionUpdate: string, about: object) =>
    told({ sessionUpdate, toolCallId: "t1", ...about }, tools);

  const begun = { toolCallId: "t1", title: "Bash", name: "Bash", kind: "execute" };
  // A `tool_call` gives `tool_started` even when it is already completed. The title is taken from
  // the name, and the kind "other" gives way to "execute" for Bash.
  assert.deepEqual(report("tool_call", { name: "Bash", kind: "other", status: "completed" }), {
    type: "tool_started",
    tool: { ...begun, status: "completed" },
  });
  const diff = { type: "diff", path: "a.txt", newText: "new" };
  const content = [{ type: "content", content: text("done") }, diff];
  const rawOutput = { content: [{ type: "image", mimeType: "image/png", data: "AA==" }] };
  // This report has no status, so the "completed" of the first one still holds and the event is
  // `tool_finished`. The name is kept in the same way, while the new title replaces the old.
  const ended = report("tool_call_update", { title: "ls", rawInput: { command: "ls" }, content });
  const known = { ...begun, title: "ls", status: "completed", input: { command: "ls" } };
  assert.deepEqual(ended, {
    type: "tool_finished",
    tool: { ...known, text: "done\n--- a.txt\nnew" },
  });
  // A status that goes back to running gives `tool_updated` again. The text stays, and the image
  // within the raw output is listed under `images`.
  assert.deepEqual(report("tool_call_update", { status: "in_progress", rawOutput }), {
    type: "tool_updated",
    tool: {
      ...known,
      status: "in_progress",
      text: "done\n--- a.txt\nnew",
      output: rawOutput,
      images: [{ mimeType: "image/png", data: "AA==" }],
    },
  });
});

test("of a turn of hours only the last calls that have ended are held, and all that still run", () => {
  const tools = new Map<string, ToolCallRecord>();
  const report = (toolCallId: string, about: object) =>
    told({ sessionUpdate: "tool_call_update", toolCallId, ...about }, tools);
  // These two calls have no status yet, so they count as running while a thousand others come and
  // end.
  for (const id of ["long", "running"]) report(id, { title: id });
  for (let i = 0; i < 1000; i++) report(`look ${i}`, { status: "completed" });
  assert.ok(tools.size < 100);
  // "long" has now ended too, but as the latest to do so it must still be held.
  report("long", { status: "completed" });
  for (const id of ["long", "running"]) {
    // The report is empty, so the title expected below can only come from the held record.
    const event = report(id, {});
    assert.ok(event && "tool" in event);
    assert.equal(event.tool.title, id);
  }
});

const call = { server: "tavren_desktop", tool: "get_state", arguments: {} };
/**
 * The second part is the expected name, undefined when none may be derived. A title of other
 * words, like "Look at the project", blocks the name in the raw input. `mcp_tavren_get_state` gets
 * its double underscores, but not when ";reboot" follows it.
 */
const written: [report: object, name: string | undefined][] = [
  [{ rawInput: call }, "mcp__tavren_desktop__get_state"],
  [{ rawInput: call, title: "tavren_desktop: get_state" }, "mcp__tavren_desktop__get_state"],
  [{ rawInput: call, title: "Look at the project" }, undefined],
  [{ name: "mcp_tavren_get_state" }, "mcp__tavren__get_state"],
  [{ title: "Run mcp_tavren-preview_get_state" }, "mcp__tavren-preview__get_state"],
  [{ title: "Run mcp_tavren_get_state;reboot" }, undefined],
  [{ _meta: { "vendor.example/toolName": " Grep " } }, "Grep"],
  [{}, undefined],
];
for (const [report, name] of written) {
  test(`the name of the tool in ${JSON.stringify(report)}`, () => {
    const event = told({ sessionUpdate: "tool_call_update", toolCallId: "t1", ...report });
    // Without a status the call counts as still going on, so even an empty report gives
    // `tool_updated`.
    assert.ok(event?.type === "tool_updated");
    assert.equal(event.tool.name, name);
  });
}
