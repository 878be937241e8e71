import { tenThousandths } from "../../models/runtime/rounded.ts";
import { compareFrames, type Step } from "./compare-frames.ts";
import { Findings, type MotionFinding } from "./motion-findings.ts";

/** A frame that differs clearly from both its neighbours, which are alike: how alike, at most. */
const RETURNED = 0.32;
/** From here on, two large changes in a row are simply two pictures. */
const UNRELATED = 0.9;

/** What is found in consecutive frames. Times are seconds. */
export type MotionReport = {
  frames: number;
  fps: number;
  from: number;
  to: number;
  /** The share of frames that only repeat the one before. */
  repeatRatio: number;
  effectiveFps: number;
  hardCuts: number;
  findings: MotionFinding[];
  /** There was more than is listed. */
  truncated: boolean;
};

/** Large changes in a row, from the frame that the first of them enters. */
type CutRun = { frame: number; change: Step; residual?: number };

/** Finds what disturbs the motion of consecutive frames. It keeps only two of them. */
export class MotionAnalysis {
  #fps: number;
  #from: number;
  #frames = 0;
  #repeats = 0;
  #cuts = 0;
  #previous: Uint8Array;
  #older: Uint8Array;
  #last?: Step;
  #priorMean = 0;
  /** The last cut that stands alone so far: another one soon after makes both a transition. */
  #recentCut?: CutRun;
  #cutRun?: CutRun;
  #runStart = 0;
  /** Short runs of repeated frames that follow each other closely. */
  #cadence?: { start: number; end: number; runs: number; repeats: number };
  #findings: Findings;
  #isFinished = false;

  constructor({ width, height, fps, from }: Record<"width" | "height" | "fps" | "from", number>) {
    const isSize = [width, height].every((side) => Number.isInteger(side) && side > 0);
    if (!isSize || !Number.isFinite(fps) || fps <= 0 || !Number.isFinite(from)) {
      throw new Error(
        "Expected positive integer dimensions, a positive frame rate and a finite start time",
      );
    }
    this.#fps = fps;
    this.#from = from;
    this.#previous = new Uint8Array(width * height * 4);
    this.#older = new Uint8Array(width * height * 4);
    this.#findings = new Findings((frame) => this.#timeOf(frame));
  }

  push(frame: Uint8Array) {
    if (this.#isFinished) throw new Error("Motion analysis has finished");
    if (frame.length !== this.#previous.length) throw new Error("Expected four bytes per pixel");
    if (this.#frames > 0) this.#enter(frame);
    const kept = this.#older;
    kept.set(frame);
    this.#older = this.#previous;
    this.#previous = kept;
    this.#frames++;
  }

  finish(): MotionReport {
    if (!this.#isFinished) {
      this.#closeRepeats();
      this.#closeCadence();
      this.#closeCuts();
      this.#isFinished = true;
    }
    const frames = this.#frames;
    const repeatRatio = frames && this.#repeats / frames;
    return {
      frames,
      fps: this.#fps,
      from: this.#from,
      to: this.#timeOf(frames),
      repeatRatio: tenThousandths(repeatRatio),
      effectiveFps: frames && tenThousandths((this.#fps * (frames - this.#repeats)) / frames),
      hardCuts: this.#cuts,
      findings: this.#findings.inOrder(),
      truncated: this.#findings.isTruncated,
    };
  }

  #timeOf(frame: number): number {
    return tenThousandths(this.#from + frame / this.#fps);
  }

  #enter(frame: Uint8Array) {
    const step = compareFrames(this.#previous, frame);
    if (step.isRepeat) this.#repeats++;
    else this.#closeRepeats();
    if (step.isCut) {
      this.#closeCadence();
      this.#lengthenCuts(step, frame);
    } else {
      this.#closeCuts();
      this.#findJump(step, frame);
    }
    this.#priorMean = this.#last?.mean ?? 0;
    this.#last = step;
  }

  /** Frames that are alike are a hold, or, when they are few, part of a cadence. */
  #closeRepeats() {
    const start = this.#runStart;
    const end = this.#frames;
    const length = end - start;
    this.#runStart = end;
    if (length < 2) return;
    if (length >= Math.ceil(0.75 * this.#fps)) {
      this.#closeCadence();
      this.#findings.add("hold", "low", start, end, { frames: length });
      return;
    }
    const isFar = start - (this.#cadence?.end ?? start) > Math.max(2, 0.17 * this.#fps);
    if (isFar) this.#closeCadence();
    this.#cadence ??= { start, end: start, runs: 0, repeats: 0 };
    this.#cadence.end = end;
    this.#cadence.runs++;
    this.#cadence.repeats += length - 1;
  }

  #closeCadence() {
    if (!this.#cadence) return;
    const { start, end, runs, repeats } = this.#cadence;
    this.#cadence = undefined;
    const frames = end - start;
    const ratio = repeats / frames;
    if (runs < 3 || frames < 0.5 * this.#fps || ratio < 0.3) return;
    this.#findings.add("low_cadence", ratio >= 0.45 ? "high" : "medium", start, end, {
      frames,
      repeatRuns: runs,
      repeatRatio: ratio,
      effectiveFps: this.#fps * (1 - ratio),
    });
  }

  #lengthenCuts(change: Step, frame: Uint8Array) {
    const run = this.#cutRun;
    if (!run) this.#cutRun = { frame: this.#frames, change };
    else if (run.frame === this.#frames - 1) run.residual = this.#acrossLast(frame);
  }

  /** How much a frame differs from the one before the last. */
  #acrossLast(frame: Uint8Array): number {
    return compareFrames(this.#older, frame).mean;
  }

  /** One large change is a cut. Two may be a frame that doesn't belong there, or a short transition. */
  #closeCuts() {
    const run = this.#cutRun;
    const exit = this.#last;
    if (!run || !exit) return;
    const earlier = this.#recentCut;
    this.#cutRun = undefined;
    this.#recentCut = undefined;
    const { frame, change, residual } = run;
    if (this.#frames - frame > 2) return;
    if (residual !== undefined) {
      if (this.#addExcursion(frame, change, exit, residual)) return;
      if (residual < UNRELATED * (change.mean + exit.mean)) this.#addInserted(run, exit);
      return;
    }
    const pairedWithin = Math.max(1, Math.round(this.#fps * 0.12));
    if (earlier && frame - earlier.frame <= pairedWithin) {
      this.#cuts--;
      this.#addInserted(earlier, exit);
    } else {
      this.#cuts++;
      this.#recentCut = run;
    }
  }

  /** Looks whether the last frame left the motion around it. */
  #findJump(step: Step, frame: Uint8Array) {
    const last = this.#last;
    const before = this.#priorMean;
    const at = this.#frames - 1;
    if (!last || last.isCut) return;
    if (Math.min(last.mean, step.mean) >= 4 && before < last.mean / 2) {
      if (this.#addExcursion(at, last, step, this.#acrossLast(frame))) return;
    }
    const isAlone = last.mean > 5 * Math.max(before, step.mean);
    if (!isAlone || last.mean <= 6 || last.changed >= 0.55 || before < 0.75 || step.isRepeat) {
      return;
    }
    this.#findings.add("jump", "medium", at, at + 1, {
      meanDelta: last.mean,
      changedRatio: last.changed,
      beforeDelta: before,
      afterDelta: step.mean,
    });
  }

  /** A single frame after which the picture is back. */
  #addExcursion(at: number, entry: Step, exit: Step, residual: number): boolean {
    if (residual >= RETURNED * Math.min(entry.mean, exit.mean)) return false;
    const kind = entry.isBlack ? "black" : entry.changed > 0.55 ? "flash" : "jump";
    this.#findings.add(kind, "high", at, at + 1, {
      meanDelta: entry.mean,
      returnDelta: residual,
      changedRatio: entry.changed,
    });
    return true;
  }

  #addInserted({ frame, change }: CutRun, exit: Step) {
    const end = this.#frames - 1;
    const [kind, confidence] = change.isBlack
      ? (["black", "high"] as const)
      : (["transition", "medium"] as const);
    this.#findings.add(kind, confidence, frame, end, {
      frames: end - frame,
      entryDelta: change.mean,
      exitDelta: exit.mean,
    });
  }
}
