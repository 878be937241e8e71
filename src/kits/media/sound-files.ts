/*
 * Finds the local file behind a sound or film and the content signature that it is known by. An
 * asset id goes through the editor's row to a signature, and from there to a path; a path from an
 * agent goes the other way, and is registered to get its signature. What fails is thrown as an
 * error whose message begins with a code and goes on with what to do.
 */
import { basename } from "node:path";
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { askEditor } from "../../agents/tool-server/editor-call.ts";
import type { EditorBridge } from "../../agents/tool-server/editor-upstream.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import type { KitNeeds } from "../kit.ts";
import { filePath, isMiss } from "./media-sources.ts";

/** A film or recording that is known by its content signature. */
export type SoundFile = { sig: string; path: string; label: string };

type Needs = Pick<KitNeeds, "editors" | "pathForSig" | "registerMedia">;

/** What the editor knows of a project's asset. */
export async function assetRow(editors: EditorBridge, ctx: ToolContext, assetId: string) {
  const { media } = await askEditor(
    editors,
    ctx,
    "tavren/media",
    { ids: [assetId] },
    { signal: null },
  );
  // An answer without a matching asset ends up as a row without an id, so it is refused below just
  // like an asset marked as missing.
  const row = asRecord(asList(media)[0]);
  if (row.id === undefined || row.missing) {
    throw new Error("unknown_id: take the asset id from get_state");
  }
  return row;
}

/** The file behind a project's film or sound. */
export async function soundOfAsset(
  { editors, pathForSig }: Needs,
  ctx: ToolContext,
  assetId: string,
  { tellsRemote = false } = {},
): Promise<SoundFile> {
  const row = await assetRow(editors, ctx, assetId);
  if (row.kind === "image") throw new Error("not_sound: pass an audio or video asset");
  const sig = asText(row.contentSig);
  // Without a signature there is nothing to look up, and the asset is told as not being here.
  const path = sig && (await pathForSig(sig));
  if (path) return { sig, path, label: asText(row.label) || basename(path) };
  // Only a caller that sets `tellsRemote` gets the advice to try again. For others a remote asset
  // fails like any file that isn't on this computer.
  if (tellsRemote && row.remote) {
    throw new Error(
      "remote_unavailable: this remote or library audio asset could not be downloaded to this computer just now; try again in a moment",
    );
  }
  throw new Error(
    "not_on_this_computer: this asset's file is not on this computer; ask the creator to drag the file into the project again",
  );
}

/** The film or sound at a path that an agent gave. */
export async function soundAtPath(
  { registerMedia }: Needs,
  ctx: ToolContext,
  given: string,
): Promise<SoundFile> {
  const found = await filePath(given, ctx);
  if (isMiss(found)) {
    // Any miss other than "not_found" is told as a file of the wrong type.
    throw new Error(
      found.error === "not_found"
        ? "not_found: pass the path of a file on this computer"
        : "not_sound: pass an audio or video file",
    );
  }
  // Images are refused before registering, so none is registered for nothing.
  if (found.kind === "image") throw new Error("not_sound: pass an audio or video file");
  const [entry] = await registerMedia([found.path]);
  if (!entry?.contentSig) {
    throw new Error("unreadable: the file could not be read; check it opens on this computer");
  }
  return { sig: entry.contentSig, path: found.path, label: found.label };
}
