import { createWriteStream, type WriteStream } from "node:fs";
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { finished } from "node:stream/promises";
import { because } from "../../platform/because.ts";
import { FfmpegRun } from "../../platform/ffmpeg-run.ts";
import { type SoundFile, soundTrackArgs } from "./encode-args.ts";
import { stopped } from "./export-faults.ts";
import { ENCODED_SOUND_EXTENSION, type PictureFormat } from "./formats.ts";

/** Writes a mix of the film's sound to a file, and says whether it did. */
export type MixRoutine = (out: string, signal: AbortSignal) => Promise<boolean>;

/** The sound of one export: samples that its page sends, or a mix of the application's own. */
export class ExportSound {
  #folder: string;
  /** All of it, once there is any. */
  #file?: SoundFile;
  #writer?: WriteStream;
  #fault?: Error;
  #closed?: Promise<void>;
  #mixing?: AbortController;
  /** The sound track of a film, encoded while its picture is still drawn. */
  #track?: { path: string; run: FfmpegRun };
  #isStopped = false;

  constructor(folder: string) {
    this.#folder = folder;
  }

  get file(): SoundFile | undefined {
    return this.#file;
  }

  get isMixing(): boolean {
    return this.#mixing !== undefined;
  }

  get isMixed(): boolean {
    return this.#file !== undefined && !this.#writer;
  }

  /** Where the page's samples go, which must all be of one kind. */
  take(sampleRate: number, channels: number) {
    if (!this.#file) {
      const path = join(this.#folder, "sound.f32");
      this.#file = { path, sampleRate, channels };
      this.#writer = createWriteStream(path);
      this.#writer.on("error", (error) => {
        this.#fault ??= error;
      });
    }
    if (this.#file.sampleRate !== sampleRate || this.#file.channels !== channels) {
      throw new Error("the sound changed its format mid-way");
    }
  }

  async append(samples: Uint8Array): Promise<void> {
    const written = new Promise<void>((resolve, reject) => {
      if (this.#fault) reject(this.#fault);
      else this.#writer?.write(samples, (error) => (error ? reject(error) : resolve()));
    });
    await written.catch(notKept);
  }

  /** Settles when all samples are in the file. */
  async close(): Promise<void> {
    if (!this.#writer) return;
    this.#closed ??= this.#close(this.#writer);
    await this.#closed;
  }

  async #close(writer: WriteStream) {
    if (this.#fault) notKept(this.#fault);
    if (writer.destroyed) throw stopped();
    writer.end();
    await finished(writer).catch((error) => {
      if (this.#isStopped) throw stopped();
      notKept(error);
    });
  }

  /** A file without any would have nothing to play. */
  async hasSamples(): Promise<boolean> {
    await this.close();
    if (!this.#file) return false;
    return (await stat(this.#file.path)).size > 0;
  }

  /** Runs a mix, which then is the sound. Says whether it has become that. */
  async mix(sampleRate: number, channels: number, routine: MixRoutine): Promise<boolean> {
    const path = join(this.#folder, "mixed.f32");
    this.#mixing = new AbortController();
    try {
      if (!(await routine(path, this.#mixing.signal)) || this.#isStopped) return false;
    } finally {
      this.#mixing = undefined;
    }
    this.#file = { path, sampleRate, channels };
    return true;
  }

  /** Begins to encode a finished mix, so that the film's parts need not wait for it at the end. */
  encodeTrack(ffmpeg: string, format: PictureFormat) {
    if (this.#track || !this.#file || !this.isMixed) return;
    const path = join(this.#folder, `sound.${ENCODED_SOUND_EXTENSION[format]}`);
    const { platform } = process;
    const args = soundTrackArgs({ format, audio: this.#file, out: path, platform });
    this.#track = { path, run: new FfmpegRun(ffmpeg, args) };
  }

  /** What a join takes: the encoded track, else the samples themselves. */
  async forJoin(): Promise<{ sound: string } | { audio: SoundFile } | undefined> {
    const encoded = this.#track?.run.finish().then(
      () => true,
      () => false,
    );
    if (this.#track && (await encoded)) return { sound: this.#track.path };
    return this.#file && { audio: this.#file };
  }

  async stop(): Promise<void> {
    this.#isStopped = true;
    this.#mixing?.abort();
    this.#writer?.destroy();
    await this.#track?.run.kill();
  }
}

function notKept(error: unknown): never {
  throw because("the sound could not be kept", error);
}
