import { mkdtempDisposable, rename, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ProjectFolders } from "../src/storage/project-folders.ts";

const MIB = 1024 * 1024;
const TIMELINE_BYTES = 15 * MIB;
const ROUNDS = 20;

/** Saving a large timeline against the least it can cost: parse it, write it, flush it, rename it. */
export default async function saveTimeline(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const projects = new ProjectFolders({
    root: join(temp.path, "Videos"),
    dataRoot: join(temp.path, "projects"),
    trash: async () => {},
    log: console.warn,
  });

  const lines: string[] = [];
  for (const transcriptBytes of [0, 5 * MIB]) {
    const savedMs: number[] = [];
    const leastMs: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const text = timeline(round, transcriptBytes);
      const save = async () =>
        savedMs.push(await timeOf(() => projects.write("film", "project", text)));
      const least = async () =>
        leastMs.push(await timeOf(() => parseAndWrite(join(temp.path, "least.json"), text)));
      // Who comes second also clears up the first one's memory.
      for (const job of round % 2 ? [least, save] : [save, least]) await job();
    }
    const saved = median(savedMs);
    const least = median(leastMs);
    const inside = transcriptBytes ? ", 5 MiB of it transcripts that get files of their own" : "";
    const times = `${saved.toFixed(0)} ms against ${least.toFixed(0)} ms`;
    lines.push(
      `saving a timeline of 15 MiB${inside}: ${(saved / least).toFixed(2)} times as long (${times})`,
    );
  }
  return lines;
}

function timeline(round: number, transcriptBytes: number): string {
  const clip = { assetId: "local_0123456789", from: 1.25, to: 7.5, label: "Interview", fx: [0, 1] };
  const segment = { start: 1.25, end: 7.5, text: "and then we went down to the harbour" };
  const assets = transcriptBytes ? 50 : 0;
  const segments = listOf(segment, transcriptBytes / 50);
  const transcripts = Array.from({ length: assets }, (_, asset) => [`asset${asset}`, segments]);
  const tracks = [{ clips: listOf(clip, TIMELINE_BYTES - transcriptBytes) }];
  const semantics = { transcripts: Object.fromEntries(transcripts) };
  return JSON.stringify({ title: "Film", round, comp: { semantics, timeline: { tracks } } });
}

function listOf(item: object, bytes: number): object[] {
  return Array(Math.floor(bytes / (JSON.stringify(item).length + 1.01))).fill(item);
}

async function parseAndWrite(path: string, text: string) {
  JSON.parse(text);
  await writeFile(`${path}.part`, text, { flush: true });
  await rename(`${path}.part`, path);
}

async function timeOf(job: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await job();
  return performance.now() - start;
}

function median(values: number[]): number {
  return values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}
