/*
 * Holds the ways in which a film's file can change under somebody who reads it. Each change gets
 * the film's path, a second film and `upTo`, which supplies the sizes and pauses that vary. Those
 * that need an existing file go through `ifThere`, and the rest also work when the film is gone.
 */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import {
  appendFile,
  copyFile,
  open,
  readFile,
  rename,
  rm,
  stat,
  truncate,
  utimes,
} from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";

type UpTo = (below: number) => number;
type Change = (film: string, other: string, upTo: UpTo) => Promise<unknown>;

const PIECES = 4;

/** What becomes of a film while somebody works with it. `other` is a film of the same size. */
export const CHANGES: Record<string, Change> = {
  async replaced(film, other) {
    // The copy is made beside the film and then renamed over it, so a reader finds the old film or
    // the new one, never half of one.
    await copyFile(other, `${film}.new`);
    await rename(`${film}.new`, film);
  },
  "written anew": (film, other, upTo) => writeSlowly(film, other, "w", upTo),
  "written over": (film, other, upTo) =>
    writeSlowly(film, other, existsSync(film) ? "r+" : "w", upTo),
  "cut off": ifThere(async (film, _, upTo) =>
    truncate(film, Math.floor(((await stat(film)).size * upTo(100)) / 100)),
  ),
  grown: ifThere((film, _, upTo) => appendFile(film, Buffer.alloc(1 + upTo(100_000), 7))),
  deleted: (film) => rm(film, { force: true }),
  "away for a moment": ifThere(async (film, _, upTo) => {
    await rename(film, `${film}.away`);
    await wait(upTo(100));
    await rename(`${film}.away`, film);
  }),
  "dated anew": ifThere((film) => utimes(film, new Date(), new Date())),
  "written over with its old date": ifThere(async (film, other) => {
    // This copy only keeps the date. The write below gives the film a new one, so the second
    // `touch` has to come after it.
    await copyFile(film, `${film}.dated`);
    execFileSync("touch", ["-r", film, `${film}.dated`]);
    await using file = await open(film, "r+");
    await file.write(await readFile(other));
    execFileSync("touch", ["-r", `${film}.dated`, film]);
    await rm(`${film}.dated`);
  }),
};

function ifThere(change: Change): Change {
  return async (film, ...more) => existsSync(film) && change(film, ...more);
}

async function writeSlowly(film: string, other: string, how: "w" | "r+", upTo: UpTo) {
  const bytes = await readFile(other);
  const piece = Math.ceil(bytes.length / PIECES);
  await using file = await open(film, how);
  // Ten bytes go out in pieces of 3, 3, 3 and 1, with a pause after each in which the film is half
  // old or half missing.
  for (let from = 0; from < bytes.length; from += piece) {
    await file.write(bytes.subarray(from, from + piece), 0, null, from);
    await wait(upTo(30));
  }
  // With "r+" a longer film would keep its old end beyond the new bytes.
  await file.truncate(bytes.length);
}
