/**
 * Stands in for the vision program of other systems, as a program of its own: mattes are one colour
 * of the frame, and photos become real JPEG files. Answers go out of turn and byte by byte, and who
 * breaks the protocol is left alone. Run with a folder, it writes itself there as a program without
 * arguments.
 */
import { execFile } from "node:child_process";
import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { z } from "zod";

/** In the order of the colours that stand for them. */
const MODES = ["video", "photo", "subject"] as const;
/** So long nothing more has to be asked until the last request is answered, and then those before. */
const QUIET_MS = 20;

/** Gives the path of the program. */
export function installVisionProgram(folder: string): string {
  const program = join(folder, "vision-program");
  const script = fileURLToPath(import.meta.url);
  writeFileSync(program, `#!/bin/sh\nexec '${process.execPath}' '${script}'\n`);
  chmodSync(program, 0o755);
  return program;
}

const id = z.int().min(1);
const side = z.int().min(1);
const Request = z.discriminatedUnion("op", [
  z.strictObject({
    id,
    op: z.literal("matte"),
    width: side,
    height: side,
    mode: z.enum(MODES).default("video"),
  }),
  z.strictObject({ id, op: z.literal("still"), path: z.string(), out: z.string() }),
]);
type Asked = { request: z.infer<typeof Request>; payload: Buffer };

function admit(header: Buffer, payload: Buffer, lastId: number): Asked {
  const request = Request.parse(JSON.parse(header.toString()));
  const length = request.op === "matte" ? request.width * request.height * 4 : 0;
  if (payload.length !== length) throw new Error(`${payload.length} bytes in place of ${length}`);
  if (request.id <= lastId) throw new Error(`the id ${request.id} came after ${lastId}`);
  return { request, payload };
}

async function answer({ request, payload }: Asked) {
  const { id } = request;
  if (request.op === "matte") {
    const colour = MODES.indexOf(request.mode);
    return write({ id }, Buffer.from(payload.filter((_value, at) => at % 4 === colour)));
  }
  try {
    const args = ["-v", "error", "-i", request.path, "-f", "mjpeg", request.out];
    await promisify(execFile)("ffmpeg", args);
    await write({ id, width: 8, height: 6 });
  } catch (error) {
    await write({ id, error: (error as { stderr: string }).stderr.trim() });
  }
}

/** The header, the sizes and a little more go byte by byte. */
async function write(header: object, payload = Buffer.alloc(0)) {
  const text = Buffer.from(JSON.stringify(header));
  const [headerSize, payloadSize] = [text, payload].map(({ length }) => {
    const size = Buffer.alloc(4);
    size.writeUInt32LE(length);
    return size;
  }) as [Buffer, Buffer];
  const slowly = Buffer.concat([headerSize, text, payloadSize, payload.subarray(0, 8)]);
  for (const byte of slowly) {
    process.stdout.write(Buffer.from([byte]));
    await nextTurn();
  }
  process.stdout.write(payload.subarray(8));
}

function serve() {
  let held = Buffer.alloc(0);
  let lastId = 0;
  let asked: Asked[] = [];
  let answering = Promise.resolve();
  let quiet: NodeJS.Timeout | undefined;

  function answerAll() {
    for (const one of asked.reverse()) answering = answering.then(() => answer(one));
    asked = [];
  }
  process.stdin.on("data", (chunk) => {
    held = Buffer.concat([held, chunk]);
    while (held.length >= 4) {
      const payloadAt = 8 + held.readUInt32LE(0);
      const end = held.length < payloadAt ? Infinity : payloadAt + held.readUInt32LE(payloadAt - 4);
      if (held.length < end) break;
      const one = admit(held.subarray(4, payloadAt - 4), held.subarray(payloadAt, end), lastId);
      lastId = one.request.id;
      asked.push(one);
      held = held.subarray(end);
    }
    clearTimeout(quiet);
    quiet = setTimeout(answerAll, QUIET_MS);
  });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) serve();
