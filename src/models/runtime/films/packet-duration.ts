import { readOutput } from "../program-output.ts";
import { zeroOf } from "./film-entry.ts";
import { KnownOfFiles } from "./known-of-files.ts";

const known = new KnownOfFiles<number>();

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
  return known.find(path, "duration", (stop) => scanPackets(ffprobe, path, stop), signal);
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
  const told = ["-show_entries", "packet=pts_time,duration_time", "-of", "csv=p=0"];
  // Of itself ffprobe writes each packet's line alone, which takes more time than to read hours of film.
  const args = ["-v", "error", ...told, "-o", "pipe:1"];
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
