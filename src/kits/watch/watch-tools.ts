/*
 * Turns a range of the timeline into a report for an agent: a sheet of pictures, sound
 * measurements and motion statistics. The call reads the timeline's state, checks the arguments
 * against it, has the whole cut rendered to a scratch file, and then measures just the asked range
 * of that file. Two frame counts are in play: timeline frames in the arguments and receipt, and
 * the rendered film's own frames in Cut. They differ when the film's rate isn't the timeline's, so
 * values are converted on the way in and out.
 */
import { join } from "node:path";
import { asRecord } from "../../agents/runtimes/loosely.ts";
import { editorCall } from "../../agents/tool-server/editor-call.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool, ToolContent } from "../../agents/tool-server/tool-contract.ts";
import { faultMessage } from "../../core/log.ts";
import { JPEG_COLOURS } from "../../models/runtime/films/page-colours.ts";
import { probeFile } from "../../models/runtime/films/probe-file.ts";
import type { Size } from "../../models/runtime/picture-size.ts";
import { bool, int, obj } from "../../studio/tool-schemas/builders.ts";
import type { KitNeeds } from "../kit.ts";
import { drawSheet, sheetGrid } from "../media/picture-sheet.ts";
import { numberOr } from "../media/picture-source.ts";
import { scanVideoMotion } from "../motion/film-motion.ts";
import { parseRegion, type Region, regionSchema } from "../motion/motion-region.ts";
import { SOUND_FILTERS, soundNotes, thinCurve } from "../sound/cut-sound.ts";
import { listen } from "../sound/levels.ts";
import { renderCut } from "./render-cut.ts";

const PICTURES = { least: 2, usual: 24, most: 40 };
const USUAL_FPS = 30;
const USUAL_SIZE = { width: 1080, height: 1920 };

type Args = Record<string, unknown>;
type Range = { fromFrame: number; toFrame: number; fps: number };
/** A range of the rendered film, in frames of its own. */
type Cut = { path: string; first: number; frames: number; rate: number; size?: Size };

const DESCRIPTION =
  "Render the whole timeline locally and return a picture sheet, sound measurements or motion statistics for the requested range. Sheet cells are in reading order with timeline frame numbers.";

const inputSchema = obj({
  fromFrame: int("Start of the range, a timeline frame (default 0)."),
  toFrame: int("End of the range, exclusive (default the end of the timeline).", 1),
  pictures: {
    ...int("Pictures on the sheet (default 24).", PICTURES.least),
    maximum: PICTURES.most,
  },
  listen: bool("Loudness, true peak, silences and level changes (default true)."),
  look: bool("Return the sheet of pictures (default true)."),
  motion: bool(
    "Consecutive preview frame statistics and event times in timeline seconds. Off by default unless region is specified.",
  ),
  region: regionSchema,
});

/** Lets agents see and hear the cut as it will play. */
export function watchTools(needs: KitNeeds, askEveryMs?: number): LocalTool[] {
  return [
    {
      name: "watch_cut",
      description: DESCRIPTION,
      inputSchema,
      available: () => true,
      async call(given, ctx, signal) {
        const { data } = await editorCall(needs.editors, ctx, "get_state", {}, { signal });
        signal.throwIfAborted();
        // Comes before the render, so that a wrong argument or an empty timeline costs no waiting.
        const asked = askedReport(asRecord(given), asRecord(data));
        const { range, pictures, wants, region } = asked;
        // The film and the sheet's files live here until the call returns or throws. Whatever goes
        // into the receipt has to be read from them by then.
        await using scratch = await needs.scratch("watch", "cut");
        const path = join(scratch.path, "cut.mp4");
        await renderCut(needs, ctx, path, signal, askEveryMs);
        if (!wants.look && !wants.listen && !wants.motion) return receiptContent({ range });

        // A film that can't be probed doesn't end the call: the cut then falls back to the
        // timeline's rate and a usual size. As the catch also swallows an abort, the signal is
        // checked right after.
        const facts = await probeFile(needs.ffprobe(), path, signal).catch(() => null);
        signal.throwIfAborted();
        const cut = cutOf(path, range, facts?.video);
        const motion = wants.motion && (await motionIn(needs, cut, region, signal));
        const drawn = { pictures, folder: scratch.path };
        const sheet = wants.look ? await sheetOf(needs, cut, range, drawn, signal) : null;
        const heard =
          wants.listen && (await heardIn(needs, path, range, Boolean(facts?.hasAudio), signal));
        // Spreading false or null adds nothing, so a part that wasn't wanted leaves no key in the
        // receipt.
        const report = { range, ...(motion && { motion }), ...sheet?.about, ...heard };
        return receiptContent(report, sheet ? [sheet.image] : []);
      },
    },
  ];
}

function askedReport(args: Args, { canvas, durationFrames }: Args) {
  const fps = numberOr(asRecord(canvas).fps, USUAL_FPS);
  const total = numberOr(durationFrames, 0);
  if (total <= 0) throw new Error("The timeline is empty: there is nothing to watch yet.");
  const within = (value: unknown, otherwise: number, least: number, most: number) =>
    Math.min(Math.max(Math.round(numberOr(value, otherwise)), least), most);
  // The order matters, as the end is bounded by the start just found. That keeps at least one
  // frame in the range: on a timeline of 100 frames, 150 to 120 becomes 99 to 100.
  const fromFrame = within(args.fromFrame, 0, 0, total - 1);
  const toFrame = within(args.toFrame, total, fromFrame + 1, total);
  const pictures = within(args.pictures, PICTURES.usual, PICTURES.least, PICTURES.most);
  const region = parseRegion(args.region);
  // Asking for a region turns motion on, unless motion is given as false. Unlike look and listen,
  // which stay on for anything but false, a motion that isn't a boolean is refused.
  const { motion = region !== undefined } = args;
  if (typeof motion !== "boolean") throw new Error("motion must be true or false");
  const wants = { look: args.look !== false, listen: args.listen !== false, motion };
  return { range: { fromFrame, toFrame, fps }, pictures, wants, region };
}

function cutOf(
  path: string,
  { fromFrame, toFrame, fps }: Range,
  video?: Size & { fps: number },
): Cut {
  // A missing or zero rate from the probe gives way to the timeline's.
  const rate = exactRate(video?.fps || fps);
  const first = Math.round((fromFrame * rate) / fps);
  // Both ends are rounded before subtracting, so adjoining ranges meet without gap or overlap.
  // Short ranges can shrink to nothing: frames 101 to 102 at 60 fps both land on 51 in a 30 fps
  // film, and the maximum keeps one frame.
  const frames = Math.max(1, Math.round((toFrame * rate) / fps) - first);
  return { path, first, frames, rate, ...(video && { size: video }) };
}

/** Of a rate such as 30000/1001 only two decimals are told, which is a frame too few in a minute. */
export function exactRate(told: number): number {
  if (Number.isInteger(told)) return told;
  // The nearest rate of the 1000/1001 family. 29.97 is within 0.005 of 30000/1001 and becomes it;
  // 12.5 is compared with 13000/1001, about 12.99, and stays as told.
  const fraction = (Math.round(told) * 1000) / 1001;
  return Math.abs(told - fraction) < 0.005 ? fraction : told;
}

async function motionIn(
  { ffmpeg }: KitNeeds,
  { path, first, frames, rate, size }: Cut,
  region: Region | undefined,
  signal: AbortSignal,
) {
  try {
    if (!size) throw new Error("Could not determine the preview dimensions.");
    const window = { from: first / rate, frames, fps: rate, ...(region && { region }) };
    return await scanVideoMotion({ ffmpeg: ffmpeg(), path, size }, window, signal);
  } catch (error) {
    // An abort has to end the whole call. Other faults become part of the report, so pictures and
    // sound still reach the agent.
    signal.throwIfAborted();
    return { error: faultMessage(error) };
  }
}

async function sheetOf(
  needs: KitNeeds,
  { path, first, frames, rate, size = USUAL_SIZE }: Cut,
  { toFrame, fps }: Range,
  { pictures, folder }: { pictures: number; folder: string },
  signal: AbortSignal,
) {
  // With fewer frames than pictures, each frame is shown once instead of some twice.
  const count = Math.min(pictures, frames);
  const { cols: columns, rows, cellWidth } = sheetGrid(count, size.width, size.height);
  // Takes the middle of equal slices: 4 pictures of 10 frames are frames 1, 3, 6 and 8, counted
  // from the first.
  const shown = Array.from(
    { length: count },
    (_, at) => first + Math.floor(((at + 0.5) * frames) / count),
  );
  // Aims at the middle of a frame's time on screen, since a time on the border could round to its
  // neighbour.
  const shots = shown.map((frame) => ({ path, at: (frame + 0.5) / rate }));
  const filter = `scale=${cellWidth}:-2:${JPEG_COLOURS}`;
  const jpeg = await drawSheet(needs, shots, { folder, filter, columns, signal });
  const image: ToolContent = {
    type: "image",
    data: jpeg.toString("base64"),
    mimeType: "image/jpeg",
  };
  const cells = shown.map((frame, index) => {
    // Back to timeline frames, where rounding can reach the exclusive end: film frame 59 at 60 fps
    // is 29.5 on a 30 fps timeline and rounds to 30. If the range ends at 30, the cell says 29.
    return { index, frame: Math.min(toFrame - 1, Math.round((frame * fps) / rate)) };
  });
  return { image, about: { cells, grid: { columns, rows } } };
}

async function heardIn(
  { ffmpeg }: KitNeeds,
  path: string,
  { fromFrame, toFrame, fps }: Range,
  hasAudio: boolean,
  signal: AbortSignal,
) {
  // Returns ahead of the measuring, which needs a sound stream.
  if (!hasAudio) {
    const notes = ["No audio stream in this cut (all tracks muted or silent)."];
    return { sound: { hasAudio }, notes };
  }
  const span = { from: fromFrame / fps, to: toFrame / fps };
  const heard = await listen(ffmpeg(), path, span, SOUND_FILTERS, signal);
  // The seconds measured count from the start of the film, not of the range, so they convert to
  // timeline frames without adding fromFrame.
  const frameAt = (sec: number) => Math.round(sec * fps);
  const { integratedLufs, rangeLu, truePeakDb, silences, shortTerm } = heard;
  return {
    sound: {
      integratedLufs,
      rangeLu,
      truePeakDb,
      silences: silences.map(({ from, to }) => ({
        fromFrame: frameAt(from),
        toFrame: frameAt(to),
      })),
      loudnessEverySecond: thinCurve(shortTerm).map(([sec, lufs]) => [frameAt(sec), lufs]),
    },
    notes: soundNotes(heard, {
      moment: (at) => `frame ${frameAt(at)}`,
      span: (from, to) => `frame ${frameAt(from)}–${frameAt(to)}`,
    }),
  };
}
