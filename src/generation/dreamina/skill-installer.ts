/*
 * Installs the skill of a region from a release archive, under that region's own folder. An
 * install returns early when the stamp and the instructions are already there; otherwise it
 * downloads, compares the digest, unpacks into a temporary folder and swaps that in. The stamp
 * holds the digest of what is installed and is the last thing written, so it vouches for a
 * finished swap.
 */
import { randomBytes } from "node:crypto";
import { mkdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { gunzip } from "node:zlib";
import type { DreaminaRegion } from "../../core/answers/dreamina.ts";
import { digestOf } from "../../platform/files/digest.ts";
import { move } from "../../platform/files/move.ts";
import { nullIfGone } from "../../platform/files/read-files.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { untar } from "../../platform/files/untar.ts";
import type { DreaminaReleases } from "./releases.ts";
import { sharedInstalls } from "./shared-installs.ts";

/** Teaches agents the program's commands. */
export const DREAMINA_SKILL = "dreamina-canvas-cli";
const INSTRUCTIONS = "SKILL.md";
const WRITES_AT_ONCE = 8;

export type Download = (url: string, target: string, signal: AbortSignal) => Promise<void>;

type Needs = {
  root: string;
  releases: DreaminaReleases;
  download: Download;
  log(line: string): void;
};

export const newTag = () => randomBytes(6).toString("hex");

export function createSkillInstaller({ root, releases, download, log }: Needs) {
  const folderOf = (region: DreaminaRegion) => join(root, region, "skill");
  const path = (region: DreaminaRegion) => join(folderOf(region), DREAMINA_SKILL);
  // Beside the skill's folder and not in it, so moving that folder aside doesn't carry the stamp
  // along.
  const stampOf = (region: DreaminaRegion) => join(folderOf(region), ".installed");

  // A missing or unreadable stamp reads as empty text and so counts as not installed. The
  // instructions are looked for too, since the skill's folder may have been removed while its
  // stamp stayed.
  async function isInstalled(region: DreaminaRegion, digest: string): Promise<boolean> {
    const stamp = await readFile(stampOf(region), "utf8").catch(() => "");
    if (stamp.trim() !== digest) return false;
    const instructions = await stat(join(path(region), INSTRUCTIONS)).catch(() => null);
    return instructions?.isFile() ?? false;
  }

  async function install(region: DreaminaRegion, signal: AbortSignal): Promise<string> {
    const release = releases[region];
    if (!release) throw new Error(`this build names no dreamina-canvas skill for ${region}`);
    const { base, version, skill: digest } = release;
    if (await isInstalled(region, digest)) return path(region);
    const what = `the dreamina-canvas skill ${version} (${region})`;
    const folder = folderOf(region);
    const tag = newTag();
    const archive = join(folder, `.skill.${tag}.download`);
    // Both names carry this install's tag, so leftovers of an interrupted one can't collide with
    // them.
    const [incoming, old] = [join(folder, `.incoming-${tag}`), join(folder, `.old-${tag}`)];
    await mkdir(folder, { recursive: true });
    log(`downloading ${what}`);
    try {
      await download(`${base}/skill.tar.gz`, archive, signal);
      // The last look at the signal: from here on a stop no longer interrupts the swap.
      signal.throwIfAborted();
      if ((await digestOf(archive)) !== digest) {
        throw new Error(`${what} did not match its published checksum`);
      }
      // The archive's paths are checked while this argument is worked out, before a single file is
      // written.
      await writeFiles(
        incoming,
        dreaminaSkillFiles(await promisify(gunzip)(await readFile(archive))),
      );
      // The order matters. Without a stamp, a failure in either move makes the next call install
      // afresh; were the old stamp still there, it could vouch for a half-done swap.
      await rm(stampOf(region), { force: true });
      // On a first install there is no folder to move aside.
      await move(path(region), old).catch(nullIfGone);
      await move(join(incoming, DREAMINA_SKILL), path(region));
      await writeFile(stampOf(region), digest);
    } finally {
      // Runs after success and failure alike. A leftover that can't be removed is ignored, so it
      // doesn't hide the error that ended the install.
      for (const left of [archive, incoming, old]) {
        await rm(left, { recursive: true, force: true }).catch(() => {});
      }
    }
    log(`installed ${what}`);
    return path(region);
  }

  // path only works out where the skill belongs and checks nothing; ensure is the one that leads
  // to install.
  return { path, ensure: sharedInstalls(install) };
}

/** The skill's files by their paths; fails unless all of them lie in its folder. */
export function dreaminaSkillFiles(tar: Buffer<ArrayBuffer>): Map<string, Uint8Array> {
  const files = untar(tar, { strict: true });
  // The slash is part of the test, so a sibling such as dreamina-canvas-cli-extra/a.md is refused
  // too.
  const outside = [...files.keys()].find((file) => !file.startsWith(`${DREAMINA_SKILL}/`));
  if (outside !== undefined) {
    throw new Error(`the Jimeng skill archive has a file outside ${DREAMINA_SKILL}/: ${outside}`);
  }
  const needed = `${DREAMINA_SKILL}/${INSTRUCTIONS}`;
  if (!files.has(needed)) throw new Error(`the Jimeng skill archive has no ${needed}`);
  return files;
}

async function writeFiles(folder: string, files: Map<string, Uint8Array>) {
  await sideBySide(files, WRITES_AT_ONCE, async ([name, bytes]) => {
    const file = join(folder, name);
    // Files that share a folder may get here at the same time; a recursive mkdir accepts one that
    // already exists.
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, bytes);
  });
}
