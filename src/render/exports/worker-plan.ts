/*
 * Decides how many windows should draw an export at once. exportWorkerPlan gathers the processor,
 * the memory and the override from the environment, then smartExportWorkerCount combines them
 * without reading the system itself. The hardware tier and, for light exports, the duration set a
 * cap; a quarter of the cores sets what is wanted; the memory budget then lowers the count until
 * it fits. An override bypasses all of these limits.
 */
import { availableParallelism, cpus, freemem } from "node:os";
import { run } from "../../platform/run.ts";

const MIB = 1024 ** 2;
const GIB = 1024 ** 3;

const FHD_PIXELS = 1920 * 1080;
const LIGHT_SHORT_SINGLE_SEC = 45;
const LIGHT_SHORT_PAIR_SEC = 90;
const WORKER_MEMORY_FALLBACK = 2.5 * GIB;
const SMART_WORKER_FLOOR_1080 = Math.round(0.6 * GIB);
const SMART_WORKER_CAP_1080 = GIB;
const SYSTEM_HEADROOM_BYTES = 1.5 * GIB;
const MAX_EXPORT_WORKERS = 4;
const MAX_SMART_EXPORT_WORKERS = 6;
const VM_STAT_MS = 2000;

/** What the editor knows of an export before it begins. */
export type WorkerHint = {
  width?: number | undefined;
  height?: number | undefined;
  durationSec?: number | undefined;
  /** It takes long to draw. */
  heavy?: boolean | undefined;
};

type Tier = "apple-ultra" | "apple-max" | "apple-pro" | "apple-base" | "other";

export type WorkerPlan = {
  /** How many export windows should draw at once. */
  workers: number;
  availableBytes: number;
  budgetBytes: number;
  perWorkerBytes: number;
  tier: Tier;
  heavy: boolean;
  override: number | undefined;
};

/** Plans for this computer as it is now. */
export async function exportWorkerPlan(
  editorBytes: number | undefined,
  hint: WorkerHint,
): Promise<WorkerPlan> {
  return smartExportWorkerCount({
    platform: process.platform,
    cpuModel: cpus()[0]?.model ?? "",
    cores: availableParallelism(),
    availableBytes: await availableMemory(process.platform),
    editorBytes,
    hint,
    override: parseWorkerOverride(process.env.TAVREN_EXPORT_WORKERS),
  });
}

export function smartExportWorkerCount(on: {
  platform: NodeJS.Platform;
  cpuModel: string;
  cores: number;
  availableBytes: number;
  editorBytes: number | undefined;
  hint: WorkerHint;
  override: number | undefined;
}): WorkerPlan {
  const { cores, availableBytes, hint, override } = on;
  const heavy = hint.heavy === true;
  const { tier, cap } = hardwareExportCap(on.platform, on.cpuModel, cores, heavy);
  const perWorkerBytes = smartWorkerMemoryBytes(on.editorBytes, hint);
  // NaN passes through Math.max, so the trailing || 0 turns unknown memory into a budget of 0.
  const budgetBytes = Math.max(0, availableBytes - SYSTEM_HEADROOM_BYTES) || 0;
  // An override is taken as it is, even where memory is short; the other fields of the plan still
  // hold the computed figures.
  const workers =
    override ??
    exportWorkerCount({
      cores,
      availableBytes,
      perWorkerBytes,
      cap: heavy ? cap : Math.min(cap, shortExportCap(hint)),
      headroomBytes: SYSTEM_HEADROOM_BYTES,
    });
  return { workers, availableBytes, budgetBytes, perWorkerBytes, tier, heavy, override };
}

/** A short film is drawn before further windows have even started. */
function shortExportCap({ width, height, durationSec }: WorkerHint): number {
  const pixels = isPositive(width) && isPositive(height) ? width * height : FHD_PIXELS;
  // Infinity means no further limit, since the caller takes the smaller of this and the hardware
  // cap. Heavy exports are never asked about their length.
  if (pixels > FHD_PIXELS || !isPositive(durationSec)) return Infinity;
  if (durationSec < LIGHT_SHORT_SINGLE_SEC) return 1;
  return durationSec < LIGHT_SHORT_PAIR_SEC ? 2 : Infinity;
}

export function hardwareExportCap(
  platform: NodeJS.Platform,
  cpuModel: string,
  cores: number,
  heavy: boolean,
): { tier: Tier; cap: number } {
  const count = isPositive(cores) ? Math.max(1, Math.floor(cores)) : 1;
  const quarter = Math.ceil(count / 4);
  // The Apple check comes before the tier words, so an Intel model with "Max" in its name stays
  // "other".
  if (platform !== "darwin" || !/\bApple\s+M\d+\b/i.test(cpuModel)) {
    const heavyCap = Math.max(2, Math.min(4, Math.floor(count / 4)));
    return { tier: "other", cap: heavy ? heavyCap : 2 };
  }
  if (/\bultra\b/i.test(cpuModel)) {
    return { tier: "apple-ultra", cap: heavy ? Math.min(6, Math.max(4, quarter)) : 4 };
  }
  if (/\bmax\b/i.test(cpuModel)) return { tier: "apple-max", cap: heavy ? 4 : 3 };
  const tier = /\bpro\b/i.test(cpuModel) ? "apple-pro" : "apple-base";
  return { tier, cap: heavy ? Math.min(3, Math.max(2, quarter)) : 2 };
}

/** What one export window needs, reckoned from what the editor's page uses for the same project. */
export function smartWorkerMemoryBytes(editorBytes: number | undefined, hint: WorkerHint): number {
  // An editor at 2 GiB gives 512 + 384 = 896 MiB. The floor holds below about 922 MiB of editor
  // memory, the 1 GiB cap from 2.5 GiB on, and an unknown size counts as the cap.
  const base = isPositive(editorBytes)
    ? Math.min(
        Math.max(Math.round(editorBytes / 4) + 384 * MIB, SMART_WORKER_FLOOR_1080),
        SMART_WORKER_CAP_1080,
      )
    : SMART_WORKER_CAP_1080;
  return Math.round(base * resolutionScale(hint.width, hint.height));
}

/** How much more memory a picture larger than 1920x1080 takes. */
export function resolutionScale(width: number | undefined, height: number | undefined): number {
  if (!isPositive(width) || !isPositive(height)) return 1;
  const ratio = Math.min(4, (width * height) / FHD_PIXELS);
  // Grows evenly from 1 at 1920x1080 to 2.25 at four times the pixels, where the ratio is capped.
  // 2560x1440 has a ratio of about 1.78 and gives about 1.32.
  return ratio <= 1 ? 1 : 1 + ((ratio - 1) / 3) * 1.25;
}

export function exportWorkerCount(on: {
  cores: number;
  availableBytes: number;
  perWorkerBytes: number;
  cap?: number;
  headroomBytes?: number;
}): number {
  const { cores, availableBytes, perWorkerBytes, cap: given = Number.NaN, headroomBytes } = on;
  // A missing or non-finite cap becomes MAX_EXPORT_WORKERS; a finite one is rounded down and kept
  // within 1 to 6.
  const cap = Number.isFinite(given)
    ? Math.min(Math.max(1, Math.floor(given)), MAX_SMART_EXPORT_WORKERS)
    : MAX_EXPORT_WORKERS;
  // Rounded up, so 12 cores want 3 and 13 want 4. Infinity needs its own branch because isFinite
  // rejects it along with NaN, which wants 1.
  const wanted = cores === Infinity ? cap : Number.isFinite(cores) ? Math.ceil(cores / 4) : 1;
  // Must come before the loop below: comparisons with NaN are false, so the count would never be
  // lowered.
  if (Number.isNaN(availableBytes)) return 1;
  const budget = Math.max(0, availableBytes - (isPositive(headroomBytes) ? headroomBytes : 0));
  const isKnown = perWorkerBytes === Infinity || isPositive(perWorkerBytes);
  const each = isKnown ? perWorkerBytes : WORKER_MEMORY_FALLBACK;
  let count = Math.max(1, Math.min(cap, wanted));
  // An exact fit is allowed. With 4.5 GiB of budget and 2.25 GiB each, 4 and 3 are too many and 2
  // stays. One window remains even when it does not fit.
  while (count > 1 && count * each > budget) count--;
  return count;
}

export async function availableMemory(platform: NodeJS.Platform): Promise<number> {
  if (platform !== "darwin") return freemem();
  // There the system's own figure leaves out what it would give back at once.
  const text = await run("/usr/bin/vm_stat", [], AbortSignal.timeout(VM_STAT_MS)).catch(() => "");
  // Text that lacks a needed figure yields undefined, and freemem is used instead.
  return availableFromVmStat(String(text)) ?? freemem();
}

export function availableFromVmStat(text: string): number | undefined {
  const pageBytes = Number(/page size of (\d+) bytes/.exec(text)?.[1]);
  const counts = ["free", "inactive", "speculative"].map((name) =>
    Number(new RegExp(`^Pages ${name}:\\s+(\\d+)\\.?$`, "m").exec(text)?.[1]),
  );
  // A line that was not found is NaN and makes the whole sum NaN, so a partial count is never
  // returned.
  const bytes = counts.reduce((sum, count) => sum + count, 0) * pageBytes;
  return pageBytes > 0 && !Number.isNaN(bytes) ? bytes : undefined;
}

export function parseWorkerOverride(text: string | undefined): number | undefined {
  // Accepts one digit up to MAX_SMART_EXPORT_WORKERS, with spaces around it allowed. Others, such
  // as "7" or "05", are ignored rather than clamped, which leaves the count to the plan.
  const digit = /^[1-6]$/.exec(text?.trim() ?? "");
  return digit ? Number(digit[0]) : undefined;
}

/**
 * Infinity fails here as well as NaN and undefined, so exportWorkerCount tests for an infinite
 * perWorkerBytes separately.
 */
function isPositive(value: number | undefined): value is number {
  return Number.isFinite(value) && (value as number) > 0;
}
