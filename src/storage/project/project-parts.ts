import { createHash } from "node:crypto";
import { mkdir, readFile, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isRecord } from "../../core/payloads/fields.ts";
import { namesIn, nullIfGone, parse, readText } from "../../platform/files/read-files.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { type Project, titleOf } from "./project-manifest.ts";

export const TIMELINE_FILE = "timeline.json";
export const LISTING_FILE = "listing.json";
export const TRANSCRIPTS_DIR = "transcripts";
const OLD_CAPTIONS_FILE = "captions.json";
const FILES_AT_ONCE = 8;

type Json = Record<string, unknown>;
type Log = (line: string) => void;

/** The editor's document. The system knows only the few fields that it reads. */
export type Timeline = Json;

/** A timeline as it is stored: the transcripts lie in files of their own. */
export type SplitTimeline = {
  whole: Timeline;
  lean: Timeline;
  /** The transcripts to write, by file name. */
  transcripts: Map<string, unknown[]>;
  /** The files that the lean timeline names. */
  named: Set<string>;
  /** Whether the whole timeline held transcripts or captions itself. */
  inline: boolean;
};

/** `inside` names the transcripts that stay in the lean timeline. */
export function splitTimeline(whole: Timeline, inside?: Map<string, unknown>): SplitTimeline {
  const transcripts = new Map<string, unknown[]>();
  const named = new Set<string>();
  const split = { whole, lean: whole, transcripts, named, inline: false };
  if (!isRecord(whole.comp) || !isRecord(whole.comp.semantics)) return split;

  const { comp, hadCaptions } = cleanCaptionTrack(whole.comp);
  const stubs = Object.entries(transcriptsOf(comp)).map(([assetId, value]): [string, unknown] => {
    if (!Array.isArray(value) && !isRecord(value)) return [assetId, value];
    const name = transcriptFile(assetId);
    named.add(name);
    if (inside?.has(name)) return [assetId, value];
    if (Array.isArray(value)) transcripts.set(name, value);
    const count = Array.isArray(value) ? value.length : value.segments;
    const segments = typeof count === "number" ? count : 0;
    const stub = { file: `${TRANSCRIPTS_DIR}/${name}`, segments };
    return [assetId, isDeepStrictEqual(value, stub) ? value : stub];
  });

  split.inline = hadCaptions || transcripts.size > 0;
  const leanComp = withTranscripts(comp, stubs);
  if (leanComp !== whole.comp) split.lean = { ...whole, comp: leanComp };
  return split;
}

/** The timeline as the editor knows it, with the transcripts that were stored beside it. */
export async function mergeTimeline(
  project: Project,
  stored: Timeline,
  log: Log,
): Promise<Timeline> {
  if (!isRecord(stored.comp) || !isRecord(stored.comp.semantics)) return stored;
  const { comp } = cleanCaptionTrack(stored.comp);
  const transcripts: [string, unknown][] = [];
  for (const [assetId, value] of Object.entries(transcriptsOf(comp))) {
    const segments = isRecord(value) ? await readTranscript(project, assetId, log) : value;
    transcripts.push([assetId, segments]);
  }
  const fullComp = withTranscripts(comp, transcripts);
  return fullComp === stored.comp ? stored : { ...stored, comp: fullComp };
}

/** The stored timeline of a project with its transcripts; null when there is none that can be used. */
export async function fullAt(project: Project, log: Log): Promise<Timeline | null> {
  const stored = await storedTimeline(project);
  return stored && mergeTimeline(project, stored, log);
}

export async function storedTimeline(project: Project): Promise<Timeline | null> {
  const stored = parse(await readText(join(project.stateFolder, TIMELINE_FILE)));
  return isRecord(stored) ? stored : null;
}

/**
 * Stores a timeline with its transcripts. `text` is the whole timeline as it came, if it did.
 * Whenever the process dies, the project holds the former timeline or this one.
 */
export async function store(project: Project, split: SplitTimeline, log: Log, text?: string) {
  const file = join(project.stateFolder, TIMELINE_FILE);
  const folder = join(project.stateFolder, TRANSCRIPTS_DIR);
  await mkdir(split.transcripts.size ? folder : project.stateFolder, { recursive: true });

  const changed = new Map<string, Buffer>();
  let isReplacing = false;
  await sideBySide(split.transcripts, FILES_AT_ONCE, async ([name, segments]) => {
    const former = await readFile(join(folder, name)).catch(nullIfGone);
    const now = Buffer.from(JSON.stringify(segments));
    if (former?.equals(now)) return;
    changed.set(name, now);
    isReplacing ||= former !== null;
  });

  // The stored timeline must not meet transcripts of the next one. So that one comes first, with
  // the changed transcripts inside, until they all lie in their files.
  if (isReplacing) {
    const isAll = changed.size === split.transcripts.size;
    const partly = () => JSON.stringify(splitTimeline(split.whole, changed).lean);
    await writeAtomic(file, isAll && text !== undefined ? text : partly());
  }
  await sideBySide(changed, FILES_AT_ONCE, ([name, segments]) =>
    writeAtomic(join(folder, name), segments),
  );
  const isText = text !== undefined && split.lean === split.whole;
  await writeAtomic(file, isText ? text : JSON.stringify(split.lean));

  // While a project is opened, another page may have stored transcripts that only its next save names.
  if (text === undefined) return;
  await removeUnused(project, split.named).catch((error: Error) =>
    log(`parts no longer used stay in ${basename(project.folder)}: ${error.message}`),
  );
}

async function removeUnused({ stateFolder }: Project, named: Set<string>) {
  for (const name of await namesIn(join(stateFolder, TRANSCRIPTS_DIR))) {
    if (name.endsWith(".json") && !named.has(name)) {
      await rm(join(stateFolder, TRANSCRIPTS_DIR, name), { force: true });
    }
  }
  await rm(join(stateFolder, OLD_CAPTIONS_FILE), { force: true });
}

/** Stores transcripts alone. They stay while the stored timeline names them. */
export async function writeTranscripts({ stateFolder }: Project, transcripts: Json) {
  const folder = join(stateFolder, TRANSCRIPTS_DIR);
  await mkdir(folder, { recursive: true });
  for (const [assetId, segments] of Object.entries(transcripts)) {
    if (!Array.isArray(segments)) continue;
    await writeAtomic(join(folder, transcriptFile(assetId)), JSON.stringify(segments));
  }
}

/** A transcript with the creator's corrections; null when the editor keeps none that can be read. */
export async function correctedTranscript(
  stateFolder: string,
  assetId: string,
): Promise<unknown[] | null> {
  const file = join(stateFolder, TRANSCRIPTS_DIR, transcriptFile(assetId));
  const segments = parse(await readText(file));
  return Array.isArray(segments) ? segments : null;
}

async function readTranscript(project: Project, assetId: string, log: Log): Promise<unknown[]> {
  const segments = await correctedTranscript(project.stateFolder, assetId);
  if (segments) return segments;
  const name = transcriptFile(assetId);
  const label = basename(project.folder);
  log(`transcripts/${name} of ${label} is missing or unreadable; it is read as empty`);
  return [];
}

function transcriptFile(assetId: string): string {
  const readable = assetId.replace(/[^\w-]/g, "_").slice(0, 48);
  const digest = createHash("sha256").update(assetId).digest("hex").slice(0, 10);
  return `${readable}-${digest}.json`;
}

/** What a project list shows, as the editor wrote it, else as the timeline tells it. */
export async function metaOf(project: Project): Promise<string | null> {
  const file = join(project.stateFolder, LISTING_FILE);
  const written = parse(await readText(file).catch(() => null));
  const listing = isRecord(written) ? written : listingFrom(await storedTimeline(project));
  if (!listing) return null;
  const title = titleOf(project);
  return JSON.stringify({ ...withoutRetired(listing), id: project.id, title });
}

function listingFrom(timeline: Timeline | null) {
  if (!timeline) return null;
  const { videoDurationSec: duration, coverThumb, version, updatedAt } = timeline;
  return {
    videoDurationSec: duration === undefined || duration === null ? null : Number(duration),
    coverThumb: coverThumb ?? null,
    version: version ?? 0,
    updatedAt: updatedAt ?? 0,
  };
}

/** Fields that timelines and listings of earlier versions still have. */
export function withoutRetired({ cloud, hash, ...kept }: Json): Json {
  return kept;
}

function transcriptsOf(comp: Json): Json {
  const { transcripts } = comp.semantics as Json;
  return isRecord(transcripts) ? transcripts : {};
}

function withTranscripts(comp: Json, entries: [string, unknown][]): Json {
  const former = transcriptsOf(comp);
  if (entries.every(([assetId, value]) => value === former[assetId])) return comp;
  const transcripts = Object.fromEntries(entries);
  return { ...comp, semantics: { ...(comp.semantics as Json), transcripts } };
}

/** The editor makes the clips of its caption track anew from the transcripts. */
function cleanCaptionTrack(comp: Json): { comp: Json; hadCaptions: boolean } {
  const { managedCaptionTrackId: id } = comp.semantics as Json;
  const timeline = isRecord(comp.timeline) ? comp.timeline : {};
  const tracks: unknown[] = Array.isArray(timeline.tracks) ? timeline.tracks : [];
  const index = tracks.findIndex((one) => isRecord(one) && typeof id === "string" && one.id === id);
  const track = tracks[index];
  if (!isRecord(track)) return { comp, hadCaptions: false };

  const { clipsFile, clipCount, ...rest } = track;
  const clips: unknown[] | null = Array.isArray(track.clips) ? track.clips : null;
  const isClean = clips?.length === 0 && !("clipsFile" in track) && !("clipCount" in track);
  if (isClean) return { comp, hadCaptions: false };

  const hadCaptions = Boolean(clips?.length) || (typeof clipCount === "number" && clipCount > 0);
  const cleaned = tracks.with(index, { ...rest, clips: [] });
  const bare = { ...comp, timeline: { ...timeline, tracks: cleaned } };
  return { comp: hadCaptions ? appearanceWithCaptionsOn(bare) : bare, hadCaptions };
}

/** A look that never said whether captions show keeps showing them without their clips. */
function appearanceWithCaptionsOn(comp: Json): Json {
  const { appearance } = comp;
  if (!isRecord(appearance)) return comp;
  const style = isRecord(appearance.captionStyle) ? appearance.captionStyle : {};
  if ("on" in style) return comp;
  return { ...comp, appearance: { ...appearance, captionStyle: { ...style, on: true } } };
}
