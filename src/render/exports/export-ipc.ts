/*
 * Connects the IPC calls about exports to NativeExports and ExportParts. A page opens an export,
 * which first asks for a save path, then sends sound, frames or encoded pieces, or has windows
 * draw the picture in parts, and ends with finish or abort. The windows that draw parts make the
 * calls that carry a token. An export counts as running work from its opening until finish, abort
 * or its own stop, and progress of mixing and drawing goes back to the page that asked.
 */
import { type Call, handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { scoped } from "../../core/log.ts";
import { pageLocale } from "../../core/navigation.ts";
import { whilePageAsks } from "../../core/page-asks.ts";
import type { NativeExportMix, NativeExportOpen } from "../../core/payloads/exports.ts";
import { contentSigsIn } from "../../core/payloads/fields.ts";
import { workEnded, workStarted } from "../../core/running-work.ts";
import { send } from "../../platform/browser/ipc.ts";
import { nameWithEnd } from "../../platform/files/file-names.ts";
import { folder } from "../../platform/identity.ts";
import type { ExportParts } from "./export-parts.ts";
import { type ExportFormat, NATIVE_EXPORT_EXTENSION } from "./formats.ts";
import type { NativeExports } from "./native-exports.ts";
import { framesIn, windowCount } from "./parts-run.ts";
import { askSavePath } from "./save-path.ts";
import { exportWorkerPlan, type WorkerHint, type WorkerPlan } from "./worker-plan.ts";

const log = scoped("export-parts");

/**
 * Raw samples don't say their own rate or channel count, so mixedSound is told both. mixExport
 * isn't passed them, so what it writes has to match.
 */
const MIX_RATE = 48_000;
const MIX_CHANNELS = 2;

const FILTER_NAMES: Record<ExportFormat, string> = {
  prores: "ProRes",
  hevc: "HEVC",
  h264: "MP4",
  wav: "WAV",
  m4a: "M4A",
  mp3: "MP3",
};

type MixPlan = NativeExportMix["plan"];

/** Mixes the sound of a film into a file of raw samples, from files by their content signatures. */
type MixExport = (
  plan: MixPlan,
  paths: Record<string, string>,
  out: string,
  progress: (fraction: number) => void,
  signal: AbortSignal,
) => Promise<unknown>;

type Needs = {
  exports: NativeExports;
  parts: ExportParts;
  findBySig(sig: string): Promise<{ path: string } | null>;
  mixExport: MixExport;
};

/** Answers the editor, which exports, and the windows that draw parts for it. */
export function registerExportHandlers({ exports, parts, ...sound }: Needs) {
  registerExportMixIpc({ exports, ...sound });
  registerExportPartsIpc(parts, exports);
  // An export can also stop without a call from its page, and its entry as running work has to go
  // then too.
  exports.onStopped((exportId, owner) => workEnded(owner, exportId));

  handle(IPC.nativeExportOpen, async (call, request) => {
    const opened = await whilePageAsks(call.sender, undefined, (signal) =>
      openExport(exports, call, request, signal),
    );
    // No chosen path and a page that left meanwhile both come back as null, and the page hears of
    // them as canceled, not as an error.
    return opened ?? { canceled: true as const };
  });
  handle(IPC.nativeExportAudio, ({ ownerId }, { exportId, samples, sampleRate, channels }) =>
    exports.audio(ownerId, exportId, samples, sampleRate, channels),
  );
  handle(IPC.nativeExportFrame, ({ ownerId }, { exportId, rgba }) =>
    exports.frame(ownerId, exportId, rgba),
  );
  handle(IPC.nativeExportWrite, ({ ownerId }, { exportId, position, data }) =>
    exports.write(ownerId, exportId, position, data),
  );
  // The work ends whether finishing succeeds or fails; with a plain `then`, a failed export would
  // go on counting as running.
  handle(IPC.nativeExportFinish, ({ ownerId }, { exportId }) =>
    exports.finish(ownerId, exportId).finally(() => workEnded(ownerId, exportId)),
  );
  // The work counts as ended at once, before the abort has settled.
  handle(IPC.nativeExportAbort, ({ ownerId }, { exportId }) => {
    workEnded(ownerId, exportId);
    return exports.abort(ownerId, exportId);
  });
}

function registerExportMixIpc({ exports, findBySig, mixExport }: Omit<Needs, "parts">) {
  handle(IPC.nativeExportMix, async ({ sender, ownerId }, { exportId, plan }) => {
    const paths = await pathsOf(plan, findBySig);
    // One missing source gives up the whole mix before anything is written, and the page gets
    // false instead of a film with gaps in its sound.
    if (!paths) return false;
    exports.noteSources(exportId, Object.keys(paths));
    const progress = (fraction: number) =>
      send(sender, IPC.nativeExportMixProgress, { exportId, fraction });
    return exports.mixedSound(ownerId, exportId, MIX_RATE, MIX_CHANNELS, async (out, signal) => {
      await mixExport(plan, paths, out, progress, signal);
      return true;
    });
  });
}

function registerExportPartsIpc(parts: ExportParts, exports: NativeExports) {
  handle(IPC.nativeExportWorkers, async ({ ownerId }, hint) => {
    // Which process is the page's isn't known, so what it uses counts as not measured.
    const plan = await exportWorkerPlan(undefined, hint);
    const { durationSec } = hint;
    const { workers } = plan;
    // Without a duration in the hint the key is left out altogether, not set to undefined.
    exports.noteWorkerHint(ownerId, { workers, ...(durationSec !== undefined && { durationSec }) });
    log.info(describePlan(plan, hint));
    return workers;
  });
  handle(IPC.nativeExportParts, ({ sender, ownerId }, { exportId, ...request }) => {
    // The length follows from the ranges asked for: 300 frames at 30 fps count as 10 seconds.
    const durationSec = framesIn(request.parts) / request.render.fps;
    exports.noteExportDetails(exportId, { workers: windowCount(request), durationSec });
    exports.noteSources(exportId, contentSigsIn(request.document));
    const locale = pageLocale(sender.getURL());
    // The answer tells only whether all windows have begun. The page learns through
    // nativeExportPartsDone when the ranges are drawn, and gets the counts of frames in between.
    return parts.start(ownerId, exportId, { ...request, locale }, (done, total) =>
      send(sender, IPC.nativeExportPartsProgress, { exportId, done, total }),
    );
  });
  handle(IPC.nativeExportPartsDone, ({ ownerId }, { exportId }) => parts.done(ownerId, exportId));

  // From here on the callers are the drawing windows. The token names the part and comes with the
  // request, while the owner comes from the call itself; ExportParts compares the two.
  handle(IPC.exportPartTake, ({ ownerId }, { token }) => parts.take(ownerId, token));
  handle(IPC.exportPartEncoder, ({ ownerId }, { token, ready }) =>
    parts.encoder(ownerId, token, ready),
  );
  handle(IPC.exportPartOpen, ({ ownerId }, { token, ...size }) => parts.open(ownerId, token, size));
  handle(IPC.exportPartProgress, ({ ownerId }, { token, done }) =>
    parts.progress(ownerId, token, done),
  );
  handle(IPC.exportPartFinish, ({ ownerId }, { token, stream }) =>
    parts.finish(ownerId, token, stream),
  );
  handle(IPC.exportPartClaim, ({ ownerId }, { token }) => parts.claim(ownerId, token));
  handle(IPC.exportPartFail, ({ ownerId }, { token, message }) =>
    parts.failPart(ownerId, token, message),
  );
}

/** Asks where to, and opens an export unless the page has left its document meanwhile. */
async function openExport(
  exports: NativeExports,
  { sender, ownerId }: Call,
  { suggestedName, ...spec }: NativeExportOpen,
  signal: AbortSignal,
) {
  const extension = NATIVE_EXPORT_EXTENSION[spec.format];
  // Drops one known ending, in any case of letters, so that it doesn't stay in front of the new
  // one: "trip.MP4" becomes "trip", and "trip.mov.mp4" becomes "trip.mov".
  const bare = suggestedName.replace(/\.(mp4|mov|webm|prores|hevc|h264|wav|m4a|mp3)$/i, "");
  const filter = { name: FILTER_NAMES[spec.format], extensions: [extension] };
  const path = await askSavePath(
    sender,
    nameWithEnd(bare, `.${extension}`),
    filter,
    folder("videos"),
  );
  // The page may have left while the dialog was up; then a chosen path is ignored and no export
  // opens.
  if (!path || signal.aborted) return null;
  const exportId = await exports.open(ownerId, { ...spec, target: path });
  // Opening takes time as well, so the page is checked again. Nobody would be left to finish this
  // export, and it is aborted before it is noted as running work.
  if (signal.aborted) {
    await exports.abort(ownerId, exportId);
    return null;
  }
  workStarted(ownerId, exportId, "export");
  const encode = exports.singleEncoding(exportId);
  return { canceled: false as const, exportId, path, ...(encode && { encode }) };
}

/** The files of all that a mix needs, or null when one of them can't be found. */
async function pathsOf({ sources, clips }: MixPlan, findBySig: Needs["findBySig"]) {
  const paths: Record<string, string> = {};
  // The set looks up a signature once, even when it is among the sources and several clips use it
  // too.
  for (const sig of new Set([...Object.values(sources), ...clips.map(({ source }) => source)])) {
    const found = await findBySig(sig);
    if (!found) return null;
    paths[sig] = found.path;
  }
  return paths;
}

/**
 * One line for the log. A width of 1920, a height of 1080 and 59.6 seconds read "1920x1080 60s"; a
 * missing or zero side reads "default".
 */
function describePlan(plan: WorkerPlan, { width, height, durationSec }: WorkerHint): string {
  const { workers, tier, heavy, availableBytes, budgetBytes, perWorkerBytes, override } = plan;
  const size = width && height ? `${width}x${height}` : "default";
  const duration = durationSec === undefined ? "" : ` ${Math.round(durationSec)}s`;
  // Rounded to whole units of 1024 × 1024 bytes: 1,610,612,736 bytes read "1536 MiB".
  const mib = (bytes: number) => `${Math.round(bytes / 1024 ** 2)} MiB`;
  return [
    `export workers: ${workers} (tier ${tier}`,
    heavy ? "heavy" : "light",
    size + duration,
    `available ${mib(availableBytes)}`,
    `budget ${mib(budgetBytes)}`,
    `per-worker ${mib(perWorkerBytes)}${override === undefined ? "" : `, override=${override}`})`,
  ].join(", ");
}
