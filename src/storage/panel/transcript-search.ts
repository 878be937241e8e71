import type { TranscriptHit } from "../../core/answers/panel.ts";
import type { MediaBook } from "../project/project-manifest.ts";
import { transcriptAt } from "../project-media/asset-notes.ts";

/** After this many no further file is looked at. */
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
  for (const { path, hidden } of book.media) {
    if (hits.length >= MAX_HITS) break;
    if (hidden) continue;
    const segments = await transcriptAt(stateFolder, path);
    const found = segments.filter(({ text }) => text.toLocaleLowerCase().includes(needle));
    for (const { start, end, text } of found.slice(0, MAX_HITS_PER_FILE)) {
      hits.push({ path, at: start, to: end, text });
    }
  }
  return hits;
}
