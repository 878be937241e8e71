/*
 * Tests People on files in a temporary folder, with a made-up scanner in place of the model.
 * peopleWith builds that set-up and notes each path that is scanned; the tests compare this list,
 * the returned views and the stored JSON with what they expect. Faces are unit vectors in a plane,
 * so the angle between two tracks says how alike they are. Later tests call placePeople,
 * groupTracks, clusterTracks and rangesOf directly, the clustering against a slow reference. Where
 * timing matters, a test holds a scan open with a promise and settles it at a chosen moment.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { smallDisk } from "../../../tests/small-disk.ts";
import type { FaceScan } from "../host/faces/scan-faces.ts";
import { unitLength } from "../runtime/unit-length.ts";
import { clusterTracks } from "./cluster-tracks.ts";
import { groupTracks } from "./group-tracks.ts";
import type { PeopleSource } from "./kept-faces.ts";
import { People } from "./people.ts";
import { placePeople, readPeople } from "./people-file.ts";
import { rangesOf } from "./people-view.ts";

const PROJECT = { id: "one" };
const signal = new AbortController().signal;

/**
 * The path is the sig behind a slash, which lets the scanner in peopleWith find the film again by
 * cutting off the first character.
 */
const source = (sig: string): PeopleSource => ({
  sig,
  path: `/${sig}`,
  label: `${sig}.mp4`,
  still: false,
});
/**
 * Both vectors have length one, so the dot product of two of them is the cosine of the angle
 * between: 0 and 60 degrees are 0.5 alike, 0 and 90 not at all.
 */
const atAngle = (degrees: number) =>
  Float32Array.of(Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180));

/** A film of ten seconds with one track for each angle, one second after the other. */
function scanOf(...angles: number[]): FaceScan {
  // Ids start at 1, so the first track of film "a" has the member key "a#1". Its boxes lie at 0
  // and 0.5 seconds, one step apart, which joins them into one range; each box is time, x, y,
  // width and height.
  const tracks = angles.map((angle, at) => ({
    id: at + 1,
    from: at,
    to: at + 0.5,
    quality: 0.5 + at / 10,
    boxes: [0, 0.5].map((more) => [at + more, 0.1, 0.2, 0.2, 0.4]) as [
      ...[number, number, number, number, number][],
    ],
    embedding: atAngle(angle),
    face: new Uint8Array(112 * 112 * 3),
  }));
  return { durationSec: 10, stepSec: 0.5, frames: 20, tracks };
}

type Scan = (path: string, signal: AbortSignal) => Promise<FaceScan | null>;

/** People in a folder of their own, with what is in their films by the films' paths. */
async function peopleWith(films: Record<string, number[]> | Scan) {
  const temp = await mkdtempDisposable(join(tmpdir(), "tavren-people-"));
  const scanned: string[] = [];
  const lines: string[] = [];
  /** Where films lie that went elsewhere. */
  const moved = new Map<string, string>();
  // Typed by the constructor's own parameter, as People doesn't export the type of its needs.
  const needs: ConstructorParameters<typeof People>[0] = {
    available: () => true,
    // Null stands for a film that hasn't moved; the path in its source is then the one that is
    // scanned.
    pathForSig: async (sig) => moved.get(sig) ?? null,
    async scan(path, _still, progress, signal) {
      // Noted before anything can fail or wait, so tests may poll this list to learn that a scan
      // has begun.
      scanned.push(path);
      progress(0.5);
      if (typeof films === "function") return films(path, signal);
      const angles = films[path.slice(1)];
      // A film that isn't in the record gives null, which ends up among the failed ones.
      return angles ? scanOf(...angles) : null;
    },
    facesDir: join(temp.path, "faces"),
    peopleFile: async ({ id }) => join(temp.path, `${id}.json`),
    jpeg: async () => Buffer.from("jpeg"),
    log: (line) => lines.push(line),
    // The clock stands still, which makes the name of a damaged file that is laid aside
    // predictable: "one.unreadable-1000.json".
    now: () => 1000,
  };
  return {
    scanned,
    moved,
    lines,
    people: new People(needs),
    // A second instance shares the folder but no memory with the first, as after a restart.
    again: () => new People(needs),
    file: join(temp.path, "one.json"),
    folder: temp.path,
    [Symbol.asyncDispose]: () => temp[Symbol.asyncDispose](),
  };
}

test("people are found once in each film, keep their names, and are there after a restart", async () => {
  // 0 and 5 degrees are one person seen in both films, while 90 and 180 are one each. A track with
  // boxes at 0 and 0.5 covers one second, since the last box counts for a whole step; p1 therefore
  // has two seconds.
  await using at = await peopleWith({ a: [0, 90], b: [5, 180] });
  const { people } = at;
  // "a" comes twice but counts once, and "gone" has no scan result, which makes a total of 3 with
  // one failed.
  const sources = [source("a"), source("gone"), source("a"), source("b")];
  const found = await people.scan(PROJECT, sources, signal);
  assert.deepEqual(
    found.map(({ id, seconds, appearances }) => [id, seconds, appearances.length]),
    [
      ["p1", 2, 2],
      ["p2", 1, 1],
      ["p3", 1, 1],
    ],
  );
  assert.deepEqual(found[0]?.appearances[0], {
    label: "a.mp4",
    path: "/a",
    ranges: [{ from: 0, to: 1, box: { x: 0.1, y: 0.2, w: 0.2, h: 0.4 } }],
  });
  assert.equal(found[0]?.face, `data:image/jpeg;base64,${btoa("jpeg")}`);
  const done = { running: false, done: 3, total: 3, progress: 1, failed: ["gone.mp4"] };
  assert.deepEqual(people.state(PROJECT), done);

  assert.equal(await people.name(PROJECT, "p2", " Ada "), true);
  assert.equal(await people.name(PROJECT, "p9", "Bo"), false);
  const later = at.again();
  const [ada] = await later.scan(PROJECT, sources, signal);
  assert.deepEqual([ada?.id, ada?.name], ["p2", "Ada"]);
  // The restarted instance reads the faces of a and b from disk. "gone" left nothing to keep and
  // is tried again.
  assert.deepEqual(at.scanned, ["/a", "/gone", "/b", "/gone"]);
  assert.match(await readFile(at.file, "utf8"), /^\{\n {2}"format": "tavren-people",\n/);

  // At 1.3 seconds just the second track, from 1 to 1.5, is near enough. The first face matches
  // its box exactly. The second is shifted by 0.14, so the overlap is 0.024 of a union of 0.136,
  // about 0.18, which is below 0.3 and gives null.
  const moment = {
    t: 1.3,
    faces: [
      { x: 0.1, y: 0.2, w: 0.2, h: 0.4 },
      { x: 0.24, y: 0.2, w: 0.2, h: 0.4 },
    ],
  };
  assert.deepEqual(await later.identify(PROJECT, "a", [moment]), [
    [{ id: "p2", name: "Ada" }, null],
  ]);
  // Null for the whole answer says that the medium has no faces kept, unlike a null for a single
  // face, which says that nobody known was matched.
  assert.equal(await later.identify(PROJECT, "never", [moment]), null);
  await later.forget(PROJECT, ["a"]);
  assert.deepEqual([await later.list(PROJECT, sources), await later.scanned("a")], [[], false]);
});

test("films are looked through whose folder gets another name before their turn", async () => {
  // The first film's scan moves the second one, so its new path must be asked for at its turn and
  // not when the search starts.
  await using at = await peopleWith(async () => {
    at.moved.set("b", "/villa/b");
    return scanOf(0);
  });
  await at.people.scan(PROJECT, [source("a"), source("b")], signal);
  assert.deepEqual(at.scanned, ["/a", "/villa/b"]);
});

test("who has a name is known again in a film that is looked through alone", async () => {
  await using at = await peopleWith({ a: [0, 90], b: [5, 180] });
  await at.people.scan(PROJECT, [source("a")], signal);
  // Film b shows 5 degrees, close to Ada's 0 in film a. That match needs the kept faces of a,
  // though a isn't among the sources. The newcomer becomes p3 because p2 is taken, and p2 isn't
  // listed as she isn't seen in b.
  await at.people.name(PROJECT, "p1", "Ada");
  // Another film of hers, or a new version of the first.
  const found = await at.people.scan(PROJECT, [source("b")], signal);
  assert.deepEqual(
    found.map(({ id, name, appearances }) => [id, name, appearances.length]),
    [
      ["p1", "Ada", 1],
      ["p3", undefined, 1],
    ],
  );
});

test("in a project of very many films, each search goes on where the last one ended", async () => {
  await using at = await peopleWith(async () => scanOf(0));
  // Three more than one search takes. The second search puts those three first, and the other 200
  // are already kept, so 203 scans happen in total. Its view covers all 203 films, not just the
  // ones it looked at.
  const sources = Array.from({ length: 203 }, (_, film) => source(`film ${film}`));
  for (const looked of [200, 203]) {
    const found = await at.people.scan(PROJECT, sources, signal);
    assert.deepEqual(
      found.map(({ appearances }) => appearances.length),
      [looked],
    );
    assert.equal(new Set(at.scanned).size, looked);
  }
  assert.equal(at.scanned.length, 203);
});

test("people are merged and split as the creator says", async () => {
  await using at = await peopleWith({ a: [0, 90], b: [0, 180] });
  const { people } = at;
  const sources = [source("a"), source("b")];
  await people.scan(PROJECT, sources, signal);
  await people.name(PROJECT, "p1", "Ada");
  // The names are compared without regard to case, so p2 goes into p1, which keeps its id and the
  // spelling "Ada".
  await people.name(PROJECT, "p2", "aDA"); // she is the same
  const members = async () =>
    Object.fromEntries((await readPeople(at.file)).file.people.map((one) => [one.id, one.members]));
  assert.deepEqual(await members(), { p1: ["a#1", "b#1", "a#2"], p3: ["b#2"] });
  assert.equal((await people.list(PROJECT, sources))[0]?.name, "Ada");
  assert.equal(await people.split(PROJECT, "p1", "b"), "p4");
  // p1 now has members from film a alone, and splitting off everything would leave nobody behind.
  assert.equal(await people.split(PROJECT, "p1", "a"), null);
  // The same id twice is one person, and p8 doesn't exist; neither call may change the file.
  assert.equal(await people.merge(PROJECT, ["p3", "p3"]), null);
  assert.equal(await people.merge(PROJECT, ["p3", "p8"]), null);
  // The first id is kept, and the members follow the order of the ids. p4 and p3 have no name, so
  // Ada's is carried over from p1.
  assert.equal(await people.merge(PROJECT, ["p4", "p3", "p1"]), "p4");
  assert.deepEqual(await members(), { p4: ["b#1", "b#2", "a#1", "a#2"] });
  assert.equal((await people.list(PROJECT, sources))[0]?.name, "Ada");
});

test("two projects scan one film, and go on when the first gives up", async () => {
  const running = Promise.withResolvers<FaceScan>();
  await using at = await peopleWith(async (_path, signal) => {
    // Had the first project's abort reached the shared scan, this would reject it for both.
    signal.addEventListener("abort", () => running.reject(signal.reason));
    return running.promise;
  });
  const first = new AbortController();
  const one = at.people.scan(PROJECT, [source("a")], first.signal);
  const other = at.people.scan({ id: "two" }, [source("a")], signal);
  while (!at.people.state({ id: "two" })?.progress && at.scanned.length === 0) await wait(1);
  // The loop above ends as soon as one scan has begun; this gives the second project time to join
  // it before the first leaves.
  await wait(20);
  first.abort();
  await assert.rejects(one, { name: "AbortError" });
  running.resolve(scanOf(0));
  assert.equal((await other).length, 1);
  assert.deepEqual([at.scanned.length, at.people.state(PROJECT)?.running], [1, false]);
});

test("a search that goes on is told of when another one of the project is given up", async () => {
  const found = Promise.withResolvers<FaceScan>();
  await using at = await peopleWith(async () => found.promise);
  const agent = at.people.scan(PROJECT, [source("a"), source("b")], signal);
  const page = new AbortController();
  // The later search puts its own state, with a total of 1, in place of the agent's. Once it is
  // given up, the agent's state with a total of 2 has to be shown again.
  const left = at.people.scan(PROJECT, [source("a")], page.signal);
  page.abort();
  await assert.rejects(left);
  const { running, total } = at.people.state(PROJECT) ?? {};
  assert.deepEqual([running, total], [true, 2]);
  found.resolve(scanOf(0));
  await agent;
  assert.equal(at.people.state(PROJECT)?.running, false);
});

test("no name is lost to a damaged file or a failing disk", async () => {
  await using at = await peopleWith({ a: [0], b: [180] });
  const { people } = at;
  await people.scan(PROJECT, [source("a")], signal);
  await people.name(PROJECT, "p1", "Ada");
  // Without the bracket the text is no longer JSON, so nothing in it can be read.
  const damaged = (await readFile(at.file, "utf8")).replace('"people": [', '"people": ');
  await writeFile(at.file, damaged);
  assert.deepEqual(await people.list(PROJECT, [source("a")]), []);
  assert.equal(await people.name(PROJECT, "p1", "Bo"), false);
  // The rename before found nobody and left the file as it was. The scan writes people again, but
  // first lays the damaged text aside word for word.
  assert.equal((await people.scan(PROJECT, [source("a")], signal)).length, 1);
  assert.equal(await readFile(join(at.folder, "one.unreadable-1000.json"), "utf8"), damaged);

  await people.scan(PROJECT, [source("a"), source("b")], signal);
  await people.name(PROJECT, "p1", "Ada");
  // Here the JSON stays valid and a single person loses her id.
  const half = (await readFile(at.file, "utf8")).replace('"id": "p2"', '"ie": "p2"');
  await writeFile(at.file, half);
  // With the clock at 1000 the next copy gets the same name, so the earlier one has to go first.
  await rm(join(at.folder, "one.unreadable-1000.json"));
  assert.equal(await people.name(PROJECT, "p1", "Bo"), true); // another's damage isn't hers
  assert.equal((await people.list(PROJECT, [source("a")]))[0]?.name, "Bo");
  assert.equal(await readFile(join(at.folder, "one.unreadable-1000.json"), "utf8"), half);

  await writeFile(at.file, damaged); // and now it can't be laid aside
  // The copy from before is still there under the name that is needed. The scan fails rather than
  // overwrite either file.
  await assert.rejects(people.scan(PROJECT, [source("a")], signal), { code: "EEXIST" });
  assert.equal(await readFile(at.file, "utf8"), damaged);

  await rm(at.file);
  await mkdir(at.file); // it can't be read, which says nothing about who is known
  await assert.rejects(people.name(PROJECT, "p1", "Bo"), { code: "EISDIR" });
});

test("names given before a project is stored come along, and a failing disk hides none", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-people-"));
  // Files can't simply be renamed from one file system to another, so the move is tried across two
  // where such a disk is to be had; otherwise both places lie in the temporary folder.
  await using disk = await smallDisk(64); // projects may lie on one of their own
  const [data, loose] = [join(disk?.path ?? temp.path, "data"), join(temp.path, "people")];
  const place = (dir: string | null) => placePeople("one", async () => dir, loose);
  await writeFile(await place(null), "early");
  await mkdir(data);
  assert.equal(await readFile(await place(data), "utf8"), "early");
  // A file that is already with the project wins over one that turns up later in the loose place.
  await writeFile(await place(null), "stray");
  assert.equal(await readFile(await place(data), "utf8"), "early");
  // A lookup that fails isn't the same as a project without a folder. Taken for one, it would lead
  // to the loose place, where the names aren't.
  const failing = () => Promise.reject(new Error("EIO"));
  await assert.rejects(placePeople("one", failing, loose), /EIO/);
});

test("stopping all ends a scan before the next film", async () => {
  // Ends early through the signal; ref: false keeps the minute from holding the process open.
  await using at = await peopleWith((_path, signal) => wait(60_000, null, { signal, ref: false }));
  const scan = at.people.scan(PROJECT, [source("a"), source("b")], signal);
  while (at.scanned.length === 0) await wait(1);
  at.people.cancelAll();
  await assert.rejects(scan, /the search for people was stopped/);
  assert.deepEqual(at.scanned, ["/a"]);
});

test("people who are forgotten during a scan don't come back", async () => {
  const found = Promise.withResolvers<FaceScan>();
  await using at = await peopleWith(async (path) => (path === "/a" ? scanOf(0) : found.promise));
  const scan = at.people.scan(PROJECT, [source("a"), source("b")], signal);
  while (at.scanned.length < 2) await wait(1);
  const forgotten = at.people.forget(PROJECT, ["a", "b"]);
  // The scan result comes after the forgetting was asked for, which is when it could be written
  // back.
  found.resolve(scanOf(90));
  await Promise.all([forgotten, assert.rejects(scan, /was stopped/)]);
  await wait(50);
  // Just the empty faces folder is left: no people file and no faces of a or b.
  assert.deepEqual(await readdir(at.folder, { recursive: true }), ["faces"]);
});

test("who looks for people right after forgetting them finds them anew", async () => {
  await using at = await peopleWith({ a: [0], b: [90] });
  const sources = [source("a"), source("b")];
  await at.people.scan(PROJECT, sources, signal);
  const listed = at.people.list(PROJECT, sources); // it keeps the others waiting
  const forgotten = at.people.forget(PROJECT, ["a", "b"]);
  // Started while the forgetting still waits behind the list. Unless the search waits too, it
  // would take the old faces as kept and scan nothing.
  assert.equal((await at.people.scan(PROJECT, sources, signal)).length, 2);
  await Promise.all([listed, forgotten]);
  assert.deepEqual(at.scanned, ["/a", "/b", "/a", "/b"]);
});

/**
 * The angle in degrees at which two faces have the given likeness, the reverse of atAngle: 0.5
 * gives 60.
 */
const LIKE = (likeness: number) => (Math.acos(likeness) * 180) / Math.PI;
/**
 * Angle and quality for each track, and the expected members by their position. A quality of 0.1
 * makes a face unclear. In the case of the one between two, 62.5 degrees is about 0.46 like the
 * first and 0.48 like the second, too close to choose, so track 2 belongs to nobody.
 */
const GROUPS: [string, tracks: [angle: number, quality: number][], people: string[][]][] = [
  [
    "half alike are one",
    [
      [0, 1],
      [60, 1],
    ],
    [["0", "1"]],
  ],
  [
    "less than half alike are two",
    [
      [0, 1],
      [LIKE(0.49), 1],
    ],
    [["0"], ["1"]],
  ],
  [
    "an unclear face joins the only person",
    [
      [0, 1],
      [LIKE(0.46), 0.1],
    ],
    [["0", "1"]],
  ],
  [
    "one between two people waits",
    [
      [0, 1],
      [124, 1],
      [62.5, 0.1],
    ],
    [["0"], ["1"]],
  ],
  [
    "two unclear faces are somebody",
    [
      [0, 1],
      [120, 0.1],
      [130, 0.1],
    ],
    [["0"], ["1", "2"]],
  ],
];
for (const [what, tracks, expected] of GROUPS) {
  test(`of tracks, ${what}`, async () => {
    const file = {
      format: "tavren-people",
      version: 1,
      next: 1,
      people: [],
      updatedAt: 0,
    } as const;
    // The people array is made anew because groupTracks adds to it in place.
    const changed: Parameters<typeof groupTracks>[0] = { ...file, people: [] };
    const all = tracks.map(([angle, quality], at) => {
      return [String(at), { embedding: atAngle(angle), quality }] as const;
    });
    await groupTracks(changed, new Map(all));
    assert.deepEqual(
      changed.people.map(({ members }) => members),
      expected,
    );
  });
}

/** The same by the book: all likenesses in a matrix, which is looked through for each merge. */
function clustersByMatrix(vectors: Float32Array[], threshold: number): number[][] {
  // Dot products, which are cosines as long as the vectors have length one.
  const likeness = vectors.map((a) =>
    vectors.map((b) => a.reduce((sum, value, at) => sum + value * (b[at] ?? 0), 0)),
  );
  // A group goes by the index of its first member, which is also its row and column in the matrix.
  const groups = new Map(vectors.map((_, at) => [at, [at]]));
  for (;;) {
    let [best, first, second] = [Number.NEGATIVE_INFINITY, -1, -1];
    for (const i of groups.keys()) {
      for (const j of groups.keys()) {
        const found = likeness[i]?.[j] ?? 0;
        // Strictly greater, so of equal pairs the first one found is merged. With j above i each
        // pair is looked at once, and the lower index survives.
        if (j > i && found > best) [best, first, second] = [found, i, j];
      }
    }
    const [into, from] = [groups.get(first), groups.get(second)];
    // With a single group left no pair is found, the indexes stay at -1 and the search ends here
    // as well.
    if (!into || !from || best < threshold) return [...groups.values()];
    const [a, b] = [likeness[first] ?? [], likeness[second] ?? []];
    for (const other of groups.keys()) {
      // The mean over all pairs of members, weighted by size: groups of 2 and 1 that are 0.6 and
      // 0.3 like a third give (1.2 + 0.3) / 3 = 0.5.
      const mean = (a[other] ?? 0) * into.length + (b[other] ?? 0) * from.length;
      a[other] = mean / (into.length + from.length);
      // The column is kept equal to the row, as groups with a lower index read the value from
      // there.
      (likeness[other] ?? [])[first] = a[other];
    }
    into.push(...from);
    groups.delete(second);
  }
}

test("grouping finds what comparing all with all does", async () => {
  // A fixed seed gives the same vectors in each run, so a round that fails can be repeated.
  let seed = 7;
  const random = () => {
    seed = (seed * 1_103_515_245 + 12_345) % 2 ** 31;
    return seed / 2 ** 31 - 0.5;
  };
  for (let round = 0; round < 40; round++) {
    const centres = Array.from({ length: 6 }, () => Float32Array.from({ length: 8 }, random));
    // Forty vectors scattered around six centres, by up to 0.35 in each place, and thresholds
    // between 0.25 and 0.75, so that rounds differ in how much is merged.
    const vectors = Array.from({ length: 40 }, (_, at) =>
      unitLength((centres[at % 6] as Float32Array).map((value) => value + random() * 0.7)),
    );
    const threshold = 0.5 + random() / 2;
    assert.deepEqual(await clusterTracks(vectors, threshold), clustersByMatrix(vectors, threshold));
  }
});

test("thousands of tracks are grouped while others get their turn", async () => {
  const tracks = Array.from({ length: 5000 }, (_, at) =>
    unitLength(Float32Array.from({ length: 16 }, (_, place) => Math.sin(at * (place + 1)))),
  );
  let turns = 0;
  // The timer can fire only when the grouping gives way to the event loop, so the count shows how
  // often it did.
  const page = setInterval(() => turns++, 1);
  const groups = await clusterTracks(tracks);
  clearInterval(page);
  assert.equal(groups.flat().length, 5000);
  assert.ok(turns > 20, `${turns} turns`);
});

test("a gap in a track makes two ranges, and none is longer than the film", () => {
  // x is set to the time, which tells whose box a range got: 0.5 is the middle one of three. The
  // first range ends a step after its last box, at 1.5; the second would end at 3.5 and is cut to
  // the film's 3.2.
  const boxes = [0, 0.5, 1, 3].map((t): [number, number, number, number, number] => [
    t,
    t,
    0,
    1,
    1,
  ]);
  const ranges = rangesOf({ boxes }, 0.5, 3.2).map(({ from, to, box }) => [from, to, box.x]);
  assert.deepEqual(ranges, [
    [0, 1.5, 0.5],
    [3, 3.2, 3],
  ]);
});
