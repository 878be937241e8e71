import { spawn } from "node:child_process";
import { randomInt } from "node:crypto";
import type { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { endingWithUs, findProgram } from "./programs.ts";

const SCREEN = "1920x1080x24";
const ATTEMPTS = 3;

let virtual: Promise<string> | undefined;

/** Windows need a display: where there is none, starts one that nobody sees, and says so. */
export async function ensureDisplay(): Promise<string | undefined> {
  if (virtual) {
    await virtual;
  } else if (!hasDisplay()) {
    virtual = startVirtual();
    virtual.catch(forget);
    return `no display here: using a virtual one, ${await virtual}`;
  }
}

/** Whether nobody can see or answer what is shown. */
export function isVirtual(): boolean {
  return virtual !== undefined || !hasDisplay();
}

function hasDisplay(): boolean {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  return process.platform !== "linux" || Boolean(DISPLAY || WAYLAND_DISPLAY);
}

/** The next window starts another one. */
function forget() {
  virtual = undefined;
  delete process.env.DISPLAY;
}

async function startVirtual(): Promise<string> {
  if (!findProgram("Xvfb")) {
    throw new Error("there is no display here: start from a desktop, or install Xvfb");
  }
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    // The first free number may be that of a display which is just ending, and would take the new
    // one's socket away with its own.
    const display = `:${randomInt(100, 30_000)}`;
    if (await startServer(display)) {
      process.env.DISPLAY = display;
      return display;
    }
  }
  throw new Error("the virtual display (Xvfb) ended as it started");
}

/** Gives whether it runs; it does not where another display has the number. */
async function startServer(display: string): Promise<boolean> {
  const args = [display, "-displayfd", "3", "-screen", "0", SCREEN, "-nolisten", "tcp"];
  args.push("-noreset"); // else it turns away a browser that comes as the one before it goes
  const child = spawn(...endingWithUs("Xvfb", args), {
    detached: true, // Ctrl+C in a terminal must not take it from under the browser
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  child.on("error", () => {}); // then it never gets ready either
  process.once("exit", () => child.kill());
  child.unref();
  const isReady = (await text(child.stdio[3] as Readable)) !== "";
  if (isReady) child.on("exit", forget);
  return isReady;
}
