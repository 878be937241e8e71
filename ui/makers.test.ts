/*
 * Drives a whole studio, with installed agents and a site started by the test, through the making
 * of pictures and video. The first test changes who makes pictures and checks who did the work:
 * the site's list of generations shows what it made, and the project's folder shows what an agent
 * drew. The second test watches the temporary folder where cuts of a clip's source lie, before and
 * after a job and after the studio is killed. Both read their results from the page, the site's
 * records and the disk, and their steps build on each other, so the order matters.
 */
import assert from "node:assert/strict";
import { readdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { installAgent } from "../tests/agent/installed.ts";
import { hands, makeProject, OPEN_CARD, toolHands } from "../tests/hands.ts";
import { countingFilm, mediaFolder } from "../tests/made-media.ts";
import { home } from "../tests/own-home.ts";
import { until } from "../tests/processes.ts";
import { startSite } from "../tests/site/site.ts";
import { Studio } from "../tests/studio.ts";

test("a creator has pictures made by whom they pick, with an agent and without", async () => {
  await using site = await startSite();
  const { TAVREN_WORKBUDDY_PATH: program, ...installed } = installAgent({});
  // Both agents run the same program, so only their ids and names tell them apart in the panel.
  const agents = { TAVREN_WORKBUDDY_PATH: program, TAVREN_ANTIGRAVITY_PATH: program };
  const env = { ...installed, ...agents, TAVREN_SITE_URL: site.origin };
  await using studio = new Studio(home, env);
  const { type, click, press, shows } = hands(studio, ".makers");
  const make = async (prompt: string) => {
    await type("prompt", prompt);
    await click("[value=make]");
  };
  await studio.until("document.querySelector('.makers [value=seedream]')");
  // Now that all agents are known, nothing but the page's own start makes it look who there is.
  await studio.run("document.body.isLeft = true; void setTimeout(() => location.reload())");
  await studio.until("!document.body.isLeft && document.querySelector('.makers [value=seedream]')");
  await makeProject(studio, "Harbour");
  const { "GET /api/models": models } = site.routes;
  // The panel replaces its options when it redraws, so this mark is gone as soon as a fresh list
  // is in place.
  await studio.run("document.querySelector('.makers option').isOld = true");
  // With this second of delay, the look that the answered approval sets off is still under way
  // when the creator picks another maker. The pick must survive the redraw that follows.
  site.routes["GET /api/models"] = async (...asked) => {
    await wait(1000);
    return models?.(...asked) ?? new Response();
  };
  await make("sea");
  await shows(".card", "(4 credits)");
  await press("Allow");
  await shows("output", "among the project's media");
  assert.equal(site.generations[0]?.args.prompt, "sea");

  await studio.until("document.querySelector('.makers [value=\"agent:antigravity\"]')");
  await type("image", "agent:antigravity"); // while the panel looks again who there is
  await studio.until("!document.querySelector('.makers option').isOld");
  const picked = await studio.run("document.querySelector('.makers [name=image]').value");
  assert.equal(picked, "agent:antigravity");
  await make("sky");
  await shows(".card", "Antigravity (Nano Banana) is not connected (4 credits)");
  await press("Reject");
  await shows("output", "did not allow");

  const conversation = hands(studio, ".agents");
  await conversation.type("agent", "antigravity");
  await press("Sign in");
  await studio.until("!document.querySelector('.agents .setup').textContent");
  // The agent gets this prompt as its orders: ffmpeg draws one frame of 90x160, then import_media
  // hands the file over.
  const draw = "shell ffmpeg -v error -f lavfi -i color=teal:s=90x160 -frames:v 1 lighthouse.png";
  await make(`${draw} | call import_media {"paths":["lighthouse.png"]}`);
  await shows("output", "among the project's media");
  const made = join(home, "Videos", "Tavren", "Harbour", "generated");
  assert.deepEqual(await readdir(made), ["lighthouse.png"]);

  await conversation.type("agent", "workbuddy");
  // The picked agent ends with code 3 here. The failure must be told, and the site must not step
  // in: its count stays at the one picture of the sea.
  await conversation.type("message", 'call generate_image {"prompt":"say no ink | exit 3"}');
  await conversation.click("[value=send]");
  await conversation.shows(".fault", "Antigravity made no image: ");
  assert.equal(site.generations.length, 1);
  await studio.until("document.querySelector('.agents [value=send]').checkVisibility()");
  await conversation.type("message", 'call generate_image {"prompt":"ink"}');
  await conversation.click("[value=send]");
  await press("Always allow");
  // The empty value is the first option, Tavren: allowing the site for good also takes back the
  // pick of the agent.
  await studio.until("document.querySelector('.makers [name=image]').value === ''");

  // The same picture goes in as a plain clip and as narration. It has no file here, so playing and
  // exporting must both name it and say how to get it.
  const clips = [{ assetId: "made_job_1" }, { assetId: "made_job_1", role: "narration" }];
  await toolHands(studio)("add_clips", { clips });
  await hands(studio, ".clips").click("[value=play]");
  const told = "“sea” is only at the site: have an agent save it";
  await hands(studio, ".clips").shows("output", told);
  studio.choose(join(home, "Harbour.mp4"));
  await press("Export the project");
  await hands(studio, ".export").shows("output", told);
});

test("an agent has the seconds changed that a clip plays, and a killed studio leaves no cut", async () => {
  await using site = await startSite();
  await using media = await mediaFolder();
  const path = await media.make("talk.mp4", ...countingFilm(8));
  const env = { ...installAgent({}), TAVREN_SITE_URL: site.origin };
  // Null means that the folder itself is gone. An empty folder would give an empty list and fail
  // the checks below.
  const cuts = () => readdir(join(tmpdir(), "tavren-video-sources")).catch(() => null);
  const video = { task: "edit", modelId: "happywan", prompt: "snow" };
  // The block ends the first studio before the second one starts in the same home.
  {
    await using studio = new Studio(home, env);
    const { type, click, press, shows } = hands(studio, ".agents");
    const call = toolHands(studio);
    await makeProject(studio, "Quay");
    await studio.run("fetch('/auth/sign-in').then((answer) => answer.text())");
    await studio.until("document.querySelector('.agents [value=workbuddy]')");
    await type("agent", "workbuddy");
    const [{ assetId }] = (await call("import_media", { paths: [path] })).media;
    // The clip plays 2 s to 5 s of the film, so three seconds are what the edit is about.
    const clip = { assetId, role: "broll", startFrame: 0, source: [2, 5] };
    const [clipId] = (await call("add_clips", { clips: [clip] })).data.clipIds;

    const ask = async () => {
      const args = { ...video, video: { clipId } };
      await type("message", `call generate_video ${JSON.stringify(args)}`);
      await click("[value=send]");
    };
    await ask();
    await shows(OPEN_CARD, "(30 credits)");
    // While the question is open, nothing of the film may have reached the site.
    assert.equal(site.files.size, 0);
    await press("Allow");
    await shows(".agent:last-child", "job_1");
    const { jobs } = (await call("wait_jobs", { ids: ["job_1"] })).data;
    assert.equal(jobs[0].assets[0].label, "snow");
    const state = (await call("get_state")).data;
    assert.match(JSON.stringify(state.assets ?? state), /made_job_1/);
    await until(async () => (await cuts()) === null);

    await ask();
    await shows(OPEN_CARD, "(30 credits)");
    // The cut is on disk before the creator answers, so a kill at this moment would leave it
    // behind.
    assert.equal((await cuts())?.length, 1);
    // A process can't catch SIGKILL, so this studio has no chance to tidy up. The next one has to
    // do it when it starts.
    studio.process.kill("SIGKILL");
    await studio.ended;
  }
  await using _studio = new Studio(home, env);
  await until(async () => (await cuts()) === null);
});
