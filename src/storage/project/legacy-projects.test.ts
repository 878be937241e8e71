/*
 * Puts projects of the old layout on disk, opens them through `ProjectFolders` and checks what
 * arrives in the data folder and what stays with the creator. One test kills a child process
 * during the move and lets later runs finish it, one gives two projects the same id, and one lets
 * old files arrive again after the project has moved out.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import {
  mkdir,
  mkdtempDisposable,
  readdir,
  readFile,
  stat,
  utimes,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { ProjectFolders } from "../project-folders.ts";

const CHATS = 6;
const chat = (number: number) => `chat ${number}\n`;

/** A project as earlier versions kept it: everything in the creator's folder. */
async function makeOldProject(folder: string, id: string, chats = 0) {
  const manifest = { format: "tavren-project", id, media: [{ broken: true }] };
  await mkdir(join(folder, ".tavren", "history"), { recursive: true });
  await mkdir(join(folder, "chats"));
  await mkdir(join(folder, "media"));
  await writeFile(join(folder, "project.json"), JSON.stringify(manifest));
  // `comp.folder` marks the timeline with the place it came from, so that a test can tell whose it
  // is after the move.
  await writeFile(join(folder, "timeline.json"), JSON.stringify({ id, comp: { folder } }));
  await writeFile(join(folder, ".tavren", "captions.json"), "[]");
  await writeFile(join(folder, ".tavren", "history", "1.json"), "{}");
  for (let number = 0; number < chats; number++) {
    const file = join(folder, "chats", `${number}.jsonl`);
    await writeFile(file, chat(number));
    // Dates chat 3 three seconds after the epoch, a time that a copy has only if it was set on
    // purpose.
    await utimes(file, number, number);
  }
}

test("a project of the older layout moves out whole, however often it is interrupted", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-legacy-"));
  const root = join(temp.path, "Videos");
  const dataRoot = join(temp.path, "projects");
  await makeOldProject(join(root, "Trip"), "trip", CHATS);
  // What a copy that was killed in place left.
  await mkdir(join(dataRoot, "trip"), { recursive: true });
  // This is exactly how the real timeline begins, so it counts as a cut copy and is replaced. Any
  // other text would be kept.
  await writeFile(join(dataRoot, "trip", "timeline.json"), '{"id":"tr');

  const chats = join(dataRoot, "trip", "chats");
  const store = JSON.stringify(import.meta.resolve("../project-folders.ts"));
  // Lets three renames pass and kills the process at the fourth. `syncBuiltinESMExports` carries
  // the replaced function over to named imports, without which the store would go on with the real
  // one.
  const script = `
    import fs from "node:fs/promises";
    import { syncBuiltinESMExports } from "node:module";
    const { rename } = fs;
    let left = 3;
    fs.rename = (...paths) => left-- ? rename(...paths) : process.kill(process.pid, "SIGKILL");
    syncBuiltinESMExports();
    const { ProjectFolders } = await import(${store});
    await new ProjectFolders(${JSON.stringify({ root, dataRoot })}).list();`;
  // The first run spends one rename on the history file and two on chats. The second finds those
  // in place and adds three chats, which makes 5 of 6.
  for (const copied of [2, 5]) {
    spawnSync(process.execPath, ["--input-type=module", "--eval", script], { stdio: "inherit" });
    const whole = (await readdir(chats)).filter((name) => name.endsWith(".jsonl"));
    assert.equal(whole.length, copied);
    // The old manifest must outlast each broken run, since the next one finds the project by it.
    assert.ok(existsSync(join(root, "Trip", "project.json")));
  }

  const projects = new ProjectFolders({ root, dataRoot, trash: async () => {}, log: assert.fail });
  const opened = JSON.parse(String(await projects.read("trip", "project")));
  assert.deepEqual(opened, { id: "trip", title: "Trip", comp: { folder: join(root, "Trip") } });
  for (let number = 0; number < CHATS; number++) {
    const file = join(chats, `${number}.jsonl`);
    assert.ok((await readFile(file, "utf8")) === chat(number), `chat ${number} is whole`);
    assert.equal((await stat(file)).mtimeMs, number * 1000);
  }
  assert.deepEqual(await readdir(join(root, "Trip")), ["media"]);
  assert.ok(!existsSync(join(dataRoot, "trip", "captions.json")));
});

test("two old projects with one id both stay", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-legacy-"));
  const root = join(temp.path, "Videos");
  const dataRoot = join(temp.path, "projects");
  for (const title of ["Trip", "Copy of Trip"]) {
    await makeOldProject(join(root, title), "trip");
    await sleep(20); // the older one keeps the id
  }
  const projects = new ProjectFolders({ root, dataRoot, trash: async () => {}, log: assert.fail });
  // A fresh id begins with "p" and so sorts before "trip", which puts the copy first.
  const [copy, first] = (await projects.list()).sort((a, b) => (a.id < b.id ? -1 : 1));
  assert.equal(first?.id, "trip");
  assert.match(String(copy?.id), /^p[0-9a-z]+$/);
  const { id, comp } = JSON.parse(
    await readFile(join(dataRoot, `${copy?.id}`, "timeline.json"), "utf8"),
  );
  // The timeline carries the new id too, and its content is still that of the copied folder.
  assert.deepEqual([id, comp.folder], [copy?.id, join(root, "Copy of Trip")]);
});

test("an old project that another computer fills and works on loses no timeline", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-legacy-"));
  const root = join(temp.path, "Videos");
  const dataRoot = join(temp.path, "projects");
  const folder = join(root, "Trip");
  const saved = (updatedAt: number) => JSON.stringify({ updatedAt, comp: { cut: updatedAt } });
  const arrive = (name: string, text: string) => writeFile(join(folder, name), text);
  const projects = new ProjectFolders({ root, dataRoot, trash: async () => {}, log: assert.fail });
  const open = async () => {
    await projects.list();
    // If `read` answers null, `String` and `JSON.parse` turn it into null again, and `comp` is
    // undefined.
    return JSON.parse(String(await projects.read("trip", "project")))?.comp;
  };

  await mkdir(join(folder, "media"), { recursive: true });
  const manifest = JSON.stringify({ format: "tavren-project", id: "trip" });
  await arrive("project.json", manifest);
  assert.equal(await open(), undefined);
  // Comes alone, as the manifest has moved out already. The folder's name leads to the project
  // that still lacks a timeline.
  await arrive("timeline.json", saved(1));
  assert.deepEqual(await open(), { cut: 1 });

  // 3 is newer than the stored 1, so it takes over and 1 becomes a checkpoint. Then 2 is older
  // than 3, so 3 stays and 2 becomes the checkpoint.
  for (const [updatedAt, cut] of [
    [3, 3],
    [2, 3],
  ] as const) {
    await arrive("project.json", manifest);
    await arrive("timeline.json", saved(updatedAt));
    assert.deepEqual(await open(), { cut });
  }
  assert.deepEqual(await projects.checkpoints("trip"), [{ cut: 1 }, { cut: 2 }]);
});
