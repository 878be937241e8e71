import { type ChildProcess, spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { createInterface } from "node:readline";
import { logger } from "./log.ts";
import { endingWithUs, findProgram } from "./programs.ts";
import { hasSystemBus } from "./system.ts";

const log = logger("system");
const RULES = [
  "type='signal',interface='org.freedesktop.login1.Manager',member='PrepareForSleep'",
  "type='signal',interface='org.freedesktop.login1.Session',member='Lock'",
  "type='signal',interface='org.freedesktop.login1.Session',member='Unlock'",
];

type Events = Record<"suspend" | "resume" | "lock" | "unlock", []>;

/** Tells when the computer sleeps and wakes, and when its screen is locked, where it says so. */
export const power = new EventEmitter<Events>();

/** Gives the program that listens, where there is one. */
export function watchPower(): ChildProcess | undefined {
  if (!hasSystemBus() || !findProgram("dbus-monitor")) return;
  const child = spawn(...endingWithUs("dbus-monitor", ["--system", ...RULES]), {
    stdio: ["ignore", "pipe", "ignore"],
  });
  child.on("error", () => {}); // it has ended as it began
  child.on("exit", () => log.info("nobody tells any longer when this computer sleeps"));
  child.unref();
  let isSleep = false;
  createInterface(child.stdout).on("line", (line) => {
    const [, signal] = /^signal .*member=(\w+)/.exec(line) ?? [];
    if (signal === "Lock") power.emit("lock");
    if (signal === "Unlock") power.emit("unlock");
    // What it says comes on the next line.
    if (isSleep) power.emit(line.trim() === "boolean true" ? "suspend" : "resume");
    isSleep = signal === "PrepareForSleep";
  });
  return child;
}
