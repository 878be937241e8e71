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
  const needle = asSearched(query.trim());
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
      const found = segments.filter(({ text }) => asSearched(text).includes(needle));
      for (const { start, end, text } of found.slice(0, MAX_HITS_PER_FILE)) {
        hits.push({ path, at: start, to: end, text });
      }
    }
  }
  return hits;
}

/**
 * Letter case, accents, kinds of apostrophes and the widths of letters make no difference: recognisers and
 * keyboards have them or not. Only capitals are alike in all languages: Turkish has two small ones for
 * "I", German "ß" for "SS". Few write Korean blanks as the rules want them, and some recognisers part Chinese and
 * Japanese words.
 */
function asSearched(text: string): string {
  const plain = text
    .normalize("NFKD")
    .replace(/[\u0300-\u036f]/g, "")
    .replace(/[‘’ʼ]/g, "'");
  const whole = plain.toUpperCase().normalize("NFC");
  return whole.replace(/\s*([\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}])\s*/gu, "$1");
}
