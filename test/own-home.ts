/**
 * Gives a test its own user folder and a screen that nobody sees. To be imported before anything
 * that reads where the application keeps its things.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

export const home = mkdtempSync(join(tmpdir(), "tavren-home-"));
process.env.XDG_CONFIG_HOME = home;
process.env.TAVREN_EXTERNAL = "log";
delete process.env.DISPLAY;
delete process.env.WAYLAND_DISPLAY;
process.on("exit", () => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
