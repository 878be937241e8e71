import type { FaceModel } from "../faces/face-model.ts";
import { portraitModelAvailable } from "../model-files.ts";
import { ModelSessions } from "../model-sessions.ts";
import type { InferenceSession, Tensor } from "../ort.ts";
import type { Picture } from "../picture-size.ts";
import { sharedFloats } from "../shared-floats.ts";
import { focusDepth } from "./focus-depth.ts";
import {
  facePoint,
  PORTRAIT_MESH_INDEX,
  PORTRAIT_PARTS_SIZE,
  type PortraitFace,
  type PortraitReading,
  resizeRgb,
} from "./look.ts";

type Paths = { depth: string | null | undefined; parts: string | null | undefined };

const PORTRAIT_DEPTH_LONG = 518;
/** The depth model looks at squares of so many points. */
const PATCH = 14;
const MEAN = [0.485, 0.456, 0.406] as const;
const STD = [0.229, 0.224, 0.225] as const;
const DEPTH_BINS = 2048;
/** The least and the greatest few depths are the model's mistakes. */
const [FAR_SHARE, NEAR_SHARE] = [0.02, 0.98];

const PARTS_CELLS = PORTRAIT_PARTS_SIZE ** 2;
/** Classes of the parts model. */
const [BACKGROUND, HAIR, BODY, FACE] = [0, 1, 2, 3];

/** Reads what the portrait effects have to know of a frame. */
export class PortraitModel {
  #paths: Paths;
  #faces: FaceModel;
  #depth: ModelSessions | null;
  #parts: ModelSessions | null;
  #depthBuf: Float32Array | null = null;
  #partsBuf: Float32Array | null = null;

  constructor(paths: Paths, faces: FaceModel, providers: readonly string[] = []) {
    this.#paths = paths;
    this.#faces = faces;
    const { depth, parts } = paths;
    this.#depth = depth ? new ModelSessions("portrait depth", depth, providers) : null;
    this.#parts = parts ? new ModelSessions("portrait parts", parts, providers) : null;
  }

  get available(): boolean {
    return portraitModelAvailable(this.#paths);
  }

  /** Of several faces it reads the surest, or the one that is where another frame's was. */
  async read(
    rgba: Uint8Array,
    width: number,
    height: number,
    wantFace: boolean | PortraitFace,
  ): Promise<PortraitReading | null> {
    if (!this.#depth || !this.#parts || !this.available) return null;
    const [{ depth, ...size }, parts, face] = await Promise.all([
      this.#readDepth(this.#depth, rgba, width, height),
      this.#readParts(this.#parts, rgba, width, height),
      wantFace ? this.#readFace({ data: rgba, width, height }, wantFace) : null,
    ]);
    const focus = focusDepth(depth, size.depthWidth, size.depthHeight, parts);
    return { depth, ...size, parts, focus, face };
  }

  close() {
    this.#depth?.close();
    this.#parts?.close();
    this.#depthBuf = null;
    this.#partsBuf = null;
  }

  #readDepth(sessions: ModelSessions, rgba: Uint8Array, width: number, height: number) {
    return sessions.run(async (ort, session) => {
      const { width: w, height: h } = depthSize(width, height);
      const cells = w * h;
      if (this.#depthBuf?.length !== cells * 3) this.#depthBuf = sharedFloats(cells * 3);
      const input = this.#depthBuf;
      resizeRgb(rgba, width, height, w, h, (at, red, green, blue) => {
        input[at] = (red / 255 - MEAN[0]) / STD[0];
        input[cells + at] = (green / 255 - MEAN[1]) / STD[1];
        input[2 * cells + at] = (blue / 255 - MEAN[2]) / STD[2];
      });
      const depths = await firstOutput(session, new ort.Tensor("float32", input, [1, 3, h, w]));
      return { depth: depthBytes(depths), depthWidth: w, depthHeight: h };
    });
  }

  /** The same model finds people elsewhere, from other values: here it gets 0 to 1. */
  #readParts(sessions: ModelSessions, rgba: Uint8Array, width: number, height: number) {
    return sessions.run(async (ort, session) => {
      const side = PORTRAIT_PARTS_SIZE;
      this.#partsBuf ??= sharedFloats(PARTS_CELLS * 3);
      const input = this.#partsBuf;
      resizeRgb(rgba, width, height, side, side, (at, red, green, blue) => {
        input[at * 3] = red / 255;
        input[at * 3 + 1] = green / 255;
        input[at * 3 + 2] = blue / 255;
      });
      const tensor = new ort.Tensor("float32", input, [1, side, side, 3]);
      return partShares(await firstOutput(session, tensor));
    });
  }

  /** The effects do without a face, so that its fault is none of the reading's. */
  async #readFace(frame: Picture, before: true | PortraitFace): Promise<PortraitFace | null> {
    const nose = before === true ? null : facePoint(before, "noseTip");
    const landmarks = await this.#faces.points(frame, "full", nose).catch(() => null);
    if (!landmarks) return null;
    const places = PORTRAIT_MESH_INDEX.flatMap((point) => [
      landmarks[point * 3] as number,
      landmarks[point * 3 + 1] as number,
    ]);
    return { points: Float32Array.from(places) };
  }
}

/**
 * Reads frames that follow each other. Which of two faces is the surer one changes all the time, and the
 * effects would jump between them: so it stays with the first, or with that of the frame before.
 */
export function readInTurn(
  read: PortraitModel["read"],
  before: PortraitFace | null = null,
): PortraitModel["read"] {
  let face = before;
  return async (rgba, width, height, wantFace) => {
    const reading = await read(rgba, width, height, wantFace && (face ?? true));
    face = reading?.face ?? face;
    return reading;
  };
}

async function firstOutput(session: InferenceSession, tensor: Tensor): Promise<Float32Array> {
  const [input = ""] = session.inputNames;
  const [output = ""] = session.outputNames;
  const outputs = await session.run({ [input]: tensor }, [output]);
  return outputs[output]?.data as Float32Array;
}

/** How large the depth model sees a frame. */
export function depthSize(width: number, height: number): { width: number; height: number } {
  const scale = PORTRAIT_DEPTH_LONG / Math.max(width, height);
  const fit = (side: number) => Math.max(PATCH, Math.round((side * scale) / PATCH) * PATCH);
  return { width: fit(width), height: fit(height) };
}

/** Depths as bytes, so that nearly all of the picture's lie between the first and the last. */
function depthBytes(depths: Float32Array): Uint8Array {
  const bytes = new Uint8Array(depths.length);
  let min = Number.POSITIVE_INFINITY;
  let max = Number.NEGATIVE_INFINITY;
  for (const depth of depths) {
    if (depth < min) min = depth;
    if (depth > max) max = depth;
  }
  if (!(max > min)) return bytes;
  const histogram = new Uint32Array(DEPTH_BINS);
  const binsPerDepth = (DEPTH_BINS - 1) / (max - min);
  for (const depth of depths) {
    const bin = Math.round((depth - min) * binsPerDepth);
    histogram[bin] = (histogram[bin] as number) + 1;
  }
  const levelOf = (share: number) => {
    let sum = 0;
    const bin = histogram.findIndex((count) => {
      sum += count;
      return sum >= share * depths.length;
    });
    return bin < 0 ? max : min + bin / binsPerDepth;
  };
  const far = levelOf(FAR_SHARE);
  const near = levelOf(NEAR_SHARE);
  const scale = near > far ? 255 / (near - far) : 0;
  for (let at = 0; at < depths.length; at++) {
    const value = ((depths[at] as number) - far) * scale + 0.5;
    bytes[at] = Math.min(255, Math.max(0, value));
  }
  return bytes;
}

/** How likely each cell shows hair, a face, a body, and any of a person. */
function partShares(scores: Float32Array): Uint8Array {
  const classes = scores.length / PARTS_CELLS;
  const parts = new Uint8Array(PARTS_CELLS * 4);
  const powers = new Float64Array(classes);
  for (let cell = 0; cell < PARTS_CELLS; cell++) {
    const first = cell * classes;
    let greatest = scores[first] as number;
    for (let at = 1; at < classes; at++)
      greatest = Math.max(greatest, scores[first + at] as number);
    let all = 0;
    for (let at = 0; at < classes; at++) {
      // Measured from the greatest, no power grows too large.
      const power = Math.exp((scores[first + at] as number) - greatest);
      powers[at] = power;
      all += power;
    }
    const share = (part: number) => (powers[part] as number) / all;
    parts[cell * 4] = share(HAIR) * 255 + 0.5;
    parts[cell * 4 + 1] = share(FACE) * 255 + 0.5;
    parts[cell * 4 + 2] = share(BODY) * 255 + 0.5;
    parts[cell * 4 + 3] = (1 - share(BACKGROUND)) * 255 + 0.5;
  }
  return parts;
}
