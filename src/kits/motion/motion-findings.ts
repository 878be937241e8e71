/*
 * Collects findings up to a fixed number, turning their frame numbers into seconds as they come
 * in. When full, it gives up a less sure finding for a surer one. They are kept as added and
 * sorted by start time only in the copy that is handed out.
 */
import { tenThousandths } from "../../models/runtime/rounded.ts";

const MAX_FINDINGS = 32;
const PRIORITY = { low: 0, medium: 1, high: 2 };

export type MotionFinding = {
  kind: "hold" | "low_cadence" | "black" | "flash" | "jump" | "transition";
  /** In seconds. */
  from: number;
  to: number;
  confidence: keyof typeof PRIORITY;
  metrics: Record<string, number>;
};

/** The surest of what was found: there is room for some only. */
export class Findings {
  #kept: MotionFinding[] = [];
  #timeOf: (frame: number) => number;
  isTruncated = false;

  constructor(timeOf: (frame: number) => number) {
    this.#timeOf = timeOf;
  }

  add(
    kind: MotionFinding["kind"],
    confidence: MotionFinding["confidence"],
    from: number,
    to: number,
    measured: Record<string, number>,
  ) {
    if (this.#kept.length === MAX_FINDINGS) {
      // Set even when the newcomer gets in, since another finding is then lost.
      this.isTruncated = true;
      const lowest = Math.min(...this.#kept.map((one) => PRIORITY[one.confidence]));
      if (PRIORITY[confidence] <= lowest) return;
      // Of the least sure, the one added last goes. A newcomer that is no surer never replaces
      // anything.
      const last = this.#kept.findLastIndex((one) => PRIORITY[one.confidence] === lowest);
      this.#kept.splice(last, 1);
    }
    const metrics = Object.fromEntries(
      Object.entries(measured).map(([name, value]) => [name, tenThousandths(value)]),
    );
    this.#kept.push({
      kind,
      from: this.#timeOf(from),
      to: this.#timeOf(to),
      confidence,
      metrics,
    });
  }

  inOrder(): MotionFinding[] {
    return this.#kept.toSorted((a, b) => a.from - b.from);
  }
}
