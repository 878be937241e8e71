import { readFileSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { OBJECT_FILES, objectModelAvailable } from "../model-files.ts";
import { ModelSessions } from "../model-sessions.ts";
import { type InferenceSession, Tensor, type Tensors } from "../ort.ts";
import { sharedFloats } from "../shared-floats.ts";
import {
  type FrameMemory,
  MEMORY_FRAMES,
  MEMORY_TOKENS,
  MEMORY_WIDTH,
  type ObjectMemory,
  POINTER_WIDTH,
} from "./object-memory.ts";
import { addToPlanes, toPlanes, transpose } from "./planes.ts";

/** The sides of the square that a frame is stretched to. */
export const OBJECT_INPUT = 1024;

const GRID = 64;
const CELLS = GRID * GRID;
const CHANNELS = 256;
const FEATURES = [1, CHANNELS, GRID, GRID];
const SEQUENCE = [CELLS, 1, CHANNELS];
/** Fills the masks of a frame that doesn't show the object. */
const NO_OBJECT = -1024;
const NOT_INSTALLED = "the object model is not installed";

/** Marks an object on a frame. All places are shares of the frame's sides. */
export type ObjectPrompt = {
  box?: { x: number; y: number; w: number; h: number };
  points?: readonly { x: number; y: number; keep: boolean }[];
};

/**
 * A frame as the networks see it. It serves every object that is looked for on it. Disposed of, it
 * leaves its memory to a later frame.
 */
export type EncodedFrame = Disposable & {
  feats0: Tensor<Float32Array>;
  feats1: Tensor<Float32Array>;
  /** The coarsest features, by channel and by cell. */
  feats2: Float32Array;
  sequence: Float32Array;
};

/** An object on a frame: it is there if the score is above 0. */
export type ObjectMask = {
  /** 256 rows of 256. */
  logits: Float32Array;
  score: number;
  memory: FrameMemory;
};

type Graph = "encoder" | "decoder" | "attention" | "memory";
type Constants = { noMemory: Float32Array; temporal: Float32Array };

const Settings = z.object({
  noMemoryEmbedding: z.array(z.number()).length(CHANNELS),
  temporalPositions: z
    .array(z.array(z.number()))
    .transform((slots) => slots.flat())
    .refine((numbers) => numbers.length === MEMORY_FRAMES * MEMORY_WIDTH),
});

/** Fresh memory costs more than what is done with it, so a session keeps what it needs again. */
class ReusedMemory {
  oldFrames: Omit<EncodedFrame, typeof Symbol.dispose>[] = [];
  #named = new Map<string, Float32Array>();

  /** What was written before under this name is overwritten. */
  floats = (name: string, length: number): Float32Array => {
    let floats = this.#named.get(name);
    if (!floats || floats.length < length) floats = sharedFloats(length);
    this.#named.set(name, floats);
    return floats.subarray(0, length);
  };
}

const memories = new WeakMap<InferenceSession, ReusedMemory>();

function memoryOf(session: InferenceSession): ReusedMemory {
  const memory = memories.get(session) ?? new ReusedMemory();
  memories.set(session, memory);
  return memory;
}

/** Finds an object that was marked on one frame, and again on the frames around it. */
export class ObjectModel {
  #folder: string | null;
  #sessions: Record<Graph, ModelSessions> | null;
  /** Where each cell lies. It is the same for every frame, so the first one brings it. */
  #positions: Float32Array | null = null;
  #constants: Constants | null = null;

  constructor(folder: string | null = null, providers: readonly string[] = []) {
    this.#folder = folder;
    const open = (graph: Graph, name: string) =>
      new ModelSessions(`object ${name}`, join(folder ?? "", OBJECT_FILES[graph]), providers);
    this.#sessions = folder
      ? {
          encoder: open("encoder", "image encoder"),
          decoder: open("decoder", "mask decoder"),
          attention: open("attention", "memory attention"),
          memory: open("memory", "memory encoder"),
        }
      : null;
  }

  get available(): boolean {
    return objectModelAvailable(this.#folder);
  }

  /** What an `ObjectMemory` is made with. */
  get temporal(): Float32Array {
    return this.#settings().temporal;
  }

  /** Takes a frame of `OBJECT_INPUT` pixels a side. */
  async encode(rgba: Uint8Array): Promise<EncodedFrame> {
    if (!this.available) throw new Error(NOT_INSTALLED);
    return this.#run("encoder", async (session, { floats, oldFrames }) => {
      const planes = floats("pixel_values", OBJECT_INPUT * OBJECT_INPUT * 3);
      toPlanes(rgba, planes);
      const dims = [1, 3, OBJECT_INPUT, OBJECT_INPUT];
      const asked = ["feats0", "feats1", "feats2"];
      if (!this.#positions) asked.push("pos2");
      const feeds = { pixel_values: new Tensor("float32", planes, dims) };
      const outputs = await session.run(feeds, asked);

      const turned = (name: string, old?: Float32Array) =>
        transpose(floatsOf(outputs, name), CHANNELS, CELLS, old ?? sharedFloats(CELLS * CHANNELS));
      if (outputs.pos2) this.#positions = turned("pos2");
      const old = oldFrames.pop();
      const frame = {
        feats0: shared(outputs.feats0 as Tensor, old?.feats0.data),
        feats1: shared(outputs.feats1 as Tensor, old?.feats1.data),
        feats2: shared(outputs.feats2 as Tensor, old?.feats2).data,
        sequence: turned("feats2", old?.sequence),
      };
      const end = new DisposableStack(); // disposes once, or two frames would share the memory
      end.defer(() => oldFrames.push(frame));
      return { ...frame, [Symbol.dispose]: () => end.dispose() };
    });
  }

  /** Finds the object that the prompt marks. */
  async condition(frame: EncodedFrame, prompt: ObjectPrompt): Promise<ObjectMask> {
    const { noMemory } = this.#settings();
    const write = (features: Float32Array) => addToPlanes(frame.feats2, noMemory, features);
    return this.#segment(frame, write, prompt);
  }

  /** Finds the object that is remembered, on frame `index` of so many frames. */
  async track(
    frame: EncodedFrame,
    memory: ObjectMemory,
    index: number,
    reverse: boolean,
    frames: number,
  ): Promise<ObjectMask> {
    const positions = this.#positions;
    if (!positions) throw new Error(NOT_INSTALLED);
    const outputs = await this.#run("attention", (session, reused) => {
      const inputs = memory.inputs(index, reverse, frames, reused.floats);
      const spatial = [inputs.blocks * MEMORY_TOKENS, 1, MEMORY_WIDTH];
      const pointers = [(inputs.pointerCount * POINTER_WIDTH) / MEMORY_WIDTH, 1, MEMORY_WIDTH];
      const floats = (values: Float32Array, dims: number[]) => new Tensor("float32", values, dims);
      const feeds = {
        current_vision_features: floats(frame.sequence, SEQUENCE),
        current_vision_position_embeddings: floats(positions, SEQUENCE),
        spatial_memory: floats(inputs.spatial, spatial),
        spatial_memory_position_embeddings: floats(inputs.spatialPositions, spatial),
        pointer_memory: floats(inputs.pointers, pointers),
        pointer_memory_position_embeddings: floats(inputs.pointerPositions, pointers),
      };
      return session.run(feeds, ["conditioned_features"]);
    });
    const conditioned = floatsOf(outputs, "conditioned_features");
    const write = (features: Float32Array) => transpose(conditioned, CELLS, CHANNELS, features);
    return this.#segment(frame, write, null);
  }

  close() {
    for (const sessions of Object.values(this.#sessions ?? {})) sessions.close();
    this.#positions = null;
  }

  async #segment(
    frame: EncodedFrame,
    writeFeatures: (features: Float32Array) => void,
    prompt: ObjectPrompt | null,
  ): Promise<ObjectMask> {
    const { places, labels } = promptInputs(prompt ?? {});
    const decoded = await this.#run("decoder", (session, reused) => {
      const features = reused.floats("feats2", CHANNELS * CELLS);
      writeFeatures(features);
      const feeds = {
        feats0: frame.feats0,
        feats1: frame.feats1,
        feats2: new Tensor("float32", features, FEATURES),
        input_points: new Tensor("float32", places, [1, 1, labels.length, 2]),
        input_labels: new Tensor("int32", labels, [1, 1, labels.length]),
      };
      const asked = ["pred_masks", "high_res_masks", "object_pointer", "object_score_logits"];
      return session.run(feeds, asked);
    });
    const logits = floatsOf(decoded, "pred_masks");
    const score = floatsOf(decoded, "object_score_logits")[0] ?? Number.NaN;
    const isThere = score > 0; // which a score that isn't a number is not
    if (!isThere) logits.fill(NO_OBJECT);

    const remembered = await this.#run("memory", (session, reused) => {
      const mask = reused.floats("pred_masks_high_res", OBJECT_INPUT * OBJECT_INPUT);
      if (isThere) mask.set(floatsOf(decoded, "high_res_masks"));
      else mask.fill(NO_OBJECT);
      const feeds = {
        vision_features: new Tensor("float32", frame.feats2, FEATURES),
        pred_masks_high_res: new Tensor("float32", mask, [1, 1, OBJECT_INPUT, OBJECT_INPUT]),
        is_mask_from_pts: new Tensor("bool", Uint8Array.of(prompt ? 1 : 0), [1]),
      };
      return session.run(feeds, ["memory_tokens", "memory_pos_enc"]);
    });
    const memory = {
      features: floatsOf(remembered, "memory_tokens"),
      positions: floatsOf(remembered, "memory_pos_enc"),
      pointer: floatsOf(decoded, "object_pointer"),
    };
    return { logits, score, memory };
  }

  async #run<T>(
    graph: Graph,
    use: (session: InferenceSession, reused: ReusedMemory) => Promise<T>,
  ): Promise<T> {
    const sessions = this.#sessions?.[graph];
    if (!sessions) throw new Error(NOT_INSTALLED);
    return sessions.run((_, session) => use(session, memoryOf(session)));
  }

  #settings(): Constants {
    if (this.#constants) return this.#constants;
    if (!this.#folder) throw new Error(NOT_INSTALLED);
    const text = readFileSync(join(this.#folder, OBJECT_FILES.settings), "utf8");
    const { data } = Settings.safeParse(JSON.parse(text));
    if (!data) throw new Error("object model: memory.json does not match the model");
    this.#constants = {
      noMemory: Float32Array.from(data.noMemoryEmbedding),
      temporal: Float32Array.from(data.temporalPositions),
    };
    return this.#constants;
  }
}

/** A box is two points of their own kind, and without any there is one that says nothing. */
function promptInputs({ box, points = [] }: ObjectPrompt) {
  const marks: [x: number, y: number, label: number][] = [];
  if (box) marks.push([box.x, box.y, 2], [box.x + box.w, box.y + box.h, 3]);
  for (const { x, y, keep } of points) marks.push([x, y, keep ? 1 : 0]);
  if (marks.length === 0) marks.push([0, 0, -1]);
  const place = (share: number) => Math.min(1, Math.max(0, share)) * OBJECT_INPUT;
  return {
    places: Float32Array.from(marks.flatMap(([x, y]) => [place(x), place(y)])),
    labels: Int32Array.from(marks, ([, , label]) => label),
  };
}

function floatsOf(outputs: Tensors, name: string): Float32Array {
  return outputs[name]?.data as Float32Array;
}

/** For an output that goes into other networks, once for every object. */
function shared({ data, dims }: Tensor, old?: Float32Array): Tensor<Float32Array> {
  const floats = old ?? sharedFloats(data.length);
  floats.set(data as Float32Array);
  return new Tensor("float32", floats, dims);
}
