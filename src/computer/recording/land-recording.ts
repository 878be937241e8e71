/*
 * Makes a stopped recording a media file of its project and reports what landed. The film is
 * copied, registered and probed, then its pointer trace is finished in a thread and noted, and
 * only after that is the editor told. The signature from registering gives the asset id, which
 * names the trace files for the agent and ties film, note and editor together. A failed trace is
 * held back until the editor has the film, and then makes the call fail.
 */
import { realpath } from "node:fs/promises";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { askEditor, editorCall } from "../../agents/tool-server/editor-call.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { assetIdOf } from "../../kits/files/into-project.ts";
import { freeCopy } from "../../kits/files/place-file.ts";
import type { KitNeeds } from "../../kits/kit.ts";
import { bundle } from "../../platform/bundle.ts";
import { keepName } from "../../platform/files/being-written.ts";
import { nameWithEnd } from "../../platform/files/file-names.ts";
import { probeWith, thousandths } from "../../storage/media/media-facts.ts";
import { GENERATED_DIR, pathInside } from "../../storage/project/project-layout.ts";
import type { RecordedFilm } from "../../storage/project-media/asset-notes.ts";
import type { ComputerTarget } from "../trust/target.ts";
import { finishInThread } from "./finish-trace.ts";
import {
  CURSOR_SHAPES,
  type PointerSummary,
  type PointerTrace,
  TRACE_FORMAT,
} from "./pointer-trace.ts";
import type { StoppedResponse } from "./recorder-helper.ts";

const RELEASE_MS = 60_000;
const AGENTS_DIR = "edit/recordings";
const CURSOR_RIG = fileURLToPath(new URL("./cursor-rig-script.ts", import.meta.url));

export type LandingNeeds = Pick<
  KitNeeds,
  | "editors"
  | "ffprobe"
  | "registerMedia"
  | "projectFolder"
  | "projectDataFolder"
  | "folderlessMediaDir"
  | "imported"
> & {
  /** Keeps in a film's note what the pointer did. The project may not know the film yet. */
  notePointer(projectId: string, film: RecordedFilm, pointer: PointerSummary): Promise<void>;
};

/** What has been recorded, and where it lies. */
export type Recorded = {
  recordingId: string;
  ctx: ToolContext;
  sourceId: string;
  target: ComputerTarget;
  /** What its file is to be called, without ".mp4". */
  labelSlug: string;
  fps: 30 | 60;
  cursor: "hide" | "show";
  outVideoPath: string;
  outEventsPath: string;
};

export type LandedRecording = {
  assetId: string;
  label: string;
  inProject?: string;
  durationSec: number;
  videoSize: { width: number; height: number };
  cursorInVideo: "shown" | "hidden";
  pointer: {
    workspaceScript?: string;
    workspaceJson?: string;
    clickCount: number;
    dragCount: number;
    scrollCount: number;
    moveSampleCount: number;
    suggestedZooms: PointerSummary["suggestedZooms"];
  };
};

/**
 * Makes a recording a film of its project. The film and what the pointer did are on disk before the editor
 * is asked, which may not be there. `copied` hears when nothing can be lost any more.
 */
export async function landRecording(
  needs: LandingNeeds,
  recorded: Recorded,
  stopped: Pick<StoppedResponse, "durationSec" | "frameCount" | "videoSize">,
  { signal, copied }: { signal: AbortSignal; copied(): void },
): Promise<LandedRecording> {
  const { ctx, labelSlug } = recorded;
  const { projectId, sessionId, workspace } = ctx;
  // A project without a folder, or one whose folder can't be looked up, is no failure: `home`
  // stays empty and the copy has `folderlessMediaDir` to go to.
  const folder = await needs.projectFolder(projectId).catch(() => null);
  // Held until the function ends, whether it returns or throws.
  using _ = keepName(folder);
  // The resolved folder serves both the copy and `pathInside`, so the two work from the same form
  // of the path.
  const home = folder && (await realpath(folder).catch(() => folder));
  const place = { home, dir: GENERATED_DIR, elsewhere: needs.folderlessMediaDir(projectId) };
  const path = await freeCopy(place, recorded.outVideoPath, `${labelSlug}.mp4`);
  // Called before registering, so a later failure leaves the caller knowing that the film has been
  // copied.
  copied();
  const [entry] = await needs.registerMedia([path]);
  const sig = entry?.contentSig;
  if (!sig) {
    throw new Error("IMPORT_FAILED: recorded MP4 could not be registered in project media.");
  }
  const facts = await probeWith(needs.ffprobe)(path);
  // The probe of the file comes first, then the recorder's word, then a fixed size. `||` also
  // passes over 0: a probed width of 0 with 1920 from the recorder gives 1920.
  const width = facts?.video?.width || stopped.videoSize.width || 1280;
  const height = facts?.video?.height || stopped.videoSize.height || 720;
  const durationSec = facts?.durationSec || thousandths(stopped.durationSec) || 0.1;
  const assetId = assetIdOf(sig);
  const label = basename(path);
  // Empty without a project folder. Then no pointer note is written, and the result has no
  // `inProject`.
  const inProject = home && pathInside(home, path);

  // Falls back to the project folder when the lookup fails or finds none. Without a project folder
  // there is no trace beside the film.
  const dataFolder = home && ((await needs.projectDataFolder(projectId).catch(() => null)) ?? home);
  // Relative to the workspace and with forward slashes, as the agent gets it in the result; `join`
  // makes the full paths for writing.
  const own = workspace ? `${AGENTS_DIR}/${assetId}.pointer` : undefined;
  const traceName = nameWithEnd(label, ".pointer.json");
  // Not awaited, as the promise is read several times below. `note` puts a `catch` on it before
  // anything else is awaited, so an early failure isn't an unhandled rejection. The fallback gets
  // the settled size and duration, so that it agrees with the asset.
  const finished = finishInThread({
    rawPath: recorded.outEventsPath,
    fallback: emptyTrace(recorded, { ...stopped, durationSec, videoSize: { width, height } }),
    assetId,
    besideFilm: dataFolder && join(dataFolder, "assets", GENERATED_DIR, traceName),
    forAgent:
      workspace && own
        ? {
            json: join(workspace, `${own}.json`),
            script: join(workspace, `${own}.js`),
            rig: await bundle(CURSOR_RIG),
          }
        : null,
  });
  const note = async () => {
    const trace = await finished.catch(() => null); // that it failed is told when the editor has the film
    if (!inProject || !trace) return;
    const { summary } = trace;
    // `summary.file` is the name really written, which differs from `traceName` if that was taken.
    // A film in the project implies a data folder, so there is such a file.
    const pointer = { ...summary, file: `assets/${GENERATED_DIR}/${summary.file}` };
    const film = { assetId, sig, path: inProject, facts };
    await needs.notePointer(projectId, film, pointer).catch(() => {});
  };
  // Comes before the editor is asked, so the note has been tried even if that call fails.
  await note();

  const size = { width, height };
  const film = { id: assetId, kind: "video", localSig: sig, label, ...size, durationSec };
  const asset = { ...film, hasAudio: facts?.audio !== undefined };
  // Not caught: if the editor refuses, the landing fails here, though the film and its trace stay
  // on disk.
  await editorCall(needs.editors, ctx, "register_media", { assets: [asset] }, { signal });
  const limits = { signal, timeoutMs: RELEASE_MS };
  // A failure to release is ignored, since the editor already has the film.
  await askEditor(needs.editors, ctx, "tavren/release", {}, limits).catch(() => {});
  await note(); // the project's own list of its media has the film now
  // Leaves the key out altogether where there is no path, instead of handing on an empty one.
  const where = { ...(inProject && { inProject }) };
  const about = { assetId, kind: "video", label, placed: "copied", durationSec, ...size };
  needs.imported(sessionId, [{ ...about, ...where }]);

  // Now a failed trace does throw, but only after the editor and `imported` have heard of the
  // film.
  const { summary, moveSampleCount } = await finished;
  const { clickCount, dragCount, scrollCount, suggestedZooms, cursorInVideo } = summary;
  return {
    assetId,
    label,
    ...where,
    durationSec,
    videoSize: size,
    cursorInVideo,
    pointer: {
      ...(own && { workspaceScript: `${own}.js`, workspaceJson: `${own}.json` }),
      clickCount,
      dragCount,
      scrollCount,
      moveSampleCount,
      suggestedZooms,
    },
  };
}

/** Stands for a trace that the recorder didn't write. */
function emptyTrace(
  { recordingId, sourceId, target, fps, cursor }: Recorded,
  {
    durationSec,
    frameCount,
    videoSize,
  }: Pick<StoppedResponse, "durationSec" | "frameCount" | "videoSize">,
): PointerTrace {
  // The lists are empty and not left out, so readers can loop over them. The film's size also
  // serves as the logical size, with a scale of 1, and an empty bundle id or title is omitted.
  const { appName, bundleId, windowTitle } = target;
  return {
    format: TRACE_FORMAT,
    version: 1,
    recordingId,
    capture: {
      platform: process.platform === "win32" ? "win32" : "darwin",
      sourceKind: sourceId.startsWith("display:") ? "display" : "window",
      sourceId,
      appName,
      ...(bundleId && { bundleId }),
      ...(windowTitle && { windowTitle }),
      fps,
      durationSec,
      frameCount,
      videoSize,
      logicalSize: videoSize,
      scaleFactor: 1,
      cursorInVideo: cursor === "show" ? "shown" : "hidden",
    },
    cursorShapes: CURSOR_SHAPES,
    moves: [],
    clicks: [],
    drags: [],
    scrolls: [],
    windows: [],
    suggestedZooms: [],
  };
}
