/*
 * Changes a film while a tool works on it and looks for answers that belong to neither of two
 * films. `prepare` makes both films for a work and asks the tool about each undisturbed, which
 * gives the two truths. `round` then starts the tool on a copy, applies one or two changes at
 * moments drawn from the seed, and accepts a truth or a refusal. Afterwards it asks about both
 * films again at the same path, to find wrong answers that were kept.
 */
import { hash } from "node:crypto";
import { appendFileSync, statSync } from "node:fs";
import { copyFile, mkdir, rm } from "node:fs/promises";
import { extname } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { run } from "../src/platform/run.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { CHANGES } from "./media/changes.ts";
import { mediaTools, startFullLane } from "./media/tools.ts";
import { WORKS } from "./media/works.ts";

const PATIENCE_MS = 120_000;
const FILMS = [0, 1] as const;

type Media = Awaited<ReturnType<typeof mediaFolder>>;
type Tools = ReturnType<typeof mediaTools>;

/**
 * Films that change at random moments while an agent's tool works on them. Whatever is told and kept must
 * belong to one film alone. `npm run bench changing-media ROUNDS SEED` plays the same again.
 */
export default async function changingMedia(): Promise<string[]> {
  const [rounds, first] = [process.argv[3] ?? 10, process.argv[4] ?? 1].map(Number);
  await using media = await mediaFolder();
  await using lane = await startFullLane(media.path("models"));
  const names = Object.keys(WORKS);
  // Holds promises by the work's name, so the films of a work are made and asked about once,
  // however many rounds use it.
  const known = new Map<string, ReturnType<typeof prepare>>();
  const faults: string[] = [];

  for (let seed = first ?? 1; seed < (first ?? 1) + (rounds ?? 10); seed++) {
    const name = names[seed % names.length] ?? "";
    const prepared = known.get(name) ?? prepare(media, name, (folder) => mediaTools(folder, lane));
    known.set(name, prepared);
    const folder = media.path(`round ${seed}`);
    const { done, wrong } = await round(
      seed,
      name,
      await prepared,
      folder,
      mediaTools(folder, lane),
    );
    await rm(folder, { recursive: true });
    console.log(`${seed} ${name}: ${[...done, ...wrong.map((one) => `FAULT: ${one}`)].join("; ")}`);
    faults.push(...wrong);
  }
  return [`${faults.length} faults`];
}

/** Makes the two films, of one size, and finds out what is true of each. */
async function prepare(media: Media, name: string, toolsIn: (folder: string) => Tools) {
  const { make } = WORKS[name] ?? {};
  if (!make) throw new Error(`no work is called ${name}`);
  const films = [
    await make(media, `${name} first`, false),
    await make(media, `${name} second`, true),
  ] as const;
  makeAlikeInSize(films);
  const truths: string[] = [];
  const begun = performance.now();
  for (const which of FILMS) {
    const folder = media.path(`${name} ${which}`);
    const tools = toolsIn(folder);
    const film = `${folder}/film${extname(films[which])}`;
    await copyFile(films[which], film);
    truths.push(await ask(tools, name, film));
  }
  // Equal truths couldn't show which film an answer came from, so such a work is of no use here.
  if (truths[0] === truths[1]) throw new Error(`${name} finds the same in both films`);
  return { films, truths, tookMs: (performance.now() - begun) / 2 };
}

function makeAlikeInSize(films: readonly string[]) {
  // Equal sizes keep a change of film from showing in the size. With 1000 and 1200 bytes, 200 and
  // 0 are missing, the boxes take 208 and 8 bytes, and both files end at 1208. Files other than
  // `.mp4` stay as they are.
  const sizes = films.map((film) => statSync(film).size);
  for (const [at, film] of films.entries()) {
    const missing = Math.max(...sizes) - (sizes[at] ?? 0);
    if (film.endsWith(".mp4")) appendFileSync(film, emptyBox(8 + missing));
  }
}

/** Whatever reads films passes over it. */
function emptyBox(bytes: number, text = ""): Buffer {
  // An MP4 box starts with its own length in four bytes and its type in the next four, so `bytes`
  // must be at least 8. What the text doesn't fill stays zero.
  const box = Buffer.alloc(bytes);
  box.writeUInt32BE(bytes);
  box.write(`free${text}`, 4);
  return box;
}

async function round(
  seed: number,
  name: string,
  { films: masters, truths, tookMs }: Awaited<ReturnType<typeof prepare>>,
  folder: string,
  tools: Tools,
) {
  const upTo = numbers(seed);
  const film = `${folder}/film${extname(masters[0])}`;
  const done: string[] = [];
  const wrong: string[] = [];
  await mkdir(folder, { recursive: true });
  // What is known of the same films from earlier rounds doesn't count.
  const films = FILMS.map((which) => `${folder}/${which}${extname(film)}`) as [string, string];
  for (const which of FILMS) {
    await copyFile(masters[which], films[which]);
    appendFileSync(films[which], emptyBox(100, `round ${seed}`));
  }
  await copyFile(films[0], film);
  // The answer is not awaited yet, since the changes must fall into the tool's work. The catch is
  // attached at once, so a refusal during the waits below doesn't become an unhandled rejection.
  const asked = ask(tools, name, film).catch(({ message }: Error) => `refused: ${message}`);
  const changes: string[] = [];
  for (let left = upTo(3) ? 1 : 2; left > 0; left--) {
    // For a work that takes 2000 ms, one draw in three waits less than 300 ms and the others up to
    // about 2200 ms, which may fall after the end.
    const afterMs = upTo(Math.ceil(tookMs * (upTo(3) ? 1.1 : 0.15)));
    await wait(afterMs);
    const change = Object.keys(CHANGES)[upTo(Object.keys(CHANGES).length)] ?? "";
    changes.push(change);
    done.push(`${change} after ${afterMs} ms`);
    await CHANGES[change]?.(film, films[1], upTo);
  }

  // An empty string means that patience ran out first. The timer is unreferenced, so it doesn't
  // keep the process alive once the answer is there.
  const told = await Promise.race([asked, wait(PATIENCE_MS, "", { ref: false })]);
  const isRefused = /^refused|unreadable|could not be read|went away/.test(told);
  done.push(isRefused ? told : `told of film ${truths.indexOf(told) + 1}`);
  if (told === "") wrong.push("it never ended");
  else if (!isRefused && !truths.includes(told)) wrong.push(`told of no film: ${told}`);
  if (isRefused && changes.every((one) => one === "dated anew")) wrong.push("nothing had changed");

  // What was kept meanwhile is told again now.
  for (const which of FILMS) {
    await rm(film, { force: true });
    await copyFile(films[which], film);
    // An error's message takes the place of the answer, so a failure counts as a mismatch too.
    const again = await ask(tools, name, film).catch(({ message }: Error) => message);
    if (again !== truths[which]) wrong.push(`film ${which + 1} has ${again}`);
  }
  const files = tools.left();
  if (files.length > 0) wrong.push(`left behind: ${files.join()}`);
  return { done, wrong };
}

async function ask(tools: Tools, name: string, path: string): Promise<string> {
  const { tool = "", args, isListed } = WORKS[name] ?? {};
  const source = isListed ? { paths: [path] } : { path };
  const { receipt, images } = await tools.call(tool, { ...args, ...source, waitSec: 50 });
  const pictures = images.map(({ data = "" }) => hash("sha256", data));
  return JSON.stringify([await withoutNames(receipt), pictures]);
}

/**
 * Fields left out at every depth before answers are compared, as names and ids would make two
 * equal results look different.
 */
const NAMES = ["jobId", "path", "label", "next", "id", "in", "assetId", "inProject"];

/** What a tool told, with the content of the files that it made in place of what they are called. */
async function withoutNames(told: unknown): Promise<unknown> {
  if (Array.isArray(told)) return Promise.all(told.map(withoutNames));
  if (told === null || typeof told !== "object") return told;
  const { path, inProject } = told as { path?: string; inProject?: string };
  const facts = Object.entries(told).filter(([name]) => !NAMES.includes(name));
  const plain = await Promise.all(
    facts.map(async ([name, one]) => [name, await withoutNames(one)] as const),
  );
  return {
    ...Object.fromEntries(plain),
    ...(path && inProject && { holds: await contentOf(path) }),
  };
}

async function contentOf(path: string): Promise<string> {
  // ffmpeg decodes the file and prints one hash of the result, so two files with the same content
  // agree whatever they are called.
  const args = ["-v", "error", "-i", path, "-f", "md5", "-"];
  return String(await run("ffmpeg", args, AbortSignal.timeout(PATIENCE_MS))).trim();
}

/** The same numbers for the same seed. */
function numbers(seed: number) {
  let state = seed * 7919;
  return (below: number) => {
    // `Math.imul` and `>>> 0` keep the state within 32 unsigned bits. The lowest eight bits are
    // dropped, because they repeat soonest in such a generator.
    state = (Math.imul(state, 1103515245) + 12345) >>> 0;
    return (state >>> 8) % below;
  };
}
