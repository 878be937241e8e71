/*
 * Runs the drawing of one export across several windows and keeps each run's state. `start` checks
 * the ranges, gives each window a token and its first range, and opens the windows one by one. A
 * window then calls take, open and finish, and in a pooled run claims further ranges until none is
 * left; `done` waits for the last. A run goes from starting to running to done, or to over through
 * #fail or #stopped, and both of these end it in #end.
 */
import { messageOf } from "../../platform/because.ts";
import type { Logger } from "../../platform/log.ts";
import { stopped } from "./export-faults.ts";
import { newExportId } from "./export-jobs.ts";
import type { PartWindow, PartWindowRequest } from "./export-windows.ts";
import type { NativeExports } from "./native-exports.ts";
import {
  framesIn,
  hasEnded,
  isPooled,
  lengthOf,
  type PartsRequest,
  type PartsRun,
  type PartWorker,
  type Progress,
  windowCount,
} from "./parts-run.ts";

/**
 * Three minutes for all windows together to open their first range, counted from the call of
 * `start`.
 */
const START_MS = 180_000;
/** A window is closed when the answer to its last call has surely arrived. */
const REPLY_MS = 250;

type Size = { width: number; height: number; fps: number };

/**
 * Draws the picture of an export in several hidden windows, each a range of frames at a time. One
 * failure ends the whole run: before all windows have begun, the picture may still come another way.
 */
export class ExportParts {
  #exports: NativeExports;
  #openWindow: (request: PartWindowRequest) => Promise<PartWindow>;
  #log: Pick<Logger, "info">;
  #startMs: number;
  /**
   * By export id. A run that is done or has failed can stay here until `done` or #stopped removes
   * it.
   */
  #runs = new Map<string, PartsRun>();
  /**
   * By token, for windows that may still call. #retire and #end take them out.
   */
  #tokens = new Map<string, { run: PartsRun; worker: PartWorker }>();

  constructor(needs: {
    exports: NativeExports;
    openWindow: (request: PartWindowRequest) => Promise<PartWindow>;
    log: Pick<Logger, "info">;
    startMs?: number;
  }) {
    this.#exports = needs.exports;
    this.#openWindow = needs.openWindow;
    this.#log = needs.log;
    this.#startMs = needs.startMs ?? START_MS;
    // An export can end without this class having caused it, and its windows have to close then
    // too.
    this.#exports.onStopped((exportId) => this.#stopped(exportId));
  }

  /** Says whether every window has begun. */
  async start(
    owner: number,
    exportId: string,
    request: PartsRequest,
    progress: Progress,
  ): Promise<boolean> {
    if (this.#runs.has(exportId)) throw new Error("this export is drawn in parts already");
    const { parts } = request;
    if (parts.length === 0) throw new Error("an export in parts needs a part");
    // Whole frames from 0 up, with the end not before the start: 30 to 30 passes, 30 to 29 and 1.5
    // to 4 don't.
    const isRange = ({ startFrame, endFrame }: (typeof parts)[number]) =>
      Number.isInteger(startFrame) &&
      Number.isInteger(endFrame) &&
      startFrame >= 0 &&
      startFrame <= endFrame;
    if (!parts.every(isRange)) throw new Error("invalid export part range");
    // Comes after the checks, so a bad request leaves the export as it was, and before the run is
    // stored, so a refusal here leaves no run behind.
    this.#exports.drawInParts(owner, exportId, parts.length);

    // The first ranges are dealt out here, one to each window, and `nextChunk` points at the first
    // one left. Five ranges and two windows: 0 and 1 are given, and claims go on from 2.
    const count = windowCount(request);
    const chunks = parts.map((range, index) => ({ index, range, drawn: 0, isFinished: false }));
    const run: PartsRun = {
      owner,
      exportId,
      request,
      chunks,
      nextChunk: count,
      workers: chunks.slice(0, count).map((chunk) => ({
        token: `p${newExportId()}`,
        hasTaken: false,
        openedOnce: false,
        chunk,
        isOpening: false,
        isFinishing: false,
        isRetired: false,
      })),
      state: "starting",
      isAwaited: false,
      starting: Promise.withResolvers(),
      encoding: Promise.withResolvers(),
      finishing: Promise.withResolvers(),
      progress,
    };
    // Both may be rejected while nobody waits for them, which Node would report as an unhandled
    // rejection. `starting` needs no such guard, as it is only ever resolved.
    for (const { promise } of [run.encoding, run.finishing]) promise.catch(() => {});
    run.deadline = setTimeout(
      () => this.#fail(run, "the export windows did not start in time"),
      this.#startMs,
    ).unref();
    this.#runs.set(exportId, run);
    // Tokens are known before the first window opens, since a window gets its token with the
    // request.
    for (const worker of run.workers) this.#tokens.set(worker.token, { run, worker });

    const pooled = isPooled(run) ? ` (${count} workers)` : "";
    this.#log.info(`drawing export ${exportId} in ${parts.length} parts${pooled}`);
    void this.#openWindows(run, request);
    return run.starting.promise;
  }

  async #openWindows(run: PartsRun, { projectId, locale }: PartsRequest) {
    for (const worker of run.workers) {
      // A run that failed while an earlier window was opening needs no more of them.
      if (run.state !== "starting") return;
      try {
        const window = await this.#openWindow({
          projectId,
          locale,
          token: worker.token,
          onEnd: (reason) => {
            // A retired window is closed on purpose. Any other end is a failure, unless the run
            // has ended already, which #fail checks.
            if (!worker.isRetired) this.#fail(run, `an export window closed: ${reason}`);
          },
        });
        worker.window = window;
        // The run ended while this window was opening. #end couldn't close it, as it had no window
        // to close yet.
        if (run.state !== "starting") window.close();
      } catch (error) {
        this.#fail(run, `an export window did not open: ${messageOf(error)}`);
      }
    }
  }

  /** Waits until every range is drawn. */
  async done(owner: number, exportId: string): Promise<void> {
    const run = this.#runs.get(exportId);
    // A missing run, another owner and a second wait get the same answer.
    if (run?.owner !== owner || run.isAwaited) throw new Error("unknown export");
    run.isAwaited = true;
    try {
      await run.finishing.promise;
    } finally {
      this.#runs.delete(exportId);
    }
  }

  /** Tells a window what to draw. */
  take(owner: number, token: string) {
    const { run, worker } = this.#atWork(owner, token);
    const { request } = run;
    if (worker.hasTaken || !request || !worker.chunk) {
      throw new Error("this part was taken already");
    }
    worker.hasTaken = true;
    // The last window to take its part lets the run drop the document and the cover. This call
    // still answers from its own reference.
    if (run.workers.every(({ hasTaken }) => hasTaken)) run.request = undefined;
    const { projectId, document, render, cover } = request;
    const { index, range } = worker.chunk;
    const encode = this.#exports.partEncoding(run.exportId);
    return {
      projectId,
      document,
      render,
      index,
      ...range,
      ...(cover && range.startFrame === 0 && { cover }),
      ...(encode && { encode }),
      ...(isPooled(run) && { pooled: true as const }),
    };
  }

  /** Hears whether a window can encode its picture itself, and answers whether all of them do. */
  async encoder(owner: number, token: string, canEncode: boolean): Promise<boolean> {
    const { run, worker } = this.#atWork(owner, token);
    if (worker.canEncode !== undefined) throw new Error("this part has answered already");
    worker.canEncode = canEncode;
    if (run.workers.every((one) => one.canEncode !== undefined)) {
      const unable = run.workers.filter((one) => !one.canEncode).length;
      const how = unable
        ? `parts send frames (${unable} of ${run.workers.length} cannot encode)`
        : "every part encodes its own picture";
      this.#log.info(`export ${run.exportId}: ${how}`);
      run.encoding.resolve(unable === 0);
    }
    return run.encoding.promise;
  }

  /** Begins a window's range. */
  async open(owner: number, token: string, size: Size): Promise<string> {
    const { run, worker } = this.#atWork(owner, token);
    if (!worker.chunk) throw new Error("no part to open");
    if (worker.partId || worker.isOpening) throw new Error("this part was opened already");
    // `partId` is set only after the wait below, so this flag keeps out a second call in between.
    worker.isOpening = true;
    let partId: string;
    try {
      const { index, range } = worker.chunk;
      const part = { ...size, frames: lengthOf(range) };
      partId = await this.#exports.openPart(owner, run.exportId, index, part);
      // The run may have ended during the wait. This part isn't noted on the worker yet, so it has
      // to be aborted here. The error then passes through #fail, which ignores an ended run.
      if (hasEnded(run)) {
        void this.#exports.abort(owner, partId);
        throw stopped();
      }
      worker.partId = partId;
      worker.openedOnce = true;
    } catch (error) {
      this.#fail(run, messageOf(error));
      throw error;
    } finally {
      worker.isOpening = false;
    }
    // Asks for `openedOnce` and not `partId`, because a quick window may have finished its first
    // range, and lost its `partId`, before a slow one opens.
    if (run.state === "starting" && run.workers.every(({ openedOnce }) => openedOnce)) {
      run.state = "running";
      clearTimeout(run.deadline);
      run.starting.resolve(true);
    }
    return partId;
  }

  /** Notes how many frames of its range a window has drawn. */
  progress(owner: number, token: string, drawn: number) {
    const { run, worker } = this.#atWork(owner, token);
    if (!worker.chunk) return;
    const { range } = worker.chunk;
    // Kept within the range, and NaN counts as 0: for 120 frames, 130 becomes 120 and -5 becomes
    // 0.
    worker.chunk.drawn = Math.min(Math.max(0, drawn || 0), lengthOf(range));
    tellProgress(run);
  }

  /** Completes a window's range. `more` says that it may claim another. */
  async finish(owner: number, token: string, stream?: string) {
    const { run, worker } = this.#atWork(owner, token);
    const { chunk, partId } = worker;
    if (!chunk || !partId) throw new Error("this part has not begun");
    if (worker.isFinishing) throw new Error("this part was finished already");
    worker.isFinishing = true;
    const part = await this.#exports
      .finishPart(owner, partId, stream)
      .catch((error) => {
        this.#fail(run, messageOf(error));
        throw error;
      })
      .finally(() => {
        worker.isFinishing = false;
      });
    // Another window may have failed the run while this part was being finished.
    if (hasEnded(run)) throw stopped();
    chunk.isFinished = true;
    chunk.drawn = lengthOf(chunk.range);
    // With range and part cleared, `claim` accepts this window again.
    worker.chunk = undefined;
    worker.partId = undefined;
    tellProgress(run);

    if (run.chunks.every(({ isFinished }) => isFinished)) {
      run.state = "done";
      this.#log.info(`export ${run.exportId}: all ${run.chunks.length} parts drawn`);
      // Also retires pooled windows that wait without a range.
      for (const one of run.workers) this.#retire(one);
      run.finishing.resolve();
    } else if (!isPooled(run)) {
      this.#retire(worker);
    }
    // Only an outlook, not a reservation: another window may claim the last range first, and then
    // `claim` gives null.
    return { ...part, more: run.nextChunk < run.chunks.length };
  }

  /** Gives a window that has finished its range the next one, if there is any. */
  claim(owner: number, token: string) {
    // Looks up the token without refusing an ended run, as the two ends differ here: a failed run
    // throws, while a run with all ranges drawn gives null.
    const { run, worker } = this.#known(owner, token);
    if (run.state === "over") throw stopped();
    if (run.state === "done" || worker.isRetired) return null;
    if (worker.chunk || worker.partId || worker.isOpening || worker.isFinishing) {
      throw new Error("this part has not finished");
    }
    const next = run.chunks[run.nextChunk];
    if (!next) {
      this.#retire(worker);
      return null;
    }
    // Nothing is awaited between reading the range and moving on, so two windows can't get the
    // same one.
    run.nextChunk++;
    worker.chunk = next;
    return { index: next.index, ...next.range };
  }

  /** A window can't go on. */
  failPart(owner: number, token: string, message: string) {
    const { run, worker } = this.#atWork(owner, token);
    // Failing the run ends the part, and then nobody could note anything about it.
    if (worker.partId) this.#exports.notePartFailure(worker.partId, message);
    this.#fail(run, message || "a part of the export failed");
  }

  #known(owner: number, token: string) {
    // The owner must be that of the window the token was made for. Until the opened window is
    // noted on its worker, no owner matches.
    const known = this.#tokens.get(token);
    if (known?.worker.window?.ownerId !== owner) throw new Error("unknown export part");
    return known;
  }

  #atWork(owner: number, token: string) {
    const known = this.#known(owner, token);
    if (hasEnded(known.run)) throw stopped();
    return known;
  }

  /**
   * Counts as retired at once, so its closing is no failure. The token stays as long as the
   * window, so a late `claim` still gets null.
   */
  #retire(worker: PartWorker) {
    worker.isRetired = true;
    setTimeout(() => {
      this.#tokens.delete(worker.token);
      worker.window?.close();
    }, REPLY_MS);
  }

  #fail(run: PartsRun, message: string) {
    // The first failure decides; those that follow from it, such as windows closing, change
    // nothing.
    if (hasEnded(run)) return;
    const { owner, exportId } = run;
    const hadBegun = run.state === "running";
    // Windows fail too when the export under them was given up.
    const fault = this.#exports.isOpen(exportId) ? new Error(message) : stopped();
    const when = hadBegun ? "" : " before it began";
    this.#log.info(`export ${exportId} in parts failed${when}: ${fault.message}`);
    this.#end(run, fault);
    // Once all windows have begun, the whole export is aborted. Before that only the parts are
    // dropped and the run is forgotten, which leaves the export open for its picture.
    if (hadBegun) {
      void this.#exports.abort(owner, exportId);
    } else {
      this.#exports.dropParts(owner, exportId);
      this.#runs.delete(exportId);
    }
  }

  #stopped(exportId: string) {
    const run = this.#runs.get(exportId);
    if (!run) return;
    if (!hasEnded(run)) this.#end(run, stopped());
    // A run that `done` waits for is removed there, once the wait has settled.
    if (!run.isAwaited) this.#runs.delete(exportId);
  }

  #end(run: PartsRun, fault: Error) {
    // Set before the windows close, so that a window reporting its end finds the run over.
    run.state = "over";
    run.request = undefined;
    clearTimeout(run.deadline);
    for (const { token, window } of run.workers) {
      this.#tokens.delete(token);
      window?.close();
    }
    run.encoding.reject(fault);
    run.finishing.reject(fault);
    // `start` answers false here instead of failing. After it has answered true, this has no
    // effect.
    run.starting.resolve(false);
  }
}

/**
 * Adds up all ranges, also those not begun: 30 of 30 and 5 of 30 frames are told as 35 of 60.
 */
function tellProgress({ chunks, progress }: PartsRun) {
  const drawn = chunks.reduce((sum, chunk) => sum + chunk.drawn, 0);
  progress(drawn, framesIn(chunks.map(({ range }) => range)));
}
