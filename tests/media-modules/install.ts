/**
 * Puts stand-ins where macOS has the application's own media engine and frame presenter: for this
 * process, and for the workers that it starts.
 */
import { writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, join } from "node:path";
import { pathToFileURL } from "node:url";

const { extensions } = createRequire(import.meta.url);
const loadNative = extensions[".node"];
extensions[".node"] = (module, path) => {
  const name = /^(tavren-\w+)\.node$/.exec(basename(path))?.[1];
  if (name) module.exports = module.require(join(import.meta.dirname, `${name}.ts`));
  else loadNative?.(module, path);
};
process.env.NODE_OPTIONS = `--import=${pathToFileURL(import.meta.filename)}`;

/** A folder that holds both modules. */
export function installMediaModules(folder: string): string {
  for (const name of ["media", "present"]) writeFileSync(join(folder, `tavren-${name}.node`), "");
  return folder;
}

/** A worker that is told so lives many times as fast. */
const speed = Number(process.env.TEST_CLOCK_SPEED ?? 1);
if (speed > 1) {
  const now = performance.now.bind(performance);
  const { setInterval } = globalThis;
  performance.now = () => now() * speed;
  globalThis.setInterval = ((work: () => void, ms: number) =>
    setInterval(work, ms / speed)) as typeof setInterval;
}
