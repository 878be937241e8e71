/*
 * Renders an HTML page into a transparent film and puts it on the timeline, as a new clip or in
 * place of an existing one. The request is first resolved against the editor's state, then hashed
 * into the key of a job, by which a repeated request finds the earlier one. Within the job the
 * order matters: the film is rendered in a work folder, moved to its lasting place, registered as
 * a medium, made known to the editor and only then placed. The render can be stopped; the editor
 * calls that follow it are not given the job's stop signal.
 */
import { hash, randomBytes } from "node:crypto";
import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { editorCall } from "../../agents/tool-server/editor-call.ts";
import { clipsIn } from "../../agents/tool-server/place-once.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { even } from "../../models/runtime/films/video-rate.ts";
import { folderBeside } from "../../platform/files/folder-beside.ts";
import { move } from "../../platform/files/move.ts";
import { makeFolders, moveToNew } from "../../platform/files/new-files.ts";
import { removeUnfinished } from "../../platform/files/unfinished.ts";
import { buildCodeStageUrl } from "../../render/stage/code-stage-url.ts";
import { makeFolder, RENDERS_DIR } from "../../storage/project/project-layout.ts";
import type { KitNeeds } from "../kit.ts";
import type { JobReceipt } from "../media/local-job-runner.ts";
import { isMiss, projectAssets } from "../media/media-sources.ts";
import {
  type Box,
  type Graphic,
  isAbsent,
  readBox,
  readDuration,
  USUAL_LABEL,
} from "./graphic-arguments.ts";
import { inspected, inspectionMoments } from "./inspected.ts";
import { renderTransparent } from "./render-transparent.ts";

export const NAME = "render_graphic";
const ID = "gfx_";
const PAGE = "index.html";

type Canvas = { width: number; height: number; fps: number };
type Baked = Graphic & {
  box: Box;
  /** Whether a clip that stays gets another place in the picture. */
  isMoved: boolean;
  /**
   * Timeline frames and film frames are the same count, because the film is made at the canvas
   * rate.
   */
  frames: number;
  /** Null for a clip that stays where it is. */
  startFrame: number | null;
  width: number;
  height: number;
  fps: number;
};

/** Makes a film of a graphic's page and puts it on the timeline, as a job. */
export async function bakeGraphic(
  needs: KitNeeds,
  graphic: Graphic,
  args: Record<string, unknown>,
  ctx: ToolContext,
  signal: AbortSignal,
) {
  const { jobs } = needs;
  const { clipId, trackId } = graphic;
  if (!isAbsent(args.on) && !clipId && !Number.isInteger(args.startFrame)) {
    throw new Error(
      "`bake: true` requires `startFrame` (or `clipId`) and `durationFrames`; omit `bake` to anchor to spoken words with `on`",
    );
  }
  const { data } = await editorCall(needs.editors, ctx, "get_state", {}, { signal });
  const baked = askedFilm(graphic, args, data);
  const { html, frames, box, startFrame, label } = baked;
  // The resolved values are hashed, not the raw arguments, so a missing label and "Graphic" give
  // one key, as do the durations 6 and "6". Cancelling finds its job by this key as well, and so
  // has to repeat the arguments of the render.
  const key = hash(
    "sha256",
    JSON.stringify([html, frames, box, clipId || null, startFrame, trackId || null, label]),
  );
  if (args.cancel === true) return receiptContent(jobs.cancel(ctx, NAME, key));

  // Asked before the wait below. A job that ends during that wait places its clip after `data` was
  // read; without this flag its receipt would look stale and the graphic would be made twice.
  const isMaking = jobs.isMaking(ctx, NAME, key);
  const standing = await standingGraphics(needs, ctx, data);
  const job = jobs.start(ctx, {
    kind: NAME,
    key,
    // A finished receipt counts only while its clip still carries its film. Once another film has
    // been swapped into that clip, the pair is gone and the same arguments are rendered anew.
    reuse: (receipt) => isMaking || standing.has(`${receipt.clipId} ${receipt.assetId}`),
    run: (report, stop) => bake(needs, baked, ctx, report, stop),
  });
  const receipt = await jobs.reply(job, args, signal, NAME, `Rendering ${frames} frames.`);
  // Unlike others, this job is of no use to an agent that was stopped.
  if (signal.aborted) jobs.cancel(ctx, NAME, key);
  if (receipt.status !== "done") return receiptContent(receipt);
  // The receipt of the job holds frame numbers in `pictures`. They are looked at for each reply,
  // also when the receipt is a reused one.
  const { pictures, images } = await inspected(needs, ctx, receipt.pictures as number[], signal);
  return receiptContent({ ...receipt, pictures }, images);
}

function askedFilm(graphic: Graphic, args: Record<string, unknown>, state: unknown): Baked {
  const canvas = canvasIn(state);
  const isMoved = !isAbsent(args.box);
  const replaced = clipsIn(state).find(({ id }) => id === graphic.clipId);
  // A given box wins, then the box of the clip being replaced; with neither, `readBox` falls back
  // to the whole canvas.
  const box = readBox(isMoved ? args.box : replaced?.box);
  const frames = readDuration(args.durationFrames);
  const { startFrame } = args;
  if (!graphic.clipId && !Number.isInteger(startFrame)) {
    throw new Error("`startFrame` is needed for a new graphic");
  }
  // With a `clipId` a given start is dropped, so it changes neither the key nor the place. Pixel
  // sizes are made even: 0.333 of a canvas 400 wide is 133.2 and becomes 134.
  return {
    ...graphic,
    label: graphic.label || USUAL_LABEL,
    box,
    isMoved,
    frames,
    startFrame: graphic.clipId ? null : (startFrame as number),
    width: even(box.w * canvas.width),
    height: even(box.h * canvas.height),
    fps: canvas.fps,
  };
}

function canvasIn(state: unknown): Canvas {
  const { width, height, fps } = asRecord(asRecord(state).canvas) as Canvas;
  // The cast above proves nothing about the state, and a zero or missing rate would spoil the
  // division of frames by `fps` later on.
  if ([width, height, fps].every((value) => Number.isFinite(value) && value > 0)) {
    return { width, height, fps };
  }
  throw new Error("could not read the project's canvas");
}

/** The baked graphics that are on the timeline, with their films still there. */
async function standingGraphics(needs: KitNeeds, ctx: ToolContext, state: unknown) {
  // The id prefix marks films made by `bake`. With none on the timeline, the lookup of assets is
  // spared.
  const placed = clipsIn(state).filter(({ assetId }) => asText(assetId).startsWith(ID));
  if (placed.length === 0) return new Set<string>();
  const ids = [...new Set(placed.map(({ assetId }) => asText(assetId)))];
  // A film that can no longer be found comes back as a miss, so its clip does not count as
  // standing even though it is still on the timeline.
  const found = (await projectAssets(needs, ctx, ids)).filter((one) => !isMiss(one));
  const there = new Set(found.map(({ assetId }) => assetId));
  return new Set(
    placed
      .filter(({ assetId }) => there.has(asText(assetId)))
      .map(({ id, assetId }) => `${id} ${assetId}`),
  );
}

async function bake(
  needs: KitNeeds,
  baked: Baked,
  ctx: ToolContext,
  report: (fraction: number) => void,
  stop: AbortSignal,
): Promise<JobReceipt> {
  const { width, height, fps, frames, label, box } = baked;
  // Random rather than derived from the key, so that a second render of the same arguments does
  // not meet the film of the first in the folder.
  const id = ID + randomBytes(6).toString("hex");
  const { film, stage, leftOut } = await makeFilm(needs, id, baked, ctx, report, stop);
  const [medium] = await needs.registerMedia([film]);
  if (!medium) {
    // The page's folder has the name of the film without its ending; both were already moved to
    // their lasting place and would otherwise stay behind.
    for (const left of [film, film.replace(/\.webm$/, "")]) {
      await rm(left, { recursive: true, force: true });
    }
    throw new Error("the rendered graphic could not be registered");
  }
  const about = { kind: "video", localSig: medium.contentSig, label, width, height };
  const asset = { id, ...about, durationSec: frames / fps, hasAudio: false };
  const { editors } = needs;
  // The job's `stop` is not handed on from here: ending between the two editor calls would leave a
  // registered medium without a clip.
  const limits = { signal: null };
  await editorCall(editors, ctx, "register_media", { assets: [asset] }, limits);
  const { clipId, start } = await place(needs, id, baked, ctx);
  const isOther = stage.width !== width || stage.height !== height;
  const note = "#stage was not the box size; the picture was scaled to fit";
  return {
    mode: "baked",
    clipId,
    assetId: id,
    frames: { start, duration: frames },
    box,
    renderedPx: { width, height, ...(isOther && { pageStage: stage, note }) },
    pictures: inspectionMoments(start, frames),
    ...leftOut,
  };
}

/** The film gets its place when it is whole: a half one would soon be a medium of the project. */
async function makeFilm(
  needs: KitNeeds,
  id: string,
  { html, frames, fps, width, height }: Baked,
  { projectId, sessionId }: ToolContext,
  report: (fraction: number) => void,
  signal: AbortSignal,
) {
  const folder = await graphicsDir(needs, projectId);
  // The work folder is disposed of however this method ends, so a render that fails or is stopped
  // leaves no half film in `folder`.
  await using work = await folderBeside(folder, id);
  const page = join(work.path, id);
  const out = join(work.path, `${id}.webm`);
  await makeFolders(page);
  await writeFile(join(page, PAGE), html);
  const folderKey = `${sessionId}:graphic:${id}`;
  const token = needs.workFolders.open(folderKey, page);
  try {
    const url = buildCodeStageUrl(token, PAGE, { liveHost: false });
    const film = { frames, fps, width, height, out };
    const making = { ffmpeg: needs.ffmpeg(), report, signal };
    const { stage, leftOut } = await renderTransparent(url, film, making);
    // The last point at which a stop takes effect before anything reaches the lasting folder.
    signal.throwIfAborted();
    await move(page, join(folder, id));
    const place = join(folder, `${id}.webm`);
    await moveToNew(out, place);
    return { film: place, stage, leftOut };
  } finally {
    needs.workFolders.close(folderKey);
  }
}

async function graphicsDir(needs: KitNeeds, projectId: string): Promise<string> {
  // A project folder that cannot be had is no failure: the film then goes to the agent's own
  // folder for renders.
  const project = await needs.projectFolder(projectId).catch(() => null);
  if (project) return makeFolder(project, RENDERS_DIR);
  const folder = needs.agentRendersDir(projectId);
  await makeFolders(folder);
  await removeUnfinished(folder, performance.timeOrigin, false);
  return folder;
}

/** Puts the film where the graphic is to be, or in the place of the one that it replaces. */
async function place(
  { editors }: KitNeeds,
  assetId: string,
  { clipId, trackId, startFrame, frames, fps, box, isMoved }: Baked,
  ctx: ToolContext,
) {
  const limits = { signal: null };
  if (clipId) {
    // The state is read again because the clip may have been moved or trimmed while the film was
    // rendering.
    const { data } = await editorCall(editors, ctx, "get_state", {}, limits);
    const clip = clipsIn(data).find(({ id }) => id === clipId);
    const [start = 0, end = 0] = asList(clip?.frames).map(Number);
    const isRetimed = frames !== end - start;
    const steps: [string, Record<string, unknown>][] = [["swap_clip_media", { clipId, assetId }]];
    if (isRetimed || isMoved) {
      const changes = { ...(isRetimed && { source: [0, frames / fps] }), ...(isMoved && { box }) };
      steps.push(["set_clip_properties", { items: [{ clipId, ...changes }] }]);
    }
    // A clip takes no medium that is shorter than what it plays.
    if (frames < end - start) steps.reverse();
    // One at a time, since the order counts. A clip of 4 frames that gets a film of 6 is swapped
    // first and then lengthened; a clip of 6 that gets a film of 3 is shortened first.
    for (const [name, args] of steps) await editorCall(editors, ctx, name, args, limits);
    return { clipId, start };
  }
  // The clip's id is derived from the asset's, so it is known without reading it from the editor's
  // answer.
  const clip = {
    id: `${assetId}_clip`,
    assetId,
    role: "broll",
    ...(trackId && { trackId }),
    startFrame,
    durationFrames: frames,
    box,
    fit: "contain",
    mute: true,
  };
  await editorCall(editors, ctx, "add_clips", { clips: [clip] }, limits);
  return { clipId: clip.id, start: startFrame ?? 0 };
}
