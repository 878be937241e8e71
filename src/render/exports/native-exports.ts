import { lstat, mkdtemp, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import type { ExportEncoding } from "../../core/answers/exports.ts";
import { FfmpegRun } from "../../platform/ffmpeg-run.ts";
import { beingWritten } from "../../platform/files/being-written.ts";
import { move } from "../../platform/files/move.ts";
import { makeUnderFreeName, moveToNew } from "../../platform/files/new-files.ts";
import { flush } from "../../platform/files/write-file.ts";
import { queueByKey } from "../../platform/queue.ts";
import { contentSigForFile } from "../../storage/media/content-signature.ts";
import { encodeArgs } from "./encode-args.ts";
import { EncodedPicture } from "./encoded-picture.ts";
import { stillMixing, stopped } from "./export-faults.ts";
import {
  type ExportSpec,
  type Film,
  type FilmPart,
  type Finished,
  isPart,
  newExportId,
  type Picture,
  partialPath,
} from "./export-jobs.ts";
import { ExportReport, type ExportTelemetry } from "./export-report.ts";
import { ExportSound, type MixRoutine } from "./export-sound.ts";
import {
  isAudioFormat,
  isStreamFormat,
  NATIVE_EXPORT_EXTENSION,
  type PictureFormat,
  pageEncoderBitrate,
} from "./formats.ts";
import { joinPicture } from "./join-picture.ts";
import { forgetExport, noteExport, SCRATCH_PREFIX } from "./left-exports.ts";
import { WorkerHints } from "./worker-hints.ts";

type StopListener = (exportId: string, owner: number) => void;

/** By then antivirus and cloud programs have looked at a long film that is new. The work of hours waits for them. */
const FREE_AGAIN_MS = 60_000;

type PictureAs<Kind extends Picture["kind"]> = Extract<Picture, { kind: Kind }>;

/** Why a picture that comes in one way can't come in another. */
const COMES: Record<Picture["kind"], string> = {
  frames: "this part is sent as frames",
  encoded: "this part is sent encoded",
  parts: "this export's picture is drawn in parts",
};

/**
 * Makes films and sound files of what pages send. Each appears at its place only when it is
 * complete. A picture comes as frames, encoded by its page, or in parts that several windows draw.
 */
export class NativeExports {
  #ffmpegPath: () => string;
  #telemetry: ExportTelemetry;
  #jobs = new Map<string, Film | FilmPart>();
  /** Those that are being given up: they have left the table, but not yet the disk. */
  #stopping = new Set<Promise<void>>();
  #hints: WorkerHints;
  #stopListeners = new Set<StopListener>();
  /** Films of one name take their places one after the other. */
  #inTurn = queueByKey();

  constructor(needs: { ffmpegPath: () => string; telemetry: ExportTelemetry; now?: () => number }) {
    this.#ffmpegPath = needs.ffmpegPath;
    this.#telemetry = needs.telemetry;
    this.#hints = new WorkerHints(needs.now ?? Date.now);
  }

  async open(owner: number, { target, ...spec }: ExportSpec & { target: string }): Promise<string> {
    const id = newExportId();
    const partial = partialPath(target, id);
    const replaces = await versionOf(target);
    const scratch = await mkdtemp(join(tmpdir(), SCRATCH_PREFIX));
    await noteExport(scratch, partial).catch(() => {}); // a full disk stops the export soon enough
    try {
      await writeFile(partial, ""); // or the creator would hear only in the end that it can't be there
    } catch (error) {
      await rm(scratch, { recursive: true, force: true });
      await forgetExport(scratch).catch(() => {});
      throw error;
    }
    beingWritten.add(partial);
    this.#jobs.set(id, {
      ...spec,
      id,
      owner,
      target,
      replaces,
      sources: new Set(),
      partial,
      scratch,
      sound: new ExportSound(scratch),
      report: new ExportReport(this.#telemetry, spec, this.#hints.take(owner)),
      endingParts: new Set(),
      isComplete: false,
    });
    return id;
  }

  /** Notes how many windows are planned for the export that a page opens next. */
  noteWorkerHint(owner: number, hint: { workers: number; durationSec?: number }) {
    this.#hints.note(owner, hint);
  }

  noteExportDetails(id: string, details: { workers?: number; durationSec?: number }) {
    this.#film(id)?.report.correct(details);
  }

  /** Says by their content signatures what an export may be made of: it takes the place of none. */
  noteSources(id: string, sigs: string[]) {
    for (const sig of sigs) this.#film(id)?.sources.add(sig);
  }

  isOpen(id: string): boolean {
    return this.#film(id) !== undefined;
  }

  /** For a page that may encode the whole picture. */
  singleEncoding(id: string): ExportEncoding | undefined {
    const film = this.#film(id);
    return film && encodingOf(film);
  }

  /** For the pages that draw the parts of a picture. */
  partEncoding(id: string): ExportEncoding | undefined {
    return this.#film(id)?.picture?.kind === "parts" ? this.singleEncoding(id) : undefined;
  }

  /** Takes samples of the sound, in their order. */
  async audio(
    owner: number,
    id: string,
    samples: Uint8Array,
    sampleRate: number,
    channels: number,
  ) {
    const film = this.#jobOf(owner, id);
    if (isPart(film)) throw new Error("a part of an export takes no sound");
    if (film.picture && film.picture.kind !== "parts") {
      throw new Error("the sound must come before the picture");
    }
    if (film.sound.isMixing) throw stillMixing();
    if (film.sound.isMixed) throw new Error("the app has mixed this export's sound already");
    film.sound.take(sampleRate, channels);
    await this.#noting(film, film.sound.append(samples));
  }

  /** Lets a routine of the application's own write the sound, and says whether it did. */
  async mixedSound(
    owner: number,
    id: string,
    sampleRate: number,
    channels: number,
    mix: MixRoutine,
  ): Promise<boolean> {
    const film = this.#jobOf(owner, id);
    if (isPart(film)) throw new Error("a part of an export takes no sound");
    if (film.picture?.kind === "frames" || film.sound.file || film.sound.isMixing) {
      throw new Error("the sound must come before the picture, once");
    }
    const isMixed = await film.sound.mix(sampleRate, channels, mix);
    if (isMixed && film.picture) this.#encodeSound(film);
    return isMixed;
  }

  /** Takes the next frame. The page waits for it, so that no second one lies in memory. */
  async frame(owner: number, id: string, rgba: Uint8Array): Promise<void> {
    const job = this.#jobOf(owner, id);
    const { width, height } = job;
    if (isAudioFormat(job.format)) throw new Error("a sound-only export takes no picture");
    const begun = comingAs(job, "frames");
    if (rgba.byteLength !== width * height * 4) {
      throw new Error(`a frame must be ${width}x${height} RGBA`);
    }
    if (!isPart(job) && job.sound.isMixing) throw stillMixing();
    if (job.finishing) throw new Error("this part is finished");
    if (isPart(job)) job.frames.sent++;
    const picture = begun ?? this.#beginFrames(job);
    picture.last = picture.encoder.then((encoder) => encoder.feed(rgba));
    await this.#noting(job, picture.last);
  }

  /** Takes a piece of a video file that the page encodes itself. */
  async write(owner: number, id: string, position: number, data: Uint8Array): Promise<void> {
    const job = this.#jobOf(owner, id);
    if (!isStreamFormat(job.format)) {
      throw new Error("only an H.264 or HEVC export takes an encoded picture");
    }
    const { file } = comingAs(job, "encoded") ?? this.#beginEncoded(job);
    await this.#noting(job, file.write(position, data));
  }

  #beginEncoded(job: Film | FilmPart): PictureAs<"encoded"> {
    const path = isPart(job) ? job.partial : partPath(job, 0);
    const free = isPart(job) ? Promise.resolve() : noPartsEnding(job);
    const picture = { kind: "encoded", file: new EncodedPicture(path, free) } as const;
    job.picture = picture;
    if (!isPart(job)) this.#encodeSound(job);
    return picture;
  }

  /** The picture will come in so many parts. */
  drawInParts(owner: number, id: string, count: number) {
    const film = this.#jobOf(owner, id);
    if (isPart(film) || isAudioFormat(film.format)) {
      throw new Error("only a picture export is drawn in parts");
    }
    if (film.picture) throw new Error("the picture of this export has begun already");
    film.picture = { kind: "parts", parts: Array.from({ length: count }, () => undefined) };
    this.#encodeSound(film);
  }

  /** Begins a part, for the page that draws it. `frames` says how many it will have, if known. */
  async openPart(
    owner: number,
    exportId: string,
    index: number,
    size: { width: number; height: number; fps: number; frames?: number },
  ): Promise<string> {
    const { width, height, fps, frames: planned = 0 } = size;
    const known = this.#film(exportId);
    if (known) await noPartsEnding(known);
    const film = this.#film(exportId);
    if (film?.picture?.kind !== "parts" || !(index in film.picture.parts)) {
      throw new Error("unknown export");
    }
    if (film.picture.parts[index] || this.#partsOf(film).some((part) => part.index === index)) {
      throw new Error("this part is drawn already");
    }
    if (width !== film.width || height !== film.height || fps !== film.fps) {
      throw new Error(`a part must be ${film.width}x${film.height} at ${film.fps} fps`);
    }
    const { format, prores, bitrate, scratch } = film;
    const id = newExportId();
    const partial = partPath(film, index);
    const spec = { format, width, height, fps, prores, bitrate };
    const frames = { planned, sent: 0 };
    this.#jobs.set(id, { ...spec, id, owner, partial, scratch, film, index, frames });
    return id;
  }

  async finishPart(owner: number, id: string, stream?: string): Promise<Finished> {
    const part = this.#jobOf(owner, id);
    if (!isPart(part)) throw new Error("unknown export");
    part.finishing ??= this.#finishPart(part, stream);
    return part.finishing;
  }

  async #finishPart(part: FilmPart, stream = ""): Promise<Finished> {
    const { film, index, partial: path, fps, frames } = part;
    try {
      const isEncoded = part.picture?.kind === "encoded";
      await finishPicture(part);
      const { size } = await stat(path);
      if (part.stopping || film.stopping || film.picture?.kind !== "parts") throw stopped();
      // More than planned must not lie over the next part's.
      const durationSec = Math.max(frames.planned, frames.sent) / fps;
      film.picture.parts[index] = { path, durationSec, ...(isEncoded && { stream }) };
      this.#jobs.delete(part.id);
      return { path, size };
    } catch (error) {
      const fault = part.stopping ? stopped() : error;
      film.report.recordFailure(fault);
      await this.#stop(part);
      throw fault;
    }
  }

  /** Gives up the parts, so that the picture may come in another way. */
  dropParts(owner: number, id: string) {
    const film = this.#film(id);
    if (film?.owner !== owner || film.picture?.kind !== "parts") return;
    film.picture = undefined;
    for (const part of this.#partsOf(film)) void this.#stop(part);
  }

  notePartFailure(partId: string, message: string) {
    const part = this.#jobs.get(partId);
    if (part && isPart(part)) {
      part.film.report.recordFailure(new Error(message || "a part of the export failed"));
    }
  }

  /** Tells of every export that is given up. Gives what ends the listening. */
  onStopped(listener: StopListener): () => void {
    this.#stopListeners.add(listener);
    return () => this.#stopListeners.delete(listener);
  }

  /** Completes an export and puts it at its place. If that fails, the export is over too. */
  async finish(owner: number, id: string): Promise<Finished> {
    const job = this.#jobOf(owner, id);
    if (isPart(job)) return this.finishPart(owner, id);
    job.finishing ??= this.#finish(job);
    return job.finishing;
  }

  async #finish(film: Film): Promise<Finished> {
    try {
      await this.#complete(film);
      await flush(film.partial); // creators pull a stick out when they hear of their film
      if (film.stopping) throw stopped();
      const path = await this.#inTurn(film.target, () => putInPlace(film));
      await flush(dirname(path), "r").catch(() => {}); // not every system can
      const { size } = await stat(path);
      film.isComplete = true;
      film.report.completed();
      return { path, size };
    } catch (error) {
      const fault = film.stopping ? stopped() : error;
      film.report.failed(fault);
      throw fault;
    } finally {
      await this.#stop(film);
    }
  }

  /** Brings the partial file to its end. */
  async #complete(film: Film) {
    if (isAudioFormat(film.format)) {
      if (film.sound.isMixing) throw stillMixing();
      if (!(await film.sound.hasSamples())) throw new Error("there is no sound to export");
      this.#beginFrames(film);
    }
    const { picture } = film;
    const ffmpeg = this.#ffmpegPath();
    if (picture?.kind === "parts") return joinPicture(film, picture.parts, ffmpeg);
    await finishPicture(film);
    if (picture?.kind === "encoded") await joinPicture(film, [{ path: picture.file.path }], ffmpeg);
  }

  /** Stops an export or a part and removes what it has written. */
  async abort(owner: number, id: string): Promise<void> {
    const job = this.#jobs.get(id);
    if (job?.owner !== owner) return;
    if (!isPart(job)) job.report.stopped();
    await this.#stop(job);
  }

  async abortAll(): Promise<void> {
    await Promise.all([...this.#jobs.values()].map(({ owner, id }) => this.abort(owner, id)));
    await Promise.all(this.#stopping);
  }

  /** The page has gone, or has left its document. */
  abortAllFor(owner: number) {
    this.#hints.forget(owner);
    for (const job of this.#jobs.values()) if (job.owner === owner) void this.abort(owner, job.id);
  }

  #stop(job: Film | FilmPart): Promise<void> {
    if (job.stopping) return job.stopping;
    this.#jobs.delete(job.id);
    const parts = isPart(job) ? [] : this.#partsOf(job);
    const stopping = this.#end(job, parts);
    job.stopping = stopping;
    const waiting = isPart(job) ? [this.#stopping, job.film.endingParts] : [this.#stopping];
    for (const all of waiting) {
      all.add(stopping);
      stopping.finally(() => all.delete(stopping));
    }
    return stopping;
  }

  async #end(job: Film | FilmPart, parts: FilmPart[]) {
    const { picture } = job;
    if (!isPart(job)) {
      await job.sound.stop();
      await job.joining?.kill();
    }
    if (picture?.kind === "frames") {
      await picture.encoder.then(
        (encoder) => encoder.kill(),
        () => {},
      );
    }
    if (picture?.kind === "encoded") await picture.file.close().catch(() => {});
    await Promise.all(parts.map((part) => this.#stop(part)));
    const isRemoved = await rm(job.partial, { force: true }).then(
      () => true,
      () => false,
    );
    beingWritten.delete(job.partial);
    if (isPart(job)) return;
    if (!job.isComplete) for (const listener of this.#stopListeners) listener(job.id, job.owner);
    // What was told to stop may write its last file meanwhile.
    const thoroughly = { recursive: true, force: true, maxRetries: 5 };
    await rm(job.scratch, thoroughly).catch(() => {});
    // A disk that was pulled out or failed may be back at the next start, with what was written.
    const isOver = isRemoved && (await isThere(dirname(job.partial)));
    if (isOver) await forgetExport(job.scratch).catch(() => {});
  }

  #beginFrames(job: Film | FilmPart): PictureAs<"frames"> {
    const picture: PictureAs<"frames"> = { kind: "frames", encoder: this.#startEncoder(job) };
    job.picture = picture;
    picture.encoder.catch(() => {
      if (job.picture === picture) job.picture = undefined; // the next frame tries again
    });
    return picture;
  }

  /** Starts the encoder, once all of the sound is there that it reads. */
  async #startEncoder(job: Film | FilmPart): Promise<FfmpegRun> {
    if (!isPart(job)) await job.sound.close();
    if (job.stopping) throw stopped();
    const audio = isPart(job) ? undefined : job.sound.file;
    const { platform } = process;
    const args = encodeArgs({ ...job, audio, out: job.partial, platform });
    const encoder = new FfmpegRun(this.#ffmpegPath(), args, { takesInput: true });
    await encoder.started;
    return encoder;
  }

  #encodeSound(film: Film) {
    film.sound.encodeTrack(this.#ffmpegPath(), film.format as PictureFormat);
  }

  /** Waits for work whose failure counts as the export's own. */
  async #noting(job: Film | FilmPart, work: Promise<unknown>) {
    try {
      await work;
    } catch (error) {
      const { report, stopping } = isPart(job) ? job.film : job;
      if (job.stopping || stopping) throw stopped();
      report.recordFailure(error);
      throw error;
    }
  }

  #jobOf(owner: number, id: string): Film | FilmPart {
    const job = this.#jobs.get(id);
    if (job?.owner !== owner) throw new Error("unknown export");
    return job;
  }

  #film(id: string): Film | undefined {
    const job = this.#jobs.get(id);
    return job && !isPart(job) ? job : undefined;
  }

  #partsOf(film: Film): FilmPart[] {
    return [...this.#jobs.values()]
      .filter((job) => isPart(job))
      .filter((part) => part.film === film);
  }
}

/** The picture so far, if it has begun. It can't come in two ways. */
function comingAs<Kind extends Picture["kind"]>({ picture }: Film | FilmPart, kind: Kind) {
  if (picture && picture.kind !== kind) throw new Error(COMES[picture.kind]);
  return picture as PictureAs<Kind> | undefined;
}

function encodingOf({ format, width, height, fps, bitrate }: Film): ExportEncoding | undefined {
  if (!isStreamFormat(format)) return;
  const spec = { format, width, height, fps };
  return { ...spec, bitrate: pageEncoderBitrate({ ...spec, bitrate }) };
}

function partPath({ scratch, format }: Film, index: number): string {
  return join(scratch, `part-${index}.${NATIVE_EXPORT_EXTENSION[format]}`);
}

/**
 * Gives the film's path: the chosen one, unless the system keeps what is there, say in a player, or
 * something has come there that the creator was never asked about. Then the film lies beside that, and
 * also where it would take the place of footage that it shows: nobody else may have that.
 */
async function putInPlace({ partial, target, replaces, sources }: Film): Promise<string> {
  let fault: unknown;
  const isSource = sources.has(await contentSigForFile(target).catch(() => ""));
  if (!isSource && (await versionOf(target)) === replaces) {
    try {
      await move(partial, target);
      return target;
    } catch (error) {
      fault = error;
    }
  }
  const beside = makeUnderFreeName(dirname(target), basename(target), async (path) => {
    await moveToNew(partial, path, FREE_AGAIN_MS);
    return path;
  });
  return beside.catch((error) => {
    throw fault ?? error;
  });
}

/** Tells what lies at a path from what comes there later. Disks may number their files anew. */
const versionOf = (path: string) =>
  lstat(path).then(
    ({ size, mtimeMs }) => `${size} ${mtimeMs}`,
    () => null,
  );

const isThere = (path: string) =>
  lstat(path).then(
    () => true,
    () => false,
  );

/** A part that is given up may remove its file late, which another picture of that name must not meet. */
async function noPartsEnding(film: Film) {
  while (film.endingParts.size > 0) await Promise.all(film.endingParts);
}

/** Waits until all that was sent of a picture is in its file. */
async function finishPicture({ picture }: Film | FilmPart) {
  if (picture?.kind === "encoded") return picture.file.close();
  if (picture?.kind !== "frames") throw new Error("no picture was sent");
  await picture.last?.catch(() => {}); // its page hears of that
  await (await picture.encoder).finish();
}
