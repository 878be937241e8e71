/*
 * Measures what two pieces of the computer control add to the plain work beneath them. The
 * runner's command is set against starting the same small script directly, and the finishing of a
 * pointer trace against a bare `JSON.parse` of the file it starts from. Script and trace are made
 * in a temporary folder first.
 */
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { AgentDesktopRunner } from "../src/computer/agent-desktop.ts";
import { finishInThread } from "../src/computer/recording/finish-trace.ts";
import type { PointerTrace } from "../src/computer/recording/pointer-trace.ts";
import { run } from "../src/platform/run.ts";
import { mediansMs } from "../tests/medians.ts";

const SAMPLES = 600_000;
const COMMANDS = 40;
const TRACES = 9;

/**
 * A command in another application against the bare program, and finishing the trace of a recording of ten
 * minutes against parsing its file.
 */
export default async function otherApplications(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const program = join(temp.path, "program");
  // Answers any command at once with a valid result, so the time is that of starting a process and
  // of what the runner adds.
  await writeFile(program, `#!/bin/sh\necho '{"ok":true,"data":{}}'\n`, { mode: 0o755 });
  const runner = new AgentDesktopRunner({
    binaryPath: () => program,
    homeDir: join(temp.path, "home"),
  });
  const signal = AbortSignal.timeout(600_000);
  const [commandMs = 0, bareMs = 0] = await mediansMs(
    COMMANDS,
    () => runner.exec(["click", "@s1:e1"], { skipSession: true, signal }),
    () => run(program, ["click", "@s1:e1"], signal),
  );

  // One sample per millisecond: 600,000 make 600 s. The waves are brought from −1…1 to 0…1 and
  // then to pixels, so the first sample is 0.5 and 1, or 960 and 1080.
  const moves = Array.from({ length: SAMPLES }, (_, ms) => {
    const [x, y] = [Math.sin(ms / 900), Math.cos(ms / 700)].map((at) => (at + 1) / 2);
    return [ms / 1000, x, y, Number(x) * 1920, Number(y) * 1080, 0, 0];
  });
  const rawPath = join(temp.path, "capture.pointer.json");
  const capture = { durationSec: SAMPLES / 1000, fps: 60 };
  const raw = { format: "tavren-pointer-trace", version: 1, capture, moves, clicks: [] };
  await writeFile(rawPath, JSON.stringify(raw));
  const trace = {
    rawPath,
    fallback: raw as unknown as PointerTrace,
    assetId: "file_1",
    besideFilm: join(temp.path, "film.pointer.json"),
    forAgent: null,
  };
  // The fallback goes without its moves, so the samples are only in the file at `rawPath`. The
  // spread makes a copy and leaves `raw` as it is.
  trace.fallback = { ...trace.fallback, moves: [] };
  const [finishMs = 0, parseMs = 0] = await mediansMs(
    TRACES,
    () => finishInThread(trace),
    async () => JSON.parse(await readFile(rawPath, "utf8")),
  );
  return [
    `a command: ${commandMs.toFixed(1)} ms, the bare program: ${bareMs.toFixed(1)} ms`,
    `ratio: ${(commandMs / bareMs).toFixed(2)}`,
    `finishing a trace of ${SAMPLES} samples: ${finishMs.toFixed(0)} ms, parsing it: ${parseMs.toFixed(0)} ms`,
    `ratio: ${(finishMs / parseMs).toFixed(2)}`,
  ];
}
