import { hash } from "node:crypto";
import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { BeatAnalysis } from "../../core/answers/analysis.ts";
import { isRecord } from "../../core/payloads/fields.ts";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import { parse, readText } from "../../platform/files/read-files.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { buildFile } from "../../platform/files/write-file.ts";
import { type MediaFacts, type MediaProbe, thousandths } from "../media/media-facts.ts";
import { type SoundNote, type SoundScan, soundOf } from "../media/sound-note.ts";
import { inFolder, parentOf, placeOf, STAT_BATCH } from "../project/project-layout.ts";
import type { MediaBook, MediaEntry } from "../project/project-manifest.ts";

const ASSETS_DIR = "assets";
const MAX_DEPTH = 10;
const MAX_NAME_BYTES = 250;
const READABLE_LENGTH = 40;
/** To find out what a new file holds takes a program's run. */
const FILES_AT_ONCE = 4;
const FORMAT = "tavren-asset";

type Segment = {
  start: number;
  end: number;
  text: string;
  speaker?: string;
  lang?: string;
  words?: { text: string; start: number; end: number }[];
};

/** What is known of one asset: agents read it before they look at the file themselves. */
export type AssetSidecar = {
  format: typeof FORMAT;
  version: 1;
  assetId: string;
  /** The path of the asset's file in the project's folder. */
  file: string;
  kind: string;
  label?: string;
  sig: string;
  source: { original?: string; url?: string };
  updatedAt: number;
  media?: MediaFacts;
  transcript?: { segments: Segment[] };
  analysis?: {
    beats?: Omit<BeatAnalysis, "durationSec" | "analysedSec">;
    shots?: number[];
    sound?: SoundNote;
    [more: string]: unknown;
  };
};

/** A film that was recorded into a project, by its path there. */
export type RecordedFilm = { assetId: string; sig: string; path: string; facts: MediaFacts | null };

export type NotePatch = (note: AssetSidecar) => AssetSidecar;

type Found = { path: string; note: AssetSidecar };

/** What notes are filled from, once each. */
export type NoteSources = {
  probe: MediaProbe;
  /** The transcript that is kept for a signature. */
  transcript: (sig: string) => Promise<unknown[] | null>;
  beats?: (sig: string) => Promise<BeatAnalysis | null>;
};

/**
 * Brings a project's notes in line with its media book and answers how many were written. A note
 * goes with its asset wherever the file is moved, and what it has is never asked for again.
 */
export async function refreshSidecars(
  folder: string,
  stateFolder: string,
  book: MediaBook,
  sources: NoteSources & {
    now: () => number;
    signal?: AbortSignal;
    /** Hears of each note as it is now, with the place of its file. */
    noted?: (note: AssetSidecar, file: string) => Promise<void>;
  },
): Promise<number> {
  const found = await listSidecars(stateFolder);
  const known = new Map(found.map((one) => [one.note.assetId, one]));
  const failures = new Map<string, unknown>();
  let written = 0;
  await sideBySide(entriesByNote(book), FILES_AT_ONCE, async ([path, entry]) => {
    sources.signal?.throwIfAborted();
    const former = known.get(entry.assetId);
    const file = await placeOf(folder, entry.path);
    const note = await fill(noteOf(entry, former?.note), file, sources);
    await sources.noted?.(note, file);
    if (former?.path === path && isDeepStrictEqual(note, former.note)) return;
    try {
      await writeSidecar(stateFolder, { ...note, updatedAt: sources.now() });
      written++;
    } catch (error) {
      failures.set(entry.assetId, error);
    }
  });

  // Only now, for a file may have moved to where another one was.
  const claimed = entriesByNote(book);
  for (const { path, note } of found) {
    const isLeft = !claimed.has(path) && !failures.has(note.assetId);
    if (isLeft) await rm(inFolder(stateFolder, path), { force: true });
  }
  for (const error of failures.values()) throw error;
  return written;
}

/** Changes the notes of every asset with a signature and answers how many there are. */
export async function patchSidecars(
  stateFolder: string,
  book: MediaBook,
  sig: string,
  patch: NotePatch,
  now: number,
): Promise<number> {
  let written = 0;
  for (const [path, entry] of entriesByNote(book)) {
    if (entry.sig !== sig) continue;
    const former = await readSidecar(inFolder(stateFolder, path));
    await writeSidecar(stateFolder, { ...patch(noteOf(entry, former)), updatedAt: now });
    written++;
  }
  return written;
}

/** Null also for a file that is no note: others lie beside them. */
export async function readSidecar(file: string): Promise<AssetSidecar | null> {
  const note = parse(await readText(file).catch(() => null));
  const isNote = isRecord(note) && note.format === FORMAT && typeof note.assetId === "string";
  return isNote ? (note as AssetSidecar) : null;
}

/** What is said in a file, by its path in the project. Empty when that isn't known. */
export async function transcriptAt(stateFolder: string, path: string): Promise<Segment[]> {
  const note = await readSidecar(inFolder(stateFolder, notePath(path)));
  const segments: unknown = note?.transcript?.segments;
  return transcriptOf(Array.isArray(segments) ? segments : []);
}

export async function writeSidecar(stateFolder: string, note: AssetSidecar) {
  const text = `${JSON.stringify(note, null, 2)}\n`;
  const file = inFolder(stateFolder, notePath(note.file));
  await mkdir(dirname(file), { recursive: true });
  await buildFile(file, (part) => writeFile(part, text));
}

/** The segments of a transcript as notes have them. */
export function transcriptOf(segments: unknown[]): Segment[] {
  return segments.flatMap((segment) => {
    const said = isRecord(segment) && timed(segment, segment.text);
    if (!said) return [];
    const { speaker, lang, words } = segment;
    const spoken = (Array.isArray(words) ? words : []).flatMap(
      (word) => (isRecord(word) && timed(word, word.text ?? word.word)) || [],
    );
    return {
      ...said,
      ...(typeof speaker === "string" && { speaker }),
      ...(typeof lang === "string" && { lang }),
      ...(spoken.length && { words: spoken }),
    };
  });
}

// What measurements add to a note. Those of other kinds stay.

export function withTranscript(segments: unknown[]): NotePatch {
  const transcript = { segments: transcriptOf(segments) };
  return (note) => ({ ...note, transcript });
}

export function withShots(cutsSec: number[]): NotePatch {
  return withAnalysis({ shots: cutsSec.filter(Number.isFinite).map(thousandths) });
}

export function withSound(scan: SoundScan): NotePatch {
  const found = soundOf(scan);
  return (note) => withAnalysis({ sound: { ...note.analysis?.sound, ...found } })(note);
}

export function withBeats(analysis: BeatAnalysis): NotePatch {
  const { bpm, beatsPerBar, beats, downbeats, tempo } = analysis;
  return withAnalysis({ beats: { bpm, beatsPerBar, beats, downbeats, tempo } });
}

/** What the pointer did in a film that was recorded here. */
export function withPointer(pointer: object, facts: MediaFacts | null): NotePatch {
  return (note) => ({
    ...withAnalysis({ pointer })(note),
    ...(!note.media && facts && { media: facts }),
  });
}

function withAnalysis(more: NonNullable<AssetSidecar["analysis"]>): NotePatch {
  return (note) => ({ ...note, analysis: { ...note.analysis, ...more } });
}

/** A film's name may be so long that no disk takes it with an ending. */
function notePath(path: string): string {
  const name = path.slice(path.lastIndexOf("/") + 1);
  if (Buffer.byteLength(name) <= MAX_NAME_BYTES) return `${ASSETS_DIR}/${path}.json`;
  const short = `${sliceUtf16Safe(name, READABLE_LENGTH)} ${hash("sha256", name).slice(0, 8)}`;
  return `${ASSETS_DIR}/${parentOf(path)}/${short}.json`;
}

/** Two assets of one file would write over each other's note: the first has it. */
function entriesByNote(book: MediaBook): Map<string, MediaEntry> {
  return new Map(book.media.toReversed().map((entry) => [notePath(entry.path), entry]));
}

function noteOf(entry: MediaEntry, former?: AssetSidecar | null): AssetSidecar {
  const { assetId, kind, label, sig, original, source: url } = entry;
  const { label: _, ...kept } = former ?? { format: FORMAT, version: 1, updatedAt: 0 };
  const source = { ...(original && { original }), ...(url && { url }) };
  return { ...kept, assetId, file: entry.path, kind, ...(label && { label }), sig, source };
}

async function fill(
  note: AssetSidecar,
  file: string,
  { probe, transcript, beats }: NoteSources,
): Promise<AssetSidecar> {
  let filled = note;
  if (!note.media) {
    const media = await probe(file).catch(() => null);
    if (media) filled = { ...filled, media };
  }
  if (!note.transcript) {
    const segments = transcriptOf((await transcript(note.sig).catch(() => null)) ?? []);
    if (segments.length) filled = { ...filled, transcript: { segments } };
  }
  if (!note.analysis?.beats) {
    const analysis = await beats?.(note.sig).catch(() => null);
    if (analysis) filled = withBeats(analysis)(filled);
  }
  return filled;
}

async function listSidecars(stateFolder: string): Promise<Found[]> {
  const paths: string[] = [];
  const walk = async (path: string, depth: number) => {
    const items = await readdir(inFolder(stateFolder, path), { withFileTypes: true }).catch(
      () => [],
    );
    for (const item of items) {
      if (item.isDirectory() && depth < MAX_DEPTH) await walk(`${path}/${item.name}`, depth + 1);
      else if (item.isFile() && item.name.endsWith(".json")) paths.push(`${path}/${item.name}`);
    }
  };
  await walk(ASSETS_DIR, 0);
  const found = await sideBySide(paths, STAT_BATCH, async (path) => {
    const note = await readSidecar(inFolder(stateFolder, path));
    return note ? [{ path, note }] : [];
  });
  return found.flat();
}

function timed({ start, end }: Record<string, unknown>, text: unknown) {
  const isWhole = typeof text === "string" && Number.isFinite(start) && Number.isFinite(end);
  return isWhole
    ? { start: thousandths(Number(start)), end: thousandths(Number(end)), text }
    : null;
}
