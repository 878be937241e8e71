import { rm, stat, statfs } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { keepName } from "../../platform/files/being-written.ts";
import { cloneInto, moveToNew } from "../../platform/files/new-files.ts";
import { placeBeside } from "../../platform/files/unfinished.ts";
import { queueByKey } from "../../platform/queue.ts";
import { PutOff } from "./media-looks.ts";

export const LARGE_BYTES = 64 * 2 ** 20;
const MOST_SPARE_BYTES = 20 * 2 ** 30;
/** A copy that nobody has taken by then isn't wanted any more. */
const LEFT_MS = 60_000;

type Copy = { part: string; made: Promise<void>; isOver?: boolean; isTooLarge?: boolean };

/** Says that a film is too large for what is free on a disk. It can play from where it lies. */
export class NoRoom extends Error {
  readonly code = "ENOSPC";
  readonly syscall = "copyfile";
  readonly dest: string;

  constructor(folder: string) {
    super("ENOSPC: no space left on device");
    this.dest = folder;
  }
}

/** Says that a film is still being copied. */
export class StillCopied extends PutOff {}

/**
 * Copies for projects whose disk takes no links. That of a large film takes minutes, in which its project
 * has to be saved: it is made beside the project's queue, and put in its place by who asks again.
 */
export class LargeCopies {
  #copies = new Map<string, Copy>();
  #inTurn = queueByKey();

  /**
   * All parts of a project may ask for the same film: its copy lies in `folder` until one of them has it, and
   * goes along when the project gets a new title.
   */
  async put(source: string, target: string, { id, folder }: { id: string; folder: string }) {
    const { size, mtimeMs } = await stat(source);
    if (size < LARGE_BYTES) return cloneInto(source, target);
    const key = [source, size, mtimeMs, id].join();
    let copy = this.#copies.get(key);
    if (!copy) {
      await checkRoom(size, folder, MOST_SPARE_BYTES);
      copy = this.#begin(key, source, placeBeside(join(folder, basename(target))));
    }
    if (!copy.isOver) throw new StillCopied(copy.made);
    if (!copy.isTooLarge) this.#copies.delete(key); // one that failed is begun anew by who asks after that
    await copy.made;
    await moveToNew(join(folder, basename(copy.part)), target);
  }

  #begin(key: string, source: string, part: string): Copy {
    const copy: Copy = { part, made: this.#inTurn("", () => copyLarge(source, part)) };
    this.#copies.set(key, copy);
    const leave = () => {
      if (this.#copies.get(key) !== copy) return;
      this.#copies.delete(key);
      void rm(part, { force: true }).catch(() => {});
    };
    const end = (error?: NodeJS.ErrnoException) => {
      copy.isOver = true;
      // A disk that takes no file of this size never will, as with FAT32: it isn't tried again.
      copy.isTooLarge = error?.code === "EFBIG";
      if (!copy.isTooLarge) setTimeout(leave, LEFT_MS).unref();
    };
    copy.made.then(() => end(), end);
    return copy;
  }
}

export async function copyLarge(source: string, target: string) {
  const folder = dirname(target);
  using _ = keepName(folder);
  await checkRoom((await stat(source)).size, folder);
  await cloneInto(source, target);
}

/**
 * What doesn't fit would fill the disk for minutes, and then fail. Where nobody has asked for a copy, some room
 * stays for all else: on Windows, where links need rights, whole shoots are copied to the system's own disk.
 */
async function checkRoom(size: number, folder: string, mostSpare = 0) {
  const { blocks, bavail, bsize } = await statfs(folder);
  const spare = Math.min((blocks * bsize) / 10, mostSpare);
  if (blocks > 0 && size > bavail * bsize - spare) throw new NoRoom(folder); // some network disks don't tell
}
