import { editorCall } from "../../agents/tool-server/editor-call.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { keepName } from "../../platform/files/being-written.ts";
import { LIBRARY_DIR, pathInside } from "../../storage/project/project-layout.ts";
import { editorFirst, knownAs, listedMedia } from "../files/known-media.ts";
import { freeCopy } from "../files/place-file.ts";
import type { KitNeeds } from "../kit.ts";
import { localProjectMedia, type WebFile } from "./project-media.ts";

type Needs = Pick<
  KitNeeds,
  "editors" | "projectFolder" | "projectDataFolder" | "folderlessMediaDir" | "registerMedia"
>;
/** `path` is where it lies, `inProject` the same as the project's agents call it. */
export type KeptFile = { assetId: string; path: string; inProject?: string };

/** Copies a file that came from the web into the project and makes it one of its media. */
export async function toProject(
  needs: Needs,
  ctx: ToolContext,
  from: string,
  file: WebFile,
): Promise<KeptFile> {
  await editorFirst(needs, ctx, null);
  const home = await needs.projectFolder(ctx.projectId).catch(() => null);
  using _ = keepName(home);
  const elsewhere = needs.folderlessMediaDir(ctx.projectId);
  const place = { home, dir: LIBRARY_DIR, elsewhere, isNamedAnew: true } as const;
  const path = await freeCopy(place, from);
  const [entry] = await needs.registerMedia([path]);
  if (!entry?.contentSig) throw new Error("the file could not be registered");
  const { contentSig: sig } = entry;
  const made = localProjectMedia(file, sig);
  // The project may have found it by itself, after a call that was interrupted, or have it from the creator.
  const known = knownAs(await listedMedia(needs, ctx.projectId), sig, made.id);
  const asset = { ...made, id: known?.assetId ?? made.id, label: known?.label ?? made.label };
  // What has been fetched isn't given up half-way.
  await editorCall(needs.editors, ctx, "register_media", { assets: [asset] }, { signal: null });
  const inProject = home && pathInside(home, path);
  return { assetId: asset.id, path, ...(inProject && { inProject }) };
}
