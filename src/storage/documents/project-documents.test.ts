/*
 * Runs project documents against real files in a temporary folder: authorship and merging of
 * versions, refused and failed writes, naming, trash, sudden kills, a full disk, and the lookup of
 * pictures and paths. `projectWith` gives a project whose clock and agent flag are plain fields,
 * so a test sets time and authorship by assignment. Text from `put` goes straight to the disk and
 * enters the history only once the documents look at the file again, as after `changed`; `write`
 * goes through them as the creator. Histories are compared newest first, as `author: text`.
 */
import assert from "node:assert/strict";
import { execFileSync, fork } from "node:child_process";
import { once } from "node:events";
import {
  link,
  mkdir,
  mkdtempDisposable,
  readdir,
  readFile,
  rename,
  rm,
  symlink,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { killedAnywhere } from "../../../tests/killed-at.ts";
import { until } from "../../../tests/processes.ts";
import { smallDisk } from "../../../tests/small-disk.ts";
import { documentPath } from "./document-path.ts";
import { documentImageFile } from "./document-pictures.ts";
import { ProjectDocuments } from "./project-documents.ts";
import { ProjectWatch } from "./project-watch.ts";

const MINUTE_MS = 60_000;
const ID = "film";
const SCRIPT = "docs/script.md";

/** A project whose clock and agent are in the hands of the test. */
async function projectWith(texts: Record<string, string>) {
  const temp = await mkdtempDisposable(join(tmpdir(), "tavren-documents-"));
  const folder = join(temp.path, "film");
  const trash = join(temp.path, "trash");
  const world = { now: Date.now(), isAgentAtWork: false };
  const logged: string[] = [];
  const start = () =>
    new ProjectDocuments({
      // Any id but `ID` gets null, which stands for a project that doesn't exist. The history lies
      // beside the project's folder, not in it, so renaming or replacing that folder leaves it
      // alone.
      inPlace: async (id, job) => (id === ID ? job(folder, join(temp.path, "state")) : null),
      turnActive: () => world.isAgentAtWork,
      trash: (path) => rename(path, join(trash, basename(path))),
      log: (line) => logged.push(line),
      now: () => world.now,
    });
  const documents = start();

  async function put(path: string, text: string | Uint8Array) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
  await mkdir(trash);
  for (const [path, text] of Object.entries(texts)) await put(path, text);

  return {
    folder,
    state: join(temp.path, "state"),
    trash,
    world,
    logged,
    documents,
    /** The documents as the next run of the application has them. */
    restart: start,
    put,
    /** The creator writes over whatever is there. */
    async write(path: string, text: string) {
      // The version is read just before the write, so the write isn't refused as changed; tests of
      // refusal call `documents.write` themselves.
      const base = (await documents.read(ID, path))?.version ?? null;
      assert.equal((await documents.write(ID, path, text, base)).ok, true);
    },
    /** Who wrote what, the newest first. */
    async history(path: string): Promise<string[]> {
      const versions = await documents.versions(ID, path);
      const texts = versions.map(({ id }) => documents.version(ID, path, id));
      return (await Promise.all(texts)).map((text, i) => `${versions[i]?.by}: ${text}`);
    },
    [Symbol.asyncDispose]: () => temp.remove(),
  };
}

test("a watched document knows its three authors, and what the agent changed", async () => {
  await using at = await projectWith({ [SCRIPT]: "a first draft" });
  const { documents, world } = at;
  const watch = new ProjectWatch({
    folderOf: async () => at.folder,
    changed() {},
    documents: (id, paths) => documents.changed(id, paths),
    started: (id) => documents.watching(id),
    stopped: (id) => documents.forget(id),
    log: assert.fail,
  });
  const newest = async (entry: string) => (await at.history(SCRIPT))[0] === entry;
  try {
    assert.equal(await watch.add(ID, 1), true);
    await at.write(SCRIPT, "mine");
    // Each turn replaces the file by a rename, as many editors save. How many of the ten takes the
    // watch sees depends on timing, so the test waits for the last one only.
    const replace =
      'for i in 1 2 3 4 5 6 7 8 9 10; do echo "take $i" > new; mv new script.md; done';
    execFileSync("sh", ["-c", replace], { cwd: join(at.folder, "docs") });
    await until(() => newest("outside: take 10\n"));
    // A review starts only with a change made while the agent is at work; one from outside leaves
    // none.
    assert.equal(await documents.review(ID, SCRIPT), null);

    world.isAgentAtWork = true;
    await at.put(SCRIPT, "better");
    await until(() => newest("agent: better"));
    assert.deepEqual(await documents.review(ID, SCRIPT), { base: "take 10\n" });
    // The creator's own write doesn't settle the review: its base stays `take 10`, and the list
    // still marks the document.
    await at.write(SCRIPT, "better still");
    assert.equal((await documents.list(ID))[0]?.review, true);

    // The agent brings back exactly the base text, so nothing is left to look at and the review
    // ends by itself.
    await at.put(SCRIPT, "take 10\n");
    await until(async () => (await documents.review(ID, SCRIPT)) === null);
    const authors = (await at.history(SCRIPT)).map((entry) => entry.split(":", 1)[0]);
    // Keeps an author only where the next older entry has another one. However many takes were
    // recorded, they count as a single `outside`.
    const turns = authors.filter((author, i) => author !== authors[i + 1]);
    assert.deepEqual(turns, ["agent", "you", "agent", "outside", "you"]);
  } finally {
    watch.close();
  }
});

test("a text that no history has yet outlives the agent that changes or deletes it", async () => {
  await using at = await projectWith({ [SCRIPT]: "old", "docs/notes.txt": "ideas" });
  const { documents, world } = at;
  // Takes note of the texts as they are now. Without this there would be no former text to keep
  // once the agent has overwritten or deleted the files.
  await documents.watching(ID);
  world.isAgentAtWork = true;
  await at.put(SCRIPT, "new");
  await rm(join(at.folder, "docs/notes.txt"));
  // The path under `media` is no listed document and is passed over. A deletion adds no version of
  // its own; it only makes sure that the last seen text is kept.
  await documents.changed(ID, [SCRIPT, "docs/notes.txt", "media/clip.md"]);
  assert.deepEqual(await at.history(SCRIPT), ["agent: new", "you: old"]);
  assert.deepEqual(await at.history("docs/notes.txt"), ["you: ideas"]);
});

test("steady writing keeps one version, a pause makes another, and fifty stay", async () => {
  await using at = await projectWith({ [SCRIPT]: "" });
  const { world } = at;
  const write = async (minutesLater: number, text: string) => {
    world.now += minutesLater * MINUTE_MS;
    await at.write(SCRIPT, text);
  };
  // Each write is compared with the version before it, not with the first of the row, so steps of
  // 5 minutes go on merging although the row spans 15.
  for (const text of ["a", "ab", "abc", "abcd"]) await write(5, text);
  await write(11, "x");
  assert.deepEqual(await at.history(SCRIPT), ["you: x", "you: abcd"]);
  // Within ten minutes, `x` may be replaced, and only one character goes. The version below it
  // already holds `abcd`, so `x` is dropped and nothing is added.
  await write(1, "abcd");
  assert.deepEqual(await at.history(SCRIPT), ["you: abcd"]);
  // The distance in time counts without its sign: 588 minutes before the last version is a pause
  // too, so `y` doesn't merge.
  await write(-600, "y"); // the clock was set back
  assert.deepEqual(await at.history(SCRIPT), ["you: y", "you: abcd"]);

  // With 11 minutes between them no two versions belong to one stretch of writing, so the oldest
  // go first: of 52, `abcd` and `y` are dropped.
  for (let i = 1; i <= 50; i++) await write(11, `take ${i}`);
  const kept = await at.history(SCRIPT);
  assert.deepEqual([kept.length, kept[0], kept[49]], [50, "you: take 50", "you: take 1"]);
  const [history = ""] = await readdir(join(at.state, "docs"));
  // Fifty texts and the index: the files of dropped versions are gone as well.
  assert.equal((await readdir(join(at.state, "docs", history))).length, 51);
});

test("what a creator wrote stays a version when they go back, or write over all of it", async () => {
  for (const next of ["a draft", "", "oops"]) {
    await using at = await projectWith({ [SCRIPT]: "" });
    await at.write(SCRIPT, "a draft");
    at.world.now += 24 * 60 * MINUTE_MS;
    // The piece has 32 characters, so the text has 288. Going back to `a draft` takes out 281 of
    // them, far over the limit of 100, which keeps the long text although the next write follows
    // at once.
    const work = "a draft, and a long day's work. ".repeat(9);
    await at.write(SCRIPT, work);
    await at.write(SCRIPT, next);
    assert.deepEqual(await at.history(SCRIPT), [`you: ${next}`, `you: ${work}`, "you: a draft"]);
  }
});

test("a program that saves every few seconds leaves the versions that others wrote before", async () => {
  await using at = await projectWith({ [SCRIPT]: "" });
  await at.documents.watching(ID);
  for (const text of ["mine", "mine, a day later"]) {
    await at.write(SCRIPT, text);
    at.world.now += 24 * 60 * MINUTE_MS;
  }
  // Together with the creator's two versions, 62 would be kept. Beyond fifty, the first version
  // that its own author followed within ten minutes goes, which is the oldest save left; the
  // creator's two are never such, as a day or another author comes after them.
  for (let save = 1; save <= 60; save++) {
    at.world.now += 3000;
    await at.put(SCRIPT, `save ${save}`);
    await at.documents.changed(ID, [SCRIPT]);
  }
  const kept = await at.history(SCRIPT);
  assert.deepEqual(kept.slice(-2), ["you: mine, a day later", "you: mine"]);
  assert.deepEqual([kept.length, kept[0]], [50, "outside: save 60"]);
});

test("a write over what the creator hasn't seen is refused, and one that can't be done fails", async () => {
  const most = 1024 * 1024;
  await using at = await projectWith({
    [SCRIPT]: "theirs",
    "docs/page.md": "\ufeffp",
    "a.txt": "a",
  });
  const { documents } = at;
  await symlink("../a.txt", join(at.folder, "docs/link.md"));
  await symlink(tmpdir(), join(at.folder, "docs/outside"));
  // In UTF-8 the byte 0xe9 must be followed by others, so this file isn't valid text, and a write
  // over it has to fail rather than replace what can't be shown.
  await at.put("docs/latin.txt", Uint8Array.of(0x63, 0xe9));
  const failed = { ok: false, reason: "failed" };

  const current = await documents.read(ID, SCRIPT);
  const changed = { ok: false, reason: "changed", current };
  assert.deepEqual(await documents.write(ID, SCRIPT, "mine", null), changed);
  // A base for a document that isn't there counts as a change too, with null as the current state,
  // and must not create the file.
  assert.deepEqual(await documents.write(ID, "docs/gone.md", "mine", "0".repeat(16)), {
    ...changed,
    current: null,
  });

  const link = await documents.read(ID, "docs/link.md");
  assert.deepEqual([link?.text, link?.readOnly], ["a", true]);
  // The right version doesn't help: a document reached through a link can be read but not written.
  assert.deepEqual(await documents.write(ID, "docs/link.md", "b", link?.version ?? ""), failed);
  assert.deepEqual(await documents.write(ID, "docs/latin.txt", "b", null), failed);
  assert.deepEqual(await documents.write(ID, "docs/outside/a.md", "b", null), failed);
  // `é` takes two bytes in UTF-8, so this is two bytes over 1 MiB, while the write below hits the
  // limit exactly. Counting characters would let both pass.
  assert.deepEqual(
    await documents.write(ID, "docs/new.md", "é".repeat(most / 2 + 1), null),
    failed,
  );
  assert.equal((await documents.write(ID, "docs/new.md", "é".repeat(most / 2), null)).ok, true);
  assert.equal((await documents.read(ID, "docs/page.md"))?.text, "\ufeffp");
  // The refused and failed writes have left neither new documents nor temporary files.
  assert.deepEqual((await readdir(join(at.folder, "docs"))).sort(), [
    "latin.txt",
    "link.md",
    "new.md",
    "outside",
    "page.md",
    "script.md",
  ]);
});

test("documents are made, named, put in the trash and listed", async () => {
  // Three bytes each in UTF-8 make 240, and 243 with `.md`: close to the 255 bytes that common
  // file systems allow for a name.
  const long = "場".repeat(80);
  await using at = await projectWith({
    "docs/a/b/c/deep.md": "",
    "docs/a/b/c/d/deeper.md": "",
    "docs/cafe\u0301.md": "coffee",
    "docs/large.md": "x".repeat(2 * 1024 * 1024),
    "docs/.hidden.md": "",
    "docs/film.pdf": "",
  });
  const { documents } = at;
  await documents.watching(ID);
  const made = async (title?: string, kind?: "table") =>
    (await documents.create(ID, title, kind))?.path;
  assert.equal(await made("Script.md"), "docs/Script.md");
  assert.equal(await made("Script"), "docs/Script 2.md");
  assert.equal(await made("..."), "docs/Untitled.md");
  assert.equal(await made("Shots", "table"), "docs/Shots.table");
  assert.equal(await readFile(join(at.folder, "docs/Shots.table"), "utf8"), '{"table":1}\n');
  assert.equal(await made(long), `docs/${long}.md`);

  await at.write("docs/Script.md", "the boats come in");
  const renamed = async (path: string, title: string) =>
    (await documents.rename(ID, path, title))?.path;
  // `Script 2.md` is taken by the document made above, so the number is added to the whole title.
  assert.equal(await renamed("docs/Script.md", "Script 2"), "docs/Script 2 2.md");
  // An extension in the title is dropped, and the document keeps its own.
  assert.equal(await renamed("docs/Script 2 2.md", "Boats.txt"), "docs/Boats.md");
  assert.equal(await renamed("docs/Boats.md", "Boats"), "docs/Boats.md");
  assert.equal(await renamed("docs/Boats.md", "/"), undefined);
  // Two hard links are one file with two names. Comparing files alone would take `Boats.md` for
  // the document's own name, yet it must count as taken.
  await link(join(at.folder, "docs/Boats.md"), join(at.folder, "docs/Same.md"));
  assert.equal(await renamed("docs/Same.md", "Boats"), "docs/Boats 2.md");
  await rm(join(at.folder, "docs/Boats 2.md"));
  assert.deepEqual(await at.history("docs/Boats.md"), ["you: the boats come in"]);
  await at.write(`docs/${long}.md`, "a long name");
  // On disk the name is decomposed and here it is composed. The list below has `café` once, so the
  // write reached the existing file.
  await at.write("docs/café.md", "tea");

  await documents.setReview(ID, "docs/Boats.md", "the boats");
  assert.equal(await documents.remove(ID, "docs/Boats.md"), true);
  assert.equal(await documents.remove(ID, "docs/Boats.md"), false);
  assert.deepEqual(await readdir(at.trash), ["Boats.md"]);
  // A document that comes back under its path finds its old versions, but not the review, which
  // ended with the removal.
  await at.put("docs/Boats.md", "the boats are back");
  assert.equal(await documents.review(ID, "docs/Boats.md"), null);
  assert.deepEqual(await at.history("docs/Boats.md"), ["you: the boats come in"]);

  await rename(at.folder, `${at.folder} away`);
  assert.equal(await made("Lost"), undefined);
  await rename(`${at.folder} away`, at.folder);

  // Not listed are `deeper.md`, one folder further down than `deep.md`, the document of 2 MiB, the
  // hidden one and the PDF.
  const listed = await documents.list(ID);
  assert.deepEqual(listed.map(({ title }) => title).sort(), [
    "Boats",
    "Script 2",
    "Shots",
    "Untitled",
    "café",
    "deep",
    long,
  ]);
  assert.equal(listed[0]?.title, "Boats");
  assert.deepEqual(await documents.list("another"), []);
  // Failures to keep a history are only logged, so an empty log is what shows that none was
  // swallowed above.
  assert.deepEqual(at.logged, []);
});

test("documents whose names only look the same are two", async () => {
  const apart = "docs/cafe\u0301/cafe\u0301.md";
  await using at = await projectWith({ [apart]: "apart", [apart.normalize("NFC")]: "composed" });
  // Both names have the same composed form, which would give one path twice. The list has to part
  // them first, so that each path it returns reads its own text.
  const listed = (await at.documents.list(ID)).map(({ path }) => at.documents.read(ID, path));
  assert.deepEqual((await Promise.all(listed)).map((one) => one?.text).sort(), [
    "apart",
    "composed",
  ]);
});

test("killed in the middle of a write, a document and its history are whole", async () => {
  await using at = await projectWith({ [SCRIPT]: "1" });
  const writer = join(import.meta.dirname, "fixtures", "endless-document-writer.ts");
  for (let kill = 0; kill < 4; kill++) {
    const child = fork(writer, [dirname(at.folder)], {
      stdio: ["ignore", "ignore", "inherit", "ipc"],
    });
    // Listens before the kill, so that the exit can't be missed. Only after it is it sure that
    // nobody writes while the files are read.
    const gone = once(child, "exit");
    await once(child, "message"); // it is at work
    await wait(Math.random() * 60);
    child.kill("SIGKILL");
    await gone;

    const text = (await at.documents.read(ID, SCRIPT))?.text ?? "";
    // The text must be one number of 13 digits, repeated without a rest. A write cut short or
    // mixed with another breaks the pattern, and so does the `1` from the start.
    assert.match(text, /^(\d{13})\1*$/);
    const history = await at.history(SCRIPT);
    assert.ok(history.length > 0);
    for (const entry of history) assert.match(entry, /^you: (\d{13})\1*$/);
  }
});

test("killed while it gets a new name, a document keeps its history and its review", async () => {
  await killedAnywhere(
    async () => {
      const at = await projectWith({ [SCRIPT]: "" });
      await at.write(SCRIPT, "the boats");
      await at.documents.setReview(ID, SCRIPT, "boats");
      return at;
    },
    (at) => at.restart().rename(ID, SCRIPT, "Boats"),
    async (at) => {
      await using _ = at;
      // A fresh instance has settled no project yet, so its first job puts right what the kill
      // left: the history follows if the file has its new name, otherwise the noted move is
      // cleared.
      const documents = at.restart();
      const listed = await documents.list(ID);
      assert.deepEqual(
        listed.map(({ size, review }) => [size, review]),
        [[9, true]],
      );
      // Depending on the moment of the kill, either name is right. What counts is that there is
      // one document, and that its version and review are found under the name it has.
      const path = String(listed[0]?.path);
      assert.equal((await documents.versions(ID, path)).length, 1, path);
      assert.deepEqual(await documents.review(ID, path), { base: "boats" });
    },
  );
});

test("a full disk fails the write and keeps the document", async (t) => {
  await using at = await projectWith({});
  await using disk = await smallDisk(1024);
  if (!disk) return t.skip("needs root on Linux, to mount a small disk");
  // The project was made without texts, so its folder doesn't exist yet and the link can take its
  // place. The history stays outside the small disk.
  await symlink(disk.path, at.folder);
  await at.put(SCRIPT, "the old text");
  const base = (await at.documents.read(ID, SCRIPT))?.version ?? "";
  const write = async (base: string | null) => {
    const written = await at.documents.write(ID, SCRIPT, "x".repeat(1024 * 1024), base);
    return written.ok || written.reason;
  };
  // With the right base the write runs out of space; with null it is refused for the version
  // before space matters.
  assert.deepEqual([await write(base), await write(null)], ["failed", "changed"]);
  assert.equal(await readFile(join(at.folder, SCRIPT), "utf8"), "the old text");
  // The part that was written before the disk was full is gone as well.
  assert.deepEqual(await readdir(join(at.folder, "docs")), ["script.md"]);
});

/**
 * The name is stored decomposed, while the source below encodes it composed, so it is found only
 * by comparing with the names on disk.
 */
const FROM_MAC = "docs/가을.png".normalize("NFD");

test("a document finds the pictures of its project, and no others", async () => {
  await using at = await projectWith({
    [SCRIPT]: "",
    "top.png": "",
    "docs/pic.png": "",
    "docs/my pic.png": "",
    "docs/100%.png": "",
    [FROM_MAC]: "",
    "../secret.png": "",
  });
  // Seen from `docs`, this leads to `secret.png` beside the project's folder: a real picture with
  // a fitting name, refused only for where it lies.
  await symlink("../../secret.png", join(at.folder, "docs/link.png"));
  const sources: [source: string, file: string | null][] = [
    [" pic.png?size=2 ", "docs/pic.png"],
    ["my%20pic.png", "docs/my pic.png"],
    ["100%.png#top", "docs/100%.png"],
    ["top.png", "top.png"],
    [encodeURI("가을.png"), FROM_MAC],
    [join(at.folder, "top.png"), "top.png"],
    [`file://${at.folder}/docs/my%20pic.png`, "docs/my pic.png"],
    ["../../secret.png", null],
    ["link.png", null],
    ["script.md", null],
    ["https://tavren.example/pic.png", null],
    ["//tavren.example/pic.png", null],
    ["data:image/png;base64,", null],
    ["", null],
  ];
  for (const [source, file] of sources) {
    const found = await documentImageFile(at.folder, SCRIPT, source);
    assert.equal(found, file && join(at.folder, file), source);
  }
});

/**
 * `media` is accepted and the extension may be in capitals; an accepted path comes back composed.
 * `..` is refused by the same rule as hidden names, since it starts with a dot.
 */
const paths: [path: string, accepted: string | null][] = [
  ["media/Clip notes.MD", "media/Clip notes.MD"],
  ["docs/a/cafe\u0301.table", "docs/a/café.table"],
  ["notes.md", null],
  ["other/notes.md", null],
  ["docs/.notes.md", null],
  ["docs/../notes.md", null],
  ["docs/a.pdf", null],
  ["docs//a.md", null],
  ["/docs/a.md", null],
  ["c:docs/a.md", null],
  ["docs\\a.md", null],
];
for (const [path, accepted] of paths) {
  test(`${path} as the path of a document`, () => assert.equal(documentPath(path), accepted));
}
