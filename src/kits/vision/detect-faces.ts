/*
 * Reads where faces and people are in a photo or at chosen moments of a film, and sums up which
 * areas stay free over the whole stretch. A call first settles its source and the moments to read,
 * because both make up the key by which a job is started or cancelled. The job turns the samples
 * into a receipt without identities; these are matched in afterwards, for each finished answer, so
 * a name given later shows up without reading the picture again. If the wait runs out first, the
 * answer is a running job instead.
 */
import { hash } from "node:crypto";
import { asList, asRecord } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import type { FaceSample } from "../../models/host/faces/read-faces.ts";
import { roundedTo, thousandths } from "../../models/runtime/rounded.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";
import { type Box, safeZoneForRange } from "../../studio/safe-zone.ts";
import { arr, num, obj, say } from "../../studio/tool-schemas/builders.ts";
import type { KitNeeds } from "../kit.ts";
import { cancelSchema, waitMsOf, waitSecSchema } from "../media/job-arguments.ts";
import {
  latestIn,
  numberOr,
  pictureOf,
  refOf,
  sourceProps,
  spanOf,
  type VisionSource,
} from "../media/picture-source.ts";

/**
 * The two optional fields are not part of what the job reads: withPeople fills them in while
 * answering.
 */
type Face = Box & { personId?: string; name?: string };
type Frame = { t: number; faces: Face[]; person: number[] | null };

const NAME = "detect_faces";
/** Most times that a call may name. */
const FACE_TIMES = 120;
/** How many moments there are when it names none. */
const FACE_DEFAULT_SAMPLES = 120;
/**
 * Ceiling for evenly spaced moments, also when `every` asks for more. A stretch of 600 s with
 * every 0.5 would need 1200, so the spacing grows to 600 / 600 = 1 s.
 */
const FACE_SAMPLES = 600;
const USUAL_SPACING_SEC = 0.5;
const LEAST_SPACING_SEC = 0.1;
const hundredths = roundedTo(2);

const DESCRIPTION = say(
  "Reads the faces and the framing of a video or photo over time, on this computer, free.",
  "For each sampled moment: every face's box (0–1 of the picture, largest first) with how open the mouth is, where it looks (yaw −1…1) and its expression (smile, eyesClosed, browsUp, jawOpen, 0–1), and the box of the people in it.",
  "Over the whole stretch: the area that faces and people cover, and the largest free areas for text or graphics.",
  "Times are source seconds.",
  "Use it to place type clear of faces, to reframe or zoom on a face, to find reactions, or to see who is on screen.",
  "Pass times, or from/to/every (default: the whole file, about 120 moments).",
  "About 0.25 s per moment.",
  "Once manage_people has read the file, each face also carries personId (and the name the creator gave) of who it is.",
);

/** Tells agents where faces and people are, and where there is room beside them. */
export function detectFaces(needs: KitNeeds): LocalTool {
  const { jobs, people } = needs;
  const lane = needs.lanes.models;

  /** As the people are now, whenever the faces were read. */
  async function withPeople({ sig }: VisionSource, frames: Frame[], ctx: ToolContext) {
    // A failed lookup becomes null, so the faces are still returned, just without identities.
    const known = await people.identify({ id: ctx.projectId }, sig, frames).catch(() => null);
    return frames.map((frame, at) => ({
      ...frame,
      faces: frame.faces.map((face, index) => {
        // Matching is by position: known[at][index] belongs to face `index` of frame `at`, so
        // frames and faces must keep their order between the read and this lookup. A gap at either
        // level gives an empty object, and then neither field is added.
        const { id, name } = known?.[at]?.[index] ?? {};
        return { ...face, ...(id && { personId: id }), ...(name && { name }) };
      }),
    }));
  }

  async function call(args: Record<string, unknown>, ctx: ToolContext, signal: AbortSignal) {
    const source = await pictureOf(needs, args, ctx);
    const times = sampleTimes(args, source);
    // The file's signature and the exact moments identify the work, so different arguments that
    // lead to the same moments share a key. Hashing keeps it short even for 600 of them.
    const key = `${source.sig}:${hash("sha256", times.join())}`;
    // Cancelling comes after the moments are worked out because it needs the same key: the call
    // must name the same source and times as the one that started the job.
    if (args.cancel === true) return jobs.cancel(ctx, NAME, key);
    const job = jobs.start(ctx, {
      kind: NAME,
      key,
      async run(_report, stop) {
        const samples = await readUnchanged([source], () =>
          lane.readFaces(source.path, times, stop, source.kind === "image"),
        );
        // Null and an empty list both end the job here. facesReceipt relies on at least one
        // sample, since Math.max over none would give -Infinity.
        if (!samples?.length) {
          throw new Error("unreadable: no picture of this file could be read");
        }
        return facesReceipt(source, samples);
      },
    });
    const receipt = await jobs.answer(job, waitMsOf(args.waitSec), signal);
    if (!receipt) return jobs.running(job.id, NAME, `Reading ${times.length} moments.`);
    // Spreading into a new object leaves the job's own receipt without identities, so the next
    // answer looks them up afresh.
    return { ...receipt, frames: await withPeople(source, receipt.frames as Frame[], ctx) };
  }

  return {
    name: NAME,
    description: DESCRIPTION,
    inputSchema: obj({
      ...sourceProps(),
      times: arr(num(undefined, { min: 0 }), {
        maxItems: FACE_TIMES,
        description: "Source seconds to read.",
      }),
      from: num(undefined, { min: 0 }),
      to: num(undefined, { min: 0 }),
      every: num("Seconds between moments (default: the stretch / 120, at least 0.5).", {
        min: LEAST_SPACING_SEC,
      }),
      waitSec: waitSecSchema,
      cancel: cancelSchema,
    }),
    available: () => lane.faceAvailable,
    call: async (args, ctx, signal) => receiptContent(await call(asRecord(args), ctx, signal)),
  };
}

/** The moments at which a call looks at a film. */
export function sampleTimes(
  args: Record<string, unknown>,
  source: Pick<VisionSource, "kind" | "durationSec" | "clip">,
): number[] {
  if (source.kind === "image") return [0];
  const given = asList(args.times);
  // Named times win over from, to and every. An empty list counts as naming none and falls through
  // to even spacing.
  if (given.length > 0) {
    // Rounding comes before the Set, so 1.0001 and 1.0002 become one moment instead of two reads
    // of the same spot.
    const times = givenTimes(given, FACE_TIMES, latestIn(source)).map(thousandths);
    // The comparison is numeric because a plain sort orders numbers as text and would put 10
    // before 9.
    return [...new Set(times)].sort((a, b) => a - b);
  }
  const [from, to] = spanOf(args, source);
  const span = to - from;
  const usual = Math.max(USUAL_SPACING_SEC, span / FACE_DEFAULT_SAMPLES);
  // The widest of the three wins. A stretch of 240 s is usually read every 240 / 120 = 2 s; with
  // every 0.1 the ceiling of 600 moments widens that to 0.4 s.
  const spacing = Math.max(numberOr(args.every, usual), span / FACE_SAMPLES, LEAST_SPACING_SEC);
  const times: number[] = [];
  for (let at = 0; at < FACE_SAMPLES; at++) {
    // Each moment lies in the middle of its step: 60 s at 0.5 s gives 0.25, 0.75 and so on up to
    // 59.75. A stretch shorter than the spacing gets its own middle, so 0.2 s still yields one
    // moment, at 0.1. Multiplying by `at` keeps rounding errors from adding up.
    const time = from + Math.min(spacing, span) / 2 + at * spacing;
    if (time >= to) break;
    times.push(thousandths(time));
  }
  return times;
}

/** Of the first times that a call names, those that lie in the film. */
export function givenTimes(given: unknown[], most: number, latest: number): number[] {
  // The cut comes before the filter, so unusable entries take up places too: with most = 2, [-1,
  // 3, 5] gives [3]. Zero is allowed, `latest` itself is not, and NaN fails the comparison.
  return given
    .slice(0, most)
    .filter((time): time is number => typeof time === "number" && time >= 0 && time < latest);
}

/**
 * Builds the job's result from samples in order of time, whose first and last moments bound the
 * overall range. The people's box of a single moment comes from the same safe-zone function, given
 * a range of just that sample. Face fields that are null are dropped, and the duration is given
 * for videos of known length.
 */
function facesReceipt(source: VisionSource, samples: FaceSample[]) {
  const { label, width, height, kind, durationSec } = source;
  const [first = 0, last = 0] = [samples[0]?.t, samples.at(-1)?.t];
  const { face, subject, rects } = safeZoneForRange(samples, first, last);
  return {
    ok: true,
    status: "done",
    ...refOf(source),
    label,
    width,
    height,
    ...(kind === "video" && durationSec > 0 && { durationSec: hundredths(durationSec) }),
    frames: samples.map((sample) => ({
      t: sample.t,
      faces: sample.faces.map((one) =>
        Object.fromEntries(Object.entries(one).filter(([, value]) => value !== null)),
      ),
      person: boxList(safeZoneForRange([sample], sample.t, sample.t).subject),
    })),
    overall: {
      mostFaces: Math.max(...samples.map(({ faces }) => faces.length)),
      faces: boxList(face),
      people: boxList(subject),
      free: rects.map(boxList),
    },
    next: "Boxes are [x, y, w, h] in faces and overall, 0–1 of the picture; free lists the largest areas no face or person covers over the whole stretch.",
  };
}

/**
 * Null passes through, so a moment without people gives null and not a list of zeros.
 */
const boxList = (box: Box | null) => box && [box.x, box.y, box.w, box.h].map(thousandths);
