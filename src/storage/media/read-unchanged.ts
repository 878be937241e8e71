import { open, stat } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { mendableFault } from "../../core/mendable-faults.ts";
import { because } from "../../platform/because.ts";
import { keepName } from "../../platform/files/being-written.ts";
import { explainDiskFault } from "../../platform/files/disk-faults.ts";
import { contentSigForFile, isContentSig } from "./content-signature.ts";

/** A media file, and the content signature by which it was found, if it was. */
export type MediaFile = { path: string; sig?: string };
type Look = { path: string; state: string; sig: string };

/**
 * Runs what reads media files. It fails when one of them has changed meanwhile, or since it was found: what
 * came of it may be half of each, or would be kept as the other's.
 */
export async function readUnchanged<T>(files: MediaFile[], read: () => Promise<T>): Promise<T> {
  await using held = new AsyncDisposableStack();
  // A project that gets a new title meanwhile would take them elsewhere.
  for (const { path } of files) held.use(keepName(dirname(path)));
  const before = await Promise.all(files.map(lookAt));
  for (const [at, { path, sig }] of files.entries()) {
    const found = before[at];
    if (found && isContentSig(sig) && found.sig !== sig) throw hasChanged(path);
  }
  const looks = before.filter((look) => look !== null);
  const areWhole = await Promise.all(looks.map(({ path }) => holdOpen(path, held)));
  const result = await read().catch(async (error) => {
    await checkAll(looks, { mustExist: true });
    throw error;
  });
  // What is deleted once all of it has been read does no harm.
  const wasRead =
    result !== null && (await Promise.all(areWhole.map((ask) => ask()))).every(Boolean);
  await checkAll(looks, { mustExist: !wasRead });
  return result;
}

/** Gives what tells whether a file is as long as it was, also when it has been deleted since. */
async function holdOpen(path: string, held: AsyncDisposableStack): Promise<() => Promise<boolean>> {
  const file = await open(path).catch(() => null);
  if (!file) return async () => true;
  held.use(file);
  const { size } = await file.stat();
  return async () => (await file.stat().catch(() => ({ size }))).size === size;
}

/** Gives what fails once one of the files has changed or gone. */
export async function checkOf(files: MediaFile[]) {
  const looks = (await Promise.all(files.map(lookAt))).filter((look) => look !== null);
  return () => checkAll(looks, { mustExist: true });
}

/** The same files. Those without a content signature get theirs, where they can be read. */
export function signed(files: MediaFile[]): Promise<MediaFile[]> {
  return Promise.all(
    files.map(async (file) => {
      const look = isContentSig(file.sig) ? null : await lookAt(file);
      return look ? { ...file, sig: look.sig } : file;
    }),
  );
}

async function checkAll(looks: Look[], { mustExist }: { mustExist: boolean }) {
  for (const { path, state, sig } of looks) {
    const now = await stateOf(path).catch(() => null);
    if (!now && mustExist) throw wentAway(path);
    if (!now || now === state) continue;
    // Only the times may be others: by them the media keep notes when a file was last used.
    if ((await lookAt({ path }))?.sig !== sig) throw hasChanged(path);
  }
}

async function lookAt({ path }: MediaFile): Promise<Look | null> {
  try {
    return { path, state: await stateOf(path), sig: await contentSigForFile(path) };
  } catch (error) {
    // Programs that read films take what a disk doesn't give for a film without sound or picture.
    const told = explainDiskFault(error);
    if (told !== error) throw because(`${basename(path)} can't be read`, told);
    return null; // whoever reads it says so
  }
}

async function stateOf(path: string): Promise<string> {
  const file = await stat(path);
  if (!file.isFile()) throw new Error(`${basename(path)} is no file`); // to read a pipe may take for ever
  const { ino, size, mtimeMs } = file;
  return [ino, size, mtimeMs].join();
}

export const hasChanged = (path: string) => faultOf(path, "file.changed");

export const wentAway = (path: string) => faultOf(path, "file.wentAway");

const faultOf = (path: string, what: "file.changed" | "file.wentAway") =>
  new Error(`${basename(path)} ${mendableFault(what).message}`);
