import { mkdir } from "node:fs/promises";
import { dirname, join, win32 } from "node:path";
import { bundle } from "../../platform/bundle.ts";
import { writeFresh } from "./write-fresh.ts";

/** A command that the studio gives to agents. */
type StudioCommand = {
  /** What agents call it by. */
  name: string;
  /** The module behind it, and the values of what it only declares. */
  source: string;
  constants?: Record<string, unknown>;
  /** Where the script goes, and the folder of the launcher. */
  script: string;
  bin: string;
  /** The Node.js that runs it. */
  node: string;
  platform?: NodeJS.Platform;
};

/** Writes a command's script and what launches it. Gives the launcher's folder. */
export async function installStudioCommand(command: StudioCommand): Promise<string> {
  const { name, source, constants, script, bin, node, platform = process.platform } = command;
  await mkdir(bin, { recursive: true });
  await installScript(source, script, constants);
  // On Windows, too: agents often work in Git's shell there, which doesn't look for batch files.
  const lines = `#!/bin/sh\nexec ${shQuote(node)} ${shQuote(script)} "$@"\n`;
  await writeFresh(join(bin, name), lines, 0o755);
  if (platform === "win32") {
    const [program, module] = [node, win32.normalize(script)].map((path) => inBatch(path, bin));
    const line = `@${program} ${module} %*\r\n`;
    await writeFresh(join(bin, `${name}.cmd`), line);
  }
  return bin;
}

/** Writes one of our modules out as a script that any Node.js runs, with all that it imports. */
export async function installScript(
  source: string,
  script: string,
  constants: Record<string, unknown> = {},
) {
  const text = await bundle(source, constants, "node");
  await mkdir(dirname(script), { recursive: true });
  await writeFresh(script, text);
}

const shQuote = (text: string) => `'${text.replaceAll("'", "'\\''")}'`;

/**
 * A path as a batch file names it. Windows reads such files in an old character set, in which the user's own
 * name may not come out right: a path that holds such letters begins at the file's folder instead.
 */
function inBatch(path: string, bin: string): string {
  const isPlain = /^[ -~]*$/.test(path);
  const [start, way] = isPlain ? ["", path] : ["%~dp0", win32.relative(bin, path)];
  return `"${start}${way.replaceAll("%", "%%")}"`;
}
