/*
 * Builds two JSON texts of about 15 MiB, one all clips and one a third transcripts, and saves each
 * through ProjectFolders and by bare file calls. The two texts show whether the kind of content
 * changes the cost, not only its size.
 */
import { mkdtempDisposable, rename, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ProjectFolders } from "../src/storage/project-folders.ts";
import { mediansMs } from "../tests/medians.ts";

const MIB = 1024 * 1024;
const ROUNDS = 21;

/** Saving a large timeline against the least it can cost: parse it, write it, flush it, rename it. */
export default async function saveTimeline(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const projects = new ProjectFolders({
    root: join(temp.path, "Videos"),
    dataRoot: join(temp.path, "projects"),
    trash: async () => {},
    log: console.warn,
  });
  const plain = join(temp.path, "plain.json");

  async function measure(what: string, text: string) {
    const [saveMs = 0, leastMs = 0] = await mediansMs(
      ROUNDS,
      () => projects.write("film", "project", text),
      async () => {
        JSON.parse(text);
        // Flushed before the rename, so the final name never points to a text that is not yet on
        // disk.
        await writeFile(`${plain}.part`, text, { flush: true });
        await rename(`${plain}.part`, plain);
      },
    );
    const times = `${saveMs.toFixed(0)} ms against ${leastMs.toFixed(0)} ms`;
    return `saving ${what}: ${(saveMs / leastMs).toFixed(2)} times as long (${times})`;
  }

  // Awaited in turn, so the two measurements do not compete for the disk.
  return [
    await measure("a timeline of 15 MiB", timeline(15 * MIB, 0)),
    await measure("one with 5 MiB of transcripts inside", timeline(10 * MIB, 5 * MIB)),
  ];
}

function timeline(clipBytes: number, transcriptBytes: number): string {
  const clip = { assetId: "local_0123456789", from: 1.25, to: 7.5, label: "Interview", fx: [0, 1] };
  const segment = { start: 1.25, end: 7.5, text: "and then we went down to the harbour" };
  // Fifty assets share the transcript bytes; with zero bytes there are none, and `transcripts`
  // stays an empty object.
  const assets = Array.from({ length: transcriptBytes ? 50 : 0 }, (_, asset) => `asset${asset}`);
  const segments = listOf(segment, transcriptBytes / 50);
  // All assets refer to one array in memory, but JSON.stringify writes it out for each, which
  // gives the full size.
  const transcripts = Object.fromEntries(assets.map((assetId) => [assetId, segments]));
  const tracks = [{ clips: listOf(clip, clipBytes) }];
  return JSON.stringify({
    title: "Film",
    comp: { semantics: { transcripts }, timeline: { tracks } },
  });
}

function listOf(item: object, bytes: number): object[] {
  // Each item costs its own JSON and a comma. A clip is 82 characters, so 15 MiB hold
  // floor(15728640 / 83.01) = 189,478 of them. The list repeats one object, which must therefore
  // not be changed.
  return Array(Math.floor(bytes / (JSON.stringify(item).length + 1.01))).fill(item);
}
