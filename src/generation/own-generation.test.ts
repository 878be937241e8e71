import assert from "node:assert/strict";
import { mkdir, readdir, realpath, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import type { StandIn } from "../../tests/agent/agent.ts";
import { agentHost } from "../../tests/agent/host.ts";
import { generationHooks, siteTools } from "../../tests/generation.ts";
import { mediaFolder } from "../../tests/made-media.ts";
import { startSite } from "../../tests/site/site.ts";
import type { Confirm, ConfirmCall, LocalTool } from "../agents/tool-server/tool-contract.ts";
import { fileTools } from "../kits/files/file-tools.ts";
import { localJobs } from "../kits/media/job-sources.ts";
import { bringInWith } from "../kits/media/landed-files.ts";

/** A project whose creator has another agent draw the pictures. */
async function studio(presents: StandIn = {}) {
  // If a later step throws, this stack disposes of what was already started. Once everything
  // stands, move() below hands it over to the caller.
  await using steps = new AsyncDisposableStack();
  const site = steps.use(await startSite());
  const media = steps.use(await mediaFolder());
  const home = await realpath(media.path(""));
  const project = join(home, "film");
  await mkdir(project);
  const tools: LocalTool[] = [];
  const failures: string[] = [];
  // The callbacks given here read `agents` and `tools`, which are filled further down. They may
  // run only after agentHost has resolved: reading `agents` earlier would throw, and tools[0]
  // would be undefined.
  const { hooks, needs, picks } = generationHooks(site, {
    picks: { imageModelId: "agent:codex" },
    scratchRoot: join(home, "scratch"),
    projectFolder: async () => project,
    folderlessMediaDir: (projectId) => join(home, "elsewhere", projectId),
    editor: { register_media: () => ({ ok: true }), "tavren/release": () => ({}) },
    bringIn: bringInWith(() => tools[0]),
    imported: (sessionId, rows) => agents.host.helpers.imported(sessionId, rows),
    ownGeneration: {
      agent: (agentId) => agents.host.helpers.ownGenerator(agentId),
      delegate: (order) => agents.host.helpers.delegate(order),
      failed: (_session, { error }) => void failures.push(error),
    },
  });
  // fileTools needs `needs`, which generationHooks has just given, while bringIn needs the first
  // of these tools. Filling the one shared array late closes that circle.
  tools.push(...fileTools(needs, [join(home, "workspaces")]));
  const agents = steps.use(
    await agentHost(home, {
      presents,
      spec: {
        detect: async () => ({
          id: "codex",
          name: "Stand-in",
          installed: true,
          embeddable: true,
          signedIn: !presents.signedOut,
        }),
      },
      server: { hooks, tools, upstream: siteTools(site), jobs: localJobs([needs.jobs.source()]) },
    }),
  );
  // Disposal runs in reverse order, so the jobs are cancelled first, while the agent host, the
  // media folder and the site are still there.
  steps.defer(() => needs.jobs.cancelAll());
  const cards: ConfirmCall[] = [];
  const confirm: Confirm = async (card) => {
    cards.push(card);
    // Each card is answered with "Always" where it has that choice, and then with yes.
    await card.always?.();
    return true;
  };
  const workspace = join(home, "workspaces", "p1");
  await mkdir(workspace, { recursive: true });
  const { call } = agents.studio.open({ workspace }, confirm);
  const read = async (name: string, args: object) => JSON.parse((await call(name, args)).text);
  // Empties `steps`, so that leaving this function disposes of nothing. The returned object now
  // owns it all.
  const owned = steps.move();
  return {
    workspace,
    project,
    cards,
    picks,
    failures,
    /** Starts a picture, and gives its job as it ended. */
    async draw(prompt: string, more: object = {}) {
      // The call returns while the agent is still at work, so the end of the job comes from
      // wait_jobs, which waits up to 50 seconds.
      const { jobId } = await read("generate_image", { prompt, ...more });
      const { data } = await read("wait_jobs", { ids: [jobId], waitSec: 50 });
      return data.jobs[0];
    },
    read,
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  };
}

/** Has the stand-in use a generator of its own. */
const draws = (size: string, name: string) =>
  `shell ffmpeg -y -v error -f lavfi -i color=teal:s=${size} -frames:v 1 ${name}.png`;

test("another agent's picture comes into the project, whether it imports or only saves it", async () => {
  await using at = await studio();
  // The first script imports its picture itself, the second just names the file that it saved. The
  // third first replies with no picture there, so it needs the further turn that `again` asks for.
  // 90x160 is 9:16, so none of them is a mismatch.
  const asks = [
    `${draws("90x160", "one")} | call import_media {"paths":["one.png"]} | say done`,
    `${draws("90x160", "two")} | say  it is two.png`,
    `say still at it || ${draws("90x160", "three")} | say  three.png`,
  ];
  for (const prompt of asks) {
    const job = await at.draw(prompt, { size: "9:16" });
    assert.equal(job.status, "succeeded", job.error);
    assert.equal(job.media.length, 1);
  }
  const made = (await readdir(join(at.project, "generated"))).sort();
  assert.deepEqual(made, ["one.png", "three.png", "two.png"]);
  // No card and no failure: a success bothers the creator with nothing.
  assert.deepEqual([at.cards, at.failures], [[], []]);
});

test("two pictures that are drawn at once go to who asked for them", async () => {
  await using at = await studio();
  // Both scripts wait for sky.png, so either agent may find both pictures in the shared workspace
  // when it replies. The name in its last words has to decide which one is its own.
  const jobs = await Promise.all(
    ["sea", "sky"].map((name) =>
      at.draw(
        `${draws("64x64", name)} | until ${join(at.workspace, "sky.png")} | say  ${name}.png`,
      ),
    ),
  );
  const labels = jobs.map(({ media }) => media.map(({ label }: { label: string }) => label));
  assert.deepEqual(labels, [["sea.png"], ["sky.png"]]);
});

test("the same call has its picture again until a file that it is made from or of has changed", async () => {
  await using at = await studio();
  const face = join(at.workspace, "face.png");
  await writeFile(face, "a face");
  // The arguments stay equal from call to call. What changes the job's key is the version of
  // face.png.
  const ask = () =>
    at.read("generate_image", {
      prompt: `${draws("64x64", "her")} | say  her.png`,
      referenceImages: [face],
    });
  const { jobId } = await ask();
  await at.read("wait_jobs", { ids: [jobId], waitSec: 50 });
  const again = await ask();
  // The key is the same and her.png is still in the project, so the ended job answers without
  // another drawing.
  assert.deepEqual([again.status, again.jobId], ["done", jobId]);
  // With its media gone the job can't be reused. It runs again under the same id, which is why the
  // next wait still uses jobId.
  await rm(join(at.project, "generated", "her.png"));
  assert.equal((await ask()).status, "running");
  await at.read("wait_jobs", { ids: [jobId], waitSec: 50 });
  // New content gives the reference another version, so the key differs and a new job starts.
  await writeFile(face, "another face");
  const changed = await ask();
  assert.notEqual(changed.jobId, jobId);
  await at.read("wait_jobs", { ids: [changed.jobId], waitSec: 50 });
  await at.draw("say no"); // another picture comes to nothing
  // The failure just before would put an offer in front of a new picture. This call's job is
  // already known, so it is answered with no offer.
  assert.equal((await ask()).jobId, changed.jobId);
});

/**
 * `reason` is what the next card says, and `told` counts the reports to ownGeneration.failed. A
 * mismatch is not reported, because the picture was made and stays in the project; hence its 0.
 */
const failing: [what: string, prompt: string, error: RegExp, reason: string, told: number][] = [
  [
    "draws another shape",
    `${draws("64x64", "square")} | say  square.png`,
    /made the image in 1:1 \(64×64\), not the 9:16 that was asked for\. It stays .* \(file_/,
    "mismatch",
    0,
  ],
  ["dies", "say bye | exit 3", /Call generate_image again with the same arguments/, "failed", 1],
  ["makes nothing", "say no", /made no image .* Its last words: no Call generate/, "failed", 1],
];
for (const [what, prompt, error, reason, told] of failing) {
  test(`an agent that ${what} is offered to be replaced, and "Always" takes it back`, async () => {
    await using at = await studio();
    const job = await at.draw(prompt, { size: "9:16" });
    assert.equal(job.status, "failed");
    assert.match(job.error, error);
    assert.equal(at.failures.length, told);
    // The prompt is a new one, so no known job answers it and the fresh failure brings up the
    // card. Accepting that sends the call to the site, which gives job_1.
    const made = await at.read("generate_image", { prompt: "sea" });
    assert.deepEqual(made.data, { id: "job_1" });
    const [{ kind, instead } = {}] = at.cards as Partial<ConfirmCall>[];
    const about = { agentName: "Stand-in", model: "GPT Image 2", reason };
    assert.equal(kind, "use_tavren");
    // Laying `about` over `instead` changes nothing exactly when `instead` already holds those
    // values, so this compares three fields and lets others be.
    assert.deepEqual({ ...instead, ...about }, instead);
    // "Always" has removed the pick of the other agent, and the one card was enough.
    assert.deepEqual([at.picks, at.cards.length], [{}, 1]);
  });
}

test("who isn't signed in is offered to be replaced at once", async () => {
  await using at = await studio({ signedOut: true });
  // The agent isn't ready, so the offer comes before a job is built and no failed attempt is
  // needed first.
  assert.deepEqual((await at.read("generate_image", { prompt: "sea" })).data, { id: "job_1" });
  const [card] = at.cards;
  assert.equal(Object(card?.instead).reason, "not_connected");
});
