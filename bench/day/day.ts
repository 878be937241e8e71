/*
 * Plays rounds of a creator's work in one running studio and reports what grows from round to
 * round. `day` sets up the sites, accounts and models, starts the studio and calls `play` for each
 * round. `play` makes a project with a new film, runs the works of `worksIn` in an order drawn
 * from the seed and clears up. Then `heldBy` measures, and at the end `grown` turns all measures
 * into the printed lines. As the order varies, a work must leave the project open and the agent
 * free for whichever comes next.
 */
import "../../tests/public-web.ts"; // first: it starts this process again, with a home of its own
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { installAgent } from "../../tests/agent/installed.ts";
import { DreaminaStandIn } from "../../tests/dreamina/stand-in.ts";
import { hands, makeProject, toolHands } from "../../tests/hands.ts";
import { mediaFolder } from "../../tests/made-media.ts";
import { home, publish } from "../../tests/public-web.ts";
import { siteWithModels } from "../../tests/site/model-site.ts";
import { Studio } from "../../tests/studio.ts";
import {
  manifestUrl,
  openUploadSite,
  siteKey,
  site as uploadSite,
} from "../../tests/upload-site.ts";
import { grown, type Held, heldBy } from "./held-by.ts";
import { modelsIn } from "./models-in.ts";

const ROUNDS = Number(process.argv[2] ?? 8);
/**
 * Without a seed argument, one below 100,000 is taken from the clock. It is printed before the
 * first round, so that the same order of works can be played again.
 */
const SEED = Number(process.argv[3] ?? Date.now() % 100_000);
const SITE = "acme.example";
/**
 * The picture depends on `t` alone: 0 gives a blue of 100 and 5 gives one of 150.
 */
const PAGE = `<!doctype html><div id="stage" style="width: 320px; height: 180px"></div><script>
  window.frameAt = (t) => { stage.style.background = "rgb(0 0 " + Math.round(100 + t * 10) + ")" };
  window.__ready = true;</script>`;

type Media = Awaited<ReturnType<typeof mediaFolder>>;

/** What a creator and their agents do, with a film that no one has seen before. */
function worksIn(studio: Studio, media: Media, film: string, title: string) {
  const call = toolHands(studio);
  /** The same call finds its job again. */
  const made = async (name: string, args: object) => {
    // A call may come back while its job is still running, so it is repeated with the same
    // arguments until the status is another one. A failure that is told and not thrown goes back
    // to the caller.
    for (;;) {
      const told = await call(name, { ...args, waitSec: 50 });
      if (told.status !== "running") return told;
    }
  };
  const agent = hands(studio, ".agents");
  const write = async (...lines: string[]) => {
    await agent.type("message", lines.join("\n"));
    await agent.click("[value=send]");
  };
  const isFree = "document.querySelector('.agents [value=send]').checkVisibility()";

  return {
    async "an agent is stopped"() {
      // `wait` keeps the agent's turn open, so that there is something to stop.
      await write("say Working", "wait");
      await agent.shows(".agent:last-child", "Working");
      await agent.click("[value=stop]");
      await studio.until(isFree);
    },
    async "an agent's program crashes"() {
      await write("exit 1");
      await agent.shows(".fault:last-child", "exited");
      await studio.until(isFree);
      await write("say Back");
      await agent.shows(".agent:last-child", "Back");
      await studio.until(isFree);
    },
    async "a picture is made on the creator's own account"() {
      // The call is awaited after Allow is pressed, because it needs that permission itself;
      // awaiting it first would hang.
      const asked = call("generate_image", { prompt: title });
      await agent.press("Allow");
      await made("wait_jobs", { ids: [(await asked).jobId] });
    },
    async "an agent works while its project is closed"() {
      // This file is the signal between the bench and the agent. The agent writes its first note
      // and then waits for the file, which appears after another project has been opened. The
      // second note must thus reach a project that is closed.
      const left = media.path("left");
      const notes = (text: string) => `call set_texts {"items":[{"text":"${text}"}]}`;
      await write(notes("Boats."), `until ${left}`, notes("Gulls."), "say Done");
      await studio.until("document.querySelector('textarea[name=notes]').value === 'Boats.'");
      await makeProject(studio, `${title}, again`);
      writeFileSync(left, "");
      await studio.until(`tavrenDesktop.projects.list().then(async (all) => {
        const { id } = all.find(({ meta }) => JSON.parse(meta).title === "${title}");
        return (await tavrenDesktop.projects.read(id, "project")).includes("Gulls.");
      })`);
      await removeProject(studio);
      await hands(studio, "main").press(title);
      await agent.shows(".agent:last-child", "Done");
      // Later rounds use the same path, and a file left here would let the agent run on before its
      // project is closed.
      rmSync(left);
    },
    "footage is read": () => call("read_footage", { paths: [film], pictures: 4 }),
    "frames are searched": () => made("find_frames", { query: "red", path: film, sheet: false }),
    "people are cut out": () => made("cut_out", { path: film }),
    async "a cut-out is given up"() {
      // Sixty seconds of film are meant to keep the job running past the one second waited, so
      // that the second call has something to cancel.
      const long = ["-f", "lavfi", "-i", "testsrc2=s=320x180:r=25:d=60", "-preset", "ultrafast"];
      const path = await media.make("long.mp4", ...long);
      await call("cut_out", { path, waitSec: 1 });
      await call("cut_out", { path, cancel: true });
      rmSync(path);
    },
    "a voice is separated": () => made("separate_voice", { path: film }),
    "beats are found": () => call("detect_beats", { path: film }),
    "a film is slowed down": () => made("improve_video", { mode: "slow_motion", path: film }),
    "a graphic is drawn": () =>
      made("render_graphic", { html: PAGE, bake: true, startFrame: 0, durationFrames: 6 }),
    "a cut is watched": () => made("watch_cut", { motion: true, pictures: 4 }),
    "a site is seen": () => made("capture_page", { url: SITE, what: "screen" }),
    "a video is fetched": () => made("download_video", { url: `https://${SITE}/clip.mp4` }),
    async "a site is opened beside the project"() {
      const { type, click, shows } = hands(studio, ".browser-panel");
      await type("address", SITE);
      await click("[value=go]");
      await shows("[role=tab]", "Acme");
      await click("[value=close]");
    },
    async "an account comes and goes"() {
      // The first look only sends for what is known of the platform.
      await studio.until(`tavrenDesktop.connectors.connect("made_films").then(() => true)`);
      await studio.run(`tavrenDesktop.connectors.list().then(([{ accountId }]) =>
        tavrenDesktop.connectors.disconnect(accountId))`);
    },
    async "films are exported"() {
      const { type, press, shows } = hands(studio, ".export");
      const path = media.path("export.mp4");
      studio.choose(path);
      for (const drawnBy of ["page", "encoder", "windows"]) {
        const chosen = { format: "h264", size: "320x180", seconds: "1", drawnBy };
        for (const [field, value] of Object.entries(chosen)) await type(field, value);
        await press("Export a counting film");
        await shows("output", `${path} is there`);
        // All three ways write to one path and report the same text, so the output is emptied;
        // otherwise the next wait would be met by the old message.
        await studio.run("document.querySelector('.export output').textContent = ''");
      }
      rmSync(path);
    },
    async "the page is loaded again"() {
      // A timer puts the reload off, so that `run` can return before its page goes away.
      await studio.run("void setTimeout(() => location.reload())");
      await studio.until("document.querySelector('.agents [value=workbuddy]')");
      await hands(studio, "main").press(title);
      await studio.until("document.querySelector('.agents [value=workbuddy]')?.selected");
    },
    async "the page crashes"() {
      // The mark is lost with the old page, so the wait below can't be met by the page that is
      // about to crash.
      await studio.run("window.isOld = true");
      studio.crash();
      await studio.until("!window.isOld && document.querySelector('.agents [value=workbuddy]')");
      await hands(studio, "main").press(title);
      await studio.until("document.querySelector('.agents [value=workbuddy]')?.selected");
    },
  };
}

/**
 * Moves the open project to the trash and confirms the dialog. It returns once the body names no
 * project, so that the next step doesn't act on the one that is going.
 */
async function removeProject(studio: Studio) {
  await studio.run("document.querySelector('[value=trash]').click()");
  await studio.until("document.querySelector('dialog [value=yes]')");
  await studio.run("document.querySelector('dialog [value=yes]').click()");
  await studio.until("document.body.dataset.project === ''");
}

/** One project, from its first film to the trash. */
async function play(studio: Studio, media: Media, round: number, random: () => number) {
  const title = `Film ${round}`;
  // Title and pitch differ by round, with 401 Hz in the first, so what is kept about an earlier
  // film doesn't fit this one. The red half gives the search for `red` something to find.
  const film = await media.make(
    `${title}.mp4`,
    ...["-f", "lavfi", "-i", "testsrc2=s=320x180:r=10:d=1,drawbox=w=iw/2:h=ih:color=red:t=fill"],
    ...["-f", "lavfi", "-i", `sine=${400 + round}:d=1`, "-metadata", `title=${title}`],
  );
  await makeProject(studio, title);
  await studio.until("document.querySelector('.agents [value=workbuddy]')");
  await hands(studio, ".agents").type("agent", "workbuddy");
  const call = toolHands(studio);
  const [{ assetId }] = (await call("import_media", { paths: [film] })).media;
  await call("add_clips", { clips: [{ assetId, role: "primary", startFrame: 0 }] });
  const works = Object.entries(worksIn(studio, media, film, title));
  while (works.length > 0) {
    // Takes a random work out of the list, so each runs once a round. With 4 left and a draw of
    // 0.6, the floor of 2.4 picks index 2.
    const [[name, work] = []] = works.splice(Math.floor(random() * works.length), 1);
    const told = await work?.();
    if (typeof told === "string") throw new Error(`${name}: ${told}`);
  }
  await removeProject(studio);
  rmSync(film);
  rmSync(join(home, "data"), { recursive: true, force: true }); // the trash
}

async function day() {
  let state = SEED;
  // The same seed gives the same sequence. The values go from 0 up to but not including 1, which
  // keeps an index made from them within its list.
  const random = () => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return state / 2 ** 31;
  };
  const temp = join(home, "tmp");
  mkdirSync(temp);
  await using media = await mediaFolder();
  await using site = await siteWithModels(await modelsIn(media));
  const moving = ["-f", "lavfi", "-i", "testsrc=s=180x320:d=2", "-f", "lavfi", "-i", "sine=d=2"];
  const clip = readFileSync(await media.make("clip.mp4", ...moving));
  publish(SITE, ({ url }, response) => {
    const isClip = url === "/clip.mp4";
    response.setHeader("content-type", isClip ? "video/mp4" : "text/html");
    response.end(isClip ? clip : "<title>Acme</title>Things");
  });
  openUploadSite();
  uploadSite.signsInByPhone = true;
  const accounts = { TAVREN_ADAPTERS_URL: manifestUrl, TAVREN_UI_PACK_KEY: siteKey };
  const service = new DreaminaStandIn(home);
  service.signIn({ id: "7", credits: 1_000_000 });
  const releases = join(home, "releases.json");
  const cn = new DreaminaStandIn(home, "cn").offer(site.site);
  writeFileSync(releases, JSON.stringify({ global: service.offer(site.site), cn }));
  const env = {
    ...site.env,
    ...accounts,
    ...installAgent({}),
    TAVREN_DREAMINA_RELEASES: releases,
    MALLOC_ARENA_MAX: "2", // as by ./start
    TMPDIR: temp,
  };
  await using studio = new Studio(home, env);
  await studio.until("document.querySelector('.account [value=connect]')");
  await hands(studio, ".account").click("[value=connect]");
  await hands(studio, ".account").shows("output", "Connected");

  console.log(`${ROUNDS} rounds by the seed ${SEED}`);
  const rounds: Held[] = [];
  for (let round = 1; round <= ROUNDS; round++) {
    const begun = performance.now();
    await play(studio, media, round, random);
    // Measured after the project and its data are gone, so that what a round leaves behind shows
    // and not what it was working on.
    rounds.push(await heldBy(studio, { home, temp }));
    console.log(`round ${round}: ${((performance.now() - begun) / 1000).toFixed(0)} s`);
  }
  for (const line of grown(rounds)) console.log(line);
}

await day().catch((error) => {
  console.error(error);
  process.exitCode = 1;
});
// Called without a code, `process.exit` takes `process.exitCode`, so a failure caught above still
// ends with 1.
process.exit(); // its sites would stay
