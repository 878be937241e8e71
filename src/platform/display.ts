import { spawn } from "node:child_process";
import type { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { endingWithUs, findProgram } from "./programs.ts";

const SCREEN = "1920x1080x24";

let virtual: Promise<string> | undefined;

/** Windows need a display: where there is none, starts one that nobody sees, and says so. */
export async function ensureDisplay(): Promise<string | undefined> {
  if (virtual) {
    await virtual;
  } else if (!hasDisplay()) {
    virtual = startVirtual();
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

async function startVirtual(): Promise<string> {
  const forget = () => {
    virtual = undefined;
    delete process.env.DISPLAY;
  };
  if (!findProgram("Xvfb")) {
    forget();
    throw new Error("there is no display here: start from a desktop, or install Xvfb");
  }
  const args = ["-displayfd", "3", "-screen", "0", SCREEN, "-nolisten", "tcp"];
  const child = spawn(...endingWithUs("Xvfb", args), {
    detached: true, // Ctrl+C in a terminal must not take it from under the browser
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  child.on("error", forget);
  child.on("exit", forget);
  process.once("exit", () => child.kill());
  child.unref();

  const number = (await text(child.stdio[3] as Readable)).trim();
  if (!number) throw new Error("the virtual display (Xvfb) ended as it started");
  process.env.DISPLAY = `:${number}`;
  return process.env.DISPLAY;
}
