/**
 * Stands in for the program that changes the speed of sound: it repeats or leaves out samples, and
 * is strict about what it is given. Run with a folder, it writes itself there as a program that also
 * gives a byte too many, fails or hangs, as `way` says.
 */
import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { fileURLToPath } from "node:url";

export type Way = "well" | "a byte too many" | "fail" | "hang";

/** Gives the path of the program. */
export function installStretchProgram(folder: string, way: Way = "well"): string {
  const program = join(folder, `stretch ${way}`);
  const script = fileURLToPath(import.meta.url);
  writeFileSync(program, `#!/bin/sh\nexec '${process.execPath}' '${script}' '${way}' "$@"\n`);
  chmodSync(program, 0o755);
  return program;
}

async function stretch(way: string, given: string[]) {
  const [channels = 0, sampleRate, rate = 1, frames = 0] = given.map(Number);
  if (way === "hang") return setInterval(() => {}, 1000);
  const bytes = new Uint8Array(await buffer(process.stdin));
  const isExpected = given.length === 4 && sampleRate === 48_000;
  if (way === "fail" || !isExpected || bytes.length !== channels * frames * 4) {
    console.error(`no sound can be made of ${bytes.length} bytes`);
    process.exit(3);
  }
  const samples = new Float32Array(bytes.buffer, 0, channels * frames);
  const length = Math.round(frames / rate);
  const made = Float32Array.from({ length: channels * length }, (_, at) => {
    const place = Math.min(frames - 1, Math.floor((at % length) * rate));
    return samples[Math.floor(at / length) * frames + place] as number;
  });
  process.stdout.write(new Uint8Array(made.buffer));
  if (way === "a byte too many") process.stdout.write("!");
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const [, , way = "", ...given] = process.argv;
  void stretch(way, given);
}
