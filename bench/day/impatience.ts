import "../../tests/public-web.ts"; // first: it starts this process again, with a home of its own
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { installAgent } from "../../tests/agent/installed.ts";
import { DreaminaStandIn } from "../../tests/dreamina/stand-in.ts";
import { hands, makeProject } from "../../tests/hands.ts";
import { mediaFolder } from "../../tests/made-media.ts";
import { home, publish } from "../../tests/public-web.ts";
import { siteWithModels } from "../../tests/site/model-site.ts";
import { Studio } from "../../tests/studio.ts";
import { modelsIn } from "./models-in.ts";

const STEPS = Number(process.argv[2] ?? 6);
/**
 * Printed at the start, so that a run can be given the same seed as second argument. The wishes
 * and the steps draw from one sequence, so which of them gets which number still depends on
 * timing.
 */
const SEED = Number(process.argv[3] ?? Date.now() % 100_000);
const CREDITS = 1_000_000;
const PICTURE_CREDITS = 4;
const TITLE = "Harbour";
const SITE = "acme.example";

// biome-ignore lint/suspicious/noExplicitAny: what tools answer is only looked at here
type Answer = Record<string, any>;
type Wish = [tool: string, args: object];

/** A studio that is opened again and again, with an agent that calls its tools in parallel. */
class Opened {
  studio: Studio;
  /**
   * Filled by meetAgent. Until then call has no address to send to.
   */
  #server = { url: "", headers: {} };

  constructor(env: NodeJS.ProcessEnv) {
    this.studio = new Studio(home, env);
  }

  /**
   * Waits for the project's id on the body, because meetAgent reads it from there for its session.
   */
  async show() {
    await hands(this.studio, "main").press(TITLE);
    await this.studio.until("document.body.dataset.project");
  }

  /** Has an agent come, and its way to the tools. */
  async meetAgent() {
    // The listener is set before the prompt is sent, so the message that names the tool servers
    // can't slip by. The promise settles with the first text that contains them.
    const opened = String(
      await this.studio.run(`(async () => {
        const { agents } = tavrenDesktop;
        await agents.setConfirmations({ spendCredits: "allow" });
        const about = { agentId: "workbuddy", projectId: document.body.dataset.project, mode: "edit" };
        const { sessionId } = await agents.createSession(about);
        const told = new Promise((resolve) => agents.onEvent(({ type, text }) => {
          if (type === "message_delta" && text.includes("mcpServers")) resolve(text);
        }));
        await agents.prompt(sessionId, "opened\\nwait");
        return told;
      })()`),
    );
    // The message may have words before its JSON, so reading starts at the first brace. Headers
    // come as a list of names and values, and fetch gets them as a plain object.
    const [{ url, headers }] = JSON.parse(opened.slice(opened.indexOf("{"))).mcpServers;
    const pairs = headers.map(({ name, value }: Answer) => [name, value]);
    this.#server = { url, headers: Object.fromEntries(pairs) };
  }

  /**
   * Rejects when the connection breaks, when the signal fires and when the tool itself reports an
   * error. Otherwise the tool's answer is JSON inside the first text of the result.
   */
  async call(name: string, args: object = {}, signal?: AbortSignal): Promise<Answer> {
    const params = { name, arguments: args };
    const { url, headers } = this.#server;
    const body = JSON.stringify({ jsonrpc: "2.0", id: 1, method: "tools/call", params });
    const response = await fetch(url, { method: "POST", headers, body, signal: signal ?? null });
    const { result } = (await response.json()) as Answer;
    if (result.isError) throw new Error(result.content[0].text);
    return JSON.parse(result.content[0].text);
  }
}

async function play() {
  let state = SEED;
  const random = () => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return state / 2 ** 31;
  };
  // Disposed of in reverse order: the site, which is given models out of the media folder, goes
  // before the folder does.
  await using media = await mediaFolder();
  await using site = await siteWithModels(await modelsIn(media));
  publish(SITE, (_request, response) => {
    response.setHeader("content-type", "text/html").end("<title>Acme</title>Things");
  });
  const service = new DreaminaStandIn(home);
  service.signIn({ id: "7", credits: CREDITS });
  service.pace({ makingMs: 3000 });
  const releases = join(home, "releases.json");
  const cn = new DreaminaStandIn(home, "cn").offer(site.site);
  writeFileSync(releases, JSON.stringify({ global: service.offer(site.site), cn }));
  const temp = join(home, "tmp");
  mkdirSync(temp);
  const own = { TAVREN_DREAMINA_RELEASES: releases, TMPDIR: temp };
  // The later entries win, so the releases and the temporary folder set here hold against whatever
  // the other two bring.
  const env = { ...site.env, ...installAgent({}), ...own };

  // Replaced at each reopening. Closures must read it afresh and not keep a studio of their own.
  let at = new Opened(env);
  await makeProject(at.studio, TITLE);
  await at.meetAgent();
  await at.studio.run("tavrenDesktop.dreamina.connect('global')");
  await at.studio.until(
    "tavrenDesktop.dreamina.state().then(({ status }) => status === 'connected')",
  );
  const make = (name: string, seconds: number) =>
    media.make(
      name,
      ...["-f", "lavfi", "-i", `testsrc2=s=320x180:r=10:d=${seconds}`],
      ...["-f", "lavfi", "-i", `sine=d=${seconds}`],
    );
  const [long, short, other] = [
    await make("a.mp4", 30),
    await make("b.mp4", 6),
    await make("c.mp4", 2),
  ];
  const { media: films } = await at.call("import_media", { paths: [long, short] });
  const clips = films.map(({ assetId }: Answer) => ({ assetId, role: "primary" }));
  clips[1].startFrame = 900;
  const [first, second] = (await at.call("add_clips", { clips })).data.clipIds;

  const wishes: Wish[] = [
    ["cut_out", { path: long }],
    ["separate_voice", { clipId: first, place: true }],
    ["improve_video", { mode: "slow_motion", clipId: second, swap: true }],
    ["import_media", { paths: [other] }],
    ["capture_page", { url: SITE, what: "screen" }],
    ["generate_image", { prompt: "A gull", place: { role: "broll", startFrame: 60 } }],
  ];
  /** Settles while the studio is open. */
  let open = Promise.resolve();
  // Set after the last step. From then on new calls get no time limit, and their failures are
  // printed instead of being passed over.
  let isCalm = false;

  /** Asks until it is there, and loses patience at times. */
  async function comeTrue([name, args]: Wish) {
    // Every failure counts as still running, be it lost patience, a dead studio or an error of the
    // tool, so the wish is asked again. It is done at the first answer whose status is neither
    // running nor a model's download, which includes answers without a status.
    for (;;) {
      await open;
      // About four in ten calls are given up early. A first draw of 0.7 and a second of 0.5 make a
      // limit of 1500 ms.
      const patience =
        isCalm || random() < 0.6 ? undefined : AbortSignal.timeout(Math.floor(random() * 3000));
      const told = await at.call(name, args, patience).catch((error) => {
        if (isCalm) console.log(`${name}: ${error.message}`);
        return { status: "running" };
      });
      if (told.status !== "running" && told.status !== "model_downloading") return;
      await wait(200 + random() * 500);
    }
  }

  // A new process needs a new meeting with the agent, as the address and headers of the old one
  // belonged to the old process.
  async function openAgain() {
    at = new Opened(env);
    await at.show();
    await at.meetAgent();
  }

  const disturb = {
    async "is killed"() {
      at.studio.process.kill("SIGKILL");
      await at.studio.ended;
      await openAgain();
    },
    async "is quit"() {
      at.studio.process.kill("SIGTERM");
      await wait(300);
      at.studio.process.kill("SIGTERM"); // nobody answers its question
      await at.studio.ended;
      await openAgain();
    },
    async "loses its page"() {
      // The mark lives in the old page's window, so its absence shows that a fresh page has taken
      // over. The process stays, and with it the way to the tools, so no agent is met again.
      await at.studio.run("window.isOld = true");
      at.studio.crash();
      await at.studio.until("!window.isOld && document.body");
      await at.show();
    },
  };

  console.log(`${STEPS} steps by the seed ${SEED}`);
  const all = Promise.all(wishes.map(comeTrue));
  for (let step = 0; step < STEPS; step++) {
    await wait(300 + random() * 4000);
    const kinds = Object.entries(disturb);
    // With three kinds, a draw of 0.5 gives index 1, "is quit". The fallbacks are there for the
    // type checker.
    const [how, happen] = kinds[Math.floor(random() * kinds.length)] ?? kinds[0] ?? [];
    console.log(`the studio ${how}`);
    // The gate closes before the disturbance starts and opens once the studio is back. Calls
    // already on their way are not held, and meet the disturbance.
    const opened = Promise.withResolvers<void>();
    open = opened.promise;
    await happen?.();
    opened.resolve();
  }
  // Must come before waiting for the wishes, or they would go on losing patience at random.
  isCalm = true;
  await all;
  await Promise.all(wishes.map(comeTrue)); // whoever asks once more gets the same

  const { data } = await at.call("get_state");
  const count = data.tracks.flatMap((track: Answer) => track.clips).length;
  const labels = data.assets.map(({ label }: Answer) => label).sort();
  console.log(`9 media: ${labels.length === 9} (${labels.join(", ")})`);
  console.log(`4 clips: ${count === 4} (${count})`);
  // A picture generated once costs 4 credits, so a repeated request that was paid again would show
  // as 8. These checks print true or false and leave the exit code alone.
  const spent = CREDITS - service.credits;
  console.log(`paid once: ${spent === PICTURE_CREDITS} (${spent} credits)`);
  await at.studio[Symbol.asyncDispose]();
}

await play().catch((error) => {
  console.error(error);
  process.exitCode = 1;
});
process.exit(); // its sites would stay
