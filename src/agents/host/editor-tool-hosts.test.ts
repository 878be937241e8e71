/*
 * Drives `EditorToolHosts` through real editor windows, whose pages serve project "p1" with a
 * small script. The steps share one host and build on each other: no page, a page that arrives
 * while a call waits, failure, timeout, reload, and last a claim served by the second window.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { openEditorWindow } from "../../../tests/editor-window.ts";
import { asList, asRecord } from "../runtimes/loosely.ts";
import { answerTools } from "./agent-ipc.ts";
import { EditorToolHosts } from "./editor-tool-hosts.ts";

/**
 * Long enough that time ends only the calls that pass a shorter limit.
 */
const PATIENCE = { waitMs: 60_000, timeoutMs: 60_000 };
/** Answers with the method that it is asked, or never. */
const SERVE = `tavrenDesktop.agents.serveTools("p1", ({ id, method }) => {
  if (method === "fail") throw new Error("no such clip");
  if (method === "hang") return new Promise(() => {});
  return { handled: true, response: { jsonrpc: "2.0", id, result: method } };
}); 1`;

test("a call reaches the page that has the project, and ends with its document", async () => {
  const toolHosts = new EditorToolHosts({ claimMs: 60_000 });
  answerTools({ toolHosts });
  // Gives null when no page was found, the text of a tool result when there is one, and otherwise
  // the raw `result`.
  const ask = async (method: string, patience: Partial<typeof PATIENCE> = {}, projectId = "p1") => {
    const request = { jsonrpc: "2.0", id: 1, method };
    const answer = await toolHosts.ask(projectId, request, { ...PATIENCE, ...patience });
    if (!answer?.handled) return answer;
    const { result } = answer.response ?? {};
    return asRecord(asList(asRecord(result).content)[0]).text ?? result;
  };
  assert.equal(await ask("early", { waitMs: 0 }), null);

  const [first, second] = await Promise.all([openEditorWindow(), openEditorWindow()]);
  // Asked before any page serves, so it passes only if `serve` wakes the waiting call.
  const waiting = ask("tools/list");
  await first.page.run(SERVE);
  assert.equal(await waiting, "tools/list");
  assert.equal(await ask("fail"), "no such clip");
  assert.match(String(await ask("hang", { timeoutMs: 50 })), /^timeout: /);
  assert.equal(await ask("tools/list", { waitMs: 0 }, "p2"), null);

  // Left hanging over the hash change, so that the reload is what ends it.
  const cut = ask("hang");
  await first.page.run("location.hash = 'panel'; 1"); // the same document goes on serving
  assert.equal(await ask("still there"), "still there");
  await first.page.reload();
  assert.match(String(await cut), /^editor_closed: /);
  assert.equal(await ask("gone", { waitMs: 0 }), null);

  toolHosts.claim("p1"); // an editor that is opening the project is waited for
  // The claim lifts a `waitMs` of 0 to the 60,000 ms of `claimMs`; without it this would be null
  // at once, as for "gone".
  const claimed = ask("claimed", { waitMs: 0 });
  await second.page.run(SERVE);
  assert.equal(await claimed, "claimed");
  await Promise.all([first.destroy(), second.destroy()]);
});
