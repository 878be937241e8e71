import { readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { isRecord } from "../../core/payloads/fields.ts";
import { move } from "../../platform/files/move.ts";
import { namesIn, nullIfGone, parse, readText } from "../../platform/files/read-files.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { HISTORY_DIR, listCheckpoints, readCheckpoint } from "./checkpoints.ts";
import { type Project, titleOf } from "./project-manifest.ts";
import {
  mergeTimeline,
  splitTimeline,
  store,
  TIMELINE_FILE,
  type Timeline,
  TRANSCRIPTS_DIR,
  withoutRetired,
} from "./project-parts.ts";

const UNREADABLE_SETTLE_MS = 300;

type Needs = {
  /** Answers the timeline with what changed in the project's folder; the same one if nothing did. */
  tidy: (timeline: Timeline) => Promise<Timeline>;
  /** Hears of the earlier timeline that is about to take the place of a damaged one. */
  goBack: (timeline: Timeline) => Promise<void>;
  /** Hears that the timeline is stored with what `tidy` added. */
  stored: (timeline: Timeline) => Promise<void>;
  log: (line: string) => void;
  now: () => number;
};

/** The timeline as the editor opens it, or null when there is none. */
export async function readTimeline(
  project: Project,
  needs: Needs,
  isRecovery = false,
): Promise<string | null> {
  const text = await readText(join(project.stateFolder, TIMELINE_FILE));
  if (text === null) return null;
  const stored = parse(text);
  if (!isRecord(stored)) return isRecovery ? text : recoverTimeline(project, needs, text);

  const full = await mergeTimeline(project, stored, needs.log);
  const timeline = await needs.tidy(full);
  const isChanged = timeline !== full;
  const split = splitTimeline(isChanged ? { ...stored, context: timeline.context } : stored);
  const title = titleOf(project);
  if (isChanged || split.inline) {
    // The project opens all the same, and the editor's next save stores what this one can't.
    await store(project, split, needs.log)
      .then(() => needs.stored(timeline))
      .catch((error: Error) => {
        const lack = isChanged
          ? "does not say yet what changed in its folder"
          : "keeps its transcripts and captions inside";
        needs.log(`${TIMELINE_FILE} of ${title} ${lack}: ${error.message}`);
      });
  }
  return JSON.stringify({ ...withoutRetired(timeline), id: project.id, title });
}

/** Some other program may be writing it. If not, the newest checkpoint takes its place. */
async function recoverTimeline(
  project: Project,
  needs: Needs,
  unreadable: string,
): Promise<string | null> {
  await sleep(UNREADABLE_SETTLE_MS);
  const file = join(project.stateFolder, TIMELINE_FILE);
  const bytes = await readFile(file).catch(nullIfGone);
  if (!bytes || isRecord(parse(bytes.toString()))) return readTimeline(project, needs, true);

  const mark = `unreadable-${needs.now()}`;
  const keptAs = (await keptCopyOf(bytes, project)) ?? `timeline.${mark}.json`;
  await writeAtomic(join(project.stateFolder, keptAs), bytes);
  const history = join(project.stateFolder, HISTORY_DIR);
  const newest = (await listCheckpoints(history)).at(-1);
  const timeline = newest && (await readCheckpoint(history, newest.id));
  const what = `${TIMELINE_FILE} of ${basename(project.folder)}`;
  if (!timeline) {
    needs.log(`${what} cannot be read and has no earlier version; it is kept as ${keptAs}`);
    return unreadable;
  }
  const transcripts = join(project.stateFolder, TRANSCRIPTS_DIR);
  await move(transcripts, `${transcripts}.${mark}`).catch(nullIfGone); // they may be newer
  await needs.goBack(timeline);
  await store(project, splitTimeline(timeline), needs.log);
  const outcome = "and the project opens at its last kept version";
  needs.log(`${what} could not be read; it is kept as ${keptAs} ${outcome}`);
  return readTimeline(project, needs, true);
}

/** Without an earlier version the damaged timeline stays, and is met at every opening. */
async function keptCopyOf(bytes: Buffer, { stateFolder }: Project): Promise<string | null> {
  for (const name of await namesIn(stateFolder)) {
    if (!name.startsWith("timeline.unreadable-")) continue;
    if ((await readFile(join(stateFolder, name))).equals(bytes)) return name;
  }
  return null;
}
