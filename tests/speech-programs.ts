/**
 * Stands in for the two programs that recognise speech. To them a loud tone is a clear voice, a soft one
 * might be one, and what it says is its pitch. Like the real ones they explain themselves to who passes
 * what they don't know, and then end as if all were well. Run with a folder, the file writes them there.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";

/** What goes wrong with the recogniser. */
export type SpeechFault = "" | "fail" | "hang" | "garbage";

const NAMES = { voices: "whisper-vad-speech-segments", recognize: "whisper-cli" };
const RATE = 16_000;
const BLOCK = RATE / 100;
const LOUD = 0.05;
const SOFT = 0.005;

/** Gives the programs' paths. */
export function installSpeechPrograms(folder: string, fault: SpeechFault = "") {
  mkdirSync(folder, { recursive: true });
  const script = fileURLToPath(import.meta.url);
  const install = (kind: keyof typeof NAMES) => {
    const program = join(folder, NAMES[kind]);
    // Tests find what runs by its folder.
    const command = `exec '${process.execPath}' '${script}' ${kind} '${fault}' '${folder}' "$@"`;
    writeFileSync(program, `#!/bin/sh\n${command}\n`, { mode: 0o755 });
    return program;
  };
  return { voices: install("voices"), recognize: install("recognize") };
}

/** How loud each hundredth of a second is, and the samples. */
function readSound(path: string) {
  const file = readFileSync(path);
  const at = file.indexOf("data") + 8;
  const [channels, rate, bits] = [
    file.readUInt16LE(22),
    file.readUInt32LE(24),
    file.readUInt16LE(34),
  ];
  if (channels !== 1 || rate !== RATE || bits !== 16 || at >= file.length) {
    throw new Error(`error: failed to read audio data from ${path}`);
  }
  const samples = new Int16Array(new Uint8Array(file.subarray(at)).buffer);
  const levels = Array.from({ length: Math.floor(samples.length / BLOCK) }, (_, block) => {
    const part = samples.subarray(block * BLOCK, (block + 1) * BLOCK);
    return Math.sqrt(part.reduce((sum, one) => sum + (one / 32_768) ** 2, 0) / BLOCK);
  });
  return { samples, levels };
}

/** Where there are voices, in hundredths of a second. */
function voicesIn(levels: number[], threshold: number): [from: number, to: number][] {
  const spans: [number, number][] = [];
  for (const [at, level] of levels.entries()) {
    const probability = level > LOUD ? 0.9 : level > SOFT ? 0.3 : 0;
    if (probability <= threshold) continue;
    const last = spans.at(-1);
    if (last && at - last[1] <= 10) last[1] = at + 1;
    else spans.push([at, at + 1]);
  }
  return spans.filter(([from, to]) => to - from >= 25);
}

function findVoices(args: string[]) {
  const values = known(args, {
    np: "boolean",
    f: "string",
    t: "string",
    vm: "string",
    vt: "string",
  });
  readFileSync(String(values.vm));
  const spans = voicesIn(readSound(String(values.f)).levels, Number(values.vt ?? 0.5));
  console.log(`\nDetected ${spans.length} speech segments:`);
  for (const [index, span] of spans.entries()) {
    const [start, end] = span.map((one) => one.toFixed(2));
    console.log(`Speech segment ${index}: start = ${start}, end = ${end}`);
  }
  console.log("");
}

function recognize(given: string[], fault: string) {
  const [first = ""] = given;
  const isFile = given.length === 1 && first.startsWith("@");
  const args = isFile ? readFileSync(first.slice(1), "utf8").trimEnd().split("\n") : given;
  const texts = { f: "string", t: "string", m: "string", vm: "string", vt: "string" } as const;
  const more = { l: "string", of: "string", np: "boolean", oj: "boolean", vad: "boolean" } as const;
  const values = known(args, { ...texts, ...more });
  if (!existsSync(String(values.m))) throw new Error("error: failed to initialize whisper context");
  if (fault === "hang") return void setInterval(() => {}, 1000);
  if (fault === "fail") throw new Error("error: the sound could not be understood");
  if (fault === "garbage") return writeFileSync(`${values.of}.json`, '{ "transcription": [ {');
  const { samples, levels } = readSound(String(values.f));
  const transcription = voicesIn(levels, Number(values.vt)).map(([from, to]) => {
    const part = samples.subarray(from * BLOCK, to * BLOCK);
    const turns = part.filter((one, at) => one >= 0 && (part[at - 1] ?? 0) < 0).length;
    const pitch = Math.round((turns * 10) / (to - from)) * 10;
    return { offsets: { from: from * 10, to: to * 10 }, text: ` ${pitch} hertz.` };
  });
  const result = { language: values.l === "auto" ? "en" : values.l };
  writeFileSync(`${values.of}.json`, JSON.stringify({ result, transcription }));
}

/** The real programs take a long option after one dash too. */
function known(args: string[], options: Record<string, "string" | "boolean">) {
  const long = args.map((arg) => arg.replace(/^-(?=[a-z])/, "--"));
  const types = Object.entries(options).map(([name, type]) => [name, { type }]);
  try {
    const { values } = parseArgs({ args: long, options: Object.fromEntries(types) });
    return values as Record<string, string | boolean>;
  } catch (error) {
    console.error(`error: unknown argument: ${(error as Error).message}\nusage: …`);
    process.exit(0);
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const [, , kind = "", fault = "", _folder, ...given] = process.argv;
  try {
    if (kind === "voices") findVoices(given);
    else if (kind === "recognize") recognize(given, fault);
    else installSpeechPrograms(kind);
  } catch (error) {
    console.error((error as Error).message);
    process.exit(2);
  }
}
