import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import {
  FRAMES_FILE,
  UPSCALE_FILE,
  VIDEO_DENOISE_FILES,
} from "../src/models/runtime/model-files.ts";
import { floats, type Graph, integers, type Shape, writeGraph } from "./graphs.ts";

const picture: Shape = ["float32", 1, 3, "H", "W"];
const larger: Shape = ["float32", 1, 3, "H4", "W4"];
const denoiseShape: Pick<Graph, "inputs" | "outputs"> = {
  inputs: { frames: ["float32", 1, 9, "H", "W"], noise: ["float32", 1, 1, "H", "W"] },
  outputs: { clean: picture },
};

/** What the stages of `writeQualityGraphs` take of each of their three pictures. */
export const STAGE_SHARES = [
  [0.5, 0.125, 0.375],
  [0.25, 0.5, 0.25],
] as const;

/**
 * Stand for the models that make videos better, in packages as they come. Grain is taken away by mixing
 * three pictures, where the second stage adds the strength, so that it can be seen; a point becomes
 * four by four, and a picture between two is both at once.
 */
export async function writeQualityGraphs(folder: string) {
  const places = await makePlaces(folder);
  const [first, second] = STAGE_SHARES.map((shares) => {
    const weights = [0, 1, 2].flatMap((channel) =>
      shares.flatMap((share) => [0, 1, 2].map((one) => (one === channel ? share : 0))),
    );
    return floats([3, 9, 1, 1], weights);
  }) as [ReturnType<typeof floats>, ReturnType<typeof floats>];
  await Promise.all([
    writeGraph(places.stages[0], {
      ...denoiseShape,
      constants: { weights: first },
      nodes: [["Conv", ["frames", "weights"], ["clean"]]],
    }),
    writeGraph(places.stages[1], {
      ...denoiseShape,
      constants: { weights: second },
      nodes: [
        ["Conv", ["frames", "weights"], ["mixed"]],
        ["Add", ["mixed", "noise"], ["clean"]],
      ],
    }),
    writeLarger(places.upscaleModel),
    writeGraph(places.framesModel, {
      inputs: { img0: picture, img1: picture, timestep: ["float32", 1, 1, 1, 1] },
      outputs: { frame: picture },
      nodes: [
        ["Sub", ["img1", "img0"], ["change"]],
        ["Mul", ["change", "timestep"], ["share"]],
        ["Add", ["img0", "share"], ["frame"]],
      ],
    }),
  ]);
  return places.config;
}

/** The same models doing nothing: a picture comes out as it went in. */
export async function writeIdleQualityGraphs(folder: string) {
  const places = await makePlaces(folder);
  const middle = { constants: { from: integers(3), to: integers(6), axis: integers(1) } };
  await Promise.all([
    ...places.stages.map((stage) =>
      writeGraph(stage, {
        ...denoiseShape,
        ...middle,
        nodes: [["Slice", ["frames", "from", "to", "axis"], ["clean"]]],
      }),
    ),
    writeLarger(places.upscaleModel),
    writeGraph(places.framesModel, {
      inputs: { img0: picture, img1: picture, timestep: ["float32", 1, 1, 1, 1] },
      outputs: { frame: picture },
      nodes: [["Identity", ["img0"], ["frame"]]],
    }),
  ]);
  return places.config;
}

async function makePlaces(folder: string) {
  const inPackage = async (name: string, file = "") => {
    await mkdir(join(folder, name), { recursive: true });
    return join(folder, name, file);
  };
  const videoDenoiseDir = await inPackage("fastdvdnet");
  const upscaleModel = await inPackage("realesrgan", UPSCALE_FILE);
  const framesModel = await inPackage("rife", FRAMES_FILE);
  const stages = VIDEO_DENOISE_FILES.map((file) => join(videoDenoiseDir, file)) as [string, string];
  const config = { videoDenoiseDir, upscaleModel, framesModel };
  return { stages, upscaleModel, framesModel, config };
}

function writeLarger(path: string) {
  return writeGraph(path, {
    inputs: { image: picture },
    outputs: { image_x4: larger },
    constants: { scales: floats([4], [1, 1, 4, 4]) },
    nodes: [
      [
        "Resize",
        ["image", "", "scales"],
        ["image_x4"],
        { mode: "nearest", coordinate_transformation_mode: "asymmetric", nearest_mode: "floor" },
      ],
    ],
  });
}
