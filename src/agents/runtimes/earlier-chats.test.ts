/*
 * Checks that moving earlier Claude chats into another home never costs a chat. Each test builds
 * an old and a new home in temporary folders, calls moveEarlierClaudeSessions and looks at what
 * both hold afterwards. They cover clashing names, a move that was broken off, links, and a source
 * that can't be read.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, readdir, readFile, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import test from "node:test";
import { moveEarlierClaudeSessions } from "./earlier-chats.ts";

async function write(path: string, text: string) {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
}

/** Memory is another volume than the disk. */
const VOLUMES = process.platform === "linux" ? [tmpdir(), "/dev/shm"] : [tmpdir()];

// On Linux the second round starts from /dev/shm. A plain rename fails between two file systems,
// so the chats have to get across another way.
for (const volume of VOLUMES) {
  test(`earlier chats move from ${volume} and replace nothing`, async () => {
    await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-chats-"));
    await using other = await mkdtempDisposable(join(volume, "tavren-chats-"));
    const [from, to] = [join(other.path, "claude-config"), join(temp.path, ".claude")];
    // Without an old home there is nothing to move, which is false and not an error.
    assert.equal(await moveEarlierClaudeSessions(from, to), false);

    await write(join(from, "settings.json"), "{}");
    await write(join(from, "projects", "p1", "old.jsonl"), "old");
    await write(join(from, "projects", "p1", "both.jsonl"), "earlier");
    await write(join(from, "projects", "p2", "notes", "a.md"), "whole");
    // The same name on both sides: the chat in the new home has to win.
    await write(join(to, "projects", "p1", "both.jsonl"), "Claude Code's");
    // Stands for what an interrupted move left behind. Its b.md must not turn up in the finished
    // p2, which is why the listing below expects a.md alone.
    await write(join(to, "projects", "p2.moving", "notes", "b.md"), "broken off");

    assert.equal(await moveEarlierClaudeSessions(from, to), true);
    const read = (name: string) => readFile(join(to, "projects", name), "utf8");
    assert.equal(await read("p1/old.jsonl"), "old");
    assert.equal(await read("p1/both.jsonl"), "Claude Code's");
    assert.equal(await read("p2/notes/a.md"), "whole");
    assert.deepEqual(await readdir(join(to, "projects", "p2", "notes")), ["a.md"]);
    // The old home is gone as a whole, its settings.json included.
    assert.deepEqual(await readdir(other.path), []);
  });
}

test("earlier chats follow the links that the creator made", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-chats-"));
  const [from, to] = [join(temp.path, "claude-config"), join(temp.path, ".claude")];
  const kept = join(temp.path, "kept");
  await write(join(from, "projects", "p1", "a.jsonl"), "one");
  await write(join(from, "projects", "p2", "b.jsonl"), "two");
  await mkdir(kept);
  await mkdir(join(to, "projects"), { recursive: true });
  // This project is a link to a folder elsewhere, so its chat has to land in that folder.
  await symlink(kept, join(to, "projects", "p1"));
  // This link leads back into the old home, so source and target are the same folder. Removing the
  // source without care would leave a dangling link and lose the chat.
  await symlink(join(from, "projects", "p2"), join(to, "projects", "p2"));

  assert.equal(await moveEarlierClaudeSessions(from, to), true);
  assert.equal(await readFile(join(kept, "a.jsonl"), "utf8"), "one");
  assert.equal(await readFile(join(to, "projects", "p2", "b.jsonl"), "utf8"), "two");
});

test("earlier chats that can't be read stay where they are", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-chats-"));
  const [from, to] = [join(temp.path, "claude-config"), join(temp.path, ".claude")];
  await mkdir(from);
  // The link names itself, so following it fails with ELOOP. The move has to reject and leave the
  // link in place.
  await symlink("projects", join(from, "projects"));
  await assert.rejects(moveEarlierClaudeSessions(from, to), { code: "ELOOP" });
  assert.deepEqual(await readdir(from), ["projects"]);

  await mkdir(join(to, "projects"), { recursive: true });
  // With the same folder as source and target nothing moves, and the folder must survive.
  assert.equal(await moveEarlierClaudeSessions(to, to), false);
  assert.deepEqual(await readdir(to), ["projects"]);
});
