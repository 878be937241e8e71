/*
 * Offers agents a tool that reads hands and bodies in a film or photo. A call finds its source and
 * stretch, lets a job read, smooth and search the frames for gestures, and then builds the
 * receipt, with points over time, a tied clip or a file if asked for. The job's own result is only
 * a frame count; the reading reaches the call through `newest`, which all calls of the kit share.
 * It may be replaced at any time, so it has to be checked by key before use.
 */
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { roundedTo } from "../../models/runtime/rounded.ts";
import type { KitNeeds } from "../kit.ts";
import { waitMsOf } from "../media/job-arguments.ts";
import type { JobReceipt } from "../media/local-job-runner.ts";
import type { ClipFacts } from "../media/media-sources.ts";
import { latestIn, numberOr, pictureOf, spanOf } from "../media/picture-source.ts";
import { READ_BODY } from "./body-tool-schema.ts";
import { tieClip, tieIn, untieClip } from "./follow-point.ts";
import { writeFrameFile } from "./frame-file.ts";
import { findGestures, type GestureEvent } from "./gestures.ts";
import { MAX_ROWS, pointSeries, USUAL_STEP } from "./point-series.ts";
import { type SmoothFrame, smoothFrames } from "./smooth-bodies.ts";

type Reading = { frames: SmoothFrame[]; step: number; gestures: GestureEvent[] };

const NAME = "read_body";
/**
 * Turns the number of missing pieces into seconds left: two of them make 20.
 */
const PIECE_SEC = 10;
const FILE_HELP =
  "file has frames[i] = {t, body: [[x, y, visibility] × 33] | null, hands: [{hand, points: [[x, y] × 21]}]} in 0–1 of the source picture; points are listed under names.";
const hundredths = roundedTo(2);

/** Tells agents how people move, and has pictures follow their hands. */
export function bodyKit(needs: KitNeeds): LocalTool[] {
  const { bodies, jobs, editors } = needs;
  /** Only the newest: all others are soon put together again from what is kept on the disk. */
  let newest: { key: string; reading: Reading } | undefined;

  async function call(args: Record<string, unknown>, ctx: ToolContext, signal: AbortSignal) {
    const tie = tieIn(args);
    // A null point stands for untying, which needs no footage and so returns before a source is
    // looked for.
    if (tie?.point === null) return untieClip(editors, tie.clipId, ctx, signal);
    const source = await pictureOf(needs, args, ctx);
    const { sig, path, assetId, clip } = source;
    const still = source.kind === "image";
    // A photo is a stretch without length, and `from` and `to` are not looked at for it.
    const [from, to] = still ? [0, 0] : spanOf(args, source);
    // The stretch is part of the key, so cancelling needs the same `from` and `to` as the call
    // that started the job. Points, file and follow are left out, as they are worked out from a
    // finished reading.
    const key = [sig, from, to].join(":");
    if (args.cancel === true) return jobs.cancel(ctx, NAME, key);

    const footage = { sig, path, durationSec: still ? 0 : latestIn(source), still };
    // Used by the job and, if its reading has been replaced, by the call itself. Either way the
    // result is stored in `newest` as well as returned.
    const read = async (stop: AbortSignal) => {
      const found = await bodies.read(footage, from, to, stop);
      if (!found) throw new Error("unreadable: no picture of this file could be read");
      const frames = await smoothFrames(found);
      // The smoothed frames take the place of the raw ones, so the gestures fit the frames that
      // the receipt and the file are made from.
      const gestures = await findGestures({ ...found, frames });
      const reading = { frames, step: found.step, gestures };
      newest = { key, reading };
      return reading;
    };
    const job = jobs.start(ctx, {
      kind: NAME,
      key,
      run: async (_report, stop) => ({ frames: (await read(stop)).frames.length }),
      progress: () => bodies.progress(sig),
      // A job that is done is of use only while its reading is still held here, because its result
      // has no frames in it.
      reuse: () => newest?.key === key,
      row: () => ({ next: `Call ${NAME} again with the same arguments for the result.` }),
    });
    if (!(await jobs.answer(job, waitMsOf(args.waitSec), signal))) {
      const secondsLeft = PIECE_SEC * (await bodies.missing(footage, from, to));
      const running = await jobs.running(job.id, NAME, "Still reading the hands and body.");
      return { ...running, secondsLeft };
    }

    // Another stretch may have been read between the end of the job and this line. Then the
    // reading is made again, under this call's own signal.
    const reading = newest?.key === key ? newest.reading : await read(signal);
    const { frames, step, gestures } = reading;
    const receipt: JobReceipt = {
      ok: true,
      ...(assetId ? { assetId } : { path }),
      from,
      to,
      frames: frames.length,
      seen: seenShares(frames),
      gestures: gestures.map((event) => onTimeline(event, clip)),
    };
    const points = asList(args.points);
    if (points.length > 0) {
      // For a long stretch the default step grows, so the rows stay near `MAX_ROWS`; an `every` in
      // the call takes its place.
      const usual = Math.max(USUAL_STEP, (to - from) / MAX_ROWS);
      receipt.points = pointSeries(frames, points, numberOr(args.every, usual));
    }
    // Tying also needs the footage as a clip, whose asset goes along with the frames.
    if (tie && clip) {
      const seen = { assetId: clip.assetId, frames };
      receipt.follow = await tieClip(editors, tie, seen, ctx, signal);
    }
    const file = asText(args.file).trim();
    if (file) {
      const about = { source: path, from, to, step };
      receipt.file = await writeFrameFile(file, ctx.workspace, about, frames, gestures);
      receipt.next = FILE_HELP;
    }
    return receipt;
  }

  return [
    {
      name: NAME,
      ...READ_BODY,
      available: () => bodies.available,
      call: async (args, ctx, signal) => receiptContent(await call(asRecord(args), ctx, signal)),
    },
  ];
}

function seenShares(frames: SmoothFrame[]) {
  // Dividing by at least 1 makes the share of an empty reading 0 instead of NaN.
  const share = (isSeen: (frame: SmoothFrame) => boolean) =>
    hundredths(frames.filter(isSeen).length / Math.max(1, frames.length));
  return {
    body: share(({ pose }) => pose !== null),
    hands: share(({ hands }) => hands.length > 0),
  };
}

/** A gesture with the frames of the timeline in which its clip shows it. */
function onTimeline(event: GestureEvent, clip: ClipFacts | undefined) {
  const { from, to } = event;
  if (!clip?.source) return event;
  const [start, end] = clip.source;
  const [first, last] = clip.frames;
  // A gesture wholly outside the clip's stretch keeps its source seconds but gets no timeline
  // frames.
  if (to < start || from > end) return event;
  // Frames per source second, which takes in the clip's speed: source [2, 6] on frames [100, 220]
  // gives 30, on [100, 160] it gives 15. The tiny minimum avoids dividing by zero.
  const perSecond = (last - first) / Math.max(1e-6, end - start);
  const frameAt = (sec: number) => Math.round(first + (sec - start) * perSecond);
  // Held to the clip's stretch at both ends: at 30 a second, a gesture from 5 to 6.033 gets the
  // frames [190, 220].
  return { ...event, frames: [frameAt(Math.max(start, from)), frameAt(Math.min(end, to))] };
}
