/**
 * Stands in for the vision program of other systems, as a program of its own: mattes are one colour
 * of the frame, and photos become real JPEG files. Run with a folder, it writes itself there as a
 * program without arguments.
 */
import { execFile } from "node:child_process";
import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";

const COLOURS = ["video", "photo", "subject"];

/** Gives the path of the program. */
export function installVisionProgram(folder: string): string {
  const program = join(folder, "vision-program");
  const script = fileURLToPath(import.meta.url);
  writeFileSync(program, `#!/bin/sh\nexec '${process.execPath}' '${script}'\n`);
  chmodSync(program, 0o755);
  return program;
}

type Request = { id: number; op: string; mode: string; path: string; out: string };

async function answer({ id, op, mode, path, out }: Request, rgba: Buffer) {
  if (op === "matte") {
    const colour = COLOURS.indexOf(mode);
    write({ id }, Buffer.from(rgba.filter((_value, at) => at % 4 === colour)));
    return;
  }
  try {
    const args = ["-v", "error", "-i", path, "-f", "mjpeg", out];
    await promisify(execFile)("ffmpeg", args);
    write({ id, width: 8, height: 6 });
  } catch (error) {
    write({ id, error: (error as { stderr: string }).stderr.trim() });
  }
}

/** In small pieces, as a pipe may hand them on. */
function write(header: object, payload = Buffer.alloc(0)) {
  const text = Buffer.from(JSON.stringify(header));
  const sizes = [text, payload].map(({ length }) => Buffer.from(new Uint32Array([length]).buffer));
  const frame = Buffer.concat([sizes[0] as Buffer, text, sizes[1] as Buffer, payload]);
  for (let at = 0; at < frame.length; at += 3) process.stdout.write(frame.subarray(at, at + 3));
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  let held = Buffer.alloc(0);
  process.stdin.on("data", (chunk) => {
    held = Buffer.concat([held, chunk]);
    const asked: [Request, Buffer][] = [];
    while (held.length >= 4) {
      const payloadAt = 8 + held.readUInt32LE(0);
      const end = held.length < payloadAt ? Infinity : payloadAt + held.readUInt32LE(payloadAt - 4);
      if (held.length < end) break;
      asked.push([
        JSON.parse(held.toString("utf8", 4, payloadAt - 4)),
        held.subarray(payloadAt, end),
      ]);
      held = held.subarray(end);
    }
    for (const [request, payload] of asked.reverse()) void answer(request, payload); // the last first
  });
}
