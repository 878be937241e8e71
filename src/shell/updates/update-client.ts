import { spawn } from "node:child_process";
import type { KeyObject } from "node:crypto";
import { EventEmitter } from "node:events";
import { existsSync, lstatSync, realpathSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { mkdir, readdir, rm, stat } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { z } from "zod";
import { faultMessage } from "../../core/log.ts";
import { app } from "../../platform/app.ts";
import type { SessionRequest } from "../../platform/browser/session-fetch.ts";
import { isVirtual } from "../../platform/display.ts";
import { downloadFile } from "../../platform/download-file.ts";
import { digestOf } from "../../platform/files/digest.ts";
import { move } from "../../platform/files/move.ts";
import { application, folder } from "../../platform/identity.ts";
import { pace } from "../../platform/pace.ts";
import { run } from "../../platform/run.ts";
import { isSignedBy } from "../maker-signature.ts";
import { compareVersions, isAppVersion } from "../site-policy.ts";
import { MAX_BOOTSTRAP_BYTES, readBoundedJson } from "./update-bootstrap.ts";

const CHECK_TIMEOUT_MS = 60_000;
const UNPACK_TIMEOUT_MS = 30 * 60_000;
/** Antivirus programs keep what is new for a while. */
const UNPACKED_MS = 60_000;
const PROGRESS_EVERY_MS = 500;
/** What names begin with of which an interrupted update may leave something. */
const UNFINISHED = ".update";
const SIGNED_FORMAT = ["tavren-update", 1];

/** What a feed says of its newest version. */
const Release = z.object({
  version: z.string().refine(isAppVersion),
  /** A compressed archive beside this document. */
  archive: z.string().regex(/^[\w.+-]+$/),
  size: z.int().min(1),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
  signature: z.string().max(256),
});
export type Release = z.infer<typeof Release>;

export type Progress = {
  percent: number;
  transferred: number;
  total: number;
  bytesPerSecond: number;
};
export type UpdateEvents = {
  "checking-for-update": [];
  "update-available": [version: string];
  "update-not-available": [];
  "download-progress": [progress: Progress];
  "update-downloaded": [version: string];
  error: [error: Error];
};

type Needs = {
  /** The folder of a feed for this system. */
  feedUrl: string;
  channel: "latest" | "beta";
  keys: KeyObject[];
  fetch(url: string, init: SessionRequest): Promise<Response>;
};

/** The folder that this system's versions lie in. */
export const PLATFORM_FOLDER =
  { darwin: "mac", win32: "win" }[process.platform as string] ?? "linux";

export function releaseSignedText({ version, size, sha256 }: Omit<Release, "signature">): string {
  return [...SIGNED_FORMAT, PLATFORM_FOLDER, version, size, sha256].join("\n");
}

/**
 * Finds newer versions in a feed and unpacks them beside the running one. The application is
 * started through a link to its folder, which leads to the new one when this one ends.
 */
export class UpdateClient extends EventEmitter<UpdateEvents> {
  #needs: Needs;
  #bringing: Promise<void> | undefined;
  /** The folder of the version that is taken next. */
  #downloaded: string | undefined;
  #restarts = false;

  constructor(needs: Needs) {
    super();
    this.#needs = needs;
    app.on("will-quit", () => this.#install());
  }

  setFeed(feedUrl: string) {
    this.#needs.feedUrl = feedUrl;
  }

  /**
   * Fails when the feed can't be read. What it offers is fetched without waiting for it, and until that is
   * here there is nothing to look for.
   */
  async check(): Promise<void> {
    if (this.#bringing) return;
    this.emit("checking-for-update");
    try {
      const release = await this.#newest();
      if (compareVersions(release.version, application.version) <= 0) {
        this.emit("update-not-available");
        return;
      }
      this.emit("update-available", release.version);
      this.#bringing = this.#bring(release, this.#needs.feedUrl)
        .catch((error) => void this.emit("error", error))
        .finally(() => {
          this.#bringing = undefined;
        });
    } catch (error) {
      this.emit("error", error as Error);
      throw error;
    }
  }

  /** Ends the application, which may be refused, and starts the new one. */
  quitAndInstall() {
    this.#restarts = true;
    app.quit().finally(() => {
      this.#restarts = false; // it was refused: whoever ends it later does not want it back
    });
  }

  async #newest(): Promise<Release> {
    const { feedUrl, channel, keys, fetch } = this.#needs;
    const answer = await fetch(`${feedUrl}/${channel}.json`, {
      credentials: "omit",
      cache: "no-store",
      pastOwnSchemes: true,
      signal: AbortSignal.timeout(CHECK_TIMEOUT_MS),
    });
    if (!answer.ok) throw new Error(`the update feed answered ${answer.status}`);
    const { data } = Release.safeParse(await readBoundedJson(answer, MAX_BOOTSTRAP_BYTES));
    if (!data) throw new Error("the update feed says something that can't be read");
    if (!isSignedBy(keys, releaseSignedText(data), data.signature)) {
      throw new Error("the update feed's signature does not hold");
    }
    return data;
  }

  async #bring(release: Release, feedUrl: string) {
    const { version, archive, sha256 } = release;
    linkToUs(); // without it there is no use in a download
    const versions = dirname(folder("application"));
    const target = join(versions, `${application.name.toLowerCase()}-${version}`);
    const unpacked = join(versions, UNFINISHED);
    const part = `${unpacked}-${sha256}.tar.gz`;
    if (!existsSync(target)) {
      const left = (await readdir(versions)).filter((name) => name.startsWith(UNFINISHED));
      await clear(...left.map((name) => join(versions, name)).filter((path) => path !== part));
      await this.#download(`${feedUrl}/${archive}`, part, release);
      try {
        if ((await digestOf(part)) !== sha256)
          throw new Error("what arrived is not the signed update");
        await mkdir(unpacked);
        const extract = ["--extract", "--gzip", "--no-same-owner", "--file", part, "-C", unpacked];
        await run("tar", extract, AbortSignal.timeout(UNPACK_TIMEOUT_MS));
        await keep(unpacked);
        await move(unpacked, target, UNPACKED_MS);
      } finally {
        await clear(part, unpacked);
      }
    }
    this.#downloaded = target;
    this.emit("update-downloaded", version);
  }

  /** Where the line breaks or the studio ends, the next check goes on. */
  async #download(url: string, part: string, { size: total }: Release) {
    const from = (await stat(part).catch(() => null))?.size ?? 0;
    if (from >= total) return;
    const startedAt = performance.now();
    const isTime = pace(PROGRESS_EVERY_MS);
    isTime(); // a speed can be told after a while
    const download = downloadFile(this.#needs.fetch, url, part, {
      from,
      maxBytes: total,
      tooLarge: "the update is larger than it should be",
      onProgress: (transferred) => {
        if (!isTime({ isEnd: transferred >= total })) return;
        const percent = (transferred / total) * 100;
        const seconds = (performance.now() - startedAt) / 1000 || 1;
        const bytesPerSecond = Math.round(Math.max(transferred - from, 0) / seconds);
        this.emit("download-progress", { percent, transferred, total, bytesPerSecond });
      },
    });
    await download.catch(async (error) => {
      if (error.code === "ENOSPC") await clear(part);
      throw error;
    });
  }

  #install() {
    const target = this.#downloaded;
    if (!target) return;
    this.#downloaded = undefined;
    try {
      const link = linkToUs();
      turn(link, target);
      if (!this.#restarts) return;
      // It waits until this one has ended, whose own display ends with it.
      const env = { ...process.env, ...(isVirtual() && { DISPLAY: undefined }) };
      spawn(join(link, "start"), [], { env, detached: true, stdio: "ignore" }).unref();
    } catch (error) {
      this.emit("error", new Error(`the update was not installed: ${faultMessage(error)}`));
    }
  }
}

async function clear(...paths: string[]) {
  for (const path of paths) await rm(path, { recursive: true, force: true });
}

/** One rename turns the link: whatever happens, it leads to a whole version. */
function turn(link: string, target: string) {
  const [next, before] = [`${link}.next`, `${link}.before`];
  rmSync(next, { force: true });
  if (process.platform !== "win32") {
    // The system follows it from where it really lies, whichever links lead there.
    symlinkSync(relative(realpathSync(dirname(link)), target), next);
    renameSync(next, link);
    return;
  }
  // Windows lets its users make links of this kind only, and puts none in another one's place.
  symlinkSync(target, next, "junction");
  rmSync(before, { force: true });
  renameSync(link, before);
  try {
    renameSync(next, link);
  } catch (error) {
    renameSync(before, link);
    throw error;
  }
  rmSync(before, { force: true });
}

/** After a power cut the link must not lead to files that were never written. */
async function keep(path: string) {
  if (process.platform !== "linux") return;
  await run("sync", ["--file-system", path], AbortSignal.timeout(UNPACK_TIMEOUT_MS));
}

/** The link through which this copy was started. */
function linkToUs(): string {
  const link = dirname(dirname(process.argv[1] ?? ""));
  const isOurs =
    lstatSync(link, { throwIfNoEntry: false })?.isSymbolicLink() &&
    realpathSync(link) === folder("application");
  if (!isOurs) throw new Error("this copy was not started through a link that an update can turn");
  return link;
}
