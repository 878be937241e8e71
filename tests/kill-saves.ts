import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { writeSync } from "node:fs";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { ProjectFolders } from "../src/storage/project-folders.ts";

const SELF = fileURLToPath(import.meta.url);
const SIDE_BY_SIDE = 4;
const ID = "film";

/**
 * A process saves a project again and again and is killed in the middle. Each time the project must
 * open with the last timeline that was saved, or with the one that was just being saved.
 */
export async function killSaves(kills: number) {
  const lanes = Array.from({ length: SIDE_BY_SIDE }, async (_, lane) => {
    await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-kill-"));
    const projects = projectsIn(temp.path);
    await projects.write(ID, "project", timeline(0));
    await writeFile(join(String(await projects.folderOf(ID)), "media", "clip.txt"), "clip");

    let saved = 0;
    for (let kill = lane; kill < kills; kill += SIDE_BY_SIDE) {
      const reported = await saveUntilKilled(temp.path, saved + 1);
      const found = await openedNumber(projectsIn(temp.path));
      assert.ok([reported, reported + 1].includes(found), `saved ${reported}, opened ${found}`);
      saved = found;
    }
  });
  for (const lane of await Promise.allSettled(lanes)) {
    if (lane.status === "rejected") throw lane.reason;
  }
}

function projectsIn(folder: string) {
  return new ProjectFolders({
    root: join(folder, "Videos"),
    dataRoot: join(folder, "projects"),
    trash: async () => {},
    log: (line) => assert.fail(line),
  });
}

/** Every part of it tells the number. Every third save gives it a new title, which moves its folder. */
function timeline(number: number): string {
  const segments = [{ start: 0, end: 1, text: `said ${number}`.repeat(1000) }];
  const transcripts = Object.fromEntries(Array.from("abcdefgh", (assetId) => [assetId, segments]));
  const title = `Film ${Math.floor(number / 3)}`;
  return JSON.stringify({ title, number, comp: { semantics: { transcripts } } });
}

/** The number of the last save that was reported as done. */
async function saveUntilKilled(folder: string, first: number): Promise<number> {
  const child = spawn(process.execPath, [SELF, "save", folder, String(first)], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const ended = once(child, "close");
  let printed = "";
  child.stdout.on("data", (chunk) => {
    printed += chunk;
  });
  await Promise.race([once(child.stdout, "data"), ended]);
  await sleep(Math.random() * 40);
  child.kill("SIGKILL");
  await ended;
  return Number(printed.trim().split("\n").at(-1));
}

async function openedNumber(projects: ProjectFolders): Promise<number> {
  const opened = JSON.parse(String(await projects.read(ID, "project")));
  const { number, comp } = opened;
  assert.deepEqual(comp, JSON.parse(timeline(number)).comp);
  const clip = join(String(await projects.folderOf(ID)), "media", "clip.txt");
  assert.equal(await readFile(clip, "utf8"), "clip");
  return number;
}

async function saveForEver(folder: string, first: number) {
  const projects = projectsIn(folder);
  for (let number = first; ; number++) {
    await projects.write(ID, "project", timeline(number));
    writeSync(1, `${number}\n`); // fails, and so ends the process, when nobody reads any more
  }
}

if (import.meta.main) {
  const [what, folder = "", first] = process.argv.slice(2);
  if (what === "save") {
    await saveForEver(folder, Number(first));
  } else {
    const kills = Number(what ?? 1000);
    await killSaves(kills);
    console.log(`killed ${kills} times: each time the project opened whole`);
  }
}
