/*
 * Reads the points of several hands and of one body from a picture, with a detector and a point
 * reader for each kind. Regions followed from the frame before are tried first, which saves runs
 * of the detectors. What is followed lies in an object that the caller owns and that reading
 * changes, so the frames of a film must be read one after another, in order, with the same object.
 * The model itself keeps only its sessions and anchors.
 */
import { join } from "node:path";
import type { Region } from "../faces/crop-tensor.ts";
import { type Detection, type DetectorSpec, detectSsd, ssdAnchors } from "../faces/detections.ts";
import { BODY_FILES, bodyModelAvailable } from "../model-files.ts";
import { ModelSessions, ONE_THREAD } from "../model-sessions.ts";
import type { Picture } from "../picture-size.ts";
import { runFloats } from "../run-floats.ts";
import { type HandPoints, type PoseReading, readHand, readPose } from "./read-points.ts";
import { handRoiFromPoints, palmRoi, poseRoi, roiIou } from "./regions.ts";

/** What is followed from one frame to the next. A new one looks for everything. */
export type BodyTracking = {
  /**
   * The slot stays with a hand from frame to frame; the region is where the next frame looks for
   * it.
   */
  hands: { slot: number; roi: Region }[];
  pose: Region | null;
  /** How many frames there were. */
  frame?: number;
};
export type HandReading = HandPoints & { slot: number };
export type BodyReading = { hands: HandReading[]; pose: PoseReading | null };

type Graph = keyof typeof BODY_FILES;
/**
 * The reading goes to the caller, the region only into the tracking.
 */
type Kept = { reading: HandReading; roi: Region };

/**
 * The anchors are made from the same numbers that decode the outputs, so these must fit the model
 * file.
 */
const PALM: DetectorSpec = {
  side: 192,
  strides: [8, 16, 16, 16],
  interpolated: true,
  coords: 18,
  keypoints: 7,
  range: [0, 1],
};
const POSE_DETECTOR: DetectorSpec = {
  side: 224,
  strides: [8, 16, 32, 32, 32],
  interpolated: true,
  coords: 12,
  keypoints: 4,
  range: [-1, 1],
};
const MIN_DETECTION = 0.5;
const MIN_SUPPRESSION = 0.3;
const MIN_PRESENCE = 0.5;
/**
 * Regions that overlap by more than this are taken for one hand.
 */
const SAME_HAND = 0.5;
/** With so many hands, further ones are only looked for now and then. */
const TRACKED_ENOUGH = 2;
const LOOK_AGAIN_EVERY = 10;

/** Follows the hands and one body through the frames of a film. */
export class BodyModel {
  #folder: string | null;
  #sessions: Record<Graph, ModelSessions>;
  #anchors = { palm: ssdAnchors(PALM), poseDetector: ssdAnchors(POSE_DETECTOR) };

  /**
   * A name in `files` replaces the usual one of that graph, within the same folder.
   */
  constructor(folder: string | null = null, files: Partial<Record<Graph, string>> = {}) {
    this.#folder = folder;
    const open = (graph: Graph) => {
      const path = join(folder ?? "", files[graph] ?? BODY_FILES[graph]);
      return new ModelSessions(`body ${graph}`, path, [], ONE_THREAD);
    };
    this.#sessions = {
      palm: open("palm"),
      hand: open("hand"),
      poseDetector: open("poseDetector"),
      pose: open("pose"),
    };
  }

  get available(): boolean {
    return bodyModelAvailable(this.#folder);
  }

  async read(
    image: Picture,
    tracking: BodyTracking,
    maxHands: number,
    wantsPose = true,
  ): Promise<BodyReading> {
    // Both may run at once because they share no field of the tracking. The regions are stored
    // after both are done, so a failure leaves the old ones in place.
    const [hands, pose] = await Promise.all([
      this.#readHands(image, tracking, maxHands),
      wantsPose ? this.#readPose(image, tracking.pose) : null,
    ]);
    tracking.hands = hands.map(({ reading, roi }) => ({ slot: reading.slot, roi }));
    // Without a wish for the pose its region is kept, and a later frame can go on from there.
    if (wantsPose) tracking.pose = pose?.next ?? null;
    return { hands: hands.map(({ reading }) => reading), pose };
  }

  close() {
    for (const sessions of Object.values(this.#sessions)) sessions.close();
  }

  async #readHands(image: Picture, tracking: BodyTracking, maxHands: number): Promise<Kept[]> {
    const { width, height } = image;
    const kept: Kept[] = [];
    const isKept = (roi: Region) => kept.some((hand) => roiIou(roi, hand.roi) > SAME_HAND);
    const keep = async (start: Region, slotFor: () => number) => {
      const found = await readHand(this.#run("hand"), image, start);
      // Written as a negation so that a presence of NaN is dropped too.
      if (!(found.presence >= MIN_PRESENCE)) return;
      const roi = handRoiFromPoints(found.points, width, height);
      // Compared again after reading, since two different starts can settle on the same hand. A
      // slot is chosen only for a hand that is kept.
      if (!isKept(roi)) kept.push({ reading: { ...found, slot: slotFor() }, roi });
    };

    // One at a time, because each hand is compared with those kept before it. When two followed
    // regions meet on one hand, the earlier slot survives.
    for (const { slot, roi } of tracking.hands) await keep(roi, () => slot);
    const frame = tracking.frame ?? 0;
    tracking.frame = frame + 1;
    // With at most 4 hands wanted, 2 kept ones mean a look in frames 0, 10, 20 and so on; 1 kept
    // hand means a look in every frame, and 4 mean none.
    const isTimeToLook = kept.length < maxHands && frame % LOOK_AGAIN_EVERY === 0;
    if (kept.length >= Math.min(maxHands, TRACKED_ENOUGH) && !isTimeToLook) return kept;

    // The lowest free number: with 0 and 2 taken, a new hand gets 1.
    const freeSlot = () => {
      const taken = new Set(kept.map(({ reading }) => reading.slot));
      let slot = 0;
      while (taken.has(slot)) slot++;
      return slot;
    };
    for (const palm of await this.#detect(image, "palm", PALM)) {
      if (kept.length >= maxHands) break;
      const start = palmRoi(palm, width, height);
      // Spares a run of the hand model for a palm whose hand is already followed.
      if (!isKept(start)) await keep(start, freeSlot);
    }
    return kept;
  }

  async #readPose(image: Picture, followed: Region | null): Promise<PoseReading | null> {
    const read = async (roi: Region) => {
      const pose = await readPose(this.#run("pose"), image, roi);
      return pose.presence >= MIN_PRESENCE ? pose : null;
    };
    // A body lost from its region is looked for again in the same frame, so no frame is skipped.
    const pose = followed && (await read(followed));
    if (pose) return pose;
    // Only the first detection counts. Without one, or without its two leading keypoints, the
    // answer is null.
    const [body] = await this.#detect(image, "poseDetector", POSE_DETECTOR);
    const [centre, scale] = body?.keypoints ?? [];
    return centre && scale ? read(poseRoi(centre, scale, image.width, image.height)) : null;
  }

  #detect(
    image: Picture,
    graph: "palm" | "poseDetector",
    spec: DetectorSpec,
  ): Promise<Detection[]> {
    const run = async (tensor: Float32Array, dims: number[]) => {
      const outputs = await this.#run(graph)(tensor, dims);
      const [regressors, logits] = [outputs.get("Identity"), outputs.get("Identity_1")];
      return { regressors, logits } as { regressors: Float32Array; logits: Float32Array };
    };
    return detectSsd(image, spec, this.#anchors[graph], run, MIN_DETECTION, MIN_SUPPRESSION);
  }

  #run(graph: Graph) {
    return (tensor: Float32Array, dims: number[]) => runFloats(this.#sessions[graph], tensor, dims);
  }
}
