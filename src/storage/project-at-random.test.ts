/*
 * Plays seeded random sequences of steps against a light studio: edits in the project, file
 * changes in its folder and outside it, disks that go away, and processes killed halfway. Each
 * sequence keeps its own model of what is listed, which clips are used, what content they show and
 * what was dismissed. About one step in four is followed by a check that brings back whatever
 * another computer had taken, lets the panel look, saves, and compares model and folder. A failure
 * names its seed and the steps taken, so it can be played again.
 */
import assert from "node:assert/strict";
import { existsSync, lstatSync, mkdirSync, readFileSync, renameSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { test } from "node:test";
import { killedAt } from "../../tests/killed-at.ts";
import { type Listed, lightStudio } from "../../tests/light-studio.ts";

// To look for faults: SEED=1000 SEQUENCES=300 node src/storage/project-at-random.test.ts
const SEQUENCES = Number(process.env.SEQUENCES ?? 6);
/**
 * Seeds run from here upwards: SEED=1000 with SEQUENCES=300 plays 1000 to 1299.
 */
const FIRST = Number(process.env.SEED ?? 1);
const STEPS = 25;

/** The same numbers for the same seed. */
function numbers(seed: number) {
  let state = seed * 7919;
  return (below: number) => {
    // Math.imul keeps the product within 32 bits, where a plain multiplication would lose low
    // digits; >>> 0 makes the state unsigned again.
    state = (Math.imul(state, 1103515245) + 12345) >>> 0;
    // The low bits of such a generator repeat after a few calls, so eight are dropped. A state of
    // 12345 gives 48, and below 5 that is 3. A bound of 0 would give NaN.
    return (state >>> 8) % below;
  };
}

/** A link whose original has gone, or what another program has only begun. */
const isEmpty = (file: string) => !existsSync(file) || readFileSync(file).length === 0;

/** A creator does odd things in the project, in its folder and in its editor, which now and then saves. */
async function sequence(seed: number, done: string[]) {
  // The studio is disposed of when the sequence ends, also when a step throws.
  await using at = await lightStudio();
  const upTo = numbers(seed);
  // An empty list still draws a number and gives undefined, which the steps must cope with.
  const pick = <T>(items: T[]) => items[upTo(items.length || 1)];
  let count = 0;
  let listed: Listed[] = [];
  let clips: string[] = [];
  // The state at the last save, for undo. Keeping references is enough because both arrays are
  // replaced and not changed in place.
  let earlier = { listed, clips };
  /** The content that each clip was cut from, by its asset. */
  const shown = new Map<string, string>();
  /** What another computer has taken away and will bring again. */
  const away: { path: string; text: string }[] = [];
  /** The content that the creator took out of the project: it may be hidden. */
  const dismissed = new Set<string>();
  const list = (next: Listed[]) => {
    // Compared by object and not by assetId, so an asset that was copied to get another label
    // counts as taken out when the older object returns.
    for (const one of listed) if (!next.includes(one)) dismissed.add(one.contentSig);
    listed = next;
    clips = clips.filter((id) => next.some(({ assetId }) => assetId === id));
  };
  // The slash stays in the slice: with media at /x/media, /x/media/Day/a.mp4 becomes
  // media/Day/a.mp4.
  const panelPath = (file: string) => `media${file.slice(at.media.length)}`;
  const withFile = (job: (file: string) => unknown) => () => {
    const file = pick(at.files());
    return file && job(file);
  };
  /** Its link is there, and leads to it: what has moved and changed at once nobody could know again. */
  const withOutside = (job: (film: string) => unknown) => async () => {
    // The job's result isn't awaited below, so a job given here has to finish synchronously.
    await steps.save?.();
    const film = pick(at.outside());
    if (film) job(film);
  };
  const open = async () => {
    ({ assets: listed, clips } = await at.open());
    clips = clips.filter((id) => !dismissed.has(shown.get(id) ?? ""));
  };

  const steps: Record<string, () => unknown> = {
    open,
    save: async () => {
      await at.save(listed, clips);
      earlier = { listed, clips };
    },
    undo() {
      list(earlier.listed);
      // Comes after list(), which would otherwise drop from these clips too.
      clips = earlier.clips;
    },
    import: async () => list([...listed, await at.original(`film ${++count}.mp4`)]),
    "import again": withFile(async (file) => {
      const contentSig = await at.sigOf(file).catch(() => "");
      if (!contentSig) return; // its original has gone
      // The same content gets a second assetId, so one file may stand behind several assets.
      listed = [...listed, { assetId: `again ${++count}`, contentSig, label: basename(file) }];
    }),
    unlist: () => {
      const chosen = pick(listed);
      list(listed.filter((one) => one !== chosen));
    },
    relabel: () => {
      const chosen = pick(listed);
      const label = `label ${++count}.mp4`;
      listed = listed.map((one) => (one === chosen ? { ...one, label } : one));
    },
    use: () => {
      const chosen = pick(listed);
      if (!chosen) return;
      clips = [...clips, chosen.assetId];
      shown.set(chosen.assetId, chosen.contentSig);
    },
    async look() {
      const {
        added = [],
        removed = [],
        renamed = {},
        replaced = [],
      } = (await at.panel.panel("trip")) ?? {};
      // Removals go first, then renames, and added assets come in front unless their id is still
      // known. An id both removed and added therefore ends as the added one.
      const known = listed.filter(({ assetId }) => !removed.includes(assetId));
      const isNew = ({ assetId }: Listed) => !known.some((one) => one.assetId === assetId);
      const named = known.map((one) => ({ ...one, label: renamed[one.assetId] ?? one.label }));
      listed = [...added.filter(isNew), ...named];
      for (const { from, to } of replaced) {
        // Looked up in the new list, since the replacing asset may have only just been added.
        const contentSig = listed.find(({ assetId }) => assetId === to)?.contentSig;
        if (clips.includes(from)) shown.set(to, contentSig ?? "");
        clips = clips.map((id) => (id === from ? to : id));
      }
    },
    "panel: rename": withFile((file) =>
      at.panel.renameFile("trip", panelPath(file), `name ${++count}`),
    ),
    "panel: move": withFile((file) => at.panel.moveFiles("trip", [panelPath(file)], "media/Night")),
    "panel: remove": withFile(async (file) => {
      // The signature has to be read before the file is removed.
      dismissed.add(await at.sigOf(file).catch(() => ""));
      const { removed } = await at.panel.removeFiles("trip", [panelPath(file)], []);
      list(listed.filter(({ assetId }) => !removed.includes(assetId)));
    }),
    "folder: new film": () => at.film(join(at.media, `new ${++count}.mp4`)),
    "folder: copy": withFile((file) => {
      if (isEmpty(file)) return;
      at.film(join(at.media, `copy ${++count}.mp4`), readFileSync(file, "utf8"));
    }),
    "folder: other content": withFile((file) => {
      at.bin(file);
      at.film(file);
    }),
    "folder: delete": withFile(at.bin),
    "folder: rename": withFile((file) => renameSync(file, join(at.media, `other ${++count}.mp4`))),
    "folder: move": withFile((file) => {
      mkdirSync(join(at.media, "Day"), { recursive: true });
      renameSync(file, join(at.media, "Day", `${++count} ${basename(file)}`));
    }),
    "elsewhere: delete": withFile((file) => {
      if (isEmpty(file)) return;
      const next = `${++count} ${basename(file)}`;
      away.push({
        path: upTo(2) ? relative(at.media, file) : next,
        text: readFileSync(file, "utf8"),
      });
      at.bin(file);
    }),
    "elsewhere: add": () => {
      const film = away.pop();
      if (!film) return;
      const file = join(at.media, film.path);
      // Another step may have put a file at this path in the meantime.
      if (existsSync(file)) at.bin(file);
      mkdirSync(dirname(file), { recursive: true });
      at.film(file, film.text);
    },
    "elsewhere: a piece": withFile((file) => {
      if (isEmpty(file) || lstatSync(file).isSymbolicLink()) return;
      const text = readFileSync(file, "utf8");
      away.push({ path: relative(at.media, file), text });
      at.bin(file);
      // Always shorter than the whole: a text of 10 characters leaves 0 to 9. The full text waits
      // in away for the same path.
      at.film(file, text.slice(0, upTo(text.length)));
    }),
    async "elsewhere: rename the project"() {
      await steps.look?.(); // by the files that it had it is found again
      if (at.files().every(isEmpty)) return;
      renameSync(dirname(at.media), join(at.media, "../..", `Trip ${++count}`));
    },
    async "the library's disk is away for a while"() {
      const library = join(at.media, "../..");
      renameSync(library, `${library} away`);
      await assert.rejects(at.panel.panel("trip"), /disk is away/);
      // Saving and opening must both succeed without the library, while the panel has to refuse.
      await steps.save?.();
      await open();
      renameSync(`${library} away`, library);
    },
    async "a disk gets another place"() {
      await steps.look?.(); // a film that has also changed is another one
      await steps.save?.(); // and one that also got another name can't be known again
      at.moveOutside();
    },
    "outside: other content": withOutside((film) => at.film(film)),
    "outside: another file": withOutside((film) => {
      at.bin(film);
      at.film(film);
    }),
    "outside: another name": withOutside((film) =>
      renameSync(film, join(dirname(film), `named ${++count}.mp4`)),
    ),
    "outside: sorted into a folder": withOutside((film) => {
      const day = join(dirname(film), `Day ${++count}`);
      mkdirSync(day);
      renameSync(film, join(day, basename(film)));
    }),
    "outside: two swap names": withOutside((film) => {
      const other = pick(at.outside());
      if (!other || other === film) return;
      // A rename replaces what has the target name, so the swap needs a third name.
      renameSync(film, `${film} before`);
      renameSync(other, film);
      renameSync(`${film} before`, other);
    }),
    "elsewhere: rename a group": () => {
      const day = join(at.media, "Day");
      if (existsSync(day)) renameSync(day, join(at.media, `Day ${++count}`));
    },
    "a minute passes": () => {
      at.clock.laterMs += 61_000;
    },
    async "killed while it saves"() {
      // Calls at.save directly, so the state for undo stays that of the last completed save.
      await killedAt(1 + upTo(12), () => at.save(listed, clips));
      await at.restart();
      await open();
    },
    async "killed while it opens"() {
      await killedAt(1 + upTo(12), open);
      await at.restart();
      await open();
    },
  };

  await at.save([]);
  for (const name of [
    "folder: new film",
    "folder: new film",
    "open",
    "import",
    "import",
    "import",
  ]) {
    await steps[name]?.();
  }
  for (let step = 0; step < STEPS; step++) {
    // Keys come in the order written above, so adding or moving a step changes what an existing
    // seed plays.
    const name = String(pick(Object.keys(steps)));
    done.push(name);
    await steps[name]?.();
    if (upTo(4)) continue;

    done.push("CHECK");
    // Each round takes one entry off away, so this ends.
    while (away.length) await steps["elsewhere: add"]?.();
    await steps.look?.();
    await steps.save?.();
    const there = new Set<string>();
    for (const file of at.files()) there.add(await at.sigOf(file).catch(() => ""));
    for (const id of clips) {
      const content = shown.get(id) ?? "";
      const isListed = listed.some(({ assetId }) => assetId === id);
      // A clip may lose its asset if its content is gone from the folder or was dismissed, but not
      // while the content is still there.
      const hasLost = there.has(content) && !dismissed.has(content) && !isListed;
      assert.ok(!hasLost, `the clip of ${id} lost its film`);
    }
    const { assets, files } = await at.openWhole();
    listed = assets;
    const paths = files.map(({ path }) => path);
    for (const file of at.files().filter((one) => !isEmpty(one))) {
      // A file that the whole project doesn't show is accepted only if its content was dismissed.
      const mayBeHidden = paths.includes(panelPath(file)) || dismissed.has(await at.sigOf(file));
      assert.ok(mayBeHidden, `${basename(file)} is hidden`);
    }
  }
}

test("whatever a creator does in whatever order, folder and project agree", async (t) => {
  let now = 0;
  // Each call moves the time on by 20 seconds.
  t.mock.method(performance, "now", () => (now += 20_000)); // nobody does all this in a second
  for (let seed = FIRST; seed < FIRST + SEQUENCES; seed++) {
    const done: string[] = [];
    try {
      await sequence(seed, done);
    } catch (error) {
      const { message } = error as Error;
      // The first failing seed ends the run; the fixed opening steps aren't in the list.
      throw new Error(`seed ${seed}: ${done.join(", ")}: ${message}`, { cause: error });
    }
  }
});
