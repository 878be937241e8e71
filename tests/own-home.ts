/**
 * Gives a test its own user folder, also for videos and the trash, and a screen that nobody sees.
 * To be imported before anything that reads where the application keeps its things.
 */
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { killProgramsFor, processesFor } from "./processes.ts";

/** However busy the machine is. */
const LAST_WRITES_MS = 30_000;

export const home = mkdtempSync(join(tmpdir(), "tavren-home-"));
const folders = `XDG_VIDEOS_DIR="${home}/Videos"\nXDG_DOWNLOAD_DIR="${home}/Downloads"\n`;
writeFileSync(join(home, "user-dirs.dirs"), folders);
process.env.XDG_CONFIG_HOME = home;
// As a studio starts, it tidies up among the temporary files: only its own may lie there.
const temp = mkdtempSync(join(tmpdir(), "t-"));
process.env.TMPDIR = temp;
process.env.XDG_CACHE_HOME = join(home, "cache");
process.env.XDG_DATA_HOME = join(home, "data");
process.env.TAVREN_EXTERNAL = "log";
process.env.SHELL = "/bin/sh"; // the user's own shell may have a lot to do as it starts
delete process.env.DISPLAY;
delete process.env.WAYLAND_DISPLAY;
process.on("exit", (code) => {
  const end = Date.now() + LAST_WRITES_MS;
  while ((code === 0 ? isInUse() : endWhatIsLeft()) && Date.now() < end)
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50);
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
  // Work that has just ended may leave the empty folder of its kind. ./test tells what else is left.
  for (const folder of [...readdirSync(temp).map((name) => join(temp, name)), temp]) {
    try {
      rmdirSync(folder);
    } catch {}
  }
});

/** A test that fails leaves open what it has opened. Says whether there was anything. */
function endWhatIsLeft(): boolean {
  if (!existsSync("/proc")) return false; // only Linux has it
  return killProgramsFor(home) > 0 || isInUse();
}

/** A killed studio's browsers end a moment after it, and make their folders anew until then. */
function isInUse(): boolean {
  if (!existsSync("/proc")) return false; // only Linux has it
  if (processesFor(home).size > 0) return true;
  return readdirSync("/proc").some((pid) => {
    try {
      return readFileSync(`/proc/${pid}/environ`, "utf8").includes(
        `TMPDIR=${home}/Tavren/painters`,
      );
    } catch {
      return false; // no process, or one that has ended
    }
  });
}
