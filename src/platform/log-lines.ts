import type { Readable } from "node:stream";

const MAX_STDERR_LINE = 4096;

/** Passes on line by line what a program logs, however much it writes without a line's end. */
export function eachLogLine(stream: Readable, onLine: (line: string) => void) {
  let rest = "";
  stream.setEncoding("utf8");
  stream.on("data", (text: string) => {
    const lines = (rest + text).split("\n");
    rest = lines.pop()?.slice(-MAX_STDERR_LINE) ?? "";
    for (const line of lines) {
      onLine(line.length > MAX_STDERR_LINE ? `${line.slice(0, MAX_STDERR_LINE)}…` : line);
    }
  });
  stream.on("end", () => rest && onLine(rest));
  stream.on("error", () => {});
}
