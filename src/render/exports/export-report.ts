/*
 * Tells telemetry about one export: creating a report raises the busy count and sends
 * export_started, and a later ending sends at most one closing event. Both kinds of closing event
 * pass through one settling step that also lowers the busy count, so that count falls once,
 * however often or in whatever order the endings are called. Worker count and duration may be
 * corrected in between, and then show in the completed event.
 */
import { durationBucket, type TelemetryEvent } from "../../core/telemetry-props.ts";
import { classifyExportError } from "./export-faults.ts";
import { isAudioFormat, type PictureSpec } from "./formats.ts";

export type ExportTelemetry = {
  track(event: TelemetryEvent, properties: Record<string, string | number>): void;
  /** Exports that run are counted, for the time that the application is busy with them. */
  beginExportBusy(): void;
  endExportBusy(): void;
};

/** What is told of one export: that it began, and once how it ended. */
export class ExportReport {
  /** How many windows draw it. */
  #workers: number;
  #durationSec: number | undefined;
  #telemetry: ExportTelemetry;
  #about: { format: string; resolution: string };
  #startedAt = Date.now();
  #lastError?: unknown;
  #isBusy = true;
  #isSettled = false;

  constructor(
    telemetry: ExportTelemetry,
    { format, width, height, fps }: PictureSpec,
    { workers, durationSec }: { workers: number; durationSec?: number | undefined },
  ) {
    const isSound = isAudioFormat(format);
    this.#telemetry = telemetry;
    // A sound-only export starts with one worker, whatever was planned: mp3 with a hint of 3
    // reports 1.
    this.#workers = isSound ? 1 : workers;
    this.#durationSec = durationSec;
    this.#about = { format, resolution: isSound ? "audio" : `${width}x${height}` };
    telemetry.beginExportBusy();
    telemetry.track("export_started", {
      ...this.#about,
      ...(!isSound && { fps }),
      workers: this.#workers,
      ...this.#duration(),
    });
  }

  correct({ workers, durationSec }: { workers?: number; durationSec?: number }) {
    // A missing, non-finite or too small value keeps the old one: 0 workers changes nothing, 2.6
    // becomes 3.
    if (isAtLeast(workers, 1)) this.#workers = Math.round(workers);
    if (isAtLeast(durationSec, 0)) this.#durationSec = durationSec;
  }

  /** Notes what went wrong. The first fault counts. */
  recordFailure(fault: unknown) {
    this.#lastError ??= fault;
  }

  endBusy() {
    if (this.#isBusy) this.#telemetry.endExportBusy();
    this.#isBusy = false;
  }

  completed() {
    const workers = this.#workers;
    this.#settle("export_completed", { ...this.#about, ...this.#duration(), workers });
  }

  failed(fault: unknown) {
    const { format } = this.#about;
    this.#settle("export_failed", { format, error_code: classifyExportError(fault) });
  }

  /** Only a fault is told of: the creator may stop an export. */
  stopped() {
    // After completed() the report is settled, so a late stop with a noted fault sends nothing
    // more.
    if (this.#lastError !== undefined) this.failed(this.#lastError);
    this.endBusy();
  }

  #settle(event: TelemetryEvent, properties: Record<string, string | number>) {
    this.endBusy();
    if (this.#isSettled) return;
    this.#isSettled = true;
    // The computer's clock may be set back meanwhile; the time then counts as 0.
    const export_ms = Math.max(0, Date.now() - this.#startedAt);
    this.#telemetry.track(event, { ...properties, export_ms });
  }

  #duration(): Record<string, string> {
    const seconds = this.#durationSec;
    return seconds === undefined ? {} : { duration_bucket: durationBucket(seconds) };
  }
}

export function isAtLeast(value: number | undefined, least: number): value is number {
  return Number.isFinite(value) && (value as number) >= least;
}
