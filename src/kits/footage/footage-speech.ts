/*
 * Turns the speech in a film or recording into timed text by running ffmpeg, a voice finder and a
 * recogniser one after another in a scratch folder. A request enters at `read`, which looks for a
 * stored reading, waits its turn in one queue and looks again before `recognize` does the work and
 * stores the result as JSON. Stored times are on the source file's clock, so a reading of the
 * whole file can be cut down to a stretch later. The programs find each other's output by fixed
 * file names in the scratch folder.
 */
import { copyFile, mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { availableParallelism } from "node:os";
import { join } from "node:path";
import { isRecord } from "../../core/payloads/fields.ts";
import { monoInPlace } from "../../models/runtime/sound/mono-sound.ts";
import { SharedRuns } from "../../models/shared-runs.ts";
import { parse, readText } from "../../platform/files/read-files.ts";
import type { ScratchFolder } from "../../platform/files/scratch-folder.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import type { Logger } from "../../platform/log.ts";
import { queueByKey } from "../../platform/queue.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";
import { run } from "../../storage/media/run-program.ts";
import {
  isWhole,
  onSourceClock,
  parseWhisperJson,
  SPEECH_REV,
  type SpeechReading,
  type SpeechSource,
  speechKey,
} from "./speech-reading.ts";
import {
  ANY_VOICE,
  CLEAR_VOICE,
  parseVoiceSpans,
  type Span,
  silenceOutside,
  speechStretches,
} from "./speech-stretches.ts";

const MAX_THREADS = 8;
/** Longer than any recording. */
const ENDLESS_SEC = 10_000_000;
/** A sound file that has no more than its head. */
const EMPTY_BYTES = 100;
/**
 * Written by the second ffmpeg run and named again in `recognizeArgs`, so both sides must use this
 * constant.
 */
const SPOKEN = "speech.wav";
const WRITTEN = ["-c:a", "pcm_s16le"];

/**
 * The programs, models and ffmpeg path are functions that are called anew at each use, so a model
 * that arrives later is noticed without building a new `FootageSpeech`.
 */
type Needs = {
  ffmpeg(): string;
  /** Null unless both came with the application. */
  programs(): { recognize: string; voices: string } | null;
  /** Null until they are on this computer. */
  models(): { model: string; vad: string } | null;
  /** Where readings are kept. */
  dir: string;
  scratch(): Promise<ScratchFolder>;
  log?: Pick<Logger, "info">;
  threads?: number;
};

const faultOf = (code: number | null, said: string) =>
  `listening to the file failed (${code}): ${said}`;
const cancelled = () => new Error("cancelled: the call was stopped");

/** Says what is spoken in films and recordings. Each is recognised once, and one at a time. */
export class FootageSpeech {
  #needs: Needs;
  /**
   * `read` passes the same key each time, which makes this one queue for all files.
   */
  #inTurn = queueByKey();
  /** Who stops it doesn't stop it for others. */
  #readings = new SharedRuns();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /**
   * `read` does not look at this. Without programs or models it still serves stored readings, and
   * `#hear` throws for the rest.
   */
  get available(): boolean {
    return this.#needs.programs() !== null && this.#needs.models() !== null;
  }

  async read(source: SpeechSource, signal: AbortSignal): Promise<SpeechReading> {
    const kept = await this.kept(source);
    if (kept) return kept;
    const { sig, from, to } = source;
    // `stop` comes from the shared run and is not the caller's own `signal`, because several
    // callers may be waiting for the same result.
    const turn = (stop: AbortSignal) =>
      this.#inTurn("", async () => {
        // The run may have been stopped while it stood in the queue, and then no program should
        // start.
        stop.throwIfAborted();
        // A reading may have been stored during the wait. If 60 to 90 s queued behind the whole
        // file, it is now cut from that reading and nothing is recognised.
        return (await this.kept(source)) ?? this.recognize(source, stop);
      });
    // The path is left out of the key, so two copies with the same signature and range share one
    // run. A caller who stopped gets the "cancelled" error, whatever the run itself failed with.
    return this.#readings.run([sig, from, to].join(), turn, signal).catch((error) => {
      throw signal.aborted ? cancelled() : error;
    });
  }

  /** An earlier reading that serves. One of the whole file serves every stretch. */
  async kept(source: SpeechSource): Promise<SpeechReading | null> {
    // The whole reading begins at the file's start, hence offset 0; segments are clipped to the
    // stretch, so one from 58 to 63 s becomes 60 to 63 when 60 to 90 is asked for.
    const whole = await this.load(speechKey(source.sig));
    if (whole) return onSourceClock(whole, 0, source.from, source.to);
    return isWhole(source) ? null : this.load(speechKey(source.sig, source));
  }

  async load(key: string): Promise<SpeechReading | null> {
    // A file that can't be read counts as no reading, as does one with another revision or shape.
    // The stretch is then recognised again and the file replaced.
    const stored = parse(await readText(this.#fileOf(key)).catch(() => null));
    if (!isRecord(stored) || stored.rev !== SPEECH_REV || !isRecord(stored.reading)) return null;
    return stored.reading as SpeechReading;
  }

  async recognize(source: SpeechSource, signal: AbortSignal): Promise<SpeechReading> {
    const { from, to, sig } = source;
    const begunAt = performance.now();
    // Nothing is stored if this throws, so a failed or stopped run leaves no reading behind.
    const heard = await readUnchanged([source], () => this.#hear(source, signal));
    const isAll = isWhole(source);
    // `#hear` counts from the start of the stretch. With `from` 60, words heard at 2.5 to 4 s are
    // stored as 62.5 to 64.
    const reading = isAll ? heard : onSourceClock(heard, from, from, to);
    await mkdir(this.#needs.dir, { recursive: true });
    const stored = JSON.stringify({ rev: SPEECH_REV, sig, reading });
    // A whole reading gets the key without a range, which is the one `kept` tries first for every
    // stretch.
    await writeAtomic(this.#fileOf(speechKey(sig, isAll ? undefined : source)), stored);

    const { language, segments } = reading;
    const took = `heard in ${Math.round(performance.now() - begunAt)} ms`;
    const found = [`${segments.length} segment(s)`, language].filter(Boolean).join(", ");
    this.#needs.log?.info(`[speech] ${(to - from).toFixed(1)} s ${took}: ${found}`);
    // The whole reading is clipped after it is stored, so what is kept is not narrowed by this
    // caller's range.
    return isAll ? onSourceClock(reading, 0, from, to) : reading;
  }

  #fileOf(key: string): string {
    return join(this.#needs.dir, `${key}.json`);
  }

  /** What is spoken in a stretch, whose time begins with it. */
  async #hear(source: SpeechSource, signal: AbortSignal): Promise<SpeechReading> {
    const programs = this.#needs.programs();
    const models = this.#needs.models();
    if (!programs || !models) {
      throw new Error("speech recognition is not on this computer yet");
    }
    // The folder is disposed of on every way out, also when a program fails.
    await using scratch = await this.#needs.scratch();
    const cwd = scratch.path;
    // Programs run inside the scratch folder, which is why their arguments can use bare file
    // names.
    const listen = (program: string, args: string[]) =>
      run(program, args, { capture: "stdout", signal, cwd, faultOf });
    const sound = ["-hide_banner", "-loglevel", "error", "-nostdin", "-y"];

    const ffmpeg = this.#needs.ffmpeg();
    const extract = await extractArgs(ffmpeg, source, signal);
    await listen(ffmpeg, [...sound, ...extract, "audio.wav"]);
    const { size } = await stat(join(cwd, "audio.wav"));
    // An empty reading is a result like any other: `recognize` stores it, and a soundless stretch
    // is not listened to again.
    if (size <= EMPTY_BYTES) return { language: null, segments: [] };
    // Some systems' programs don't find files by names in all letters.
    await copyFile(models.vad, join(cwd, "vad.bin"));
    const voices = async (threshold: number) =>
      parseVoiceSpans(await listen(programs.voices, voiceArgs(threshold, this.#threads)));
    const clear = await voices(CLEAR_VOICE);
    // Without one clear voice the second pass is skipped, as there is nothing for it to extend.
    const any: Span[] = clear.length > 0 ? await voices(ANY_VOICE) : [];
    const stretches = speechStretches(any, clear);
    if (stretches.length === 0) return { language: null, segments: [] };

    // Times in `out.json` are taken as they come, so this filter has to leave the length and
    // timing of the sound unchanged.
    const { filter, orders } = silenceOutside(stretches, "voices.txt");
    await writeFile(join(cwd, "voices.txt"), orders);
    const spoken = ["-i", "audio.wav", "-af", filter, ...WRITTEN, SPOKEN];
    await listen(ffmpeg, [...sound, ...spoken]);
    const args = recognizeArgs(models.model, this.#threads);
    // One argument per line, as the recogniser is handed just this file's name.
    await writeFile(join(cwd, "args.txt"), `${args.join("\n")}\n`);
    await listen(programs.recognize, ["@args.txt"]);
    return parseWhisperJson(await readFile(join(cwd, "out.json"), "utf8"));
  }

  /**
   * Leaves one core free: 12 cores give 8 threads, 4 give 3 and 1 gives 1. A given `threads` is
   * taken as it is, without the limit.
   */
  get #threads(): number {
    const free = Math.min(MAX_THREADS, Math.max(1, availableParallelism() - 1));
    return this.#needs.threads ?? free;
  }
}

async function extractArgs(
  ffmpeg: string,
  source: SpeechSource,
  signal: AbortSignal,
): Promise<string[]> {
  const { path, from, to } = source;
  // A whole file is read to its real end, since its duration may be unknown (0). A stretch from 60
  // to 90 becomes begin 60, length 30.
  const [begin, length] = isWhole(source) ? [0, ENDLESS_SEC] : [from, to - from];
  const { input, mono, written } = await monoInPlace(ffmpeg, path, begin, length, signal);
  return [...input, ...mono, "-ar", "16000", ...written, ...WRITTEN];
}

export function voiceArgs(threshold: number, threads: number): string[] {
  const model = ["-vm", "vad.bin", "-vt", String(threshold)];
  return [...model, "-t", String(threads), "-np", "-f", "audio.wav"];
}

/**
 * `out` has no extension because `-oj` adds `.json` to it; `#hear` reads `out.json`.
 */
export function recognizeArgs(model: string, threads: number): string[] {
  const voices = ["--vad", "-vm", "vad.bin", "-vt", String(ANY_VOICE)];
  const work = ["-l", "auto", "-t", String(threads), "-np"];
  return ["-m", model, ...voices, ...work, "-oj", "-of", "out", "-f", SPOKEN];
}
