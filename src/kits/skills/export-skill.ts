import { lstat, mkdir, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { nullIfGone } from "../../platform/files/read-files.ts";
import { buildFile } from "../../platform/files/write-file.ts";

/** Where an exported skill goes: to the project's documents, or else beside the agent's own work. */
export async function exportFolder(
  { projectId, workspace }: ToolContext,
  projectFolder: (projectId: string) => Promise<string | null>,
): Promise<string | null> {
  const project = await projectFolder(projectId).catch(() => null);
  // Made anew while its disk is away, the folder would say that all its films were deleted.
  if (project && (await stat(project).catch(nullIfGone))) return join(project, "docs");
  return workspace ? join(workspace, "exports") : null;
}

/** A link could lead the writing to any file of the creator's. */
export async function saveExport(folder: string, name: string, bytes: Buffer): Promise<string> {
  const isLink = async (path: string) =>
    (await lstat(path).catch(nullIfGone))?.isSymbolicLink() ?? false;
  const path = join(folder, name);
  if (await isLink(folder)) {
    throw new Error("refusing to export through a symbolic link directory");
  }
  await mkdir(folder, { recursive: true });
  if (await isLink(path)) throw new Error("refusing to overwrite a symbolic link target");
  await buildFile(path, (part) => writeFile(part, bytes, { mode: 0o600, flush: true }));
  return path;
}
