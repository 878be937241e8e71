import { chmod, mkdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import type { DreaminaRegion } from "../../core/answers/dreamina.ts";
import { faultMessage } from "../../core/log.ts";
import { digestOf } from "../../platform/files/digest.ts";
import { move } from "../../platform/files/move.ts";
import { run } from "../../platform/run.ts";
import { type DreaminaReleases, dreaminaPlatform } from "./releases.ts";
import { sharedInstalls } from "./shared-installs.ts";
import { createSkillInstaller, type Download, newTag } from "./skill-installer.ts";

const XATTR_MS = 10_000;
/** Antivirus programs look longer at a new program than at other files. */
const SCANNED_MS = 30_000;

export type DreaminaInstaller = ReturnType<typeof createDreaminaInstaller>;

type Needs = {
  root: string;
  releases: DreaminaReleases;
  download: Download;
  log(line: string): void;
  os?: string;
  processor?: string;
};

/** Fetches the service's own program, which doesn't come with the studio, and its skill for agents. */
export function createDreaminaInstaller(needs: Needs) {
  const { root, releases, download, log, os = process.platform, processor = process.arch } = needs;
  const platform = dreaminaPlatform(os, processor);
  const skills = createSkillInstaller(needs);
  /** By path, how each program looked when its digest was right. */
  const verified = new Map<string, string>();
  const binOf = (region: DreaminaRegion) => join(root, region, "bin");

  function path(region: DreaminaRegion): string {
    if (!platform) throw new Error(`dreamina-canvas has no build for ${os}-${processor}`);
    return join(binOf(region), `dreamina-canvas${platform.endsWith(".exe") ? ".exe" : ""}`);
  }

  async function isInstalled(region: DreaminaRegion): Promise<boolean> {
    const digest = platform && releases[region]?.programs[platform];
    if (!digest) return false;
    const program = path(region);
    try {
      const mark = await markOf(program);
      if (mark && verified.get(program) === mark) return true;
      if (!mark || (await digestOf(program)) !== digest) return false;
      verified.set(program, mark);
      return true;
    } catch {
      return false;
    }
  }

  async function install(region: DreaminaRegion, signal: AbortSignal) {
    const program = path(region);
    const release = releases[region];
    const digest = platform && release?.programs[platform];
    if (!digest) throw new Error(`this build names no dreamina-canvas for ${region}, ${platform}`);
    const what = `dreamina-canvas ${release.version} (${region}, ${platform})`;
    await mkdir(binOf(region), { recursive: true });
    const part = join(binOf(region), `.dreamina-canvas.${newTag()}.download`);
    log(`downloading ${what}`);
    try {
      await download(`${release.base}/dreamina-canvas_${platform}`, part, signal);
      signal.throwIfAborted();
      if ((await digestOf(part)) !== digest) {
        throw new Error(`${what} did not match its published checksum`);
      }
      await chmod(part, 0o755);
      if (os === "darwin") await unquarantine(part);
      await move(part, program, SCANNED_MS);
    } finally {
      await rm(part, { force: true }).catch(() => {});
    }
    const mark = await markOf(program);
    if (mark) verified.set(program, mark);
    log(`installed dreamina-canvas ${release.version} (${region})`);
  }

  const ensure = sharedInstalls(async (region, signal) => {
    if (!(await isInstalled(region))) await install(region, signal);
    await skills.ensure(region, signal).catch((error) => {
      log(`the dreamina-canvas skill was not installed: ${faultMessage(error)}`);
    });
    return path(region);
  });

  return {
    /** Where the program lies, or will. */
    path,
    installed: isInstalled,
    /** Gives the program's path once it is there, and tries to have the skill beside it. */
    ensure: (region: DreaminaRegion, { signal }: { signal?: AbortSignal } = {}) =>
      ensure(region, signal),
    skillPath: skills.path,
    ensureSkill: (region: DreaminaRegion, { signal }: { signal?: AbortSignal } = {}) =>
      skills.ensure(region, signal),
  };
}

/** Says how a file looks, so that a change of it shows; null when it is none. */
async function markOf(path: string): Promise<string | null> {
  const file = await stat(path);
  return file.isFile() ? `${file.size}:${file.mtimeMs}` : null;
}

/** Else the system would not start what came from the network. */
async function unquarantine(path: string) {
  const args = ["-d", "com.apple.quarantine", path];
  await run("/usr/bin/xattr", args, AbortSignal.timeout(XATTR_MS)).catch(() => {});
}
