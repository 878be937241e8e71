import type { TranscriptHit } from "../../core/answers/panel.ts";
import { STAT_BATCH } from "../project/project-layout.ts";
import type { MediaBook, MediaEntry } from "../project/project-manifest.ts";
import { transcriptAt } from "../project-media/asset-notes.ts";

/** After this many no further files are looked at. */
const MAX_HITS = 200;
const MAX_HITS_PER_FILE = 3;

export async function searchTranscripts(
  stateFolder: string,
  book: MediaBook,
  query: string,
): Promise<TranscriptHit[]> {
  const needle = query.trim().toLocaleLowerCase();
  const hits: TranscriptHit[] = [];
  if (!needle) return hits;
  const shown = book.media.filter(({ hidden }) => !hidden);
  const read = async ({ path }: MediaEntry) => ({
    path,
    segments: await transcriptAt(stateFolder, path),
  });
  for (let next = 0; next < shown.length; next += STAT_BATCH) {
    const batch = await Promise.all(shown.slice(next, next + STAT_BATCH).map(read));
    for (const { path, segments } of batch) {
      if (hits.length >= MAX_HITS) return hits;
      const found = segments.filter(({ text }) => text.toLocaleLowerCase().includes(needle));
      for (const { start, end, text } of found.slice(0, MAX_HITS_PER_FILE)) {
        hits.push({ path, at: start, to: end, text });
      }
    }
  }
  return hits;
}
