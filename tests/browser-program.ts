import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { AS_ROOT } from "../src/platform/browser/browser.ts";

/** A browser to be launched in a test. What stands `before` its start can keep it from some switches. */
export function browserProgram(folder: string, before = ""): string {
  const path = join(folder, `browser${before.length}`);
  // As root, Chromium won't start with the usual switches alone.
  const script = `#!/bin/sh\n${before}\nexec chromium ${AS_ROOT.join(" ")} "$@"\n`;
  writeFileSync(path, script, { mode: 0o755 });
  return path;
}
