/** What the site's models can do beyond a plain generation. */

export type VideoTask = "edit" | "extend";
type VideoModelSpec = {
  /** "toggle": a call says whether the clip has a sound of its own. */
  sound: "toggle" | "always" | "none";
  /** The seconds of a source that the model takes for a task. */
  edit?: [min: number, max: number];
  extend?: [min: number, max: number];
  directions?: string[];
};

const TOGGLE: VideoModelSpec = { sound: "toggle" };
const ALWAYS: VideoModelSpec = { sound: "always" };
const VIDEO_MODEL_SPECS = new Map<unknown, VideoModelSpec>([
  ["seedance", TOGGLE],
  ["seedance-mini", TOGGLE],
  ["seedance-pro", TOGGLE],
  ["seedance-2-5", TOGGLE],
  ["minimax-h3", ALWAYS],
  ["minimax-h3-developer", ALWAYS],
  ["wan-2-7", { sound: "always", edit: [2, 10] }],
  [
    "happywan",
    { sound: "toggle", edit: [2, 45], extend: [2, 45], directions: ["after", "before", "both"] },
  ],
  ["kling-v3-std", TOGGLE],
  ["kling-v3-pro", TOGGLE],
  ["veo-3-fast", TOGGLE],
]);

export const videoModelSpec = (modelId: unknown): VideoModelSpec =>
  VIDEO_MODEL_SPECS.get(modelId) ?? { sound: "none" };

const TRANSPARENT = new Set<unknown>(["gpt-image", "gpt-image-2", "gpt-image-2-6"]);
export const imageSupportsTransparency = (modelId: unknown) => TRANSPARENT.has(modelId);
export const imageAnimationFor = (modelId: unknown) => modelId === "gpt-image-2-6";
