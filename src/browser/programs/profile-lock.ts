/*
 * Tells whether a browser still holds a user-data folder, and waits for it to let go. On Windows
 * the mere presence of a lock file counts; elsewhere the lock is a link whose target ends in a
 * process number, which is checked against the running processes. The wait also clears away locks
 * whose process has gone.
 */
import { lstat, readlink, rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { isRunning } from "../../platform/programs.ts";

const UNLOCK_TIMEOUT_MS = 8000;
const LOOK_EVERY_MS = 120;
const STALE = ["SingletonLock", "SingletonCookie", "SingletonSocket"];

export const isPidAlive = (pid: number) => Number.isInteger(pid) && pid > 0 && isRunning(pid);

/**
 * Uses lstat because the lock points to a name such as host-1234 and not to a file; following it
 * would fail.
 */
const isThere = (path: string) =>
  lstat(path).then(
    () => true,
    () => false,
  );

/** The process that a folder's lock names; nothing when it names none. */
async function holderOf(userDataDir: string): Promise<number | undefined> {
  // From my-host-1234 this takes 1234. A missing link or a target without a number gives NaN,
  // which fails the comparison below.
  const target = await readlink(join(userDataDir, "SingletonLock")).catch(() => "");
  const pid = Number(/-(\d+)$/.exec(target)?.[1]);
  return pid > 0 ? pid : undefined;
}

/** Whether a running browser has a user-data folder. */
export async function defaultIsProfileLockedByLiveProcess(
  userDataDir: string,
  platform: NodeJS.Platform = process.platform,
): Promise<boolean> {
  if (platform === "win32") return isThere(join(userDataDir, "lockfile"));
  if (!(await isThere(join(userDataDir, "SingletonLock")))) return false;
  const pid = await holderOf(userDataDir);
  // A lock that names no process counts as held.
  return pid === undefined || isPidAlive(pid);
}

/** Waits until no browser has a user-data folder, or until the time is over. */
export async function waitForProfileUnlock(
  userDataDir: string,
  { timeoutMs = UNLOCK_TIMEOUT_MS, pollMs = LOOK_EVERY_MS } = {},
): Promise<void> {
  // Running out of time ends the wait without an error, so a return doesn't prove that the folder
  // is free.
  for (const end = performance.now() + timeoutMs; performance.now() < end; await wait(pollMs)) {
    const [isLocked, hasLockFile] = await Promise.all(
      ["SingletonLock", "lockfile"].map((name) => isThere(join(userDataDir, name))),
    );
    const pid = isLocked ? await holderOf(userDataDir) : undefined;
    const isStale = pid !== undefined && !isPidAlive(pid);
    if (isStale) {
      const removed = STALE.map((name) => rm(join(userDataDir, name), { force: true }));
      await Promise.allSettled(removed);
    }
    if ((!isLocked || isStale) && !hasLockFile) return;
  }
}
