/*
 * Writes 5,000 files into 50 folders, packs them with `tar`, and times unpackTarGz and `tar` on
 * that one archive. Every run starts with an empty target folder, and making it so is part of both
 * times.
 */
import { mkdir, mkdtempDisposable, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { run } from "../src/platform/run.ts";
import { unpackTarGz } from "../src/shell/packs/unpack-tar.ts";
import { mediansMs } from "../tests/medians.ts";

const FILES = 5000;
const FILE_BYTES = 40_000;
const FOLDERS = 50;
const ROUNDS = 5;

/** Unpacking a pack of 5,000 files, together 200 MB, against `tar xzf`. */
export default async function unpack(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const [source, archive, target] = ["source", "pack.tar.gz", "target"].map((name) =>
    join(temp.path, name),
  ) as [string, string, string];
  // Scripts, as a pack holds them, each beginning somewhere else.
  const script = await readFile(new URL("../package-lock.json", import.meta.url));
  // Twice the script, so that a file can start up to 4,999 bytes in and still find more text
  // behind it.
  const text = Buffer.concat([script, script]);
  for (let folder = 0; folder < FOLDERS; folder++) {
    await mkdir(join(source, `assets-${folder}`), { recursive: true });
  }
  for (let file = 0; file < FILES; file++) {
    // File n starts n bytes into the text; Buffer.alloc repeats the text if it ends before the
    // file is full.
    const bytes = Buffer.alloc(FILE_BYTES, text.subarray(file));
    // Four random bytes in every 40, a tenth of the file, keep gzip from shrinking the repeated
    // text to almost nothing.
    for (let at = 0; at < FILE_BYTES; at += 40)
      bytes.writeUInt32LE((Math.random() * 2 ** 32) >>> 0, at);
    await writeFile(join(source, `assets-${file % FOLDERS}`, `${file}.js`), bytes);
  }
  // Shared by the packing and all rounds of `tar`: the ten minutes run from here.
  const long = AbortSignal.timeout(600_000);
  const names = Array.from({ length: FOLDERS }, (_, folder) => `assets-${folder}`);
  await run("tar", ["--format=ustar", "-czf", archive, "-C", source, ...names], long);

  // Clearing first matters to both: files left from the last run would have to be replaced rather
  // than made.
  const into = async (job: () => Promise<unknown>) => {
    await rm(target, { recursive: true, force: true });
    await mkdir(target);
    await job();
  };
  // Exactly what the pack holds, 5,000 * 40,000 = 200,000,000 bytes, so the limits must admit a
  // pack that just meets them.
  const limits = { maxFiles: FILES, maxBytes: FILES * FILE_BYTES, maxFileBytes: FILE_BYTES };
  const [ownMs = 0, tarMs = 0] = await mediansMs(
    ROUNDS,
    () => into(() => unpackTarGz(archive, target, limits)),
    () => into(() => run("tar", ["-xzf", archive, "-C", target], long)),
  );
  return [
    `unpacking 5,000 files: ${ownMs.toFixed(0)} ms`,
    `tar xzf: ${tarMs.toFixed(0)} ms`,
    `ratio: ${(ownMs / tarMs).toFixed(2)}`,
  ];
}
