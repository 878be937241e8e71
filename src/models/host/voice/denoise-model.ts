import { join } from "node:path";
import { giveBack } from "../../runtime/give-back.ts";
import { DENOISE_FILES, denoiseModelAvailable } from "../../runtime/model-files.ts";
import { LazySessions, SESSION_OPTIONS } from "../../runtime/model-sessions.ts";
import { type InferenceSession, loadOrt, type Ort } from "../../runtime/ort.ts";

/** Bands in which the model weakens the noise. */
export const ERB_BANDS = 32;
/** The lowest bins are filtered one by one. */
export const DF_BINS = 96;

/** How the model has learnt to hear a voice. */
export const DFN3 = {
  sampleRate: 48_000,
  fftSize: 960,
  hopSize: 480,
  erbBands: ERB_BANDS,
  dfBins: DF_BINS,
  /** Taps of the filter of low bins, and how many of them lie ahead. */
  dfOrder: 5,
  lookahead: 2,
  minErbFreqs: 2,
  normAlpha: 0.99,
  /** How loud the lowest and the highest band are at first, and then so of the low bins. */
  meanNormInit: [-60, -90],
  unitNormInit: [0.001, 0.0001],
  /** Longer sounds are cleaned in parts, which overlap. */
  chunkSeconds: 45,
  overlapMs: 500,
} as const;

/** How a stretch of sound is to be cleaned. */
export type Cleaning = {
  /** For each frame, a gain for every band. */
  mask: Float32Array;
  /** For each frame and low bin, complex shares of the frames around it. */
  coefs: Float32Array;
};

type Opened = { ort: Ort } & Record<keyof typeof DENOISE_FILES, InferenceSession>;

/** Hears noise in speech. It runs on the processor. */
export class DenoiseModel {
  #folder: string | null;
  #sessions: LazySessions<Opened>;

  constructor(folder: string | null = null) {
    this.#folder = folder;
    this.#sessions = new LazySessions(
      () => openAll(folder ?? ""),
      ({ encoder, erb, df }) => Promise.all([encoder, erb, df].map((one) => one.release())),
    );
  }

  get available(): boolean {
    return denoiseModelAvailable(this.#folder);
  }

  /** Null when the model isn't there. */
  async run(erb: Float32Array, spec: Float32Array, frames: number): Promise<Cleaning | null> {
    if (!this.available) return null;
    return this.#sessions.run(async ({ ort, ...sessions }) => {
      const heard = await sessions.encoder.run(
        {
          feat_erb: new ort.Tensor("float32", erb, [1, 1, frames, ERB_BANDS]),
          feat_spec: new ort.Tensor("float32", spec, [1, 2, frames, DF_BINS]),
        },
        ["emb", "e3", "e2", "e1", "e0", "c0"],
      );
      const { c0, ...forGains } = heard;
      const { emb } = heard;
      if (!c0 || !emb) throw new Error("the denoise model gave no answer");
      const [gains, taps] = await Promise.all([
        sessions.erb.run(forGains, ["m"]),
        sessions.df.run({ emb, c0 }, ["coefs"]),
      ]);
      giveBack(...Object.values(heard).map(({ data }) => data));
      return { mask: gains.m?.data as Float32Array, coefs: taps.coefs?.data as Float32Array };
    });
  }

  close() {
    this.#sessions.close();
  }
}

async function openAll(folder: string): Promise<Opened> {
  const ort = await loadOrt();
  const options = { ...SESSION_OPTIONS, executionProviders: ["cpu"] };
  const { encoder, erb, df } = DENOISE_FILES;
  const opening = [encoder, erb, df].map((name) =>
    ort.InferenceSession.create(join(folder, name), options),
  );
  try {
    const opened = await Promise.all(opening);
    const [first, second, third] = opened as [InferenceSession, InferenceSession, InferenceSession];
    return { ort, encoder: first, erb: second, df: third };
  } catch (error) {
    for (const one of opening) one.then((session) => session.release()).catch(() => {});
    throw error;
  }
}
