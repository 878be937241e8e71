/** What a lane is started with. Where a path is missing, the lane doesn't offer that model. */
export type ModelHostConfig = {
  ffmpeg: string;
  ffprobe: string;
  /** The folder of the system's own media engine. */
  media: string | null;
  /** The program that stretches sound. */
  stretch: string | null;
  /** Where models run, in this order, before the processor does it. */
  gpuProviders: string[];
  subjectProviders: string[];

  subjectModel?: string;
  denoiseDir?: string;
  clipText?: string;
  clipImage?: string;
  clipConfig?: string;
  personModel?: string;
  depthModel?: string;
  faceDir?: string;
  faceIdModel?: string;
  separationModel?: string;
  stemsModel?: string;
  enhanceModel?: string;
  beatModel?: string;
  bodyDir?: string;
  objectDir?: string;
  boxDir?: string;
  videoDenoiseDir?: string;
  upscaleModel?: string;
  framesModel?: string;
  /** Kept results, in the user-data folder. */
  mattesDir?: string;
  portraitDir?: string;
  visionHelper?: string;
};

export type WorkerConfig = ModelHostConfig & {
  /** Jobs may keep files in this folder until the worker ends. Whoever needs it first makes it. */
  scratch: string;
};

/** A request's id is its sender's, and every answer repeats it. */
type Request = { kind: string; id: number; [field: string]: unknown };

export type ModelLaneProtocol = {
  toWorker:
    | Request
    /** Stops the request with the id `target`, if its job can be stopped. */
    | { kind: "cancel"; id: number; target: number }
    /** The worker ends as soon as it has nothing in hand. */
    | { kind: "leave" }
    /** The worker stops what it can and ends soon. */
    | { kind: "shutdown"; id: number };
  fromWorker:
    | { id: number; progress: number }
    | { id: number; result: unknown }
    | { id: number; error: string };
};
