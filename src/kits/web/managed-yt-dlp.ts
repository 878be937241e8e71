import { delimiter, resolve } from "node:path";
import { findOnPath, resolveLoginPath } from "../../agents/runtimes/search-path.ts";
import { faultMessage } from "../../core/log.ts";
import type { Logger } from "../../platform/log.ts";
import { DOWNLOAD_STOPPED, ifStopped } from "./download-stopped.ts";
import type { YtDlpProgram } from "./yt-dlp-program.ts";

const CHECK_LIMIT_MS = 10_000;

export type ManagedYtDlp = {
  /** The path of a program that is there, null when there is none. Nothing is fetched. */
  availableNow(): Promise<string | null>;
  /** The path of a program that is ready to run. The signal only ends the wait. */
  ensure(signal?: AbortSignal): Promise<string>;
};

/** The download program as the studio runs it: its own copy, or else the creator's. */
export function createManagedYtDlp(needs: {
  program: YtDlpProgram;
  /** The folder of the agents' own command, which is no program of the creator's. */
  shimFolder: string;
  log: Pick<Logger, "info" | "warn">;
  /** Finds a program of the creator's. */
  systemBinary?(): Promise<string | null>;
}): ManagedYtDlp {
  const { program, shimFolder, log } = needs;
  const { systemBinary = () => defaultSystemYtDlp(shimFolder) } = needs;
  const fetchOnce = single(async () => {
    log.info("video-fetcher: fetching managed yt-dlp");
    try {
      await program.fetchTool();
      return program.path;
    } catch (error) {
      const why = faultMessage(error);
      const found = await systemBinary().catch(() => null);
      if (!found) {
        throw new Error(
          `The built-in video downloader could not be fetched (${why}). Check the network connection and try again.`,
        );
      }
      const instead = `falling back to system yt-dlp at ${found}`;
      log.warn(`video-fetcher: managed download failed (${why}); ${instead}`);
      return found;
    }
  });
  const keepCurrent = single(async () => {
    const updating = () => log.info("video-fetcher: updating managed yt-dlp");
    await program.update(updating, { checkLimitMs: CHECK_LIMIT_MS }).catch((error) => {
      log.warn(`video-fetcher: update check skipped: ${faultMessage(error)}`);
    });
  });

  async function ready(): Promise<string> {
    if (!(await program.isThere())) return fetchOnce();
    if (await program.isDue()) await keepCurrent();
    return program.path;
  }

  return {
    async availableNow() {
      if (await program.isThere()) return program.path;
      return systemBinary().catch(() => null);
    },
    ensure: (signal) => raceAbort(ready(), signal),
  };
}

/** Whoever asks while the work goes on waits for the same. */
function single<T>(work: () => Promise<T>): () => Promise<T> {
  let running: Promise<T> | undefined;
  return () => {
    running ??= work().finally(() => {
      running = undefined;
    });
    return running;
  };
}

/** The work goes on when the signal ends the wait for it. */
async function raceAbort<T>(work: Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  work.catch(() => {});
  ifStopped(signal);
  const stopped = Promise.withResolvers<never>();
  const stop = () => stopped.reject(new Error(DOWNLOAD_STOPPED));
  signal?.addEventListener("abort", stop);
  try {
    return await Promise.race([work, stopped.promise]);
  } finally {
    signal?.removeEventListener("abort", stop);
  }
}

/** The one that the creator has installed for their terminal. */
export async function defaultSystemYtDlp(
  shimFolder: string,
  platform = process.platform,
): Promise<string | null> {
  const searchPath = await resolveLoginPath().catch(() => process.env.PATH ?? "");
  const folders = searchPath
    .split(delimiter)
    .filter((folder) => folder && resolve(folder) !== resolve(shimFolder));
  const name = platform === "win32" ? "yt-dlp.exe" : "yt-dlp";
  return findOnPath(name, folders.join(delimiter));
}
