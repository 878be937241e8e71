import type { ModelHostConfig } from "../src/models/lane-protocol.ts";
import { ModelProcess, type ModelSupply } from "../src/models/model-process.ts";

/**
 * A real lane with all of the repository's jobs, for `await using`. It has ffmpeg, and the models
 * that it is told of: small ones made with `writeGraph` of graphs.ts.
 */
export function startLane(
  config: Partial<ModelHostConfig> = {},
  { name = "test", supply = null, host }: LaneOptions = {},
) {
  const lines: string[] = [];
  const all: ModelHostConfig = {
    ffmpeg: "ffmpeg",
    ffprobe: "ffprobe",
    media: null,
    stretch: null,
    gpuProviders: [],
    subjectProviders: [],
    ...config,
  };
  const lane = new ModelProcess(name, all, (line) => lines.push(line), supply, host);
  /** What the worker logged, each line with the lane's name before it. */
  return Object.assign(lane, { lines, [Symbol.asyncDispose]: () => lane.shutdown() });
}

type LaneOptions = {
  name?: string;
  supply?: ModelSupply | null;
  /** Another program for the worker, with jobs made for a test. */
  host?: URL;
};
