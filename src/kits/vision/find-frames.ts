/*
 * Finds moments by comparing the vector of a text query with stored vectors of frames. A call
 * gathers its sources, starts a job for those without an index, waits for a limited time and then
 * ranks whatever is ready, so a large folder gives a partial answer rather than none. Indexes are
 * kept on disk by content signature, which lets later searches, and files that were moved, use
 * them again. The job knows nothing of the query, so different questions about the same files
 * share one round of indexing.
 */
import { dirname } from "node:path";
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type {
  LocalTool,
  ToolContent,
  ToolContext,
} from "../../agents/tool-server/tool-contract.ts";
import { breather } from "../../models/runtime/breather.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { folder } from "../../platform/identity.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";
import { arr, bool, int, obj, say, str } from "../../studio/tool-schemas/builders.ts";
import type { KitNeeds } from "../kit.ts";
import { cancelSchema, waitMsOf, waitSecSchema } from "../media/job-arguments.ts";
import { cellFilter, drawSheet } from "../media/picture-sheet.ts";
import { numberOr, refOf } from "../media/picture-source.ts";
import type { Signed } from "../media/signed-sources.ts";
import { frameIndexDir, hasIndex, indexFile, readIndex, writeIndex } from "./frame-index.ts";
import { loadTokenizer, type Tokenizer } from "./query-tokenizer.ts";
import { type Hit, rankHits, type Scored, scoresOf } from "./rank-hits.ts";
import { searchSources, unreadable } from "./search-sources.ts";

const NAME = "find_frames";
const INDEX_STEP_SEC = 1;
/**
 * At one frame a second this is reached after 900 s, or 15 minutes.
 */
const INDEX_MAX_FRAMES = 900;
const USUAL_TOP = 8;
const MOST_FAILED = 20;
/**
 * Bounds the index checks and also the index reads, and with them how many whole indexes are in
 * memory together.
 */
const READS_AT_ONCE = 8;
/**
 * Three full rows of four. Hits past the twelfth are in the receipt but have no picture.
 */
const SHEET_CELLS = 12;
const SHEET_COLUMNS = 4;
const CELL = 300;

const DESCRIPTION = say(
  "Finds moments by describing the picture, over every frame (one a second; sparser past 15 minutes) of a video, a photo, a folder of them or project assets, on this computer, free.",
  'Write the query as what is seen, in English: "a red car on a wet street at night", "close-up of hands typing" (Chinese and other languages are understood but match less reliably).',
  "It matches the picture, not what is said: that is the transcript.",
  "Returns the best moments in source seconds with score (the picture–text match, rarely above 0.25) and strength 0–1 (how far it stands out from the other frames searched, 0 when nothing does), and a sheet of their pictures: check them by eye.",
  "A file is indexed the first time it is searched (about 4 s per minute of video) and kept, so later searches are instant.",
  "A call waits up to waitSec; a large folder answers with what is indexed so far and a jobId to wait on with wait_jobs.",
);

const INPUT = obj(
  {
    query: str("What the picture shows, in English."),
    path: str(
      "A video, a photo or a folder of them on this computer (absolute, or relative to your working directory).",
    ),
    assetIds: arr(str(), { description: "Project assets to search." }),
    top: int(`Moments to return (default ${USUAL_TOP}).`, 1),
    sheet: bool("A picture of each moment (default true)."),
    waitSec: waitSecSchema,
    cancel: cancelSchema,
  },
  ["query"],
);

/** Finds the moments of footage that show what an agent describes. */
export function findFrames(needs: KitNeeds): LocalTool {
  const { jobs } = needs;
  const lane = needs.lanes.models;
  const indexDir = frameIndexDir(folder("userData"));
  const fileOf = ({ sig }: Signed) => indexFile(indexDir, sig);
  // Holds the promise rather than the result, so searches that arrive during the first load share
  // it.
  let tokenizer: Promise<Tokenizer> | undefined;

  async function tokensOf(query: string): Promise<Int32Array> {
    const { clipConfig } = lane.config;
    if (!clipConfig) throw new Error("frame search is not installed in this copy of the app");
    tokenizer ??= loadTokenizer(dirname(clipConfig)).catch((error) => {
      tokenizer = undefined; // the next search tries again
      throw error;
    });
    return (await tokenizer).encode(query);
  }

  // Makes and stores the index of one source. A file that can't be read ends quietly without one;
  // `call` later notices the gap and reports it.
  async function indexOf(source: Signed, stop: AbortSignal) {
    // Checked again at the file's turn, since another job may have written the index after the
    // list of missing ones was made.
    if (await hasIndex(fileOf(source))) return;
    const { sig, kind } = source;
    // Its folder may have got another name while the others were read.
    const path = (await needs.pathForSig(sig)) ?? source.path;
    const index = await readUnchanged([{ sig, path }], () =>
      kind === "image"
        ? lane.indexStill(path, stop)
        : lane.indexFrames(path, INDEX_STEP_SEC, INDEX_MAX_FRAMES, stop),
    ).catch(() => null); // the others can be searched all the same
    // The catch above swallows an abort as well. Without this check a cancelled job would carry on
    // with the remaining files.
    stop.throwIfAborted();
    // An empty index is not stored, so the file still counts as missing and the next search tries
    // it again.
    if (index?.times.length) await writeIndex(fileOf(source), index);
  }

  // The results are matched to the sources by position, so they must come back in the order of
  // `sources`.
  async function withoutIndex(sources: Signed[]): Promise<Signed[]> {
    const are = await sideBySide(sources, READS_AT_ONCE, (source) => hasIndex(fileOf(source)));
    return sources.filter((_, at) => !are[at]);
  }

  /** One index after the other is in memory: those of a large folder have gigabytes. */
  async function scored(sources: Signed[], query: Float32Array): Promise<Scored<Signed>[]> {
    const breathe = breather();
    const found = await sideBySide(sources, READS_AT_ONCE, async (source) => {
      const index = await readIndex(fileOf(source));
      await breathe();
      // Covers an index that could not be read as well as one whose vectors differ in length from
      // the query's. Such a source drops out and is not counted as searched.
      if (index?.dim !== query.length) return [];
      // The times are copied so that the result holds no view into the index, whose memory can go
      // once the scores are worked out.
      return [{ source, times: index.times.slice(), scores: scoresOf(index, query) }];
    });
    return found.flat();
  }

  async function call(args: Record<string, unknown>, ctx: ToolContext, signal: AbortSignal) {
    const query = asText(args.query).trim();
    if (!query) throw new Error("`query` must say what the picture shows");
    const { sources, failed } = await searchSources(needs, args, ctx);
    // With some usable sources the failures go into the receipt; with none they become the reason
    // of the error, at most five of them.
    if (sources.length === 0) {
      const why =
        failed.length > 0 ? JSON.stringify(failed.slice(0, 5)) : "no video or photo found there";
      throw new Error(`nothing to search: ${why}`);
    }
    // Sorting makes the key independent of the order in which files were found. The query is left
    // out, so a cancel or another question over the same files reaches the same job.
    const key = sources
      .map(({ sig }) => sig)
      .sort()
      .join();
    if (args.cancel === true) return receiptContent(jobs.cancel(ctx, NAME, key));

    const missing = await withoutIndex(sources);
    // False when every source has its index. The checks of `job` further down rely on that, and
    // such a call goes straight to ranking.
    const job =
      missing.length > 0 &&
      jobs.start(ctx, {
        kind: NAME,
        key,
        async run(report, stop) {
          await lane.needs("clipImage", stop);
          for (const [done, source] of missing.entries()) {
            // Reported before the work on each file: with four missing, the third starts at 2 / 4
            // = 0.5.
            report(done / missing.length);
            await indexOf(source, stop);
          }
          return { indexed: missing.length };
        },
        reuse: () => false, // an index is missing, whatever was done before
        row: ({ indexed }) => ({
          indexed,
          next: `Indexed: call ${NAME} again for the moments.`,
        }),
      });
    // A job that fails or outlasts the wait does not end the search; the indexes that exist are
    // still ranked.
    if (job) await jobs.answer(job, waitMsOf(args.waitSec), signal).catch(() => {}); // its row tells

    const vector = await lane.embedText(await tokensOf(query), signal);
    if (!vector) throw new Error("the query could not be read; try again");
    // Goes through all sources again, so files that the job finished during the wait are included.
    const ready = await scored(sources, vector);
    // Rounds and keeps at least one: 2.6 becomes 3, and 0 becomes 1.
    const top = Math.max(1, Math.round(numberOr(args.top, USUAL_TOP)));
    const hits = rankHits(ready, top);
    const row = job && (await jobs.source().read(job.id, ctx));
    // True for any status but success, so also for a job that failed or was cancelled. The receipt
    // passes on the status and error, which tell these apart.
    const isIndexing = row && row.status !== "succeeded";
    const searched = new Set(ready.map(({ source }) => source));
    // A source without a result is called unreadable once indexing has succeeded or none was
    // needed. Before that it may simply be waiting for its turn.
    const misses = [
      ...failed,
      ...(isIndexing ? [] : sources.filter((source) => !searched.has(source)).map(unreadable)),
    ];
    const receipt = {
      query,
      searched: ready.length,
      frames: ready.reduce((sum, { times }) => sum + times.length, 0),
      hits: hits.map(({ source, ...found }) => ({
        ...refOf(source),
        label: source.label,
        ...found,
      })),
      ...(misses.length > 0 && { failed: misses.slice(0, MOST_FAILED) }),
      ...(isIndexing && {
        indexing: {
          status: row.status,
          jobId: job.id,
          of: sources.length,
          ready: ready.length,
          ...(row.error !== undefined && { error: row.error }),
        },
        next: "Some files are still being indexed: these moments come from the ones ready. Wait with wait_jobs on indexing.jobId, then search again.",
      }),
    };
    const isShown = args.sheet !== false && hits.length > 0;
    return receiptContent(receipt, isShown ? await hitSheet(needs, hits, signal) : []);
  }

  return {
    name: NAME,
    description: DESCRIPTION,
    inputSchema: INPUT,
    available: () => lane.clipImageAvailable && lane.clipTextAvailable,
    call: (args, ctx, signal) => call(asRecord(args), ctx, signal),
  };
}

/** Pictures of the first hits. The answer is good without them, too. */
async function hitSheet(
  needs: KitNeeds,
  hits: Hit<Signed>[],
  signal: AbortSignal,
): Promise<ToolContent[]> {
  const shown = hits.slice(0, SHEET_CELLS);
  // A photo has no moment to seek to, so `at` is given for videos alone.
  const shots = shown.map(({ source: { path, kind }, t }) => ({
    path,
    ...(kind === "video" && { at: t }),
  }));
  // Any failure in here, an abort included, leaves the receipt without a sheet instead of losing
  // the hits.
  try {
    await using scratch = await needs.scratch("vision", "frames");
    // Fewer hits than columns make a narrower sheet: two hits give two columns, with no empty
    // cells beside them.
    const columns = Math.min(SHEET_COLUMNS, shots.length);
    const drawn = { columns, folder: scratch.path, filter: cellFilter(CELL, CELL), signal };
    const sheet = await drawSheet(needs, shots, drawn);
    const text = `Sheet: the first ${shown.length} hits in order, left to right, top to bottom.`;
    return [
      { type: "text", text },
      { type: "image", data: sheet.toString("base64"), mimeType: "image/jpeg" },
    ];
  } catch {
    return [];
  }
}
