/*
 * Runs a D-Bus session with an unlocked keyring of its own, kept in a folder below the tests'
 * home. The shell prints the bus address, which is handed back as an environment variable.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { home } from "./own-home.ts";

/** A desktop session's bus with an open keyring, as long as it is held. Gives how programs find it. */
export async function openKeyring() {
  const folder = join(home, "keyring");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const env = { ...process.env, HOME: folder, XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: folder };
  // Only the address may reach stdout, as the first output is taken for it. `cat` then holds the
  // session until its input ends.
  const script = `printf password | gnome-keyring-daemon --unlock --components=secrets >&2
    echo "$DBUS_SESSION_BUS_ADDRESS"; exec cat >&2`;
  const session = spawn("dbus-run-session", ["--", "sh", "-c", script], {
    env,
    stdio: ["pipe", "pipe", "ignore"],
  });
  const [address] = await once(session.stdout, "data");
  return {
    env: { DBUS_SESSION_BUS_ADDRESS: String(address).trim() },
    async [Symbol.asyncDispose]() {
      // Listening starts before the input ends, so the exit can't be missed.
      const ended = once(session, "exit");
      session.stdin.end();
      await ended;
    },
  };
}
