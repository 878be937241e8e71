import { readOutput } from "../program-output.ts";

type Format = { duration?: string; start_time?: string; format_name?: string };

/** What ffprobe says of a file's first stream of a kind, and of the file; null without such a stream. */
export async function probeStream<Stream>(
  ffprobe: string,
  path: string,
  stream: "v:0" | "a:0",
  entries: string,
  signal?: AbortSignal,
): Promise<{ stream: Stream; format: Format } | null> {
  const pieces: Buffer[] = [];
  const args = ["-v", "error", "-select_streams", stream, "-show_entries", entries, "-of", "json"];
  const fault = await readOutput(
    ffprobe,
    [...args, path],
    (piece) => pieces.push(piece),
    signal,
  ).catch((error) => {
    signal?.throwIfAborted();
    return String(error); // it isn't installed
  });
  if (fault !== null) return null;
  const { streams, format = {} } = JSON.parse(Buffer.concat(pieces).toString());
  const [first] = streams ?? [];
  return first ? { stream: first, format } : null;
}
