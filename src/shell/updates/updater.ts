/*
 * Finds out whether a newer version of the application exists, and installs it when told to. An
 * update client does the asking and reports by events, which are folded into one state that
 * listeners hear about. When a check fails, signed notices on mirrors may name another feed; the
 * updater then switches to it, stores the notice and checks once more. Checks run on timers or at
 * a page's request, and registerUpdateHandlers joins the updater to the pages.
 */
import type { KeyObject } from "node:crypto";
import type { UpdateState } from "../../core/answers/system.ts";
import { handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { scoped } from "../../core/log.ts";
import { UPDATES_ENABLED } from "../../core/origins.ts";
import { workToLose } from "../../core/running-work.ts";
import { settings } from "../../core/settings.ts";
import { send } from "../../platform/browser/ipc.ts";
import type { SessionRequest } from "../../platform/browser/session-fetch.ts";
import { allWindows } from "../../platform/browser/windows.ts";
import { application } from "../../platform/identity.ts";
import { confirmLeave } from "../leave-question.ts";
import { getMainWindow } from "../main-window.ts";
import {
  type BootstrapFetch,
  defaultBootstrapKeys,
  fetchUpdateBootstrap,
  verifyBootstrap,
} from "./update-bootstrap.ts";
import { PLATFORM_FOLDER, UpdateClient, type UpdateEvents } from "./update-client.ts";
import { DEFAULT_UPDATE_FEED_BASE, UPDATE_BOOTSTRAP_URLS } from "./update-sources.ts";

const INITIAL_DELAY_MS = 15_000;
const CHECK_INTERVAL_MS = 4 * 60 * 60_000;
const BOOTSTRAP_COOLDOWN_MS = 60_000;

const log = scoped("updater");

type Fetch = (url: string, init: SessionRequest) => Promise<Response>;
type Client = Pick<UpdateClient, "setFeed" | "check" | "quitAndInstall"> & {
  on<E extends keyof UpdateEvents>(event: E, hear: (...told: UpdateEvents[E]) => void): unknown;
};
type Options = {
  bootstrapKeys?: KeyObject[];
  bootstrapUrls?: string[];
  bootstrapFetch?: BootstrapFetch;
  bootstrapCooldownMs?: number;
  bootstrapTimeoutMs?: number;
  now?: () => number;
  /** What finds and installs versions; nothing when this build can't be updated. */
  client?: Client | null;
};
export type Updater = ReturnType<typeof createUpdater>;

/**
 * A version with a hyphen, such as 1.2.0-beta.1, follows "beta"; 1.2.0 follows "latest", which the
 * state calls "stable".
 */
export function feedChannel(version: string): "beta" | "latest" {
  return version.includes("-") ? "beta" : "latest";
}

export function feedUrlFor(base: string): string {
  return `${base.replace(/\/+$/, "")}/${PLATFORM_FOLDER}`;
}

/** Keeps the application itself current. */
export function createUpdater(fetch: Fetch, options: Options = {}) {
  const channel = feedChannel(application.version);
  const {
    bootstrapKeys: keys = defaultBootstrapKeys(),
    bootstrapUrls: urls = UPDATE_BOOTSTRAP_URLS,
    bootstrapFetch = (url, init) =>
      fetch(url, { ...init, credentials: "omit", cache: "no-store", pastOwnSchemes: true }),
    bootstrapCooldownMs = BOOTSTRAP_COOLDOWN_MS,
    bootstrapTimeoutMs,
    now = Date.now,
    client = UPDATES_ENABLED
      ? new UpdateClient({ feedUrl: feedUrlFor(DEFAULT_UPDATE_FEED_BASE), channel, keys, fetch })
      : null,
  } = options;

  let state: UpdateState = {
    status: client ? "idle" : "disabled",
    channel: channel === "beta" ? "beta" : "stable",
  };
  const listeners = new Set<(state: UpdateState) => void>();
  let feedBase = DEFAULT_UPDATE_FEED_BASE;
  let seq = 0;
  // Lets the first failed check ask the mirrors at once, whatever the clock says.
  let lastFallbackAt = Number.NEGATIVE_INFINITY;
  let checking: Promise<UpdateState> | undefined;

  /** What is undefined in a change goes. */
  function change(patch: { [Key in keyof UpdateState]?: UpdateState[Key] | undefined }) {
    const entries = Object.entries({ ...state, ...patch });
    state = Object.fromEntries(entries.filter(([, value]) => value !== undefined)) as UpdateState;
    for (const listener of [...listeners]) listener(state);
  }

  function switchFeed(base: string) {
    // Kept without the platform folder, as notices name the bare base and are compared with it.
    feedBase = base;
    client?.setFeed(feedUrlFor(base));
  }

  if (client) {
    // Verified again whenever an updater is created, so a stored notice that was altered or whose
    // key is no longer listed is ignored and the default feed stays.
    const saved = verifyBootstrap(settings().get().updateBootstrap, keys);
    if (saved) {
      ({ seq } = saved);
      if (saved.feedBaseUrl !== feedBase) {
        switchFeed(saved.feedBaseUrl);
        log.info(`using saved update feed ${saved.feedBaseUrl} (seq ${seq})`);
      }
    }
    client.on("checking-for-update", () => change({ status: "checking", error: undefined }));
    client.on("update-available", (version) =>
      change({ status: "available", version, progress: undefined }),
    );
    client.on("update-not-available", () => {
      const status = "up-to-date";
      change({ status, version: undefined, progress: undefined, checkedAt: now() });
    });
    client.on("download-progress", (progress) => change({ status: "downloading", progress }));
    client.on("update-downloaded", (version) =>
      change({ status: "downloaded", version, progress: undefined }),
    );
    client.on("error", ({ message }) => {
      log.warn(`error: ${message}`);
      change({ status: "error", error: message, checkedAt: now() });
    });
  }

  /** Asks the mirrors whether the feed has moved. */
  async function hasMoved(): Promise<boolean> {
    if (urls.length === 0 || keys.length === 0) return false;
    if (now() - lastFallbackAt < bootstrapCooldownMs) return false;
    // Noted before asking, so an attempt that fails also starts the cooldown.
    lastFallbackAt = now();
    const found = await fetchUpdateBootstrap({
      urls,
      keys,
      currentFeedBase: feedBase,
      minSeq: seq,
      fetch: bootstrapFetch,
      log: log.warn,
      ...(bootstrapTimeoutMs !== undefined && { timeoutMs: bootstrapTimeoutMs }),
    });
    if (!found) return false;
    const isElsewhere = found.feedBaseUrl !== feedBase;
    // A newer notice for the same feed is stored as well: its seq becomes the least that later
    // notices must reach, which keeps an older one from leading back. The whole notice is stored,
    // since its signature is checked again at the next start.
    if (found.seq > seq || isElsewhere) {
      ({ seq } = found);
      settings().update({ updateBootstrap: found });
    }
    if (!isElsewhere) return false;
    switchFeed(found.feedBaseUrl);
    log.info(`switched update feed to ${found.feedBaseUrl} (seq ${seq})`);
    return true;
  }

  async function look(client: Client): Promise<UpdateState> {
    const ask = () =>
      client.check().then(
        () => {
          settings().update({ lastUpdateCheckAt: now() });
          return true;
        },
        () => false, // the state says why
      );
    // At most two checks: the second runs only if the first failed and the feed has changed. A
    // fault while asking the mirrors counts as not moved.
    if (!(await ask()) && (await hasMoved().catch(() => false))) await ask();
    return state;
  }

  const updater = {
    getState: () => state,

    /** Gives the state after a check, which never fails. */
    async check(): Promise<UpdateState> {
      // A new check would set the status to "checking", and install would then refuse a download
      // that is already finished.
      if (!client || state.status === "downloading" || state.status === "downloaded") return state;
      // Callers during a running check share its promise. It is cleared when the check ends, or
      // later calls would get the old result forever.
      checking ??= look(client).finally(() => {
        checking = undefined;
      });
      return checking;
    },

    /** Ends the application and starts the new one, unless the creator would rather go on. */
    async install() {
      if (!client || state.status !== "downloaded") throw new Error("no update downloaded");
      const lost = workToLose("app");
      const window = getMainWindow();
      // The question needs both work that would be lost and a window to ask in; if one of them is
      // lacking, the installation goes ahead.
      if (lost.length > 0 && window && !(await confirmLeave(window, lost))) return;
      log.info(`installing ${state.version}`);
      client.quitAndInstall();
    },

    onChange(listener: (state: UpdateState) => void) {
      listeners.add(listener);
    },

    start() {
      if (!client) {
        log.info("disabled (dev build or TAVREN_DISABLE_UPDATE=1)");
        return;
      }
      // The first check comes after 15 seconds, the following ones at four-hour steps counted from
      // the start. unref keeps the timers from holding the process open.
      setTimeout(updater.check, INITIAL_DELAY_MS).unref();
      setInterval(updater.check, CHECK_INTERVAL_MS).unref();
    },
  };
  return updater;
}

/** Lets pages ask for the update, and tells every window how far it has come. */
export function registerUpdateHandlers(updater: Updater) {
  handle(IPC.updateGet, () => updater.getState());
  handle(IPC.updateCheck, () => updater.check());
  handle(IPC.updateInstall, () => updater.install());
  // A listener hears of changes from then on, not of the present state, which a page gets through
  // updateGet. The windows are listed anew at each change, so those opened later are told too.
  updater.onChange((state) => {
    for (const { page } of allWindows()) send(page, IPC.updateState, state);
  });
}
