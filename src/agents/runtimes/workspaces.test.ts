/*
 * Runs ProjectWorkspaces against real temporary folders, which await using deletes when each test
 * ends. The tests follow one question: which folder dirFor picks as accounts change and as folders
 * come to exist. dirFor only works out a path, so a test makes the folder itself wherever a later
 * call should find it. The last test ages folders by hand and passes its own clock value to sweep.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import test from "node:test";
import { ifExists } from "./runtime-choice.ts";
import { ProjectWorkspaces } from "./workspaces.ts";

const MINUTE_MS = 60_000;

test("each account has its own workspaces, and the last one is remembered", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-workspaces-"));
  const root = join(temp.path, "workspaces");
  let account = async (): Promise<string | null> => "u1";
  // The inner arrow looks up the variable at each call, so reassigning account later also changes
  // what instances that are already open are told.
  const open = () => new ProjectWorkspaces({ root, account: () => account() });

  const workspaces = open();
  const own = await workspaces.dirFor("my project/1");
  assert.match(own, /account-[0-9a-f]{16}.my_project_1-[0-9a-f]{10}$/);
  await mkdir(own, { recursive: true });
  assert.deepEqual(await workspaces.all(), [own]);
  // The readable part is cut from 100 characters to 48, while the hash is taken over the whole id,
  // so long ids with the same beginning still get different names.
  assert.match(basename(await workspaces.dirFor("p".repeat(100))), /^p{48}-[0-9a-f]{10}$/);

  account = () => Promise.reject(new Error("account not yet known"));
  // A fresh instance has seen no account yet, so it must read the name that the first one stored
  // in .last-account.
  assert.equal(await open().dirFor("my project/1"), own);
  await writeFile(join(root, ".last-account"), "account-XYZ");
  // The stored text lacks the 16 hex digits of an account name, so it is ignored.
  assert.equal(await open().account(), "signed-out");
  // The first instance still holds the name in memory and never reads the spoilt file.
  assert.equal(await workspaces.dirFor("my project/1"), own);
});

test("agents go on with what they had begun before a sign-in, after its end, and for another account", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-workspaces-"));
  let user: string | null = null;
  const workspaces = new ProjectWorkspaces({ root: temp.path, account: async () => user });
  const begun = await workspaces.dirFor("p1");
  await mkdir(begun, { recursive: true });
  user = "u1";
  // u1 has no folder for p1, so the existing signed-out one wins over the path that would be u1's
  // own.
  assert.equal(await workspaces.dirFor("p1"), begun);
  assert.deepEqual(await workspaces.all(), [begun]); // so its skills stay up to date
  const own = await workspaces.dirFor("p2");
  assert.notEqual(dirname(own), dirname(begun));
  await mkdir(own, { recursive: true });
  user = null;
  assert.equal(await workspaces.dirFor("p2"), own);
  assert.deepEqual(await workspaces.all(), [own, begun]);
  user = "u2";
  assert.equal(await workspaces.dirFor("p2"), own);
});

test("workspaces go with their projects", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-workspaces-"));
  const root = temp.path;
  const removing: string[] = [];
  const workspaces = new ProjectWorkspaces({
    root,
    account: async () => null,
    removing: async (folder, remove) => {
      removing.push(folder);
      await remove();
    },
  });
  const now = Date.now();
  const make = async (id: string, minutesOld: number) => {
    const folder = await workspaces.dirFor(id);
    await mkdir(join(folder, "edit"), { recursive: true });
    const changed = (now - minutesOld * MINUTE_MS) / 1000;
    // Set after the inner folder is made, because making an entry renews the parent's modification
    // time. utimes takes seconds, hence the division by 1000.
    await utimes(folder, changed, changed);
    return folder;
  };
  // The first two are past the hour but stay because p1 is known, which also covers "folder:p1".
  // The third is unknown, yet at 59 minutes it is still spared; "gone" at 61 is not.
  const kept = await Promise.all([make("p1", 99), make("folder:p1", 99), make("new", 59)]);
  const gone = await make("gone", 61);
  // Its parent is neither an account folder nor the signed-out one, so sweep never looks inside.
  await mkdir(join(root, "notes", "other"), { recursive: true });

  const unreadable = () => Promise.reject(new Error("the projects can't be read"));
  await assert.rejects(workspaces.sweep(unreadable, now), /can't be read/);
  for (const none of [null, []]) {
    assert.deepEqual(await workspaces.sweep(async () => none, now), []);
  }
  assert.ok(await ifExists(gone));

  assert.deepEqual(await workspaces.sweep(async () => ["p1"], now), [gone]);
  assert.deepEqual(removing, [gone]);
  for (const folder of [...kept, join(root, "notes", "other")]) assert.ok(await ifExists(folder));

  await workspaces.remove("p1");
  assert.equal(await ifExists(kept[0] as string), null);
});
