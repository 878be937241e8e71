/*
 * Tests how agents have media made on a creator's connected account, from the request for credits
 * to the files in the project. studioWithAccount() joins a simulated account, a real job runner
 * and temporary folders; ask() makes one tool call and gives back its card, offer or answer, and
 * row() waits until the job behind it has settled. The tests steer the account through its
 * credits, pace and odd answers, and then check what was charged and what the agent is told. Calls
 * within one studio share their failure marks and flights, so the order of calls in a test
 * matters.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { appendFileSync, existsSync, renameSync } from "node:fs";
import { copyFile, mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import test from "node:test";
import { dreaminaAccount } from "../../../tests/dreamina/account.ts";
import { until } from "../../../tests/processes.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { LocalJobRunner, type NotedJob } from "../../kits/media/local-job-runner.ts";
import { scratchFolder } from "../../platform/files/scratch-folder.ts";
import type { ConnectedFlights } from "../connected-account-job.ts";
import type { GenerationNeeds } from "../generation-needs.ts";
import type { FailureMarks } from "../tavren-offer.ts";
import { dreaminaGeneration } from "./dreamina-generation.ts";
import { dreaminaGenerator } from "./generator.ts";

/**
 * One loose shape for the different answers, so that a test can read the field it expects without
 * narrowing first. A refusal carries error and fix, a started job carries status and next.
 */
type Receipt = {
  ok: boolean;
  error?: string;
  fix?: string;
  jobId: string;
  status?: string;
  next?: string;
};
const PICKS = { generate_image: "seedream-4", generate_speech: "speaker", generate_audio: "band" };
const KINDS = {
  generate_image: "image",
  generate_speech: "speech",
  generate_audio: "music",
} as const;

/** A creator who is signed in, and a project into which agents have media made. */
async function studioWithAccount() {
  const account = await dreaminaAccount();
  account.global.signIn();
  const { service } = account.open();
  await service.connect("global");
  const project = join(account.folder, "project");
  const scratch = join(account.folder, "scratch");
  await mkdir(project);
  // Replaced by quitAndStart(). The getter in needs reads the variable anew, so later calls meet
  // the new runner.
  let jobs = new LocalJobRunner();
  const spending = { now: "ask" as "ask" | "allow" };
  const needs = {
    get jobs() {
      return jobs;
    },
    projectFolder: async () => project,
    scratch: (kit, name) => scratchFolder(`tavren-${kit}`, name, scratch),
    models: () => ({}),
    forget: () => {},
    editors: { ask: async () => null },
    async bringIn(_ctx, paths) {
      return Promise.all(
        paths.map(async (path, index) => {
          // The number of files already there and the index keep names apart within a batch and
          // across batches: with only ref.png in the project, the first file becomes
          // "10-made.png".
          const name = `${(await readdir(project)).length}${index}-${basename(path)}`;
          await copyFile(path, join(project, name));
          const ask = [
            "-v",
            "error",
            "-show_entries",
            "stream=width,height",
            "-of",
            "csv=p=0",
            path,
          ];
          // ffprobe prints "240,240" for a picture. For sound it prints no size, height is then
          // undefined, and the returned entry leaves both out.
          const [width, height] = execFileSync("ffprobe", ask, { encoding: "utf8" })
            .split(",")
            .map(Number);
          return { path, inProject: name, assetId: name, ...(height && { width, height }) };
        }),
      );
    },
    dreamina: {
      ...service,
      ...dreaminaGenerator(service.run, { intervalMs: 50 }),
      canvas: service.canvasFor,
      // Looked up at the time of the call, so a test can switch between "ask" and "allow" midway.
      spending: async () => spending.now,
    },
  } as Partial<GenerationNeeds> as GenerationNeeds;
  // Both maps outlive a single call: failures turn later calls into offers, and flights let equal
  // calls meet in the same preparation.
  const failures: FailureMarks = new Map();
  const flights: ConnectedFlights = new Map();

  /** What the call comes to at once. */
  async function ask(
    tool: keyof typeof PICKS,
    args: object,
    { signal, ...more }: Partial<ToolContext> & { signal?: AbortSignal } = {},
  ) {
    const ctx: ToolContext = {
      sessionId: "s1",
      projectId: "p1",
      mode: "edit",
      workspace: project,
      ...more,
    };
    const call = {
      tool,
      what: KINDS[tool],
      pick: PICKS[tool],
      args: args as Record<string, unknown>,
      ctx,
      signal,
    };
    const found = await dreaminaGeneration({ ...needs, failures, flights }, call);
    assert.ok(found);
    // A call comes to one of three things: a card that asks for credits, an offer of something
    // else, or an answer. Where there is no answer, an empty object stands in, so its fields read
    // as undefined.
    const card = "approve" in found ? found.approve : undefined;
    const offer = "offer" in found ? found.offer : undefined;
    return { card, offer, answer: ("answer" in found ? found.answer : {}) as Receipt };
  }
  const row = async (id: string) => {
    const ctx = { sessionId: "s1", projectId: "p1", mode: "edit" } as const;
    const source = jobs.source();
    // Waits for the job to end before reading it, so tests need no sleeping of their own. The
    // signal is one that nobody aborts.
    await source.settled(id, ctx, new AbortController().signal);
    return source.read(id, ctx);
  };
  async function quitAndStart() {
    // Taken before cancelAll(), so the notes show the jobs as they stood while running. The trip
    // through JSON leaves only what can be written down, as a restart would.
    const left: NotedJob[] = JSON.parse(JSON.stringify(jobs.noted()));
    await jobs.cancelAll();
    const earlier = new Map(left.map((job) => [job.id, job]));
    jobs = new LocalJobRunner(undefined, { earlier });
  }
  // `jobs` is the runner from the start. After quitAndStart() it is the old one, while ask(),
  // row() and the disposal use the current one.
  const known = { service, project, scratch, jobs, spending, failures, flights };
  async function end() {
    await jobs.cancelAll(); // they would make their folders anew
    await account[Symbol.asyncDispose]();
  }
  return { ...account, ...known, ask, row, quitAndStart, [Symbol.asyncDispose]: end };
}

test("a picture is made once the creator allows its credits", async () => {
  const studio = await studioWithAccount();
  await using _ = studio;
  const { global, project, scratch } = studio;
  await writeFile(join(project, "ref.png"), "one");
  const args = { prompt: "a {{cat}}", size: "1:1", referenceImages: ["ref.png"] };

  const refused = await studio.ask("generate_image", args);
  assert.partialDeepStrictEqual(refused.card, {
    region: "global",
    what: "image",
    model: "Seedream 4",
    credits: 4,
  });
  // An equal call from the same session and one from another both get a card of their own for the
  // 4 credits, although the canvas was prepared once.
  const [again, elsewhere] = await Promise.all([
    studio.ask("generate_image", args),
    studio.ask("generate_image", args, { sessionId: "s2" }),
  ]);
  assert.deepEqual([again.card?.credits, elsewhere.card?.credits], [4, 4]);
  // Counts the "node create" commands in the account's log, which shows how often a request was
  // prepared on the canvas.
  const saved = () => studio.log.filter((line) => line.startsWith("node create")).length;
  assert.equal(saved(), 1); // all wait for the same
  // The creator's no on one card also holds for the equal card of the same session: proceeding
  // with that one afterwards gives the refusal, and the 100 credits stay.
  refused.card?.declined();
  const told = (await again.card?.proceed())?.answer;
  assert.equal((told as Receipt).fix, "The creator did not allow the 4 Dreamina credits.");
  assert.equal(global.credits, 100);

  const { card } = await studio.ask("generate_image", args);
  // The refusal ended the first preparation, so asking again prepares a second one.
  assert.equal(saved(), 2);
  const other = await studio.ask("generate_image", args, { sessionId: "s2" });
  const running = (await card?.proceed())?.answer as Receipt;
  assert.equal(running.status, "running");
  other.card?.declined(); // too late
  // The same arguments in reverse order must be recognised as the same call: no new card, and the
  // id of the running job.
  const reordered = Object.fromEntries(Object.entries(args).reverse());
  const meanwhile = await studio.ask("generate_image", reordered); // is not asked for again
  assert.deepEqual([meanwhile.card, meanwhile.answer.jobId], [undefined, running.jobId]);
  const made = await studio.row(running.jobId);
  assert.partialDeepStrictEqual(made, {
    status: "succeeded",
    maker: "dreamina",
    media: [{ path: join(project, "10-made.png"), width: 240, height: 240 }],
  });
  // Paid once: 100 credits less 4, in spite of the second session's card and the repeated call.
  assert.equal(global.credits, 96);
  assert.deepEqual(await readdir(scratch), []);

  // Makes the preparation of another picture fail. The finished picture must still be handed out
  // for its own arguments, with its old job id and no new card.
  global.oddly({ "node create": { exitCode: 3, error: { message: "too busy" } } });
  await studio.ask("generate_image", { prompt: "a dog" }); // comes to nothing
  global.oddly({});
  const same = await studio.ask("generate_image", args);
  assert.partialDeepStrictEqual(same.answer, { status: "done", jobId: running.jobId });
  // The dog's failure would otherwise bring an offer instead of a card.
  studio.failures.clear();
  // Same path, other content: the finished job no longer answers this call, and the creator is
  // asked for credits again.
  await writeFile(join(project, "ref.png"), "another one");
  const changed = await studio.ask("generate_image", args);
  assert.equal(changed.card?.credits, 4);
  changed.card?.declined();
  // Declining is finished off in the background, so this waits until no flight is left before the
  // folders go away.
  await until(() => studio.flights.size === 0);
});

/**
 * Each case changes the reference in its own way and expects its own explanation. The patterns go
 * by file name, since the name is what the agent can act on.
 */
const changes: [what: string, change: (file: string) => void, told: RegExp][] = [
  ["changes", (file) => appendFileSync(file, "and more"), /^ref\.png changed .*: try again\. /],
  ["gets another name", (file) => renameSync(file, `${file}.old`), /^ref\.png went away .*\. /],
];
for (const [what, change, told] of changes) {
  test(`a film that ${what} while the account gets it is neither paid for nor held against the account`, async () => {
    const studio = await studioWithAccount();
    await using _ = studio;
    studio.spending.now = "allow";
    const ref = join(studio.project, "ref.png");
    await writeFile(ref, "one");
    await writeFile(join(studio.project, "first.png"), "another");
    const { log } = studio;
    // Hooks into the log to change the file at the moment an upload is noted, which is after the
    // call has begun and before anything is paid. The existsSync() check matters for the rename: a
    // later upload finds the file gone and must not rename it again.
    log.push = (line) => {
      if (line.startsWith("resource upload") && existsSync(ref)) change(ref);
      return Array.prototype.push.call(log, line);
    };
    // With two references, uploads go on around the change, and the complaint must still name
    // ref.png and not first.png.
    const args = { prompt: "a cat", referenceImages: ["first.png", "ref.png"] };
    const { answer } = await studio.ask("generate_image", args);
    assert.equal(answer.error, "reference_changed");
    assert.match(answer.fix ?? "", told);
    assert.match(answer.fix ?? "", /Nothing was charged\.$/);
    assert.equal(studio.global.credits, 100);
    // The file was at fault and not the account, so no mark may turn the next call into an offer.
    assert.equal(studio.failures.size, 0);
  });
}

test("what comes in another shape, or not at all, has the product offered instead", async () => {
  const studio = await studioWithAccount();
  await using _ = studio;
  const { global, spending, failures, jobs } = studio;
  spending.now = "allow";
  const args = { prompt: "a cat", size: "1:1" };
  // The account now makes 180×320, which is 9:16, whatever was asked for. The job must fail for a
  // 1:1 request rather than pass the wrong shape on.
  global.pace({ shape: "9:16" });
  const { answer } = await studio.ask("generate_image", args);
  const { error } = (await studio.row(answer.jobId)) as { error?: string };
  assert.match(
    error ?? "",
    /^Dreamina \(Seedream 4\) made the image in 9:16 \(180×320\), not the 1:1 .* instead\. Tavren charged nothing\.$/,
  );
  // The mismatch is remembered, so repeating the call brings an offer in place of another paid
  // attempt.
  const { offer } = await studio.ask("generate_image", args);
  assert.partialDeepStrictEqual(offer, {
    reason: "mismatch",
    asked: "1:1",
    made: "9:16",
    agentName: "Dreamina",
  });
  // The creator's no to the offer clears the mark, and the account gets its next chance.
  offer?.answered(false);
  assert.equal(failures.size, 0);

  // Ten minutes of making keep the job running until it is cancelled. A cancelled job must not
  // count as a failure of the account.
  global.pace({ makingMs: 600_000 });
  const stopped = await studio.ask("generate_image", { ...args, prompt: "a dog" });
  await jobs.cancelAll();
  assert.equal((await studio.row(stopped.answer.jobId)).status, "cancelled");
  assert.equal(failures.size, 0);

  spending.now = "ask";
  // Leaves a card open before the failure below, for the check near the end of this test.
  await studio.ask("generate_image", { prompt: "a fox" });
  spending.now = "allow";
  // Fails at "node run", where the start itself is in doubt. That is why the message allows for
  // the image having been started after all.
  global.oddly({ "node run": { exitCode: 3, error: { message: "too busy." } } });
  const failed = await studio.ask("generate_image", { ...args, prompt: "a cow" });
  assert.match(
    failed.answer.fix ?? "",
    /^Dreamina could not start the image: too busy\. If it did start, .* Call generate_image/,
  );
  // Another prompt and no size: the failure mark holds for pictures in general, not just for the
  // arguments that failed.
  const sameKind = await studio.ask("generate_image", { prompt: "a hen" });
  assert.equal(sameKind.offer?.reason, "failed");
  // This call joins the preparation begun under "ask". It keeps its card even though spending is
  // now allowed and a failure is noted.
  const waiting = await studio.ask("generate_image", { prompt: "a fox" });
  assert.equal(waiting.card?.credits, 4); // the creator still has its card
  waiting.card?.declined();

  // Signs out behind the service's back, while the connection still holds "connected". The call
  // has to discover it and say so in its offer.
  global.signIn(null); // outside the studio
  const signedOut = await studio.ask("generate_speech", { text: "Hello", voiceId: 3 });
  assert.equal(signedOut.offer?.reason, "not_connected");
});

test("Stop before credits are spent means that none are, also where they are always allowed", async () => {
  const studio = await studioWithAccount();
  await using _ = studio;
  studio.spending.now = "allow";
  const stop = new AbortController();
  const args = { prompt: "a cat" };
  // Not awaited, so that the abort comes while the call is still preparing and no credits have
  // been spent.
  const stopped = studio.ask("generate_image", args, { signal: stop.signal });
  stop.abort();
  assert.match((await stopped).answer.fix ?? "", /before any credits were spent/);
  assert.equal(studio.global.credits, 100);
  // A stopped call leaves nothing behind that blocks the same arguments: the next one starts its
  // job.
  assert.equal((await studio.ask("generate_image", args)).answer.status, "running");
});

test("an agent that gave up its call and called again has the creator's yes", async () => {
  const studio = await studioWithAccount();
  await using _ = studio;
  const left = new AbortController();
  const { signal } = new AbortController();
  const args = { prompt: "a cat" };
  // Two equal calls run side by side, each with its own signal. Aborting the first must not take
  // the shared preparation away from the second.
  const calls = [left.signal, signal].map((one) =>
    studio.ask("generate_image", args, { signal: one }),
  );
  left.abort();
  const [first, second] = await Promise.all(calls);
  // The card is declined because its call has gone, not because the creator said no, so the second
  // card can still proceed.
  first?.card?.declined(); // nobody is shown the card of a call that has gone
  const made = (await second?.card?.proceed())?.answer as Receipt;
  assert.equal(made.status, "running");
});

test("what the account has made and charged is never lost for what fails beside it", async () => {
  const studio = await studioWithAccount();
  await using _ = studio;
  const { global, project, spending } = studio;
  spending.now = "allow";
  // Waits for the job to settle and gives its error as text. A job without an error gives
  // "undefined", which none of the patterns match.
  const failure = async ({ answer }: { answer: Receipt }) =>
    String((await studio.row(answer.jobId)).error);
  global.signIn({ id: "7", credits: 9 });
  const lines = [{ text: "One" }, { text: "Two" }, { text: "Three" }];
  const spoken = await failure(await studio.ask("generate_speech", { lines, voiceId: 3 }));
  assert.match(spoken, /not enough credits\..* made again: line 0 \(.+\), line 1 \(.+\)\.$/);
  // The two finished lines were brought into the project although the job as a whole failed.
  assert.equal((await readdir(project)).length, 2);

  global.signIn({ id: "7", credits: 90 });
  lines.splice(1, 1, { text: "forbidden" });
  const others = await studio.ask("generate_speech", { lines, voiceId: 3 }, { sessionId: "s3" });
  assert.match(
    await failure(others),
    /not allowed\. Call generate_speech again with only line 1: .* line 0 \(.+\), line 2 \(.+\)\.$/,
  );

  global.signIn({ id: "7", credits: 9 });
  // Without the project folder, bringing the picture in fails with ENOENT after it has been made.
  // The error then has to say where the paid picture can be found.
  await rm(project, { recursive: true });
  assert.match(
    await failure(await studio.ask("generate_image", { prompt: "a cat" })),
    /^Dreamina made the image, but .* \(ENOENT.*\); it is on the creator's Dreamina canvas: https:/,
  );

  // A second of making leaves time to sign out while the job is under way, so the result is paid
  // for but cannot be fetched.
  global.pace({ makingMs: 1000 });
  const making = await studio.ask("generate_image", { prompt: "a dog" }, { sessionId: "s2" });
  global.signIn(null);
  assert.match(await failure(making), /did not hand over the image\. It is paid for .* https:/);
});

test("what is paid for and finds no room on its disk comes in by the same call, unpaid", async () => {
  const studio = await studioWithAccount();
  await using _ = studio;
  const { global, project, spending } = studio;
  spending.now = "allow";
  const full = { exitCode: 1, error: { message: "no space left on device" } };
  // Each entry gives a prompt, a way to break the delivery and a way to mend it: first the
  // download from the account fails, then the project folder is missing when the file is brought
  // in.
  const faults = [
    ["a cat", () => global.oddly({ "resource download": full }), () => global.oddly({})],
    ["a dog", () => rm(project, { recursive: true }), () => mkdir(project)],
  ] as const;
  for (const [prompt, fail, mend] of faults) {
    await fail();
    const first = await studio.ask("generate_image", { prompt });
    const { error } = (await studio.row(first.answer.jobId)) as { error?: string };
    assert.match(error ?? "", /is paid for\. .* generate_image again with the same arguments/);
    const { credits } = global;
    await mend();
    // With "ask" in force, a new generation would stop at a card and have no job id. That the
    // repeated call gives a job which succeeds, with the credits unchanged, shows that the paid
    // result was fetched.
    spending.now = "ask";
    const again = await studio.ask("generate_image", { prompt });
    assert.equal((await studio.row(again.answer.jobId)).status, "succeeded");
    assert.equal(global.credits, credits);
    spending.now = "allow";
  }
});

test("what was being made when the studio ended or the sign-in was lost is had by the same call, paid once", async () => {
  const studio = await studioWithAccount();
  await using _ = studio;
  const { global, spending } = studio;
  spending.now = "allow";
  global.pace({ makingMs: 1500 });
  const args = { prompt: "a cat" };
  const { answer } = await studio.ask("generate_image", args);
  // Quits twice, with another job begun in between, so the note about the first job has to survive
  // a second restart as well.
  await studio.quitAndStart();
  await studio.ask("generate_image", { prompt: "a dog" });
  await studio.quitAndStart();
  const interrupted = await studio.row(answer.jobId);
  assert.match(String(interrupted.error), /^interrupted: .* again with the same arguments/);
  // A new payment would now need a card. The missing card and the old job id show that the call
  // took up the interrupted job.
  spending.now = "ask";
  const again = await studio.ask("generate_image", args);
  assert.deepEqual([again.card, again.answer.jobId], [undefined, answer.jobId]);

  // The resumed job loses its sign-in before it can fetch the result. It fails with advice to sign
  // in, and the same call after a new sign-in still gets the picture.
  global.signIn(null);
  assert.match(String((await studio.row(answer.jobId)).error), /paid for .* sign in/);
  global.signIn({ id: "7", credits: 50 });
  await studio.service.connect("global");
  await studio.ask("generate_image", args);
  assert.equal((await studio.row(answer.jobId)).status, "succeeded");
  // The account came back with 50 credits and still has 50, so the picture was not paid for a
  // second time.
  assert.equal(global.credits, 50);
});

test("a text is spoken line by line, and music has the length that the account makes", async () => {
  const studio = await studioWithAccount();
  await using _ = studio;
  studio.spending.now = "allow";
  const lines = [{ text: "One" }, { text: "Two", voiceId: "7", emotion: "glad" }];
  const unknown = await studio.ask("generate_speech", { lines, voiceId: 999 });
  assert.match(
    unknown.answer.fix ?? "",
    /^"999" is not a voice of speaker on .* \(line 0\)\. .*Voice 40 \(40\), and 90 more\./,
  );
  // speed belongs to the whole call and emotion to one line. Both end up in the same note as left
  // out, and the job succeeds without them.
  const spoken = await studio.ask("generate_speech", { lines, voiceId: 3, speed: 2 });
  assert.match(
    spoken.answer.next ?? "",
    /charges every line .*: to change some, pass only them\. /,
  );
  assert.partialDeepStrictEqual(await studio.row(spoken.answer.jobId), {
    status: "succeeded",
    lines: [{ n: 0 }, { n: 1 }],
    note: "Dreamina speaks the text as written in the chosen voice; it does not take speed, emotion, so those were left out.",
  });
  // The requested 4 s lie below the 10 s minimum of this model, so the length is raised to 10 s
  // and the note tells the agent.
  const music = await studio.ask("generate_audio", { prompt: "a march", durationSec: 4 });
  assert.partialDeepStrictEqual(await studio.row(music.answer.jobId), {
    status: "succeeded",
    note: "band on the creator's Dreamina account makes music 10–120 s long, so it makes 10 s, not 4 s.",
  });
  // A missing file and a plain http address are turned down in the answer itself, under different
  // errors, so the agent can tell a wrong path from an address that cannot be used.
  const missing = await studio.ask("generate_image", { referenceImages: ["/nowhere.png"] });
  assert.equal(missing.answer.error, "reference_not_found");
  const insecure = await studio.ask("generate_image", {
    referenceImages: ["http://a.example/b.png"],
  });
  assert.equal(insecure.answer.error, "reference_not_usable");
  await rm(studio.scratch, { recursive: true, force: true });
});
