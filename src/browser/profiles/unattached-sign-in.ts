/*
 * Lets somebody sign in by hand in a system browser on a given profile folder, and tells how that
 * ended. `run` goes from the folder and its lock to the launch, then waits on a single promise,
 * which the browser's exit, a failed start, the time limit or an abort settles. While a browser
 * runs, `#watch` renews its process ids in the shared map, from which `unattachedPids` and `end`
 * read.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { parse, readText } from "../../platform/files/read-files.ts";
import { endingWithUs } from "../../platform/programs.ts";
import type { ChromeFinder } from "../programs/chrome-finder.ts";
import { collectProcessTreePids, gracefullyTerminateChrome } from "../programs/chrome-process.ts";
import { requireSystemChrome } from "../programs/find-chrome.ts";
import { buildChromeLaunchArgs } from "../programs/launch-args.ts";
import { waitForProfileUnlock } from "../programs/profile-lock.ts";

export const DEFAULT_SIGN_IN_LIMIT_MS = 10 * 60_000;
const LOOK_EVERY_MS = 2000;

/** Of a browser's own notes: the profiles that have windows. It writes them down some seconds later. */
const BrowserNotes = z.object({
  profile: z.object({ last_active_profiles: z.array(z.unknown()) }),
});

export type SignInOutcome = "confirmed_by_ui" | "closed_by_user" | "timed_out" | "cancelled";

type UnattachedAuthOptions = {
  userDataDir: string;
  loginUrl: string;
  executablePath?: string | undefined;
  locale?: string | undefined;
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
  /** Is given what ends the browser once the creator says that they are done. */
  onReadyToConfirm?: (confirm: () => void) => void;
};

/** Browsers in which the creator signs in by hand. Nobody drives them, and nothing is learnt of it. */
export class UnattachedSignIns {
  #finder: ChromeFinder | undefined;
  #running = new Map<ChildProcess, Set<number>>();

  constructor({ finder }: { finder: ChromeFinder | undefined }) {
    this.#finder = finder;
  }

  /**
   * As fresh as the last look, so up to about two seconds old. Right after a launch it knows only
   * the browser's own process.
   */
  unattachedPids(): number[] {
    return [...this.#running.values()].flatMap((pids) => [...pids]);
  }

  async run(options: UnattachedAuthOptions) {
    const { userDataDir, loginUrl, locale, signal } = options;
    const { timeoutMs = DEFAULT_SIGN_IN_LIMIT_MS, onReadyToConfirm } = options;
    await mkdir(userDataDir, { recursive: true, mode: 0o700 });
    // Chromium hands an address over to a browser that already has the profile open, and exits.
    // That exit would count here as "closed_by_user".
    await waitForProfileUnlock(userDataDir);
    const program =
      options.executablePath ?? (await requireSystemChrome(this.#finder)).executablePath;
    const mode = "unattached-auth";
    const args = buildChromeLaunchArgs({ userDataDir, mode, locale, initialUrl: loginUrl });
    const child = spawn(...endingWithUs(program, args), { stdio: "ignore" });
    const settled = Promise.withResolvers<SignInOutcome>();
    // What the exit will be reported as. An exit that nobody here asked for stays
    // "closed_by_user", and `stop` changes this before it ends the browser.
    let wanted: SignInOutcome = "closed_by_user";
    const stop = (outcome: SignInOutcome) => {
      wanted = outcome;
      void gracefullyTerminateChrome(child);
    };
    const stopLooking = this.#watch(child, userDataDir, () => stop("closed_by_user"));
    const abort = () => {
      // Settled before the browser is asked to end, so the caller's answer is fixed at once. The
      // exit that follows resolves again, without effect.
      settled.resolve("cancelled");
      stop("cancelled");
    };
    const timer = setTimeout(() => {
      settled.resolve("timed_out");
      stop("timed_out");
    }, timeoutMs).unref();
    child.once("exit", () => settled.resolve(wanted));
    // A program that can't be started gives "error" and perhaps no "exit", so without this `run`
    // would wait until the limit.
    child.once("error", () => settled.resolve("cancelled"));
    // A signal that was aborted before now sends no further event.
    if (signal?.aborted) abort();
    signal?.addEventListener("abort", abort);
    // Confirming only asks the browser to end. The outcome comes with its exit, when it has had
    // the chance to write its cookies down.
    onReadyToConfirm?.(() => stop("confirmed_by_ui"));
    try {
      const outcome = await settled.promise;
      // After a time limit or an abort the browser may still be running. One that has exited
      // returns here at once.
      await gracefullyTerminateChrome(child);
      await waitForProfileUnlock(userDataDir);
      return { outcome, userDataDir };
    } finally {
      clearTimeout(timer);
      signal?.removeEventListener("abort", abort);
      stopLooking();
    }
  }

  #watch(child: ChildProcess, userDataDir: string, windowsClosed: () => void): () => void {
    const { pid } = child;
    const own = pid ? [pid] : [];
    this.#running.set(child, new Set(own));
    let hadWindows = false;
    const look = async () => {
      const found = await collectProcessTreePids(pid).catch(() => []);
      // A look may finish after the watch was stopped. Without the check it would put the child
      // back into the map for good.
      if (this.#running.has(child)) this.#running.set(child, new Set([...own, ...found]));
      // On a Mac a browser goes on without windows, and the sign-in would wait for its end.
      if (process.platform !== "darwin") return;
      const hasWindows = await notesWindows(userDataDir);
      // Only a change from windows to none counts, as the notes lag behind and may say none just
      // after the launch. Unreadable notes keep the last answer: true, undefined, false still ends
      // the browser.
      if (hadWindows && hasWindows === false && this.#running.has(child)) windowsClosed();
      hadWindows = hasWindows ?? hadWindows;
    };
    void look();
    const timer = setInterval(look, LOOK_EVERY_MS).unref();
    return () => {
      clearInterval(timer);
      this.#running.delete(child);
    };
  }

  /**
   * Doesn't touch the map: each `run` takes its own child out once it has seen the exit.
   */
  async end() {
    await Promise.all([...this.#running.keys()].map((child) => gracefullyTerminateChrome(child)));
  }
}

/**
 * Undefined when the notes are missing or have another shape, which is different from false, "no
 * windows".
 */
async function notesWindows(userDataDir: string): Promise<boolean | undefined> {
  const text = await readText(join(userDataDir, "Local State")).catch(() => null);
  const { data } = BrowserNotes.safeParse(parse(text));
  return data && data.profile.last_active_profiles.length > 0;
}
