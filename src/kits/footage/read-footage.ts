/*
 * Builds the answer for one recording or photo: facts from probing it, a sheet of pictures, shot
 * changes, pauses and loudness, and the words if asked for. `readFootage` fixes the range first
 * and hands the same one to every step, so their times all lie on the source's clock. The pictures
 * are drawn first, then shots and sound are read side by side, and speech comes last. Each step
 * returns fields that are merged into one report, so their names must not clash.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { ToolContent } from "../../agents/tool-server/tool-contract.ts";
import { faultMessage } from "../../core/log.ts";
import { stretchOfFilm } from "../../models/runtime/films/film-entry.ts";
import { JPEG_COLOURS } from "../../models/runtime/films/page-colours.ts";
import { type FileFacts, probeFile } from "../../models/runtime/films/probe-file.ts";
import { pictureSource, stillSize } from "../../models/runtime/films/still-picture.ts";
import { even } from "../../models/runtime/films/video-rate.ts";
import { roundedTo } from "../../models/runtime/rounded.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { contentSigForFile } from "../../storage/media/content-signature.ts";
import { run } from "../../storage/media/run-program.ts";
import type { KitNeeds } from "../kit.ts";
import type { Source } from "../media/media-sources.ts";
import { cellFilter, drawSheet, drawShots, sheetGrid, sheetTimes } from "../media/picture-sheet.ts";
import { numberOr, refOf } from "../media/picture-source.ts";
import { levels, MAX_LISTED, unheardTracks } from "../sound/levels.ts";
import { type Range, stretchOf } from "../sound/stretch-of.ts";
import type { FootageSpeech } from "./footage-speech.ts";
import { parseShotChanges, SHOT_FILTER } from "./shot-changes.ts";

/**
 * The tool's schema states this default and the limit of 40 in its own text, so a change here
 * needs one there.
 */
const PICTURES = 16;
const MOST_PICTURES = 40;
/**
 * Fits a photo into a square of 1280 and keeps its proportions: 4000 by 3000 becomes 1280 by 960.
 */
const STILL_FILTER = `scale=1280:1280:force_original_aspect_ratio=decrease:${JPEG_COLOURS}`;
const QUIET_DB = -35;
/** Cheap and distant microphones record words as quiet as others' pauses. Those are quieter by this. */
const UNDER_VOICE_DB = 5;
/**
 * The quiet limit is not lowered past this, however faint the recording.
 */
const SILENT_DB = -50;
const LEAST_PAUSE_SEC = 0.5;
/** macOS has a decoder of its own for what cameras record. */
const QUICKER = process.platform === "darwin" ? ["-hwaccel", "videotoolbox"] : [];

/**
 * Written for the agent: says what it can do next, and that the rest of the answer still holds.
 */
const SPEECH_FIX = {
  unavailable:
    "Speech recognition cannot run on this computer right now. Tell the creator, or use the transcript.",
  failed:
    "What is said in this file could not be recognized; the pictures and sound above are still right. Try again, or use the transcript.",
};

export type FootageNeeds = Pick<KitNeeds, "ffmpeg" | "ffprobe" | "scratch"> & {
  speech: Pick<FootageSpeech, "available" | "read">;
};
type Args = Record<string, unknown>;
type Report = Record<string, unknown>;

const hundredths = roundedTo(2);

/** Looks at a recording and listens to it. Gives what was found, and a sheet of its pictures. */
export async function readFootage(
  needs: FootageNeeds,
  source: Source,
  args: Args,
  signal: AbortSignal,
): Promise<ToolContent[]> {
  const { path, label, kind } = source;
  const isStill = kind === "image";
  // `bytes` is set for photos alone; for films and sound the probe gets the path.
  const [, bytes] = isStill ? await pictureSource(path) : [];
  const facts = await probeFile(needs.ffprobe(), bytes ?? path, signal);
  const range = stretchOf(args, facts.durationSec);
  // Later fields win. For a photo the size from `stillSize` replaces the probed one, which is how
  // a turned photo gets its width and height as seen.
  const report: Report = {
    ...refOf(source),
    label,
    kind,
    durationSec: hundredths(facts.durationSec),
    ...facts.video,
    ...(isStill && (await stillSize(needs.ffprobe(), path))),
    hasAudio: facts.hasAudio,
    ...unheardTracks(facts),
    range: { from: hundredths(range.from), to: hundredths(range.to) },
  };
  const { video } = facts;
  const picture = (isStill || video) && (await pictured(needs, source, video, range, args, signal));
  // Sound without a picture leaves `picture` without an `about`, and `Object.assign` passes over
  // undefined.
  Object.assign(report, picture?.about);
  // Shots and sound are on unless the argument is exactly `false`; speech below is off unless it
  // is exactly `true`.
  const hasShots = facts.video && !isStill && args.shots !== false;
  const isHeard = facts.hasAudio && args.listen !== false;
  const readings: (() => Promise<Report>)[] = [
    ...(hasShots ? [() => shotsIn(needs, path, range, signal)] : []),
    ...(isHeard ? [() => soundIn(needs, path, facts, range, signal)] : []),
  ];
  // Both are started together, as many at once as there are. An error in either fails the whole
  // reading, unlike one in speech.
  Object.assign(report, ...(await sideBySide(readings, readings.length, (read) => read())));
  if (args.speech === true && !isStill) {
    Object.assign(report, await speechIn(needs, path, facts, range, signal));
  }
  const data = picture?.jpeg.toString("base64");
  return receiptContent(report, data ? [{ type: "image", data, mimeType: "image/jpeg" }] : []);
}

/** A sheet of pictures spread across a film, or a photo as it is. */
async function pictured(
  needs: FootageNeeds,
  { path, kind }: Source,
  { width, height } = { width: 0, height: 0 },
  { from, to }: Range,
  args: Args,
  signal: AbortSignal,
) {
  await using scratch = await needs.scratch("footage", "footage");
  const folder = scratch.path;
  if (kind === "image") {
    const drawn = { folder, filter: STILL_FILTER, signal };
    const [name = ""] = await drawShots(needs, [{ path }], drawn);
    return { jpeg: await readFile(join(folder, name)), about: {} };
  }
  // Rounded and held between 1 and 40: 0 gives 1, 2.6 gives 3 and 99 gives 40.
  const asked = Math.round(numberOr(args.pictures, PICTURES));
  const count = Math.min(MOST_PICTURES, Math.max(1, asked));
  const { cols, rows, cellWidth } = sheetGrid(count, width, height);
  const times = sheetTimes(from, to, count);
  const shots = times.map((at) => ({ path, at }));
  // Keeps the film's proportions: for 160 by 90, a cell 320 wide is 180 high. The zero size set as
  // a default is met by photos alone, which have returned before this division.
  const filter = cellFilter(cellWidth, even((cellWidth * height) / width));
  return {
    jpeg: await drawSheet(needs, shots, { folder, filter, columns: cols, signal }),
    about: {
      cells: times.map((sec, index) => ({ index, sec })),
      grid: { columns: cols, rows },
    },
  };
}

async function shotsIn(
  { ffmpeg }: FootageNeeds,
  path: string,
  { from, to }: Range,
  signal: AbortSignal,
) {
  const { seek, picture } = await stretchOfFilm(ffmpeg(), path, [from, to], signal);
  // `-hwaccel` and the seek apply to the input that follows, so they must stand before `-i`.
  const input = [...QUICKER, ...seek, "-i", path];
  const looked = ["-an", "-vf", `${picture},${SHOT_FILTER}`, "-f", "null", "-"];
  // The result is read from ffmpeg's log. `showinfo` writes there at the info level, so a quieter
  // `-loglevel` would leave no shot changes to find.
  const log = await run(ffmpeg(), ["-hide_banner", "-nostats", ...input, ...looked], { signal });
  // ffmpeg's times count from the start of the stretch: with `from` 3.5, a change told at 0.5 is
  // second 4 of the file.
  const shotChanges = parseShotChanges(log, from);
  return {
    shotChanges: shotChanges.slice(0, MAX_LISTED),
    ...(shotChanges.length > MAX_LISTED && { shotChangesTotal: shotChanges.length }),
  };
}

async function soundIn(
  { ffmpeg }: FootageNeeds,
  path: string,
  { audio }: FileFacts,
  { from, to }: Range,
  signal: AbortSignal,
) {
  const { channels } = audio ?? {};
  const heard = { channels, signal };
  const listen = (quietDb: number) =>
    levels(ffmpeg(), path, from, to, quietDb, LEAST_PAUSE_SEC, heard);
  const usual = await listen(QUIET_DB);
  // At a loudness of -42 the limit becomes -47, and at -48 it stops at -50. At -20 it would be
  // -25, which is above the usual -35, so the first listening stands. An unknown loudness counts
  // as 0 and also keeps it.
  const quietDb = Math.max(SILENT_DB, (usual.integratedLufs ?? 0) - UNDER_VOICE_DB);
  const read = quietDb < QUIET_DB ? await listen(quietDb) : usual;
  const { integratedLufs, truePeakDb, sideNote, quiet, quietTotal, loudnessEverySecond } = read;
  const pauses = { pauses: quiet, ...(quietTotal && { pausesTotal: quietTotal }) };
  const level = { integratedLufs, truePeakDb, ...(sideNote && { sideNote }) };
  return { sound: { ...level, ...pauses, loudnessEverySecond } };
}

async function speechIn(
  { speech }: FootageNeeds,
  path: string,
  { hasAudio, durationSec }: FileFacts,
  range: Range,
  signal: AbortSignal,
): Promise<Report> {
  // An empty list means that nobody speaks; a `speechError` means that it isn't known.
  if (!hasAudio) return { speech: [] };
  if (!speech.available) return { speechError: SPEECH_FIX.unavailable };
  try {
    const sig = await contentSigForFile(path);
    // `durationSec` lets the reader see that a range covers the whole file, whose reading then
    // serves later stretches too.
    const { segments, language } = await speech.read({ path, ...range, durationSec, sig }, signal);
    const next = "Narrow with from/to to read the rest of what is said.";
    return {
      speech: segments.slice(0, MAX_LISTED),
      ...(segments.length > MAX_LISTED && { speechTotal: segments.length, next }),
      ...(language && { speechLanguage: language }),
    };
  } catch (error) {
    // A stopped call has to end as stopped. Other errors become a field of the report, so the
    // pictures and sound already found are not lost.
    if (signal.aborted) throw error;
    return { speechError: `${SPEECH_FIX.failed} (${faultMessage(error)})` };
  }
}
