/**
 * Gives a test its own user folder, also for videos and the trash, and a screen that nobody sees.
 * To be imported before anything that reads where the application keeps its things.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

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
process.on("exit", () => rmSync(home, { recursive: true, force: true, maxRetries: 10 }));
