import { cosine } from "../../runtime/cosine.ts";
import { iou } from "../../runtime/faces/detections.ts";
import { thousandths } from "../../runtime/rounded.ts";
import { unitLength } from "../../runtime/unit-length.ts";
import type { FaceSighting } from "./face-sightings.ts";

/** One person, from when they appear until they are gone. */
export type FaceTrack = {
  id: number;
  /** In seconds. */
  from: number;
  to: number;
  /** Where the face was, in shares of the frame. */
  boxes: [t: number, x: number, y: number, w: number, h: number][];
  /** Who it is, as a vector of length 1. */
  embedding: Float32Array;
  quality: number;
  /** The best picture of the face, as red, green and blue bytes. */
  face: Uint8Array;
};

const TRACK_IOU = 0.2;
const TRACK_SAME = 0.35;
const BEST_SIGHTINGS = 5;
/** Eyes that far apart, in pixels, couldn't be better. */
const CLEAR_EYES_PX = 40;
const LEAST_WEIGHT = 0.05;

type OpenTrack = Pick<FaceTrack, "id" | "from" | "to" | "boxes"> & {
  last: FaceSighting;
  /** The best comes first. */
  best: { quality: number; sighting: FaceSighting }[];
};

/** Follows faces from frame to frame. Who isn't seen for longer than the gap has gone. */
export class FaceTracker {
  #gapSec: number;
  #open: OpenTrack[] = [];
  #closed: OpenTrack[] = [];
  #nextId = 1;

  constructor(gapSec: number) {
    this.#gapSec = gapSec;
  }

  add(t: number, sightings: readonly FaceSighting[]) {
    const { open = [], gone = [] } = Object.groupBy(this.#open, ({ to }) =>
      t - to > this.#gapSec ? "gone" : "open",
    );
    this.#closed.push(...gone);
    this.#open = open;

    const pairs = open.flatMap((track) =>
      sightings.flatMap((sighting) => {
        const overlap = iou(track.last.box, sighting.box);
        const same = cosine(track.last.embedding, sighting.embedding);
        const fits = overlap >= TRACK_IOU && same >= TRACK_SAME;
        return fits ? { track, sighting, score: overlap + same } : [];
      }),
    );
    const taken = new Set<OpenTrack | FaceSighting>();
    for (const { track, sighting } of pairs.sort((a, b) => b.score - a.score)) {
      if (taken.has(track) || taken.has(sighting)) continue;
      taken.add(track).add(sighting);
      extend(track, t, sighting);
    }
    for (const sighting of sightings) {
      if (taken.has(sighting)) continue;
      const id = this.#nextId++;
      const track: OpenTrack = { id, from: t, to: t, boxes: [], last: sighting, best: [] };
      extend(track, t, sighting);
      open.push(track);
    }
  }

  finish(): FaceTrack[] {
    const all = [...this.#closed, ...this.#open].sort((a, b) => a.id - b.id);
    return all.map(({ id, from, to, boxes, best }) => {
      const [first] = best as [OpenTrack["best"][number]];
      const mean = new Float64Array(first.sighting.embedding.length);
      for (const { quality, sighting } of best) {
        const weight = Math.max(LEAST_WEIGHT, quality);
        for (const [at, value] of sighting.embedding.entries()) {
          mean[at] = (mean[at] as number) + value * weight;
        }
      }
      const quality = thousandths(first.quality);
      const face = first.sighting.aligned;
      return { id, from, to, boxes, embedding: unitLength(mean), quality, face };
    });
  }
}

function extend(track: OpenTrack, t: number, sighting: FaceSighting) {
  const { x, y, w, h } = sighting.box;
  track.to = t;
  track.last = sighting;
  track.boxes.push([t, x, y, w, h].map(thousandths) as FaceTrack["boxes"][number]);
  track.best.push({ quality: qualityOf(sighting), sighting });
  track.best = track.best.sort((a, b) => b.quality - a.quality).slice(0, BEST_SIGHTINGS);
}

const qualityOf = ({ frontal, eyeDistance, score }: FaceSighting) =>
  frontal * Math.min(1, eyeDistance / CLEAR_EYES_PX) * score;
