import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { AS_ROOT } from "../../platform/browser/browser.ts";

/** Chromium doesn't start as root with the usual switches alone: then a script adds what it needs. */
export async function asRoot(program: string, folder: string): Promise<string> {
  if (AS_ROOT.length === 0) return program;
  const path = join(folder, "browser");
  const script = `#!/bin/sh\nexec "${program}" ${AS_ROOT.join(" ")} "$@"\n`;
  await writeFile(path, script, { mode: 0o755 });
  return path;
}
