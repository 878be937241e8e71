/*
 * Runs the three networks with which a box is followed, each in a session of its own that opens on
 * its first run. A `BoxTracker` gets this object as its networks: it turns squares of the picture
 * into features, then has the head compare the first box's features with those of the searched
 * square. Without a folder there are no sessions, and the calls reject.
 */
import { join } from "node:path";
import { BOX_FILES, boxModelAvailable } from "../model-files.ts";
import { ModelSessions, ONE_THREAD } from "../model-sessions.ts";
import type { Picture } from "../picture-size.ts";
import { runFloats } from "../run-floats.ts";
import { type Box, BoxTracker, EXEMPLAR_SIDE, type TrackerNetworks } from "./box-tracker.ts";

type Graph = keyof typeof BOX_FILES;

const NOT_INSTALLED = "the box tracker is not installed";

/** Follows boxes from picture to picture, much quicker than `ObjectModel` follows their content. */
export class BoxModel implements TrackerNetworks {
  #folder: string | null;
  /**
   * Null if no folder was given. Otherwise nothing is loaded yet: a model file is read on the
   * first run.
   */
  #sessions: Record<Graph, ModelSessions> | null;

  constructor(folder: string | null = null, providers: readonly string[] = []) {
    this.#folder = folder;
    const open = (graph: Graph) =>
      new ModelSessions(
        `box tracker ${graph}`,
        join(folder ?? "", BOX_FILES[graph]),
        providers,
        ONE_THREAD,
      );
    this.#sessions = folder
      ? { template: open("template"), backbone: open("backbone"), head: open("head") }
      : null;
  }

  get available(): boolean {
    return boxModelAvailable(this.#folder);
  }

  /** A tracker of what the box holds on this picture. */
  start(picture: Picture, box: Box): Promise<BoxTracker> {
    return BoxTracker.start(this, picture, box);
  }

  async features(pixels: Float32Array, side: number): Promise<Float32Array> {
    // The side alone chooses the network: 127 goes to the template one, any other side, such as
    // 255 for the search, to the backbone.
    const sessions = this.#sessions?.[side === EXEMPLAR_SIDE ? "template" : "backbone"];
    if (!sessions || !this.available) throw new Error(NOT_INSTALLED);
    const outputs = await runFloats(sessions, pixels, [1, 3, side, side]);
    return outputs.get("output") as Float32Array;
  }

  async locate(template: Float32Array, search: Float32Array) {
    const sessions = this.#sessions?.head;
    if (!sessions) throw new Error(NOT_INSTALLED);
    // Both inputs have 48 channels, the template on 8 by 8 cells (3072 numbers) and the search on
    // 16 by 16 (12288), so they can't be swapped.
    const outputs = await sessions.run((ort, session) =>
      session.run({
        input1: new ort.Tensor("float32", template, [1, 48, 8, 8]),
        input2: new ort.Tensor("float32", search, [1, 48, 16, 16]),
      }),
    );
    return {
      cls: outputs.output1?.data as Float32Array,
      loc: outputs.output2?.data as Float32Array,
    };
  }

  close() {
    // Does nothing without sessions. A later run would open them again.
    for (const sessions of Object.values(this.#sessions ?? {})) sessions.close();
  }
}
