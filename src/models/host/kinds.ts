/**
 * How a job or a model joins the model workers: as a file of its own in `kinds/`, where each worker
 * finds it. The file says what its kinds of request ask and answer, and exports how they run:
 *
 *     declare module "../kinds.ts" {
 *       interface LaneKinds {
 *         trackBeats: { asks: { path: string }; answers: Beats | null };
 *       }
 *     }
 *
 *     export const kinds: KindsOf<"trackBeats"> = (host) => {
 *       const beats = host.one(beatModel);
 *       return {
 *         trackBeats({ path }, { progress, signal }) {
 *           if (!beats.available) throw new Error("the beat model is not installed");
 *           return trackBeats({ ...host.config, logits: beats.logits }, path, progress, signal);
 *         },
 *       };
 *     };
 *
 * `host.one(beatModel)` is the worker's only instance of what `beatModel(host)` makes: whoever needs
 * the same model in another file says the same. Nothing opens before its first use, so making it
 * costs nothing. A job that heeds `signal` can be stopped; any other runs to its end. `ModelProcess`
 * has a method for every kind already, whose types follow from the declaration.
 *
 * Models run in `ModelSessions`, and their files are listed in `model-files.ts`; frames and sound are
 * read with `frames.ts` and `sound.ts`, all in `../runtime/`. Tests have `startLane` of
 * tests/lanes.ts, `writeGraph` of tests/graphs.ts and `mediaFolder` of tests/made-media.ts.
 */

import type { WorkerConfig } from "../lane-protocol.ts";

/** Every kind of request, with its fields and its answer. Each is declared where it is answered. */
// biome-ignore lint/suspicious/noEmptyInterface: the files of `kinds/` fill it
export interface LaneKinds {}

export type Asks<K extends string> = K extends keyof LaneKinds
  ? LaneKinds[K]["asks"]
  : Record<string, unknown>;
export type Answers<K extends string> = K extends keyof LaneKinds
  ? LaneKinds[K]["answers"]
  : unknown;

export type Work = {
  /** Takes a fraction from 0 to 1, as often as one likes. */
  progress: (fraction: number) => void;
  signal: AbortSignal;
};
export type Run<K extends string> = (
  request: Asks<K>,
  work: Work,
) => Answers<K> | Promise<Answers<K>>;

export type KindsOf<K extends keyof LaneKinds> = (host: Host) => { [kind in K]: Run<kind> };

/** What a worker's jobs have in common. */
export class Host {
  readonly config: WorkerConfig;
  #made = new Map<(host: Host) => unknown, unknown>();

  constructor(config: WorkerConfig) {
    this.config = config;
  }

  one<T>(make: (host: Host) => T): T {
    if (!this.#made.has(make)) this.#made.set(make, make(this));
    return this.#made.get(make) as T;
  }
}
