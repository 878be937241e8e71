import { existsSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { asText } from "../../agents/runtimes/loosely.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import type { ScratchFolder } from "../../platform/files/scratch-folder.ts";
import type { KitNeeds } from "../kit.ts";
import { projectRoot } from "../media/landed-files.ts";
import type { JobReceipt } from "../media/local-job-runner.ts";
import type { WebFile } from "./project-media.ts";
import { type KeptFile, toProject } from "./to-project.ts";

export type WebKitNeeds = Pick<
  KitNeeds,
  | "editors"
  | "jobs"
  | "projectFolder"
  | "projectDataFolder"
  | "folderlessMediaDir"
  | "registerMedia"
  | "scratch"
  | "ffmpeg"
  | "ffprobe"
  | "log"
>;

/** Tells of a receipt whether its file is still there. Without it, the same call makes it again. */
export async function keptIn(needs: WebKitNeeds, ctx: ToolContext) {
  const root = await projectRoot(needs, ctx);
  return ({ inProject, path }: JobReceipt) =>
    existsSync(inProject ? join(root ?? "", asText(inProject)) : asText(path));
}

export const rounded = (seconds: number) => Math.round(seconds * 10) / 10;

/** Where a file was kept, as agents are told. */
export function placeOf({ inProject, path }: KeptFile): { inProject: string } | { path: string } {
  return inProject ? { inProject } : { path };
}

/** Makes a file that was made of the web part of the project. */
export async function keepMaterial(
  needs: WebKitNeeds,
  ctx: ToolContext,
  path: string,
  file: WebFile,
): Promise<JobReceipt> {
  const { kind, label, width, height, durationSec, source } = file;
  const kept = await toProject(needs, ctx, path, file);
  return {
    assetId: kept.assetId,
    kind,
    label,
    ...placeOf(kept),
    ...(width && height && { width, height }),
    ...(durationSec && { seconds: rounded(durationSec) }),
    source,
    next: "Place it with add_clips or insert_clips using this assetId.",
  };
}

/** The same for a picture that only lies in memory. */
export async function keepPicture(
  needs: WebKitNeeds,
  ctx: ToolContext,
  picture: { name: string; bytes: Buffer } & Omit<WebFile, "kind">,
): Promise<JobReceipt> {
  const { name, bytes, ...about } = picture;
  await using folder: ScratchFolder = await needs.scratch("web", "picture");
  const path = join(folder.path, name);
  await writeFile(path, bytes);
  return await keepMaterial(needs, ctx, path, { ...about, kind: "image" });
}
