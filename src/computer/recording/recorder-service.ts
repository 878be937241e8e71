/*
 * Takes a recording from its start to its place in a project, with the helper filming and a job
 * standing for it meanwhile. `startRecording` makes it active, waits for the recorder to be free
 * and begins; an agent's stop, a cancelled job, the end of a chat, the recorder itself or a
 * shutdown all meet in `#finalizeActive`, which ends it once and gives everyone the same promise.
 * `#finish` then stops the recorder, lands the film and clears the scratch folder. Filming is one
 * at a time, but landing may overlap with the next recording.
 */
import { randomBytes } from "node:crypto";
import { mkdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { faultMessage } from "../../core/log.ts";
import type { LocalJobRunner } from "../../kits/media/local-job-runner.ts";
import { folderSegment } from "../../platform/files/file-names.ts";
import { namesIn } from "../../platform/files/read-files.ts";
import type { Logger } from "../../platform/log.ts";
import { probeWith } from "../../storage/media/media-facts.ts";
import { CodedError } from "../fault.ts";
import type { ComputerPermissionsManager } from "../permissions.ts";
import type { TakeoverMonitor } from "../takeover/takeover-monitor.ts";
import {
  type LandedRecording,
  type LandingNeeds,
  landRecording,
  type Recorded,
} from "./land-recording.ts";
import type { RecorderHelper, SemanticAction, StoppedResponse } from "./recorder-helper.ts";
import type { RecordingSources } from "./recording-sources.ts";

const KIND = "record_screen";
const KEPT_RECEIPTS = 24;
const VIDEO = "capture.mp4";
const UNNAMED = "screen-recording";

type Needs = LandingNeeds & {
  helper: RecorderHelper;
  sources: RecordingSources;
  permissions: ComputerPermissionsManager;
  takeover: TakeoverMonitor;
  jobs: LocalJobRunner;
  /** Where recordings lie until they are part of their project. */
  scratchDir: string;
  log: Pick<Logger, "warn">;
};

export type RecordingWishes = {
  sourceId: string;
  fps?: number;
  maxDurationSec?: number;
  cursor?: "hide" | "show";
  label?: string;
};

export type RecordingReceipt = LandedRecording & {
  recordingId: string;
  jobId: string;
  reason: string;
  frameCount: number;
};

/**
 * Goes through its promises in order: `started` when the recorder answers, `released` when it is
 * free again, `final` with the receipt. A start that fails rejects `started` and still resolves
 * `released`, or the next recording would wait for ever.
 */
type ActiveRecording = {
  recordingId: string;
  ctx: ToolContext;
  /** Settles when the recorder has begun, or has not. */
  started: PromiseWithResolvers<Started>;
  /** Settles when the recorder has let go of it. */
  released: PromiseWithResolvers<void>;
  /**
   * Turns true once the recorder has begun and isn't turned back. That the end is under way is
   * told by `finalizingPromise`.
   */
  isRunning: boolean;
  elapsedSec: number;
  finalizingPromise?: Promise<RecordingReceipt>;
  /** What its job waits for. */
  final: PromiseWithResolvers<RecordingReceipt>;
};
type Started = { recorded: Recorded; jobId: string; tempDir: string };

/** Films one window or display at a time. Whoever ends a recording, it lands in its project once. */
export class RecorderService {
  #needs: Needs;
  /**
   * Stays set while a recording lands, unless a next one takes its place. Whoever clears it
   * therefore first checks that it is still theirs.
   */
  #active: ActiveRecording | null = null;
  /** The one that the pill tells of: it may have begun before the chat's former one was given up. */
  #shown: ActiveRecording | null = null;
  /** Settles when the recorder has let go of all so far: it films one at a time. */
  #recorderFree: Promise<unknown> = Promise.resolve();
  /** One may still be on its way into its project when the next has begun. */
  #finishing = new Map<string, Promise<RecordingReceipt>>();
  #recentCompleted = new Map<string, RecordingReceipt>();
  /** Aborted when the application quits: then no editor answers any more. */
  #ending = new AbortController();
  #unlisten: (() => void)[];

  constructor(needs: Needs) {
    this.#needs = needs;
    const { helper } = needs;
    this.#unlisten = [
      helper.onProgress(({ recordingId, elapsedSec }) => {
        // The helper may still tell of a recording that is no longer the active one; `#meant`
        // gives null for it.
        const active = this.#meant(recordingId);
        if (!active) return;
        active.elapsedSec = elapsedSec;
        needs.takeover.noteRecordingProgress(active.ctx.sessionId, elapsedSec);
      }),
      helper.onAsyncStop((stopped) => {
        this.#endedByItself(this.#meant(stopped.recordingId), stopped.reason, async () => stopped);
      }),
      helper.onExit((error) => {
        // One that is still starting hears of the exit through its own failed request, so only a
        // running one is ended here. The stop given below just rejects, which sends `#finish` to
        // look for what was written.
        const active = this.#active?.isRunning ? this.#active : null;
        this.#endedByItself(active, "recorder_exited", () => Promise.reject(error));
      }),
    ];
    void this.#nameKept();
  }

  /**
   * A message without an id is taken to mean the active recording. One with another id means none.
   */
  #meant(recordingId: string | undefined): ActiveRecording | null {
    return !recordingId || recordingId === this.#active?.recordingId ? this.#active : null;
  }

  #endedByItself(
    recording: ActiveRecording | null,
    reason: string,
    stop: () => Promise<StoppedResponse>,
  ) {
    // A recorder that stops because it was asked to must not end the recording a second time.
    if (!recording || recording.finalizingPromise) return;
    this.#finalizeActive(recording, reason, stop).catch((error) =>
      this.#needs.log.warn(`[recorder] async finalize failed: ${faultMessage(error)}`),
    );
  }

  /** Whether anything, or this chat, is being filmed. */
  hasActiveRecording(chatId?: string): boolean {
    const active = this.#active;
    // False while it starts and as soon as its end has begun, since only in between is there a
    // film to note things in.
    if (!active?.isRunning || active.finalizingPromise) return false;
    return chatId === undefined || active.ctx.sessionId === chatId;
  }

  annotateSemanticAction(chatId: string, action: SemanticAction) {
    if (this.hasActiveRecording(chatId)) void this.#needs.helper.annotate(action);
  }

  async startRecording(ctx: ToolContext, wishes: RecordingWishes, signal: AbortSignal) {
    const former = this.#active;
    // A former recording that is already ending doesn't stand in the way: the new one waits for
    // the recorder in `#start`.
    if (former && !former.finalizingPromise) {
      const how = 'Stop it with record_screen({ action: "stop" }) before starting another.';
      const why = `recording "${former.recordingId}" is already running. ${how}`;
      throw new CodedError("ALREADY_RECORDING", why);
    }
    const recording: ActiveRecording = {
      recordingId: `rec_${randomBytes(6).toString("hex")}`,
      ctx,
      started: Promise.withResolvers(),
      released: Promise.withResolvers(),
      isRunning: false,
      elapsedSec: 0,
      final: Promise.withResolvers(),
    };
    recording.started.promise.catch(() => {}); // who waits for it hears of it
    recording.final.promise.catch(() => {});
    // Set before the first await, so that of two starts made at the same moment the second finds
    // the first and is refused.
    this.#active = recording;
    // Keeps what this recording must wait for, then lengthens the chain by itself. If A is still
    // stopping when B starts, B waits for A; if B is stopped while it waits and C starts, C waits
    // for both.
    const recorderFree = this.#recorderFree;
    this.#recorderFree = Promise.all([recorderFree, recording.released.promise]);
    try {
      return await this.#start(recording, wishes, { signal, recorderFree });
    } catch (error) {
      // A stop that came during the start waits on `started`, so it has to fail along with it.
      recording.started.reject(error);
      recording.released.resolve();
      // By now a later recording may be the active one, which must stay.
      if (this.#active === recording) this.#active = null;
      this.#hide(recording);
      throw error;
    }
  }

  async #start(
    recording: ActiveRecording,
    wishes: RecordingWishes,
    { signal, recorderFree }: { signal: AbortSignal; recorderFree: Promise<unknown> },
  ) {
    const { helper, sources, permissions, takeover, jobs, scratchDir } = this.#needs;
    const { recordingId, ctx } = recording;
    await permissions.ensureScreenRecording();
    const { target } = await sources.resolveSourceTarget(wishes.sourceId);
    const sourceId = wishes.sourceId.trim();
    // Whole seconds from 3 to 600: 2.9 becomes 2 and then 3, 1000 becomes 600, and no wish gives
    // 180.
    const maxDurationSec = Math.min(600, Math.max(3, Math.trunc(wishes.maxDurationSec ?? 180)));
    const tempDir = join(scratchDir, recordingId);
    const recorded: Recorded = {
      recordingId,
      ctx,
      sourceId,
      target,
      labelSlug: folderSegment(wishes.label?.trim() || target.appName || UNNAMED, UNNAMED),
      fps: wishes.fps === 30 ? 30 : 60,
      cursor: wishes.cursor === "show" ? "show" : "hide",
      outVideoPath: join(tempDir, VIDEO),
      outEventsPath: join(tempDir, "capture.pointer.json"),
    };
    const { fps, cursor, outVideoPath, outEventsPath } = recorded;
    // Set before the takeover is told, and both before the recorder is asked, so that filming
    // doesn't begin until the notice has gone through. If anything after this fails, `#hide` takes
    // it back.
    this.#shown = recording;
    await takeover.noteRecordingStarted(ctx.sessionId, target.appName);
    await recorderFree;
    // Checked after the waits above, during which the turn may have been aborted or the recording
    // stopped. The folder is made only after this, so such a start leaves none behind.
    if (signal.aborted || recording.finalizingPromise) {
      throw new CodedError("ABORTED", "the recording was stopped before it began.");
    }
    // Only the user's own account may enter the folder, where file modes apply.
    await mkdir(tempDir, { recursive: true, mode: 0o700 });
    const out = { outVideoPath, outEventsPath };
    const params = { recordingId, sourceId, ...out, fps, maxDurationSec, cursor };
    const excludeWindowIds = takeover.excludedWindowIds();
    const begun = await helper.start({ ...params, excludeWindowIds }).catch(async (error) => {
      // It may have begun all the same, and nobody must be filmed without knowing.
      if (error instanceof CodedError && error.code === "RECORDER_TIMEOUT") await helper.shutdown();
      await rm(tempDir, { recursive: true, force: true }).catch(() => {});
      throw error;
    });

    // Started only when the recorder has begun, so a failed start leaves no job. It ends with
    // `final`, however the recording was stopped.
    const job = jobs.start(ctx, {
      kind: KIND,
      key: recordingId,
      reuse: () => false,
      // Held at 0.98 because landing follows the filming: 90 of 180 seconds show as 0.5, and 180
      // of 180 as 0.98.
      progress: () => Math.min(0.98, recording.elapsedSec / maxDurationSec),
      run: (_report, stop) => this.#untilFinal(recording, stop),
      ifInterrupted: `interrupted: the app closed during this recording, but what it had filmed is kept: as "${recorded.labelSlug}.mp4" in the project's generated/ folder, or else as ${outVideoPath}. Look there, and bring it in with import_media; don't record it again.`,
    });
    recording.isRunning = true;
    // Lets a `#finish` that has waited since the start go on.
    recording.started.resolve({ recorded, jobId: job.id, tempDir });
    const { videoSize, logicalSize, scaleFactor } = begun;
    return {
      recordingId,
      jobId: job.id,
      sourceId,
      targetApp: target.appName,
      fps,
      maxDurationSec,
      cursorInVideo: cursor === "show" ? "shown" : "hidden",
      videoSize,
      logicalSize,
      scaleFactor,
    };
  }

  #hide(recording: ActiveRecording) {
    // When a next recording is already shown, the end of the former must not hide it.
    if (this.#shown !== recording) return;
    this.#shown = null;
    this.#needs.takeover.noteRecordingStopped(recording.ctx.sessionId);
  }

  #untilFinal(recording: ActiveRecording, stop: AbortSignal): Promise<RecordingReceipt> {
    // Cancelling the job ends the recording but doesn't drop it: the film still lands, and the job
    // waits for that.
    stop.addEventListener("abort", () => {
      this.#finalizeActive(recording, "cancelled").catch(() => {}); // the job tells of it
    });
    return recording.final.promise;
  }

  /** Ends a recording for an agent. A recent one that has ended, or is about to, gives its receipt. */
  async stopRecording(
    { projectId }: ToolContext,
    recordingId?: string,
    reason = "requested",
  ): Promise<RecordingReceipt> {
    // Looked up before the active recording, so that a second stop, or one that comes after the
    // recorder stopped by itself, gets the receipt and no error. Without an id this is skipped.
    const known =
      recordingId && (this.#recentCompleted.get(recordingId) ?? this.#finishing.get(recordingId));
    if (known) return known;
    const active = this.#active;
    if (!active) {
      const none = "no active screen recording is running in this session.";
      throw new CodedError("NOT_RECORDING", none);
    }
    if (recordingId && recordingId !== active.recordingId) {
      const other = `active recording is "${active.recordingId}", not "${recordingId}".`;
      throw new CodedError("RECORDING_MISMATCH", other);
    }
    // Compared by project, not by chat: another chat of the same project may stop it.
    if (active.ctx.projectId !== projectId) {
      const elsewhere = "active recording belongs to another project.";
      throw new CodedError("NOT_RECORDING", elsewhere);
    }
    // If the end is already under way, this gives the promise that exists and `reason` has no
    // effect.
    return this.#finalizeActive(active, reason);
  }

  /** Ends what a chat records, if anything. */
  async finalizeSession(chatId: string, reason = "turn_settled"): Promise<RecordingReceipt | null> {
    const active = this.#active;
    // Also covers that nothing is active.
    if (active?.ctx.sessionId !== chatId) return null;
    return this.#finalizeActive(active, reason).catch((error) => {
      this.#needs.log.warn(`[recorder] session finalizer failed: ${faultMessage(error)}`);
      return null;
    });
  }

  async shutdown(): Promise<void> {
    // The order matters. The signal is aborted before the last landing begins, and
    // `#finalizeActive` enters its promise in `#finishing` at once, so the wait below includes it.
    // The listeners go before the helper quits, so its exit isn't taken for a failure.
    this.#ending.abort();
    if (this.#active) this.#finalizeActive(this.#active, "app_shutdown").catch(() => {});
    await Promise.allSettled(this.#finishing.values());
    for (const unlisten of this.#unlisten) unlisten();
    await this.#needs.helper.shutdown();
  }

  #finalizeActive(
    recording: ActiveRecording,
    reason: string,
    stop = () => this.#needs.helper.stop(reason),
  ): Promise<RecordingReceipt> {
    // Nothing is awaited between this check and the assignment, so two callers can't both start an
    // end.
    if (!recording.finalizingPromise) {
      const finishing = this.#finish(recording, reason, stop);
      recording.finalizingPromise = finishing;
      finishing.then(recording.final.resolve, recording.final.reject);
      this.#finishing.set(recording.recordingId, finishing);
      const ended = () => this.#finishing.delete(recording.recordingId);
      // Given for both outcomes, so that a failed end is taken off the map too and this branch
      // leaves no unhandled rejection.
      finishing.then(ended, ended);
    }
    return recording.finalizingPromise;
  }

  async #finish(
    recording: ActiveRecording,
    reason: string,
    stop: () => Promise<StoppedResponse>,
  ): Promise<RecordingReceipt> {
    // Whoever stops it while it starts has it stopped as soon as the recorder has answered.
    const { recorded, jobId, tempDir } = await recording.started.promise;
    const { recordingId } = recorded;
    this.#hide(recording);
    // `isSafe` turns true when the landing calls `copied`; `isKept` tells the `finally` below to
    // leave the folder alone.
    let [isSafe, isKept] = [false, false];
    const copied = () => {
      isSafe = true;
    };
    try {
      // The recorder counts as free only after `#leftBehind` is done too, as that shuts the helper
      // down and would end a next recording with it. Landing comes later and holds nobody up.
      const stopped = await stop()
        .catch((error) => this.#leftBehind(recorded, error))
        .finally(recording.released.resolve);
      const landing = { signal: this.#ending.signal, copied };
      const landed = await landRecording(this.#needs, recorded, stopped, landing);
      const { frameCount } = stopped;
      const receipt = {
        recordingId,
        jobId,
        reason: stopped.reason || reason,
        ...landed,
        frameCount,
      };
      // A map keeps the order of insertion, so its first key is the oldest. The 25th receipt
      // pushes out the first.
      this.#recentCompleted.set(recordingId, receipt);
      const [oldest] = this.#recentCompleted.keys();
      if (oldest && this.#recentCompleted.size > KEPT_RECEIPTS) {
        this.#recentCompleted.delete(oldest);
      }
      return receipt;
    } catch (error) {
      // Once the film is copied, a later failure needs no scratch folder. Before that, the folder
      // may hold the only one, so it stays and the error says where.
      isKept = !isSafe && (await this.#isKept(tempDir));
      if (!isKept) throw error;
      const where = `what was filmed stays as ${recorded.outVideoPath}; import_media brings it in`;
      throw new Error(`${faultMessage(error)} (${where})`, { cause: error });
    } finally {
      // The next recording may have begun while this one landed.
      if (this.#active === recording) this.#active = null;
      if (!isKept) await rm(tempDir, { recursive: true, force: true }).catch(() => {});
    }
  }

  /** What a recorder that failed or died has written, where that is a film all the same. */
  async #leftBehind({ outVideoPath }: Recorded, error: unknown) {
    await this.#needs.helper.shutdown(); // one that doesn't answer would film on
    const facts = await probeWith(this.#needs.ffprobe)(outVideoPath);
    // Without a picture or a duration there is nothing to land, and the recorder's own error is
    // the one to tell.
    if (!facts?.video || !facts.durationSec) throw error;
    const { width, height } = facts.video;
    const { durationSec } = facts;
    return { reason: "", durationSec, frameCount: 0, videoSize: { width, height } };
  }

  /** Whether a folder still has a recording that is nowhere else. Then the log says where. */
  async #isKept(folder: string): Promise<boolean> {
    // A file that is missing and one that is empty both count as no film.
    const film = await stat(join(folder, VIDEO)).catch(() => null);
    if (!film?.size) return false;
    this.#needs.log.warn(`[recorder] a recording that reached no project stays in ${folder}`);
    return true;
  }

  /**
   * Logs what earlier runs have left, and removes nothing. A scratch folder that can't be read
   * counts as empty.
   */
  async #nameKept() {
    const { scratchDir } = this.#needs;
    for (const name of await namesIn(scratchDir).catch(() => [])) {
      // The prefix is the one that `startRecording` gives its ids, which are also the names of the
      // folders.
      if (name.startsWith("rec_")) await this.#isKept(join(scratchDir, name));
    }
  }
}
