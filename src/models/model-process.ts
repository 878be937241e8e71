import { existsSync } from "node:fs";
import { unpackScan } from "../core/sent-sound-scan.ts";
import type { WorkerProcess } from "../platform/worker-process.ts";
import { type MediaFile, readUnchanged, signed } from "../storage/media/read-unchanged.ts";
import { configuredFeatures, FEATURE_MODELS, type Feature, installedFeatures } from "./features.ts";
import type { Answers, Asks } from "./host/kinds.ts";
import type { ModelHostConfig } from "./lane-protocol.ts";
import { type AskOptions, type ExitListener, LaneWorkers } from "./lane-workers.ts";
import { SharedRuns } from "./shared-runs.ts";

/** What the lanes need of the model store. */
export type ModelSupply = {
  offered(ids: string[]): boolean;
  ensure(ids: string[], signal?: AbortSignal): Promise<void>;
  start(ids: string[]): void;
  onInstalled(listener: () => void): unknown;
};

type ScanKind = "scanMouths" | "scanPeople" | "scanGeometry";
export type FrameScan = {
  [Kind in ScanKind]: { kind: Kind } & Omit<Asks<Kind>, "path">;
}[ScanKind];

/** What requests say of the media files that they have read. */
type Reading = Partial<MediaFile> & { paths?: object; job?: object };
type Progress = (fraction: number) => void;
type Signal = AbortSignal | undefined;

/**
 * A lane: a worker process that runs models and jobs, and starts when it is asked something. Where
 * a model is missing but can be had, the call fetches it first and waits, or gives null meanwhile.
 */
export class ModelProcess {
  readonly name: string;
  readonly config: ModelHostConfig;
  /** Makes mattes of people and things by itself. */
  readonly visionHelper: boolean;
  #supply: ModelSupply | null;
  #workers: LaneWorkers;
  #shared = new SharedRuns();
  #configured: Set<Feature>;
  #installed: Set<Feature>;

  constructor(
    name: string,
    config: ModelHostConfig,
    onLine: (line: string) => void = () => {},
    supply: ModelSupply | null = null,
    host?: URL,
  ) {
    this.name = name;
    this.config = config;
    this.#supply = supply;
    this.#workers = new LaneWorkers(name, config, onLine, host);
    this.visionHelper = Boolean(config.visionHelper && existsSync(config.visionHelper));
    this.#configured = configuredFeatures(config);
    this.#installed = installedFeatures(config);
    supply?.onInstalled(() => this.refresh());
  }

  get subjectAvailable() {
    return this.offers("subject");
  }
  get denoiseAvailable() {
    return this.offers("denoise");
  }
  get clipTextAvailable() {
    return this.offers("clipText");
  }
  get clipImageAvailable() {
    return this.offers("clipImage");
  }
  get personAvailable() {
    return this.offers("person");
  }
  get faceAvailable() {
    return this.offers("face");
  }
  get separationAvailable() {
    return this.offers("separation");
  }
  get stemsAvailable() {
    return this.offers("stems");
  }
  get enhanceAvailable() {
    return this.offers("enhance");
  }
  get beatsAvailable() {
    return this.offers("beats");
  }
  get faceIdAvailable() {
    return this.offers("faceId");
  }
  get objectAvailable() {
    return this.offers("object");
  }
  get boxAvailable() {
    return this.offers("box");
  }
  get bodyAvailable() {
    return this.offers("body");
  }
  get portraitAvailable() {
    return this.offers("portrait");
  }
  get videoDenoiseAvailable() {
    return this.offers("videoDenoise");
  }
  get upscaleAvailable() {
    return this.offers("upscale");
  }
  get interpolateAvailable() {
    return this.offers("interpolate");
  }
  get cutoutAvailable() {
    return this.visionHelper || this.offers("subject") || this.offers("person");
  }

  /** Whether the feature's models are on the disk and can run. */
  ready(feature: Feature): boolean {
    return this.#installed.has(feature);
  }

  /** The packages that the feature still has to fetch. */
  modelsFor(feature: Feature): string[] {
    if (!this.#configured.has(feature) || this.ready(feature)) return [];
    if (this.visionHelper && (feature === "subject" || feature === "person")) return [];
    return FEATURE_MODELS[feature];
  }

  /** Whether the feature can be used, even if its models have to be fetched first. */
  offers(feature: Feature): boolean {
    return this.ready(feature) || this.#canFetch(feature);
  }

  /** Looks again which models there are. Where that has changed, a new worker takes over. */
  refresh() {
    const before = this.#installed;
    this.#installed = installedFeatures(this.config);
    if (String([...before]) !== String([...this.#installed])) void this.#workers.renew();
  }

  /** Fetches the feature's models if they are missing, and waits for them. */
  async needs(feature: Feature, signal?: AbortSignal): Promise<boolean> {
    if (!this.ready(feature) && this.#canFetch(feature)) {
      await this.#supply?.ensure(FEATURE_MODELS[feature], signal);
      this.refresh();
    }
    return this.ready(feature);
  }

  /** Has the feature's models fetched if they are missing, without waiting for them. */
  wants(feature: Feature): boolean {
    if (!this.ready(feature) && this.#configured.has(feature)) {
      this.#supply?.start(FEATURE_MODELS[feature]);
    }
    return this.ready(feature);
  }

  #canFetch(feature: Feature): boolean {
    return this.#configured.has(feature) && this.#supply?.offered(FEATURE_MODELS[feature]) === true;
  }

  async matte(rgba: Uint8Array, width: number, height: number) {
    if (!(await this.needs("subject"))) return null;
    return this.#ask("subject", { rgba, width, height });
  }

  async personMatte(rgba: Uint8Array, width: number, height: number) {
    return this.wants("person") ? this.#ask("person", { rgba, width, height }) : null;
  }

  async portrait(rgba: Uint8Array, width: number, height: number, face: boolean) {
    return this.wants("portrait") ? this.#ask("portrait", { rgba, width, height, face }) : null;
  }

  /** Has a video's portrait readings made ahead. */
  async portraitSource(key: string, path: string): Promise<boolean> {
    if (!this.wants("portrait")) return false;
    return (await this.#ask("portraitSource", { key, path })) === true;
  }

  async portraitFile(job: Asks<"portraitFile">["job"], progress?: Progress, signal?: Signal) {
    if (!(await this.needs("portrait", signal))) {
      throw new Error("portrait effects are not installed in this copy of the app");
    }
    return this.#ask("portraitFile", { job }, { progress, signal });
  }

  async trackObjects(path: string, key: string, job: Asks<"trackObjects">["job"], signal?: Signal) {
    const [film = { path }] = await signed([{ path }]); // what is found is kept for this one
    if (!(await this.needs("object", signal))) return null;
    return this.#askOnce("trackObjects", { ...film, key, job }, signal);
  }

  async followBoxes(
    path: string,
    job: Asks<"followBoxes">["job"],
    signal?: Signal,
    progress?: Progress,
  ) {
    if (!(await this.needs("box", signal))) return null;
    return this.#ask("followBoxes", { path, job }, { progress, signal });
  }

  async objectState(key: string) {
    return this.ready("object") ? this.#ask("objectState", { key }) : null;
  }

  async objectReadings(key: string, times: number[]) {
    return this.ready("object") ? this.#ask("objectReadings", { key, times }) : null;
  }

  async indexFrames(path: string, step: number, maxFrames?: number, signal?: Signal) {
    if (!(await this.needs("clipImage", signal))) return null;
    return this.#askOnce(
      "indexFrames",
      { path, step, ...(maxFrames ? { maxFrames } : {}) },
      signal,
    );
  }

  async indexStill(path: string, signal?: Signal) {
    if (!(await this.needs("clipImage", signal))) return null;
    return this.#askOnce("indexFrames", { path, step: 1, still: true }, signal);
  }

  async embedText(tokens: Int32Array, signal?: Signal) {
    if (!(await this.needs("clipText", signal))) return null;
    return this.#ask("clipText", { tokens }, { signal });
  }

  async readFaces(path: string, times: number[], signal?: Signal, still?: boolean) {
    if (!(await this.needs("face", signal))) return null;
    return this.#askOnce("readFaces", { path, times, ...(still ? { still } : {}) }, signal);
  }

  /** Mouths and people at given times, or a whole film's geometry. */
  async scan(path: string, { kind, ...fields }: FrameScan, signal?: Signal) {
    if (!(await this.needs("face", signal))) return null;
    return this.#askOnce(kind, { ...fields, path } as Asks<typeof kind>, signal);
  }

  async measureColor(path: string, job: Asks<"measureColor">["job"], signal?: Signal) {
    return this.#askOnce("measureColor", { path, job }, signal);
  }

  async improveVideo(job: Asks<"improveVideo">["job"], progress?: Progress, signal?: Signal) {
    const { op } = job as { op: "denoise" | "upscale" | "frames" };
    const feature = (
      { denoise: "videoDenoise", frames: "interpolate", upscale: "upscale" } as const
    )[op];
    if (!(await this.needs(feature, signal))) {
      throw new Error(`${op} is not available on this computer`);
    }
    return this.#ask("improveVideo", { job }, { progress, signal });
  }

  async cutOut(job: Asks<"cutOut">["job"], progress?: Progress, signal?: Signal) {
    const { subject, people, objects } = job;
    const model = subject ? "subject" : people ? "person" : null;
    if (!this.visionHelper && model && !(await this.needs(model, signal))) {
      throw new Error("cutouts are not available on this computer");
    }
    if (objects && !(await this.needs("object", signal))) {
      throw new Error("following chosen things is not available on this computer");
    }
    return this.#ask("cutOut", { job }, { progress, signal });
  }

  async cleanVoice(job: Asks<"cleanVoice">["job"], progress?: Progress, signal?: Signal) {
    await this.needs("denoise", signal);
    return this.#ask("cleanVoice", { job }, { progress, signal });
  }

  async separateVoice(job: Asks<"separateVoice">["job"], progress?: Progress, signal?: Signal) {
    await this.needs("separation", signal);
    return this.#ask("separateVoice", { job }, { progress, signal });
  }

  async enhanceVoice(job: Asks<"enhanceVoice">["job"], progress?: Progress, signal?: Signal) {
    await this.needs("enhance", signal);
    return this.#ask("enhanceVoice", { job }, { progress, signal });
  }

  async separateStems(job: Asks<"separateStems">["job"], progress?: Progress, signal?: Signal) {
    await this.needs("stems", signal);
    return this.#ask("separateStems", { job }, { progress, signal });
  }

  async stretchFile(job: Asks<"stretchFile">["job"], progress?: Progress, signal?: Signal) {
    return this.#ask("stretchFile", { job }, { progress, signal });
  }

  async trackBeats(path: string, progress?: Progress, signal?: Signal) {
    if (!(await this.needs("beats", signal))) return null;
    return this.#ask("trackBeats", { path }, { progress, signal });
  }

  async scanBody(path: string, job: Asks<"scanBody">["job"], progress?: Progress, signal?: Signal) {
    if (!(await this.needs("body", signal))) return null;
    return this.#ask("scanBody", { path, job }, { progress, signal });
  }

  async scanFaces(path: string, still: boolean, progress?: Progress, signal?: Signal) {
    if (!(await this.needs("faceId", signal))) return null;
    return this.#ask("scanFaces", { path, still }, { progress, signal });
  }

  async mixExport(
    plan: Asks<"mixExport">["plan"],
    paths: Asks<"mixExport">["paths"],
    out: string,
    progress?: Progress,
    signal?: Signal,
  ) {
    return this.#ask("mixExport", { plan, paths, out }, { progress, signal });
  }

  async measure(path: string, request: Asks<"measure">["request"], signal?: Signal) {
    return this.#askOnce("measure", { path, request }, signal);
  }

  async scanSound(path: string, want: readonly string[], signal?: Signal) {
    const found = await this.#askOnce("scanSound", { path, want: want.toSorted() }, signal);
    return found && unpackScan(found);
  }

  async syncSound(paths: string[], signal?: Signal) {
    return this.#askOnce("syncSound", { paths }, signal);
  }

  /** The lane's worker, which begins if there is none: pages can have a way of their own to it. */
  worker(): Promise<WorkerProcess> {
    return this.#workers.worker();
  }

  onExit(listener: ExitListener) {
    this.#workers.onExit(listener);
  }

  /** Ends the lane's workers at once. */
  close() {
    this.#workers.close();
  }

  /** Lets the lane's worker stop its jobs. None starts after that. */
  shutdown(): Promise<void> {
    return this.#workers.shutdown();
  }

  async #ask<K extends string>(kind: K, fields: Asks<K>, options?: AskOptions) {
    const ask = () => this.#workers.request({ ...fields, kind }, options);
    return (await readUnchanged(filesOf(fields), ask)) as Answers<K>;
  }

  /** Who asks for the same at the same time shares one run, unless a file was replaced in between. */
  async #askOnce<K extends string>(kind: K, fields: Asks<K>, signal: Signal): Promise<Answers<K>> {
    const files = await signed(filesOf(fields));
    const { key: what = fields } = fields as { key?: string }; // a job with a key may be told in other words
    const key = JSON.stringify([kind, what, files]);
    const run = (signal: AbortSignal) =>
      readUnchanged(files, () => this.#workers.request({ ...fields, kind }, { signal }));
    return this.#shared.run(key, run, signal) as Promise<Answers<K>>;
  }
}

/** The media files that a request has read. Where there are several, they may be named by their signatures. */
function filesOf(request: object): MediaFile[] {
  const { path, sig, paths = {}, job } = request as Reading;
  return [
    ...(path === undefined ? [] : [{ path, ...(sig && { sig }) }]),
    ...Object.entries(paths).map(([sig, path]) => ({ sig, path })),
    ...(job ? filesOf(job) : []),
  ];
}
