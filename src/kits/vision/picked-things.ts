/*
 * Checks what a caller marks in a film and turns it into the job that follows those things. Raw
 * input passes through `readObjects`, which fills in what may be left out and refuses bad entries.
 * `trackJob` then holds the picks against the span that is looked at and gives back the job with
 * its key.
 */
import { asList, asRecord } from "../../agents/runtimes/loosely.ts";
import { objectMatteKey } from "../../core/object-matte-key.ts";
import { isRecord } from "../../core/payloads/fields.ts";
import type { ObjectsTrack } from "../../core/payloads/scans.ts";
import { thousandths } from "../../models/runtime/rounded.ts";
import { arr, num, obj } from "../../studio/tool-schemas/builders.ts";

type Box = { x: number; y: number; w: number; h: number };
/** A thing in a film, marked at one moment. Places are shares of the picture. */
export type Pick = {
  /** In seconds of the film. */
  t: number;
  box?: Box;
  /** Those that aren't kept lie beside the thing. */
  points?: { x: number; y: number; keep: boolean }[];
};

const MOST_POINTS = 32;

export const objectsSchema = () => {
  const place = { type: "object" };
  return arr(obj({ t: num(), box: place, points: arr(place) }, ["t"]), {
    description:
      "One entry per thing, picked at one moment t (source seconds): {t, box: {x, y, w, h}} and/or {t, points: [{x, y, keep}]}, 0–1 of the picture.",
  });
};

/**
 * Nothing given means no picks, not an error. A null box is left out altogether, because
 * `validObjectPrompt` takes a present `box` key as a box to check.
 */
export function readObjects(value: unknown): Pick[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) throw new Error("objects: one entry per thing");
  return value.map((item, at) => {
    const { t, box, points } = asRecord(item);
    const prompt = {
      ...(box !== undefined && box !== null && { box }),
      ...(Array.isArray(points) && { points: points.map(withKeep) }),
    };
    // Infinity would pass `t >= 0`, hence the test for a finite number. Whether `t` lies in the
    // film's span is left to `trackJob`.
    if (!(typeof t === "number" && Number.isFinite(t) && t >= 0) || !validObjectPrompt(prompt)) {
      throw new Error(
        `objects[${at}]: give t (source seconds) and a box {x, y, w, h} or points [{x, y}], all 0–1 of the picture`,
      );
    }
    return { t, ...prompt } as Pick;
  });
}

/**
 * Only an exact `false` marks a point beside the thing; a missing `keep` becomes true. What isn't
 * a record goes on as it is, for the check to judge.
 */
const withKeep = (point: unknown) =>
  isRecord(point) ? { ...point, keep: point.keep !== false } : point;

export function validObjectPrompt(prompt: unknown): boolean {
  if (!isRecord(prompt)) return false;
  const { box, points = [] } = prompt;
  const arePoints =
    Array.isArray(points) &&
    points.length <= MOST_POINTS &&
    points
      .map(asRecord)
      .every(({ x, y, keep }) => [x, y].every(isShare) && typeof keep === "boolean");
  if (!arePoints) return false;
  // Without a box at least one point is needed; with a box the points may be missing or empty.
  if (!("box" in prompt)) return asList(points).length > 0;
  const { x, y, w, h } = asRecord(box);
  return [x, y, w, h].every(isShare) && Number(w) > 0 && Number(h) > 0;
}

/**
 * NaN fails both comparisons, so it is refused too.
 */
const isShare = (value: unknown) => typeof value === "number" && value >= 0 && value <= 1;

/** The work of following things, and the key under which all who want the same find it. */
export function trackJob(sig: string, picks: Pick[], from: number, to: number) {
  // Both ends belong to the span: with 0.2 to 0.5, a pick at 0.2 passes and one at 0.1 throws.
  if (picks.some(({ t }) => t < from || t > to)) {
    const span = `${thousandths(from)}–${thousandths(to)}`;
    throw new Error(`pick_outside: each object's t must lie inside from–to (${span} s)`);
  }
  const job: ObjectsTrack["job"] = {
    from,
    to,
    objects: picks.map((pick) => ({ prompts: [pick] })),
  };
  return { key: objectMatteKey(sig, job), job };
}
