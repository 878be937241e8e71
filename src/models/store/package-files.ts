import { readFileSync, statSync } from "node:fs";
import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { move } from "../../platform/files/move.ts";
import { ModelUnavailable } from "./download-fault.ts";
import { downloadFile, sizeOf, type Transfer } from "./download-file.ts";
import { hasDigests, type ModelPin } from "./model-pins.ts";

const RECEIPT = "receipt.json";
const UNFINISHED = ".partial";
const KEPT_FREE_BYTES = 64 * 1024 * 1024;

export function packageFolder(root: string, { id, rev }: ModelPin): string {
  return join(root, id, rev);
}

/** Whether a package is there whole. The files' contents were checked as they came. */
export function isInstalled(root: string, pin: ModelPin): boolean {
  const folder = packageFolder(root, pin);
  try {
    const { id, rev, files } = JSON.parse(readFileSync(join(folder, RECEIPT), "utf8"));
    const isSame = id === pin.id && rev === pin.rev && inOrder(files) === inOrder(pin.files);
    return isSame && hasSizes(pin, (path) => join(folder, path));
  } catch {
    return false;
  }
}

/** Whether each of a package's files is where it should be, as long as it should be. */
export function hasSizes(pin: ModelPin, place: (path: string) => string): boolean {
  return Object.entries(pin.files).every(
    ([path, [, size]]) => statSync(place(path), { throwIfNoEntry: false })?.size === size,
  );
}

const inOrder = (files: object) => JSON.stringify(Object.entries(files).sort(byPath));
const byPath = ([a]: [string, unknown], [b]: [string, unknown]) => a.localeCompare(b);

export type PackageTransfer = Omit<Transfer, "received"> & {
  addresses(pin: ModelPin, path: string): readonly string[];
  /** What the disk has left around a folder, where that can be told. */
  freeBytes(folder: string): Promise<number | null>;
  /** Hears how many bytes of the package are here. */
  received(bytes: number): void;
};

/** Fetches what is missing of a package into a folder of its own, which then takes its place. */
export async function downloadPackage(root: string, pin: ModelPin, transfer: PackageTransfer) {
  if (isInstalled(root, pin)) return;
  if (!hasDigests(pin)) throw new Error("this build can't check its files");
  const folder = packageFolder(root, pin);
  const staging = folder + UNFINISHED;
  await mkdir(staging, { recursive: true });

  let done = 0;
  let left = 0;
  const missing: { path: string; target: string; digest: string; size: number }[] = [];
  for (const [path, [digest, size]] of Object.entries(pin.files).sort(byPath)) {
    const target = join(staging, path);
    if ((await sizeOf(target)) === size) {
      done += size;
    } else {
      missing.push({ path, target, digest: digest ?? "", size });
      left += size - (await sizeOf(`${target}.part`));
    }
  }
  transfer.received(done);
  await checkSpace(pin.id, left, staging, transfer);

  for (const { path, ...file } of missing) {
    await mkdir(dirname(file.target), { recursive: true });
    const received = (bytes: number) => transfer.received(done + bytes);
    const addresses = transfer.addresses(pin, path);
    await downloadFile({ ...file, addresses }, { ...transfer, received });
    done += file.size;
  }
  const { id, rev, files } = pin;
  const receipt = `${JSON.stringify({ id, rev, files })}\n`;
  await writeFile(join(staging, RECEIPT), receipt, { flush: true });
  await rm(folder, { recursive: true, force: true });
  await move(staging, folder);
  await removeOthers(dirname(folder), [rev]);
}

async function checkSpace(id: string, left: number, folder: string, transfer: PackageTransfer) {
  if (left <= 0) return;
  const free = await transfer.freeBytes(folder);
  if (free === null || free >= left + KEPT_FREE_BYTES) return;
  const message = `${id} needs ${left} bytes and the disk has ${free} free`;
  throw new ModelUnavailable(id, "disk", message);
}

/** Removes what this version doesn't use of a folder with packages. Gives the number of entries. */
export async function removeUnused(
  root: string,
  used: (id: string) => ModelPin | null,
  isBusy: (id: string) => boolean,
): Promise<number> {
  let removed = 0;
  for (const id of await readdir(root).catch(() => [])) {
    if (isBusy(id)) continue;
    const folder = join(root, id);
    const pin = used(id);
    if (pin) removed += await removeOthers(folder, [pin.rev, pin.rev + UNFINISHED]);
    else if (await remove(folder)) removed++;
  }
  return removed;
}

async function removeOthers(folder: string, kept: string[]): Promise<number> {
  let removed = 0;
  for (const name of await readdir(folder).catch(() => [])) {
    if (!kept.includes(name) && (await remove(join(folder, name)))) removed++;
  }
  return removed;
}

/** What another program holds is tried again at the next start. */
function remove(entry: string): Promise<boolean> {
  return rm(entry, { recursive: true }).then(
    () => true,
    () => false,
  );
}
