import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { BLENDSHAPE_LANDMARKS, BLENDSHAPE_NAMES } from "../src/models/runtime/faces/blendshapes.ts";
import { FACE_FILES, FACE_ID_FILE } from "../src/models/runtime/model-files.ts";
import { PORTRAIT_POINTS as at } from "../src/models/runtime/portrait/look.ts";
import { floats, integers, writeGraph } from "./graphs.ts";
import { writePublished } from "./published-detectors.ts";

const SIDE = 256;
const POINTS = 478;
const LOWER_LIP = 14;
/** Where a face of drawn-people.ts has these points of the mesh, in the square that it is cut to. */
const PLACES: Record<number, [x: number, y: number]> = {
  [at.eyeAOuter]: [78, 87],
  [at.eyeAInner]: [112, 87],
  [at.eyeAUpper]: [95, 78],
  [at.eyeALower]: [95, 96],
  [at.eyeBOuter]: [176, 87],
  [at.eyeBInner]: [142, 87],
  [at.eyeBUpper]: [159, 78],
  [at.eyeBLower]: [159, 96],
  [at.browAOuter]: [75, 67],
  [at.browAMid]: [95, 58],
  [at.browAInner]: [115, 63],
  [at.browBOuter]: [179, 67],
  [at.browBMid]: [159, 58],
  [at.browBInner]: [139, 63],
  [at.noseTip]: [127, 128],
  [at.noseBase]: [127, 133],
  [at.nostrilA]: [117, 127],
  [at.nostrilB]: [137, 127],
  [at.mouthA]: [97, 158],
  [at.mouthB]: [158, 158],
  [at.lipTop]: [127, 151],
  [at.lipBottom]: [127, 170],
  [at.forehead]: [127, -8],
  [at.chin]: [127, 217],
  [at.cheekA]: [41, 104],
  [at.cheekB]: [213, 104],
  [at.jawA]: [68, 183],
  [at.jawB]: [186, 183],
  13: [127, 161],
  [LOWER_LIP]: [127, 161],
  78: [97, 158],
  308: [158, 158],
  468: [95, 87],
  473: [159, 87],
};

/**
 * A folder of face models, as their package has it, and one that tells people apart. The detectors
 * are the true ones; the others know the people of drawn-people.ts: where such a face has its
 * points, that a dark mouth is open, that what is redder than blue is a person, and light from dark.
 */
export async function writeFaceGraphs(folder: string) {
  await mkdir(folder, { recursive: true });
  const path = (file: string) => join(folder, file);
  await Promise.all([
    ...[FACE_FILES.short, FACE_FILES.full].map((file) => writePublished(file, path(file))),
    writeMesh(path(FACE_FILES.mesh)),
    writeExpressions(path(FACE_FILES.blend)),
    writeGraph(path(FACE_FILES.selfie), {
      inputs: { picture: ["float32", 1, SIDE, SIDE, 3] },
      outputs: { mask: ["float32", 1, SIDE, SIDE, 1] },
      constants: {
        weights: floats([3, 1], [5, 0, -5]),
        least: floats([], [0]),
        most: floats([], [1]),
      },
      nodes: [
        ["MatMul", ["picture", "weights"], ["warmth"]],
        ["Clip", ["warmth", "least", "most"], ["mask"]],
      ],
    }),
    writeIdentity(path(FACE_ID_FILE)),
  ]);
  return { faceDir: folder, faceIdModel: path(FACE_ID_FILE) };
}

async function writeMesh(path: string) {
  const places = Array.from({ length: POINTS }, (_, point) => [...(PLACES[point] ?? [0, 0]), 0]);
  const mouth = (164 * SIDE + 128) * 3;
  // The lower lip lies where it is closed, and lower the less red there is between the lips.
  const opening = new Float32Array(POINTS * 3);
  opening[LOWER_LIP * 3 + 1] = 60;
  await writeGraph(path, {
    inputs: { picture: ["float32", 1, SIDE, SIDE, 3] },
    outputs: { points: ["float32", 1, POINTS * 3], presence: ["float32", 1, 1] },
    constants: {
      places: floats([1, POINTS * 3], places.flat()),
      opening: floats([1, POINTS * 3], opening),
      red: floats([1, 1], [0.64]),
      all: integers(1, -1),
      mouth: integers(mouth),
      sure: floats([1, 1], [3]),
    },
    nodes: [
      ["Reshape", ["picture", "all"], ["cells"]],
      ["Gather", ["cells", "mouth"], ["shown"], { axis: 1 }],
      ["Sub", ["red", "shown"], ["dark"]],
      ["Relu", ["dark"], ["gap"]],
      ["Mul", ["gap", "opening"], ["lower"]],
      ["Add", ["places", "lower"], ["points"]],
      ["Identity", ["sure"], ["presence"]],
    ],
  });
}

/** The jaw is as open as the lips are apart, in hundreds of pixels. */
function writeExpressions(path: string) {
  const [count, names] = [BLENDSHAPE_LANDMARKS.length, BLENDSHAPE_NAMES.length];
  const weights = new Float32Array(count * 2 * names);
  const jaw = BLENDSHAPE_NAMES.indexOf("jawOpen");
  for (const [point, weight] of [
    [13, -0.01],
    [LOWER_LIP, 0.01],
  ] as const) {
    weights[(BLENDSHAPE_LANDMARKS.indexOf(point) * 2 + 1) * names + jaw] = weight;
  }
  return writeGraph(path, {
    inputs: { places: ["float32", 1, count, 2] },
    outputs: { scores: ["float32", 1, names] },
    constants: { weights: floats([count * 2, names], weights), line: integers(1, count * 2) },
    nodes: [
      ["Reshape", ["places", "line"], ["values"]],
      ["MatMul", ["values", "weights"], ["scores"]],
    ],
  });
}

/** One value stands for light people and one for dark ones. */
function writeIdentity(path: string) {
  return writeGraph(path, {
    inputs: { face: ["float32", 1, 3, 112, 112] },
    outputs: { embedding: ["float32", 1, 2] },
    constants: {
      sides: integers(2, 3),
      weights: floats([3, 2], [1, -1, 0, 0, 0, 0]),
      middle: floats([1, 2], [-130, 130]),
    },
    nodes: [
      ["ReduceMean", ["face", "sides"], ["colour"], { keepdims: 0 }],
      ["MatMul", ["colour", "weights"], ["both"]],
      ["Add", ["both", "middle"], ["signed"]],
      ["Relu", ["signed"], ["embedding"]],
    ],
  });
}
