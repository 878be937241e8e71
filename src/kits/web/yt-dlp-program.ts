import { type ChildProcess, spawn } from "node:child_process";
import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { chmod, mkdir, readFile, rm, stat, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { downloadFile } from "../../platform/download-file.ts";
import { move } from "../../platform/files/move.ts";

export type Fetch = (url: string, init: RequestInit) => Promise<Response>;

const SUMS_FILE = "SHA2-256SUMS";
const UPDATE_EVERY_MS = 7 * 24 * 60 * 60_000;
const FETCH_LIMIT_MS = 5 * 60_000;
/** Antivirus programs look longer at a new program than at other files. */
const SCANNED_MS = 30_000;
const MAX_RELEASE_BYTES = 1024 ** 3;

const RELEASE_FILES: Record<string, string> = {
  "win32 x64": "yt-dlp.exe",
  "win32 arm64": "yt-dlp_arm64.exe",
  "linux x64": "yt-dlp_linux",
  "linux arm64": "yt-dlp_linux_aarch64",
};

export function ytDlpReleaseFile(platform: string, arch: string): string {
  const file = platform === "darwin" ? "yt-dlp_macos.zip" : RELEASE_FILES[`${platform} ${arch}`];
  if (file) return file;
  throw new Error(`The video download tool is not available for ${platform} ${arch}`);
}

export function ytDlpBinaryName(platform: string): string {
  return platform === "darwin" ? "yt-dlp_macos" : platform === "win32" ? "yt-dlp.exe" : "yt-dlp";
}

/** The digest that a release's list gives for a file. */
export function checksumFor(sums: string, file: string): string | undefined {
  return sums
    .split(/\r?\n/)
    .map((line) => /^([0-9a-f]{64})\s+\*?(.+?)\s*$/i.exec(line))
    .find((entry) => entry?.[2] === file)?.[1]
    ?.toLowerCase();
}

export type YtDlpProgram = ReturnType<typeof ytDlpProgram>;

/**
 * The studio's own copy of the download program, in a folder that only ever changes as a whole. The studio
 * and the agents' command share it, each in processes of their own.
 */
export function ytDlpProgram(needs: {
  /** The folder of the studio's tools, in which the program gets one of its own. */
  tools: string;
  /** Where the program's latest release is offered. */
  releases: string;
  fetch: Fetch;
  platform?: string;
  arch?: string;
  now?(): number;
}) {
  const { tools, releases, fetch, now = Date.now } = needs;
  const { platform = process.platform, arch = process.arch } = needs;
  const folder = join(tools, "yt-dlp");
  const program = ytDlpBinaryName(platform);
  const path = join(folder, program);
  const isThere = async () => (await stat(path).catch(() => null))?.isFile() ?? false;

  /** Notes that the program has been compared with the latest release. */
  async function touch() {
    const stamp = join(folder, "checked");
    await writeFile(stamp, "");
    await utimes(stamp, now() / 1000, now() / 1000);
  }

  async function expectedChecksum(file: string, signal: AbortSignal): Promise<string> {
    const answer = await fetch(`${releases}/${SUMS_FILE}`, { signal });
    if (!answer.ok) throw new Error(`HTTP ${answer.status} for ${SUMS_FILE}`);
    const sum = checksumFor(await answer.text(), file);
    if (!sum) throw new Error(`no checksum for ${file}`);
    return sum;
  }

  async function downloadVerified(file: string, sum: string, to: string, signal: AbortSignal) {
    const hash = createHash("sha256");
    await downloadFile(fetch, `${releases}/${file}`, to, {
      maxBytes: MAX_RELEASE_BYTES,
      tooLarge: `${file} is too large`,
      request: { redirect: "follow", signal },
      judge({ ok, body, status }) {
        if (!ok || !body) throw new Error(`HTTP ${status} for ${file}`);
      },
      onPiece: (piece) => hash.update(piece),
    });
    if (hash.digest("hex") !== sum) {
      throw new Error(`the download of ${file} did not match its checksum`);
    }
  }

  async function installRelease(
    file: string,
    sum: string,
    { signal, isUpdate }: { signal: AbortSignal; isUpdate: boolean },
  ) {
    const own = `${process.pid}.${randomBytes(4).toString("hex")}`;
    const staging = `${folder}.new.${own}`;
    try {
      await mkdir(staging, { recursive: true });
      const isPacked = file.endsWith(".zip");
      const fetched = join(staging, isPacked ? file : program);
      await downloadVerified(file, sum, fetched, signal);
      if (isPacked) await unpack(fetched, staging);
      const made = join(staging, program);
      await chmod(made, 0o755).catch(() => {
        throw new Error(`${file} has no ${program} in it`);
      });
      if (platform === "darwin") {
        await ended(spawn("xattr", ["-dr", "com.apple.quarantine", staging])).catch(() => {});
      }
      await writeFile(join(staging, "installed"), `${sum}\n`);
      // Somebody may have been quicker, whose program others run already: it stays where it is.
      const isPlaced = !isUpdate && (await place(staging).then(() => true, isThere));
      if (!isPlaced) await swapIn(staging, `${folder}.old.${own}`);
    } finally {
      await rm(staging, { recursive: true, force: true }).catch(() => {});
    }
    await touch();
  }

  const place = (staging: string) => move(staging, folder, SCANNED_MS);

  /** Puts the new folder in place of the old one, if there is one. */
  async function swapIn(staging: string, old: string) {
    const hadOne = await move(folder, old).then(
      () => true,
      () => false,
    );
    try {
      await place(staging);
    } catch (error) {
      if (hadOne) await move(old, folder).catch(() => {});
      throw error;
    } finally {
      if (await isThere()) await rm(old, { recursive: true, force: true }).catch(() => {});
    }
  }

  return {
    path,
    isThere,

    async fetchTool({ fetchLimitMs = FETCH_LIMIT_MS } = {}) {
      const file = ytDlpReleaseFile(platform, arch);
      const signal = AbortSignal.timeout(fetchLimitMs);
      await mkdir(tools, { recursive: true });
      try {
        const sum = await expectedChecksum(file, signal);
        await installRelease(file, sum, { signal, isUpdate: false });
      } catch (error) {
        // Another process may have been quicker. What it has put there was checked as well.
        if (!(await isThere())) throw error;
      }
    },

    /** Whether a week has passed since the program was compared with the latest release. */
    async isDue(): Promise<boolean> {
      const checked = await stat(join(folder, "checked")).catch(() => null);
      // The clock may have been ahead then.
      return !checked || Math.abs(now() - checked.mtimeMs) >= UPDATE_EVERY_MS;
    },

    /** Fetches a newer release. However that ends, the next look is a week away. */
    async update(
      updating: () => void,
      { checkLimitMs, fetchLimitMs = FETCH_LIMIT_MS }: UpdateLimits,
    ) {
      try {
        const file = ytDlpReleaseFile(platform, arch);
        const sum = await expectedChecksum(file, AbortSignal.timeout(checkLimitMs));
        const installed = await readFile(join(folder, "installed"), "utf8").catch(() => "");
        if (installed.trim() === sum) return;
        updating();
        await installRelease(file, sum, {
          signal: AbortSignal.timeout(fetchLimitMs),
          isUpdate: true,
        });
      } finally {
        await touch().catch(() => {});
      }
    },
  };
}

type UpdateLimits = { checkLimitMs: number; fetchLimitMs?: number };

async function unpack(zip: string, folder: string) {
  await ended(spawn("/usr/bin/unzip", ["-q", "-o", zip, "-d", folder], { stdio: "ignore" }));
  await rm(zip);
}

async function ended(child: ChildProcess) {
  const [code, signal] = await once(child, "exit");
  if (code !== 0)
    throw new Error(`${child.spawnfile.split("/").at(-1)} ended with ${code ?? signal}`);
}
