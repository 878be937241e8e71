import { join } from "node:path";
import { qualityModelAvailable, VIDEO_DENOISE_FILES } from "../model-files.ts";
import { ModelSessions } from "../model-sessions.ts";
import type { Ort, Tensors } from "../ort.ts";
import { sharedFloats } from "../shared-floats.ts";

/** How many times wider and higher the model for that makes pictures. */
export const GROWTH = 4;

type Result = { name: string; height: number; width: number; into?: Float32Array | undefined };

export type QualityKind = "denoise" | "upscale" | "frames";

/**
 * The models that make videos better. They take and give pictures as planes of red, green and blue
 * from 0 to 1, which lie in shared memory. A result is written `into` older planes where some are given.
 */
export class QualityModels {
  #places: Record<QualityKind, string | null>;
  #providers: readonly string[];
  #sessions = new Map<string, ModelSessions>();
  #noise = { sigma: 0, map: sharedFloats(0) };

  constructor(places: Record<QualityKind, string | null>, providers: readonly string[] = []) {
    this.#places = places;
    this.#providers = providers;
  }

  available(kind: QualityKind): boolean {
    return qualityModelAvailable(kind, this.#places[kind]);
  }

  /** Cleans the middle one of three pictures. The second stage is given results of the first. */
  denoiseStage(
    stage: 1 | 2,
    frames: Float32Array,
    sigma: number,
    height: number,
    width: number,
    into?: Float32Array,
  ): Promise<Float32Array> {
    const file = VIDEO_DENOISE_FILES[stage - 1] as string;
    const noise = this.#noiseMap(sigma, height * width);
    const result = { name: "clean", height, width, into };
    return this.#run("denoise", file, result, ({ Tensor }) => ({
      frames: new Tensor("float32", frames, [1, 9, height, width]),
      noise: new Tensor("float32", noise, [1, 1, height, width]),
    }));
  }

  /** Gives the picture four times as wide and high. */
  upscale(
    image: Float32Array,
    height: number,
    width: number,
    into?: Float32Array,
  ): Promise<Float32Array> {
    const result = { name: "image_x4", height: GROWTH * height, width: GROWTH * width, into };
    return this.#run("upscale", "", result, ({ Tensor }) => ({
      image: new Tensor("float32", image, [1, 3, height, width]),
    }));
  }

  /** The picture at a time between two others, which have the times 0 and 1. */
  between(
    first: Float32Array,
    second: Float32Array,
    time: number,
    height: number,
    width: number,
    into?: Float32Array,
  ): Promise<Float32Array> {
    const result = { name: "frame", height, width, into };
    return this.#run("frames", "", result, ({ Tensor }) => ({
      img0: new Tensor("float32", first, [1, 3, height, width]),
      img1: new Tensor("float32", second, [1, 3, height, width]),
      timestep: new Tensor("float32", Float32Array.of(time), [1, 1, 1, 1]),
    }));
  }

  close() {
    for (const sessions of this.#sessions.values()) sessions.close();
    this.#sessions.clear();
  }

  async #run(
    kind: QualityKind,
    file: string,
    { name, height, width, into = sharedFloats(3 * height * width) }: Result,
    feeds: (ort: Ort) => Tensors,
  ): Promise<Float32Array> {
    const place = this.#places[kind];
    if (!place || !this.available(kind)) {
      throw new Error(`the ${kind} model is not on this computer`);
    }
    const path = join(place, file);
    let sessions = this.#sessions.get(path);
    if (!sessions) {
      sessions = new ModelSessions(`video ${kind}`, path, this.#providers);
      this.#sessions.set(path, sessions);
    }
    await sessions.run((ort, session) => {
      const picture = new ort.Tensor("float32", into, [1, 3, height, width]);
      return session.run(feeds(ort), [name], { [name]: picture });
    });
    return into;
  }

  #noiseMap(sigma: number, cells: number): Float32Array {
    if (this.#noise.sigma !== sigma || this.#noise.map.length !== cells) {
      this.#noise = { sigma, map: sharedFloats(cells).fill(sigma / 255) };
    }
    return this.#noise.map;
  }
}
