import type { TranscriptHit } from "../../core/answers/panel.ts";
import { STAT_BATCH } from "../project/project-layout.ts";
import type { MediaBook, MediaEntry } from "../project/project-manifest.ts";
import { correctedTranscript } from "../project/project-parts.ts";
import { transcriptAt, transcriptOf } from "../project-media/asset-notes.ts";
import CHINESE from "./chinese-letters.json" with { type: "json" };

/** After this many no further files are looked at. */
const MAX_HITS = 200;
const MAX_HITS_PER_FILE = 3;
/** Where speech has them is the recogniser's choice. Those within numbers count. */
const PUNCTUATION = /[-–—;!?"“”„«»()[\]¿¡、。「」『』]|(?<!\d)[.,:]|[.,:](?!\d)/g;
/** Who types them means them: "e-bike" and "a.m." aren't in "the bike" and "a man". */
const INNER_MARK = /(?<=\p{L})[-.](?=\p{L})/gu;

export async function searchTranscripts(
  stateFolder: string,
  book: MediaBook,
  query: string,
): Promise<TranscriptHit[]> {
  const hasInnerMark = query.search(INNER_MARK) >= 0;
  const fold = (text: string) => {
    const having = (mark: string) => asSearched(text.replace(INNER_MARK, mark)).trim();
    if (hasInnerMark) return having("_");
    const apart = having(" ");
    // Who looks for "wifi" finds "Wi-Fi", too. The ends are those that a neighbour's words go on from.
    return text.search(INNER_MARK) < 0 ? apart : [apart, having(""), apart].join("\n");
  };
  const needle = fold(query);
  const hits: TranscriptHit[] = [];
  if (!needle) return hits;
  const shown = book.media.filter(({ hidden }) => !hidden);
  // Names are misheard, and creators look for them as they have corrected them.
  const read = async ({ path, assetId }: MediaEntry) => ({
    path,
    corrected: transcriptOf(
      (await correctedTranscript(stateFolder, assetId).catch(() => null)) ?? [],
    ),
    heard: await transcriptAt(stateFolder, path),
  });
  for (let next = 0; next < shown.length; next += STAT_BATCH) {
    const batch = await Promise.all(shown.slice(next, next + STAT_BATCH).map(read));
    for (const { path, corrected, heard } of batch) {
      if (hits.length >= MAX_HITS) return hits;
      const asCorrected = saidIn(corrected, needle, fold);
      const found = asCorrected.length > 0 ? asCorrected : saidIn(heard, needle, fold);
      for (const { start, end, text } of found.slice(0, MAX_HITS_PER_FILE))
        hits.push({ path, at: start, to: end, text });
    }
  }
  return hits;
}

type Said = { start: number; end: number; text: string };

/** The segments that hold a phrase, and where it lies over the end of one, that with the next. */
function saidIn(segments: readonly Said[], needle: string, fold: (text: string) => string): Said[] {
  const texts = segments.map(({ text }) => fold(text));
  return segments.flatMap((segment, i) => {
    const [text = "", nextText = ""] = texts.slice(i, i + 2);
    if (text.includes(needle)) return segment;
    const next = segments[i + 1];
    if (!next || nextText.includes(needle)) return [];
    const seam = evenlySpaced(`${text.slice(-needle.length)} ${nextText.slice(0, needle.length)}`);
    if (!seam.includes(needle)) return [];
    return { start: segment.start, end: next.end, text: `${segment.text} ${next.text}` };
  });
}

/**
 * Recognisers write "这个" also for who says and types "這個". The pairs are those of the Unicode CLDR, Copyright
 * Unicode, Inc., under the Unicode License V3.
 */
const SIMPLIFIED = new Map(
  CHINESE.simplified.split(" ").map((pair) => [...pair] as [string, string]),
);
const TRADITIONAL = new RegExp(`[${[...SIMPLIFIED.keys()].join("")}]`, "g");

/**
 * Letter case, accents, apostrophes and the widths of letters make no difference: recognisers and keyboards have
 * them or not. Only capitals are alike in all languages: Turkish has two small ones for "I", German "ß" for "SS".
 * Few write Korean blanks as the rules want them, and some recognisers part Chinese, Japanese and Thai words.
 */
function asSearched(text: string): string {
  const plain = text
    .normalize("NFKD")
    .replace(/[\u0300-\u036f]/g, "")
    .replace(/['‘’ʼ]/g, "");
  const capitals = plain
    .toUpperCase()
    .replace(TRADITIONAL, (letter) => SIMPLIFIED.get(letter) ?? letter);
  return evenlySpaced(capitals.normalize("NFC").replace(PUNCTUATION, " "));
}

function evenlySpaced(text: string): string {
  const even = text.replace(/\s{2,}|[^\S ]/g, " ");
  return even.replace(
    /\s*([\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}\p{scx=Thai}])\s*/gu,
    "$1",
  );
}
