import { stat } from "node:fs/promises";
import { SharedRuns } from "../../shared-runs.ts";
import { readOutput } from "../program-output.ts";
import { zeroOf } from "./film-entry.ts";

const MAX_KEPT = 64;

const kept = new Map<string, number>();
const scans = new SharedRuns();

/** Fills in how long a file lasts where its header doesn't say it; 0 when that can't be found. */
export async function withDuration<Facts extends { duration: number }>(
  facts: Facts,
  ffprobe: string,
  path: string,
  signal?: AbortSignal,
): Promise<Facts> {
  if (facts.duration > 0) return facts;
  const duration = await packetDuration(ffprobe, path, signal).catch(() => 0);
  signal?.throwIfAborted();
  return { ...facts, duration };
}

/**
 * The time of a file's last packet's end in seconds, or 0. All of the file is read for it, so the answer is
 * kept until the file changes.
 */
export async function packetDuration(
  ffprobe: string,
  path: string,
  signal?: AbortSignal,
): Promise<number> {
  const found = await stat(path).catch(() => null);
  if (!found) return 0;
  const key = [path, found.size, found.mtimeMs].join("\n");
  const known = kept.get(key);
  if (known !== undefined) return known;
  // Who leaves doesn't take the scan from the others that wait for it.
  const seconds = await scans.run(key, (stop) => scanPackets(ffprobe, path, stop), signal);
  kept.set(key, seconds);
  for (const oldest of kept.keys()) {
    if (kept.size <= MAX_KEPT) break;
    kept.delete(oldest);
  }
  return seconds;
}

async function scanPackets(ffprobe: string, path: string, signal: AbortSignal): Promise<number> {
  let first = Number.POSITIVE_INFINITY;
  let end = Number.NEGATIVE_INFINITY;
  let rest = "";
  const read = (line: string) => {
    const [time = "", length] = line.split(",");
    const start = Number.parseFloat(time);
    if (!Number.isFinite(start)) return;
    const seconds = Number.parseFloat(length ?? "") || 0;
    first = Math.min(first, start);
    end = Math.max(end, start + Math.max(0, seconds));
  };
  const args = ["-v", "error", "-show_entries", "packet=pts_time,duration_time", "-of", "csv=p=0"];
  await readOutput(
    ffprobe,
    [...args, path],
    (piece) => {
      const lines = (rest + piece.toString("latin1")).split("\n");
      rest = lines.pop() ?? "";
      for (const line of lines) read(line);
    },
    signal,
  );
  read(rest);
  const zero = await zeroOf(path, { start_time: String(first) });
  return end > first ? Math.max(0, end - zero) : 0;
}
