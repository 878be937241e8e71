import { readFileSync } from "node:fs";
import { z } from "zod";
import { clipImageModelAvailable } from "./model-files.ts";
import { ModelSessions } from "./model-sessions.ts";

const channels = z.tuple([z.number(), z.number(), z.number()]);
const Config = z.object({ imageSize: z.int().positive(), mean: channels, std: channels });

/** Turns pictures into vectors that lie near those of the words for what they show. */
export class ClipImageModel {
  #modelPath: string | null;
  #configPath: string | null;
  #sessions: ModelSessions | null;
  #known: z.infer<typeof Config> | null = null;

  constructor(
    path: string | null = null,
    configPath: string | null = null,
    providers: readonly string[] = [],
  ) {
    this.#modelPath = path;
    this.#configPath = configPath;
    this.#sessions = path ? new ModelSessions("frame search", path, providers) : null;
  }

  /** The side of the square pictures that it takes; null without the model. */
  get imageSize(): number | null {
    return this.#config?.imageSize ?? null;
  }

  /** The vector of a square RGBA picture, or null without the model or for another size. */
  async embed(pixels: Uint8Array, size: number): Promise<Float32Array | null> {
    const config = this.#config;
    if (!this.#sessions || size !== config?.imageSize) return null;
    if (pixels.length !== size * size * 4) return null;
    const input = normalised(pixels, config.mean, config.std);
    return this.#sessions.run(async (ort, session) => {
      const tensor = new ort.Tensor("float32", input, [1, 3, size, size]);
      const { embedding } = await session.run({ pixels: tensor }, ["embedding"]);
      return Float32Array.from(embedding?.data as Float32Array);
    });
  }

  close() {
    this.#sessions?.close();
  }

  get #config() {
    if (!this.#configPath || !clipImageModelAvailable(this.#modelPath, this.#configPath))
      return null;
    this.#known ??= Config.parse(JSON.parse(readFileSync(this.#configPath, "utf8")));
    return this.#known;
  }
}

/** One plane for each colour. */
function normalised(pixels: Uint8Array, mean: number[], std: number[]): Float32Array {
  const points = pixels.length / 4;
  const planes = new Float32Array(points * 3);
  for (let channel = 0; channel < 3; channel++) {
    const [middle, spread] = [mean[channel] as number, std[channel] as number];
    for (let at = 0; at < points; at++) {
      const value = pixels[at * 4 + channel] as number;
      planes[channel * points + at] = (value / 255 - middle) / spread;
    }
  }
  return planes;
}
