/**
 * Gives a test its own user folder, also for videos and the trash, and a screen that nobody sees.
 * To be imported before anything that reads where the application keeps its things.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const LAST_WRITES_MS = 3000;

export const home = mkdtempSync(join(tmpdir(), "tavren-home-"));
const folders = `XDG_VIDEOS_DIR="${home}/Videos"\nXDG_DOWNLOAD_DIR="${home}/Downloads"\n`;
writeFileSync(join(home, "user-dirs.dirs"), folders);
process.env.XDG_CONFIG_HOME = home;
process.env.XDG_CACHE_HOME = join(home, "cache");
process.env.XDG_DATA_HOME = join(home, "data");
process.env.TAVREN_EXTERNAL = "log";
process.env.SHELL = "/bin/sh"; // the user's own shell may have a lot to do as it starts
delete process.env.DISPLAY;
delete process.env.WAYLAND_DISPLAY;
process.on("exit", () => {
  const end = Date.now() + LAST_WRITES_MS;
  while (isWrittenTo() && Date.now() < end)
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50);
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
});

/** What a killed studio had drawing pages ends a moment later, and makes its folder anew until then. */
function isWrittenTo(): boolean {
  if (!existsSync("/proc")) return false; // only Linux has it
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
