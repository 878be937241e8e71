/*
 * Follows picked things through a video and returns their boxes at even steps, or, when nothing is
 * picked, a picture with a grid to pick from. A light box tracker goes first where the picks allow
 * it; if it can't run or loses something, the object model follows everything from the start. Both
 * ways end in the same form of receipt, whose times are worked out from the stretch that was
 * really followed. The work runs as a job, while the grid picture is drawn within the call itself.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { asRecord } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type {
  LocalTool,
  ToolContent,
  ToolContext,
} from "../../agents/tool-server/tool-contract.ts";
import type { FollowedBoxes } from "../../models/host/objects/follow-boxes.ts";
import { JPEG_COLOURS } from "../../models/runtime/films/page-colours.ts";
import { roundedTo, thousandths } from "../../models/runtime/rounded.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";
import { num, obj, say } from "../../studio/tool-schemas/builders.ts";
import type { KitNeeds } from "../kit.ts";
import { cancelSchema, waitMsOf, waitSecSchema } from "../media/job-arguments.ts";
import { drawShots } from "../media/picture-sheet.ts";
import {
  latestIn,
  numberOr,
  pictureOf,
  sourceProps,
  spanOf,
  type VisionSource,
} from "../media/picture-source.ts";
import { objectsSchema, type Pick, readObjects, trackJob } from "./picked-things.ts";

/**
 * A pick that is known to have a box, which is all the light tracker is given besides the moment.
 */
type BoxPick = Required<Omit<Pick, "points">>;
type Stretch = { from: number; step: number; count: number };

const NAME = "follow_objects";
/**
 * The closest spacing of returned boxes, used both as the schema's minimum and as the floor for
 * the default.
 */
const MATTE_STEP = 1 / 30;
const TRACK_ROWS = 300;
/**
 * Keeps a receipt finite. At the closest spacing of 1/30 s it is reached after about 667 s.
 */
const MOST_TIMES = 20_000;
const GRID_PX = 960;
/**
 * Keeps the grid picture a little before the end, where there is still a frame to draw.
 */
const BEFORE_END_SEC = 0.05;
/**
 * Fits the picture into a square of 960 and keeps its shape: 1920×1080 becomes 960×540, with grid
 * cells of 96×54, a tenth of each side.
 */
const GRID_FILTER = `scale=${GRID_PX}:${GRID_PX}:force_original_aspect_ratio=decrease:${JPEG_COLOURS},drawgrid=w=iw/10:h=ih/10:t=1:c=white@0.6`;
const hundredths = roundedTo(2);

const DESCRIPTION = say(
  "Follows chosen things through a video, on this computer, free.",
  "Pick each by a box and/or points (0–1 of the picture; keep:false marks a spot that is not it) at one moment, and get its box at every step of the stretch (null where it is out of sight) and where it was lost: for text or graphics that follow a product, a hand or a ball, or a zoom that keeps something in frame.",
  "Without objects it returns the picture at t with a 10% grid to read coordinates from.",
  "A thing picked by a box alone is followed by a light box tracker, about 0.01 s of work per frame (30 a second); when that tracker loses it, or the pick has points, the object model follows it instead, about 0.1 s per frame per object, and also says where it is out of sight.",
  "A call waits up to waitSec, otherwise answers running with a jobId for wait_jobs.",
);

/** Tells agents where things are that move through a film. */
export function followObjects(needs: KitNeeds): LocalTool {
  const { jobs } = needs;
  const lane = needs.lanes.models;

  async function call(args: Record<string, unknown>, ctx: ToolContext, signal: AbortSignal) {
    const source = await pictureOf(needs, args, ctx);
    if (source.kind === "image") {
      throw new Error(
        "not_video: follow_objects follows things through a video; for a photo use cut_out subject",
      );
    }
    const picks = readObjects(args.objects);
    // This branch comes before any key or job is made, so waitSec and cancel have no effect on it.
    if (picks.length === 0) {
      // Without `t` a clip shows the start of its source range and a whole file its middle, so 20
      // s of film shows second 10.
      const [start = source.durationSec / 2] = source.clip?.source ?? [];
      return gridPicture(needs, source, numberOr(args.t, start), signal);
    }
    const [from, to] = spanOf(args, source);
    // `matte` names the tracked result and does not depend on the spacing of the boxes, which
    // comes in below.
    const { key: matte, job: track } = trackJob(source.sig, picks, from, to);
    // By default 60 s gives a box every 0.2 s. For 6 s that would be 0.02, so the floor of 1/30
    // applies.
    const every = Math.max(MATTE_STEP, numberOr(args.every, (to - from) / TRACK_ROWS));
    // The spacing belongs in the job's key because the receipt depends on it. A cancel therefore
    // has to repeat the same `every`, as well as the same picks and stretch.
    const key = `${matte}:${every}`;
    if (args.cancel === true) return receiptContent(jobs.cancel(ctx, NAME, key));

    const job = jobs.start(ctx, {
      kind: NAME,
      key,
      run: (report, stop) =>
        readUnchanged([source], async () => {
          const { path } = source;
          // One pick with points is enough to send all of them to the object model.
          if (lane.boxAvailable && picks.every(isBoxAlone)) {
            const objects = picks.map(({ t, box }) => ({ t, box }));
            const found = await lane.followBoxes(path, { from, to, objects }, stop, report);
            // Taken only if nothing was lost. Otherwise these boxes are dropped and the object
            // model does the whole stretch, so a receipt doesn't mix the two.
            if (found && found.lost === null) return boxReceipt(found, every);
          }
          const found = await lane.trackObjects(path, matte, track, stop);
          if (!found) {
            throw new Error(
              "objects_unavailable: the chosen things could not be followed in this video",
            );
          }
          const times = timesIn(found, every);
          // Read at exactly the times that the receipt lists, so readings[i] belongs to times[i].
          const readings = await lane.objectReadings(matte, times);
          if (!readings) {
            throw new Error(
              "the followed things could not be read back; call follow_objects again",
            );
          }
          // Readings are grouped by moment and the receipt by object, so this turns them round.
          // `seen` is the share of frames in which the thing is present: 45 of 60 gives 0.75. The
          // lower bound of 1 avoids dividing by zero when there are no frames.
          const objects = found.objects.map(({ present, lost }, at) => ({
            boxes: readings.map((things) => {
              // A thing without a reading at this moment gives null, which keeps boxes and times
              // equally long.
              const box = things[at]?.box;
              return box ? [box.x, box.y, box.w, box.h] : null;
            }),
            seen: hundredths(present / Math.max(1, found.count)),
            lost,
          }));
          return followReceipt(found, every, times, objects);
        }),
      // Asks the object model how far it is. Undefined stands for not known yet and also avoids
      // dividing by a count of zero; the light tracker reports through `report` instead.
      async progress() {
        const state = await lane.objectState(matte);
        return state?.count ? state.done / state.count : undefined;
      },
    });
    const receipt =
      (await jobs.answer(job, waitMsOf(args.waitSec), signal)) ??
      (await jobs.running(job.id, NAME, "Still following."));
    return receiptContent(receipt);
  }

  return {
    name: NAME,
    description: DESCRIPTION,
    inputSchema: obj({
      ...sourceProps(),
      objects: objectsSchema(),
      t: num("Without objects: the moment to show (source seconds).", { min: 0 }),
      from: num("Source seconds (default the start, or the clip's).", { min: 0 }),
      to: num("Source seconds (default the end, or the clip's).", { min: 0 }),
      every: num(
        "Seconds between the boxes returned (default: the stretch / 300, at least 1/30).",
        { min: MATTE_STEP },
      ),
      waitSec: waitSecSchema,
      cancel: cancelSchema,
    }),
    available: () => lane.objectAvailable,
    call: (args, ctx, signal) => call(asRecord(args), ctx, signal),
  };
}

/**
 * An empty list of points counts as no points.
 */
const isBoxAlone = (pick: Pick): pick is BoxPick => Boolean(pick.box && !pick.points?.length);

/** The middle of a frame each, so far apart as was asked. */
function timesIn({ from, step, count }: Stretch, every: number): number[] {
  const times: number[] = [];
  for (let at = 0; at < MOST_TIMES; at++) {
    // Starts half a frame in, so the first time doesn't sit on a frame's edge. With from 0, step
    // 0.04, count 50 and every 0.5 the times are 0.02, 0.52, 1.02 and 1.52; 2.02 is past the end
    // at 2.
    const time = from + step / 2 + at * every;
    if (time >= from + count * step) break;
    times.push(thousandths(time));
  }
  return times;
}

/**
 * Brings the light tracker's boxes into the common form. It is reached when nothing was lost,
 * which is why every object is given as seen throughout.
 */
function boxReceipt(found: FollowedBoxes, every: number) {
  const { from, step, count } = found;
  const times = timesIn(found, every);
  const objects = found.objects.map(({ boxes }) => ({
    boxes: times.map((time) => {
      // Finds the frame that covers a time: with from 0 and step 0.04, 1.02 / 0.04 = 25.5 falls in
      // frame 25. The limits catch a time that rounding has moved just outside the stretch.
      const frame = Math.min(count - 1, Math.max(0, Math.floor((time - from) / step)));
      // Boxes lie one after another, four numbers each, so frame 25 takes places 100 to 103.
      // Array.from makes a plain array, since JSON would write a typed array as an object with
      // numbered keys.
      return Array.from(boxes.subarray(4 * frame, 4 * frame + 4), thousandths);
    }),
    seen: 1,
    lost: [],
  }));
  return followReceipt(found, every, times, objects);
}

/**
 * `from` and `to` describe the frames that were followed, which need not match the asked range
 * exactly: 50 frames of 0.04 s from 0 end at 2.
 */
function followReceipt(
  { from, step, count }: Stretch,
  every: number,
  times: number[],
  objects: object[],
) {
  return {
    ok: true,
    status: "done",
    from: thousandths(from),
    to: thousandths(from + count * step),
    every: thousandths(every),
    times,
    objects,
    next: "boxes[i] is [x, y, w, h] (0–1 of the picture) at times[i], source seconds.",
  };
}

/** A picture from which an agent can read where things are. */
async function gridPicture(
  needs: KitNeeds,
  source: VisionSource,
  moment: number,
  signal: AbortSignal,
): Promise<ToolContent[]> {
  const { path, width, height } = source;
  // When the latest moment is 10, a request for 12 shows 9.95. The outer limit keeps a film
  // shorter than the margin at 0.
  const at = Math.max(0, Math.min(moment, latestIn(source) - BEFORE_END_SEC));
  // The folder is disposed of when this function ends, so the picture is read into memory before
  // returning.
  await using scratch = await needs.scratch("vision", "grid");
  const drawn = { folder: scratch.path, filter: GRID_FILTER, signal };
  const [name = ""] = await drawShots(needs, [{ path, at }], drawn);
  const picture = await readFile(join(scratch.path, name), "base64");
  const next =
    "Lines every 0.1 of the width and height. Pick each thing with {t, box} or {t, points} in objects.";
  const image: ToolContent = { type: "image", data: picture, mimeType: "image/jpeg" };
  // Width and height are the source's own, not those of the scaled picture. Picks are unaffected,
  // as their coordinates are fractions.
  return receiptContent({ t: thousandths(at), width, height, next }, [image]);
}
