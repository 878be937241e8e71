import { cp, glob, lstat, mkdir, readdir, realpath, rm, stat, utimes } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { move } from "../../platform/files/move.ts";
import { namesIn, nullIfGone } from "../../platform/files/read-files.ts";

/** Where Claude Code keeps its own things. */
export function claudeConfigHome(): string {
  return process.env.CLAUDE_CONFIG_DIR || join(homedir(), ".claude");
}

/**
 * Moves the chats that an earlier version kept apart to where Claude Code looks for them. Tells
 * whether there were any. Until all have been moved, nothing of the folder is removed.
 */
export async function moveEarlierClaudeSessions(from: string, to: string): Promise<boolean> {
  const source = await realpath(from).catch(nullIfGone);
  if (source === null || source === (await realpath(to).catch(nullIfGone))) return false;
  for (const name of await namesIn(join(from, "projects"))) {
    await mergeInto(join(from, "projects", name), join(to, "projects", name));
  }
  await rm(from, { recursive: true });
  return true;
}

/**
 * The creator's own Claude Code clears away each chat that has rested for a month: those of the studio's
 * projects count as touched now.
 */
export async function keepClaudeChats(configHome: string, workspacesRoot: string): Promise<void> {
  const root = await realpath(workspacesRoot);
  const now = new Date();
  for await (const workspace of glob("*/*", { cwd: root })) {
    const name = join(root, workspace).replace(/[^A-Za-z0-9]/g, "-");
    const folder = join(configHome, "projects", name);
    for (const chat of await namesIn(folder)) await utimes(join(folder, chat), now, now);
  }
}

/** Moves a tree into another one, also where a link leads to it. What is there already stays. */
export async function mergeInto(source: string, target: string): Promise<void> {
  const present = await lstat(target).catch(nullIfGone);
  if (!present) return moveTree(source, target);
  if (!(await lstat(source)).isDirectory() || !(await stat(target)).isDirectory()) return;
  if (present.isSymbolicLink() && (await realpath(target)) === (await realpath(source))) {
    await rm(target); // it leads to what is being moved
    return moveTree(source, target);
  }
  for (const name of await readdir(source)) {
    await mergeInto(join(source, name), join(target, name));
  }
}

async function moveTree(source: string, target: string) {
  await mkdir(dirname(target), { recursive: true });
  try {
    await move(source, target);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    // A copy that breaks off must not pass for the whole when this runs again.
    const part = `${target}.moving`;
    await rm(part, { recursive: true, force: true });
    await cp(source, part, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true });
    await move(part, target);
  }
}
