/*
 * Changes a film while `readUnchanged` is reading it and checks what the caller is told: the
 * result, the reader's own error, or that the film changed or went away. The change runs inside
 * the reading callback, so it comes after the call has begun and before the reader gives its
 * result or fails. Two further tests cover a film replaced beforehand and one whose disk gives
 * errors.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdtempDisposable, rename, rm, symlink, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { contentSigForFile } from "./content-signature.ts";
import { readUnchanged } from "./read-unchanged.ts";

const fails = () => Promise.reject(new Error("moov atom not found"));
const CHANGED = "film.mp4 changed while it was read: try again";
const AWAY =
  "film.mp4 went away while it was read: put it back or connect its disk, then try again";

type Change = (film: string) => Promise<unknown>;
const replace: Change = async (film) => {
  // The new film is as long as the old one, 5 bytes, so its size can't tell them apart. Renaming
  // puts it in place in one step, without a moment when no film is there.
  await writeFile(`${film}.new`, "other");
  await rename(`${film}.new`, film);
};
const cutOffAndDelete: Change = async (film) => {
  await writeFile(film, "fi");
  await rm(film);
};
/**
 * A deleted film has two outcomes: a result read from it before still counts, as its content
 * hadn't changed, while `null` or an error from the reader is told as the film having gone away.
 * The reader's own error gets through only where the film stayed as it was.
 */
const cases: [what: string, change: Change, read: () => Promise<unknown>, told: string][] = [
  ["stays", async () => {}, async () => "read", "read"],
  ["stays, and can't be read", async () => {}, fails, "moov atom not found"],
  ["is only touched", (film) => utimes(film, 0, 0), async () => "read", "read"],
  ["is replaced", replace, async () => "read", CHANGED],
  ["is replaced, and half of it can't be read", replace, fails, CHANGED],
  ["is cut off", (film) => writeFile(film, "fi"), async () => "read", CHANGED],
  ["is deleted at the end", (film) => rm(film), async () => "read", "read"],
  ["is cut off, then deleted", cutOffAndDelete, async () => "read", AWAY],
  ["is deleted before it is read", (film) => rm(film), async () => null, AWAY],
  ["is deleted in the middle", (film) => rm(film), fails, AWAY],
];
for (const [what, change, read, told] of cases) {
  test(`reading a film that ${what}`, async () => {
    await using folder = await mkdtempDisposable(join(tmpdir(), "tavren-read-"));
    const path = join(folder.path, "film.mp4");
    await writeFile(path, "first");
    const reading = readUnchanged([{ path }], async () => {
      await change(path);
      return read();
    });
    // A failure becomes its message here, so that results and errors compare with `told` alike.
    assert.equal(await reading.catch(({ message }) => message), told);
  });
}

test("what was found out for one film isn't kept for the one that has taken its place", async () => {
  await using folder = await mkdtempDisposable(join(tmpdir(), "tavren-read-"));
  const path = join(folder.path, "film.mp4");
  await writeFile(path, "first");
  const sig = await contentSigForFile(path);
  // The film is replaced before the call, so only `sig`, made from the former one, can show that
  // it is another.
  await replace(path);
  await assert.rejects(readUnchanged([{ path, sig }], assert.fail), { message: CHANGED });
});

/** A file of Linux that is there, and gives an error to whoever reads it. */
const FAILING = "/sys/devices/software/power/autosuspend_delay_ms";

test("a film that its disk or cloud doesn't give isn't taken for one without sound", async (t) => {
  // `t.skip` only marks the test, so it takes the `return` to leave it.
  if (!existsSync(FAILING)) return t.skip("no file here fails when it is read");
  await using folder = await mkdtempDisposable(join(tmpdir(), "tavren-read-"));
  const path = join(folder.path, "film.mp4");
  // Through the link the error comes from a real read, while the message has to name `film.mp4`.
  await symlink(FAILING, path);
  await assert.rejects(readUnchanged([{ path }], assert.fail), {
    message: /^film.mp4 can't be read: a disk gives errors, or a cloud .*: check the connection/,
    code: "EIO",
  });
});
