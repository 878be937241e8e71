import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { loadMediaEngine, type MediaAddon } from "../src/models/runtime/media-engine.ts";

/**
 * Puts a stand-in where macOS has its own media engine, for the rest of this process. What it isn't
 * given to do fails, as for a file that the engine can't read.
 */
export function useMediaEngine(engine: Partial<MediaAddon>) {
  const refuse = () => Promise.reject(new Error("this engine can't"));
  const { extensions } = createRequire(import.meta.url);
  const loadNative = extensions[".node"];
  const folder = mkdtempSync(join(tmpdir(), "tavren-engine-"));
  writeFileSync(join(folder, "tavren-media.node"), "");
  const platform = Object.getOwnPropertyDescriptor(process, "platform") ?? {};
  Object.defineProperty(process, "platform", { ...platform, value: "darwin" });
  extensions[".node"] = (module) => {
    module.exports = { probe: refuse, open: refuse, openSound: refuse, ...engine };
  };
  try {
    loadMediaEngine(folder, (fault) => {
      throw new Error(fault);
    });
  } finally {
    extensions[".node"] = loadNative;
    Object.defineProperty(process, "platform", platform);
    rmSync(folder, { recursive: true });
  }
}
