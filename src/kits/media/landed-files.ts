import { existsSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { join } from "node:path";
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import type { LocalTool, ToolContext } from "../../agents/tool-server/tool-contract.ts";

/** Brings files of this computer into the project. Gives a row for each, as `import_media` tells it. */
export type BringIn = (ctx: ToolContext, paths: string[]) => Promise<Record<string, unknown>[]>;

/** What was made for a project, as it lies there. What isn't known is left out. */
export type LandedFile = { path?: string; inProject?: string; assetId?: string };

/** By the tool with which agents bring files in. What was made is never given up half-way. */
export function bringInWith(importMedia: () => LocalTool | undefined): BringIn {
  return async (ctx, paths) => {
    const tool = importMedia();
    if (!tool) return [];
    const parts = await tool.call({ paths }, ctx, new AbortController().signal);
    const text = parts.map((part) => (part.type === "text" ? part.text : "")).join("");
    return asList(asRecord(JSON.parse(text)).media).map(asRecord);
  };
}

type Needs = {
  bringIn: BringIn;
  projectFolder(projectId: string): Promise<string | null>;
};

/** Brings what a tool has made into the project. Tells of each file where it lies now. */
export async function landFiles(
  { bringIn, projectFolder }: Needs,
  ctx: ToolContext,
  paths: string[],
): Promise<LandedFile[]> {
  const rows = await bringIn(ctx, paths);
  const found = paths.map(
    (made) => rows.find(({ path }) => path === made) ?? (paths.length === 1 ? rows[0] : {}) ?? {},
  );
  const root = await projectRoot({ projectFolder }, ctx);
  return found.map((row) => whereLanded(root, row));
}

/** Where a project's folder really lies; null when it has none. */
export async function projectRoot(
  { projectFolder }: Pick<Needs, "projectFolder">,
  { projectId }: ToolContext,
): Promise<string | null> {
  const folder = await projectFolder(projectId).catch(() => null);
  return folder && realpath(folder).catch(() => folder);
}

/** Where a file lies now, as `import_media` told of it. */
export function whereLanded(root: string | null, row: Record<string, unknown>): LandedFile {
  const inProject = asText(row.inProject);
  const assetId = asText(row.assetId);
  const path = root && inProject ? join(root, inProject) : asText(row.file);
  return {
    ...(path && existsSync(path) && { path }),
    ...(inProject && { inProject }),
    ...(assetId && { assetId }),
  };
}

/** Whether all of it still lies there: only then does a finished job answer the same call again. */
export function isStillThere(files: LandedFile[]): boolean {
  return files.every(({ path }) => path !== undefined && existsSync(path));
}

/** The same, by what `import_media` told of each. `root` is that of `projectRoot`. */
export function isMediaStillThere(root: string | null, media: unknown): boolean {
  return isStillThere(asList(media).map((row) => whereLanded(root, asRecord(row))));
}
