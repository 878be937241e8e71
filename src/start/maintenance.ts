/*
 * Clears old and unfinished files from earlier launches and starts the prefetch of models.
 * `startMaintenance` awaits none of the jobs, so it returns while they run side by side and the
 * launch is not held up. Most jobs report a count, which is logged only when something was
 * removed. Storage, models and skills must have been started before, since their parts are used at
 * once.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { faultMessage, log } from "../core/log.ts";
import { dropOtherFrameIndexes, frameIndexDir } from "../kits/vision/frame-index.ts";
import { sweepModelScratch } from "../models/model-scratch.ts";
import { isSeparationKey } from "../models/separations/separations.ts";
import { DAY_MS, GIB_BYTES, pruneFiles } from "../platform/files/prune-files.ts";
import { sweepScratch } from "../platform/files/scratch-folder.ts";
import { removeUnfinished } from "../platform/files/unfinished.ts";
import { folder } from "../platform/identity.ts";
import { sweepExports } from "../render/exports/left-exports.ts";
import type { Storage } from "../storage/storage.ts";
import type { Models } from "./models.ts";
import type { Skills } from "./skills.ts";

/**
 * Age limit for media handles only; the readings and separated sounds have their own limits.
 */
const STALE_MEDIA_MS = 90 * DAY_MS;

/** Kept results that are made again when they are missed. */
const READINGS = [
  { name: "body", suffix: ".body", gib: 1, days: 30, what: "hand and body reading(s) not used" },
  { name: "portrait", suffix: ".portrait", gib: 2, days: 30, what: "portrait reading(s) not used" },
  { name: "mattes", suffix: ".matte", gib: 2, days: 30, what: "object matte(s) not used" },
  { name: frameIndexDir(""), suffix: ".idx", gib: 1, days: 90, what: "frame index(es) not made" },
];
const SEPARATED_LIMITS = { maxBytes: 4 * GIB_BYTES, maxAgeMs: 30 * DAY_MS };

/** Tidies the user-data folder, which is done once per launch. */
export function startMaintenance(
  { storage, models, skills }: { storage: Storage; models: Models; skills: Skills },
  isQuitting: () => boolean,
) {
  // Gets the quitting check as a function, because the answer can change while the list of media
  // in use is gathered.
  pruneMediaHandles(storage, isQuitting).catch((error) =>
    log.warn(`stale media handle prune skipped: ${faultMessage(error)}`),
  );
  for (const reading of READINGS) void pruneReadings(reading);
  dropOtherFrameIndexes(folder("userData")).then((removed) => {
    if (removed) log.info(`removed ${removed} frame index folder(s) of an earlier search model`);
  });
  // The media store is asked with a filter, so that these limits are applied to separated sounds
  // and not to whatever else it keeps.
  storage.media
    .prune(({ sig }) => isSeparationKey(sig), SEPARATED_LIMITS)
    .then((removed) => {
      if (removed) log.info(`removed ${removed} separated sound file(s) not used lately`);
    });
  sweepModelScratch().then((removed) => {
    if (removed) log.info(`removed ${removed} folder(s) a model process left behind`);
  });
  skills.inspections.pruneExpiredQuarantine().catch((error) => {
    log.warn(`external skills quarantine prune skipped: ${faultMessage(error)}`);
  });
  sweepExports().then((removed) => {
    if (removed) log.info(`removed ${removed} film(s) left unfinished`);
  });
  sweepScratch("tavren-").then((removed) => {
    if (removed) log.info(`removed ${removed} temporary folder(s) of work left unfinished`);
  });
  models.prefetch.start();
  // With `force` a folder that is already gone counts as success, so only real failures reach the
  // empty handler.
  rm(join(folder("userData"), "site-asset-cache"), { recursive: true, force: true }).catch(
    () => {}, // the next launch tries again
  );
}

/**
 * Prunes only when it is known what projects still use. A missing answer from `mediaInUse` ends
 * the job, since handles in use could not be told from stale ones. Quitting is checked after the
 * wait and right before the prune, because the app may have begun to close in between.
 */
async function pruneMediaHandles({ projects, registry }: Storage, isQuitting: () => boolean) {
  const inUse = await projects.mediaInUse();
  if (!inUse || isQuitting()) return;
  const removed = registry.prune(STALE_MEDIA_MS, inUse);
  if (removed) log.info(`pruned ${removed} stale media handle(s)`);
}

/**
 * Tidies one kind of reading by the limits in its row: "body" may keep 1 GiB for 30 days, and
 * three removed files are logged as "removed 3 hand and body reading(s) not used lately".
 */
async function pruneReadings({ name, suffix, gib, days, what }: (typeof READINGS)[number]) {
  const place = join(folder("userData"), name);
  // `performance.timeOrigin` is the moment this process began, which separates what earlier
  // launches left from files being written now.
  await removeUnfinished(place, performance.timeOrigin, false);
  const removed = await pruneFiles(place, suffix, {
    maxBytes: gib * GIB_BYTES,
    maxAgeMs: days * DAY_MS,
  });
  if (removed) log.info(`removed ${removed} ${what} lately`);
}
