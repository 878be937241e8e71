import { once } from "node:events";
import { mkdirSync, symlinkSync } from "node:fs";
import { mkdir, readFile, readlink, rm, rmdir } from "node:fs/promises";
import { connect } from "node:net";
import { dirname, join, relative } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { writeAtomic } from "../files/write-file.ts";
import { folder, olderCharset } from "../identity.ts";

/** An earlier browser ends by itself within two seconds of its main process. */
const EARLIER_BROWSER_MS = 3000;

const ALLOWED = 1;
const REFUSED = 2;
/** By these a browser says that it has a profile. */
const LOCKS = ["SingletonLock", "SingletonSocket", "SingletonCookie"];

/** What a browser offers its user, and a page of ours never needs or must not get. */
const PREFERENCES = {
  browser: { enable_spellchecking: false, has_seen_welcome_page: true },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  hardware: { screen_capture_enabled: false },
  profile: {
    default_content_setting_values: {
      usb_guard: REFUSED,
      serial_guard: REFUSED,
      hid_guard: REFUSED,
      bluetooth_guard: REFUSED,
    },
    // Else archives, fonts and documents from sites without encryption would wait for a question that nobody
    // sees, and be lost in the end. Pages with encryption get nothing by this.
    content_settings: { exceptions: { mixed_script: { "http://*,*": { setting: ALLOWED } } } },
  },
};

/** Makes a profile's folder ready for a browser, and frees it from an earlier one. */
export async function prepareProfile(profile: string) {
  await mkdir(profile, { recursive: true, mode: 0o700 });
  await leaveProfile(profile);
  await writePreferences(profile);
}

/**
 * The environment of a profile's browser. A page in a frame could start the mail program without a
 * question: the browser finds one that does nothing.
 */
export function browserEnv(profile: string): NodeJS.ProcessEnv {
  if (process.platform !== "linux") return process.env;
  const programs = join(profile, "programs");
  mkdirSync(programs, { recursive: true });
  try {
    symlinkSync("/bin/true", join(programs, "xdg-email"));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
  return { ...process.env, PATH: `${programs}:${process.env.PATH}` };
}

/**
 * Removes all that a browser keeps by a profile. What it has fetched lies elsewhere, when the profile is one
 * of the user's settings: the system has a place for that.
 */
export async function removeProfile(profile: string) {
  const all = { recursive: true, force: true, maxRetries: 5, retryDelay: 100 };
  const place = relative(dirname(folder("userData")), profile);
  await rm(profile, all);
  if (!place.startsWith("..")) await rm(join(folder("caches"), place), all);
}

type Preferences = { [name: string]: unknown };

async function writePreferences(profile: string) {
  const file = join(profile, "Default", "Preferences");
  let kept: unknown;
  try {
    kept = JSON.parse(await readFile(file, "utf8"));
  } catch {
    // a new profile, or one that the browser would begin again
  }
  // Else files of such sites would get names that nobody can read: a browser only knows it by its own words.
  const charset = olderCharset();
  const wanted = { ...PREFERENCES, ...(charset && { intl: { charset_default: charset } }) };
  const preferences = overlay(kept, wanted);
  if (isDeepStrictEqual(preferences, kept)) return;
  await mkdir(join(profile, "Default"), { recursive: true });
  await writeAtomic(file, JSON.stringify(preferences), { sync: false });
}

function overlay(below: unknown, above: Preferences): Preferences {
  const merged: Preferences = isRecord(below) ? { ...below } : {};
  for (const [name, value] of Object.entries(above)) {
    merged[name] = isRecord(value) ? overlay(merged[name], value) : value;
  }
  return merged;
}

const isRecord = (value: unknown): value is Preferences =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** Only one browser can use a profile: one that a killed main process left behind must go first. */
async function leaveProfile(profile: string) {
  const holder = async () => {
    try {
      const pid = Number((await readlink(join(profile, "SingletonLock"))).split("-").at(-1));
      // The number may be another program's by now. Only a living browser takes connections.
      const socket = connect(await readlink(join(profile, "SingletonSocket")));
      await once(socket, "connect");
      socket.destroy();
      return pid;
    } catch {
      return undefined;
    }
  };
  const until = Date.now() + EARLIER_BROWSER_MS;
  let pid = await holder();
  for (; pid && Date.now() < until; pid = await holder()) await wait(50);
  if (pid) {
    process.kill(pid, "SIGKILL");
    while (await holder()) await wait(20);
  }
  const folder = await socketFolderOf(profile);
  if (folder) await removeSocketFolder(folder);
  for (const name of LOCKS) await rm(join(profile, name), { force: true });
}

/** Where the browser that has a profile keeps its socket: a folder that may stay behind. */
export async function socketFolderOf(profile: string): Promise<string | undefined> {
  const socket = await readlink(join(profile, "SingletonSocket")).catch(() => undefined);
  return socket && dirname(socket);
}

export async function removeSocketFolder(folder: string) {
  for (const name of LOCKS) await rm(join(folder, name), { force: true });
  await rmdir(folder).catch(() => {});
}
