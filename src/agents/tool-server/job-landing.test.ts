/*
 * Runs JobLanding against a test site and a real editor window, through a restart, expired
 * sign-in, an unanswered question and an editor that fails in several ways. The page script keeps
 * its clips and the calls it got in localStorage, which outlives a reload, and the test reads them
 * back to see what was placed and how often. A first landing fills the store, the test ages its
 * rows, and a second landing takes them up. The steps build on each other and share one window, so
 * their order matters.
 */
import assert from "node:assert/strict";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import test, { before } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { openEditorWindow } from "../../../tests/editor-window.ts";
import { home } from "../../../tests/own-home.ts";
import { until } from "../../../tests/processes.ts";
import { startSite } from "../../../tests/site/site.ts";
import type { Window } from "../../platform/browser/windows.ts";
import { answerTools } from "../host/agent-ipc.ts";
import { asList, asRecord } from "../runtimes/loosely.ts";
import { EditorToolHosts } from "./editor-tool-hosts.ts";
import { JobLanding } from "./job-landing.ts";
import { type RpcResponse, textResult } from "./json-rpc.ts";
import { receiptOf } from "./receipts.ts";
import type { ToolContext } from "./tool-contract.ts";

const ctx: ToolContext = { sessionId: "s1", projectId: "p1", mode: "edit" };
/**
 * Longer than the six hours of asking, to show that time passed doesn't end a watch, but the
 * number of answers does.
 */
const NIGHT_MS = 10 * 60 * 60_000;
/** After six hours of asking every 15 s, one is left. */
const LAST_ANSWER = 6 * 60 * 4 - 1;
const HEADERS = {
  "x-tavren-app-version": "1.0.0",
  "x-tavren-app-platform": "linux",
  "x-tavren-shell-level": "12",
};
const answer = (receipt: object) => textResult(1, JSON.stringify(receipt));

/** An editor that places clips, refuses to, is closed after it has or can't say that it has. */
const SERVE = `tavrenDesktop.agents.serveTools("p1", async ({ id, params }) => {
  const say = (receipt) => ({
    handled: true,
    response: { jsonrpc: "2.0", id, result: { content: [{ type: "text", text: JSON.stringify(receipt) }] } },
  });
  const called = JSON.parse(localStorage.called ?? "[]");
  localStorage.called = JSON.stringify([...called, [params.name, params.arguments]]);
  const clips = JSON.parse(localStorage.clips ?? "[]");
  if (params.name === "get_state") return say({ ok: true, data: { tracks: [{ clips }] } });
  if (params.name !== "add_clips") return say({ ok: true });
  const [{ assetId, startFrame }] = params.arguments.clips;
  if (assetId === "refused" && !called.some(([, { clips }]) => clips?.[0].assetId === assetId)) {
    return say({ ok: false, error: "the track is locked" });
  }
  const clip = { id: "clip-" + assetId, assetId, frames: [startFrame, startFrame + 90] };
  localStorage.clips = JSON.stringify([...clips, clip]);
  if (assetId === "unsaid") return { handled: true, response: "placed" };
  if (assetId !== "closing") return say({ ok: true, data: { clipIds: ["clip-" + assetId, 5] } });
  location.reload();
  return new Promise(() => {});
}); 1`;

/**
 * The same hosts are given to answerTools and to the landing, which is how the landing's calls
 * reach the page.
 */
const toolHosts = new EditorToolHosts();
let editor: Window;
before(async () => {
  answerTools({ toolHosts });
  editor = await openEditorWindow();
  await editor.page.run(SERVE);
  // A reload drops the page's handler, so the script is run again on each new document.
  editor.page.on("dom-ready", () => editor.page.run(SERVE).catch(() => {})); // or the test ends
});

async function called(): Promise<[name: string, args: { clips?: { assetId: string }[] }][]> {
  return JSON.parse(String((await editor.page.run("localStorage.called")) ?? "[]"));
}

test("what the site generates lands in its project once, whatever the editor does", async () => {
  await using site = await startSite();
  const { jobs } = site;
  const log: string[] = [];
  const storePath = join(home, "agents", "jobs.json");
  // Both landings are made with the same store path, so the second finds what the first has saved.
  // Polling every 50 ms also shortens the limit for one question to 4 × 50 = 200 ms.
  const start = () =>
    new JobLanding({
      editors: toolHosts,
      site: (url, init) => fetch(url, { ...init, headers: { ...init.headers, ...HEADERS } }),
      origin: site.origin,
      storePath,
      log: { info: (line) => log.push(line), warn: (line) => log.push(line) },
      pollMs: 50,
    });
  const begin = async (landing: JobLanding, id: string, place?: object) => {
    jobs.set(id, { id, status: "running" });
    const started = answer({ ok: true, data: { creationId: id } });
    const name = "mcp__tavren_desktop__generate_video";
    // A call that starts a job must get back the very same response object; observe only takes
    // note of it.
    assert.equal(await landing.observe(name, { place }, started, ctx), started);
  };
  const place = { trackId: "v1", startFrame: 30 };

  const first = start();
  await begin(first, "film", place);
  await begin(first, "broken");
  // More than two questions while both jobs still run: polling goes on by itself, with no agent
  // waiting.
  await until(() => site.asked.length > 2);
  // stop waits for the last save, so the file can be read and rewritten without the landing
  // writing over it.
  await first.stop(); // the studio is closed overnight
  jobs.set("film", { id: "film", status: "succeeded", assetIds: ["a1"] });
  jobs.set("broken", { id: "broken", status: "failed" });
  const rows = JSON.parse(await readFile(storePath, "utf8"));
  // With 1439 of 1440 answers counted, one more reaches the limit. The watches live long enough to
  // land only if neither the refused sign-ins nor the unanswered question is counted.
  for (const row of rows) {
    row.startedAt -= NIGHT_MS;
    row.answers = LAST_ANSWER;
  }
  // Killed just after the editor had placed it.
  await writeFile(storePath, JSON.stringify([{ id: "x" }, { ...rows[0], id: "killed" }, ...rows]));
  jobs.set("killed", { id: "killed", status: "succeeded", assetIds: ["a0"] });
  // The same asset at the start frame that the killed row asks for. The landing has to recognise
  // it and place nothing again.
  const there = [{ id: "there", assetId: "a0", frames: [30, 120] }];
  await editor.page.run(`localStorage.clips = '${JSON.stringify(there)}'`);

  // Copied before the route is replaced, so that the third question can put the real one back.
  const routes = { ...site.routes };
  let asks = 0;
  // Questions one and two get a 401, and the third hangs until the landing's own timeout ends it.
  // The fourth reaches the real route.
  site.routes["POST /api/studio/agent-jobs"] = () => {
    // The sign-in has run out overnight.
    if (++asks < 3) return Response.json({ ok: false, error: "signed_out" }, { status: 401 });
    Object.assign(site.routes, routes);
    return new Promise(() => {}); // one question is never answered
  };
  const landing = start();
  await landing.load();
  await until(() => log.some((line) => line.endsWith("film landed in p1")));
  // Reads of the timeline are left out, since only the calls that wait or place matter here.
  const asked = (await called()).filter(([name]) => name !== "get_state");
  // The killed job is waited for but not placed, as its clip is there already. The broken one
  // leads to no editor call at all, because a failed job ends before the editor is asked.
  assert.deepEqual(asked, [
    ["wait_jobs", { ids: ["killed"], waitSec: 0 }],
    ["wait_jobs", { ids: ["film"], waitSec: 0 }],
    ["add_clips", { clips: [{ ...place, assetId: "a1" }] }],
  ]);
  // The site's present rows stand in for what an agent's own wait would have brought.
  const rowsNow = ["killed", "film", "broken"].map((id) => jobs.get(id));
  const waited = answer({ ok: true, data: { jobs: rowsNow } });
  const told = (await landing.observe("wait_jobs", {}, waited, ctx)) as RpcResponse;
  const toldRows = asList(asRecord(receiptOf(told)?.data).jobs).map(asRecord);
  // Landed jobs are told with their clips, the failed one stays without. The editor also named a 5
  // among its clip ids, which must not show up here.
  assert.deepEqual(
    toldRows.map(({ placedClipIds }) => placedClipIds),
    [["there"], ["clip-a1"], undefined],
  );

  // "refused" fails once and is tried again at a later poll. "unsaid" and "closing" do place their
  // clip but give no usable receipt, so the next try must find the clip instead of adding another.
  // Waiting for each in turn keeps the order of calls fixed.
  for (const id of ["refused", "unsaid", "closing"]) {
    await begin(landing, id, place);
    jobs.set(id, { id, status: "succeeded", assetIds: [id] });
    await until(() => log.some((line) => line.endsWith(`${id} landed in p1`)));
  }
  // Still running when its project is dropped, so it would be asked about for ever if drop left it
  // in place.
  await begin(landing, "of a removed project");
  await landing.drop("p1");
  await until(async () => {
    const asked = site.asked.length;
    // Six polls would fit into 300 ms, so an unchanged count means that the timer is no longer
    // set.
    await wait(300);
    return site.asked.length === asked; // nothing is open any more
  });
  const placed = (await called()).flatMap(([, { clips = [] }]) => clips.map((one) => one.assetId));
  // Only the refused clip was asked for twice, and its first try placed nothing. "a0" is missing
  // because it lay there before.
  assert.deepEqual(placed, ["a1", "refused", "refused", "unsaid", "closing"]);
  await landing.stop();
});
