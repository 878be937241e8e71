import { createHash, hash } from "node:crypto";
import { createReadStream } from "node:fs";
import { realpath, utimes } from "node:fs/promises";
import { basename, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { askEditor, editorCall } from "../../agents/tool-server/editor-call.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import type { MediaKind } from "../../core/answers/media.ts";
import { probeWithLength } from "../../models/runtime/films/media-length.ts";
import { stillSize } from "../../models/runtime/films/still-picture.ts";
import { keepName } from "../../platform/files/being-written.ts";
import { asOnDisk } from "../../platform/files/file-names.ts";
import { buildFile } from "../../platform/files/write-file.ts";
import { contentSigForFile } from "../../storage/media/content-signature.ts";
import { isCutOff } from "../../storage/media/cut-off.ts";
import { run } from "../../storage/media/run-program.ts";
import { hasSameBytes } from "../../storage/media/same-bytes.ts";
import { GENERATED_DIR, kindAt, pathInside } from "../../storage/project/project-layout.ts";
import type { MediaEntry } from "../../storage/project/project-manifest.ts";
import type { KitNeeds } from "../kit.ts";
import { type GivenFile, type GivenLut, type GivenMiss, unreadable } from "./given-files.ts";
import { editorFirst, knownAs, listedMedia } from "./known-media.ts";
import { freeCopy, type Placed, placeFile } from "./place-file.ts";

const RELEASE_MS = 60_000;

export type IntoProjectNeeds = Pick<
  KitNeeds,
  | "editors"
  | "ffmpeg"
  | "ffprobe"
  | "registerMedia"
  | "projectFolder"
  | "projectDataFolder"
  | "folderlessMediaDir"
  | "scratch"
> & { scratchRoots: string[] };

type Row = Record<string, unknown>;
type Brought = { rows: Row[]; misses: GivenMiss[] };

/** The id under which a project's editor knows a file of this computer, by its content signature. */
export const assetIdOf = (sig: string) => `file_${hash("sha256", sig).slice(0, 12)}`;

/** Makes files media of the project, and tells of each under which id and where it lies. */
export async function intoProject(
  needs: IntoProjectNeeds,
  ctx: ToolContext,
  files: GivenFile[],
  signal: AbortSignal,
): Promise<Brought> {
  await editorFirst(needs, ctx, signal);
  const folder = await needs.projectFolder(ctx.projectId).catch(() => null);
  using _ = keepName(folder);
  const home = folder && (await realpath(folder).catch(() => folder));
  const listed = await listedMedia(needs, ctx.projectId);
  const misses: GivenMiss[] = [];
  const sounds = new Map<string, string>();
  async function placeOf(path: string): Promise<Placed> {
    const own = home && (await equalIn(home, listed, path));
    if (own && (!isWav(path) || (await hasSameBytes(path, own)))) {
      return { placed: "kept", path: own };
    }
    if (!home || !(own || (await isTakenForOne(sounds, path)))) {
      return placeFile(needs, ctx, home, path);
    }
    const mark = (copy: string) => copyMarked(needs.ffmpeg(), path, copy, signal);
    if (kindAt(pathInside(home, path) ?? "") === "generated") {
      await buildFile(path, mark);
      return { placed: "kept", path };
    }
    await using scratch = await needs.scratch("files", "sound");
    const marked = join(scratch.path, basename(path));
    await mark(marked);
    const place = { home, dir: GENERATED_DIR, elsewhere: needs.folderlessMediaDir(ctx.projectId) };
    return { placed: "copied", path: await freeCopy(place, marked) };
  }
  const placed: (GivenFile & Placed & { facts: Facts })[] = [];
  for (const file of files) {
    signal.throwIfAborted();
    const facts = await shownFacts(needs.ffprobe, file.path, file.kind);
    if (facts) placed.push({ ...file, facts, ...(await placeOf(file.path)) });
    else misses.push(unreadable(file.given));
  }

  // What has lain there for some seconds the project finds by itself, and would list a second time.
  const now = new Date();
  const copied = placed.filter((file) => file.placed === "copied");
  await Promise.all(copied.map(({ path }) => utimes(path, now, now).catch(() => {})));

  const registered: ((typeof placed)[number] & { sig: string })[] = [];
  for (const file of placed) {
    const [entry] = await needs.registerMedia([file.path]);
    if (entry?.contentSig) registered.push({ ...file, sig: entry.contentSig });
    else misses.push(unreadable(file.given));
  }

  // The project may have found meanwhile what this call, or an interrupted one, has put there.
  const known = await listedMedia(needs, ctx.projectId);
  const found = registered.map(({ given, path, kind, facts, placed: how, sig }) => {
    const id = assetIdOf(sig);
    const { assetId, label } = knownAs(known, sig, id) ?? { assetId: id, label: basename(path) };
    const { durationSec, width, height, hasAudio } = facts;
    const size = width && height ? { width, height } : {};
    const length = kind !== "image" && durationSec ? { durationSec } : {};
    const heard = kind === "video" ? { hasAudio } : {};
    return {
      sig,
      path,
      asset: { id: assetId, kind, localSig: sig, label, ...size, ...length, ...heard },
      row: { path: given, assetId, kind, label, placed: how, ...length, ...size },
    };
  });
  if (found.length === 0) return { rows: [], misses };

  const assets = found.map(({ asset }) => asset);
  await editorCall(needs.editors, ctx, "register_media", { assets }, { signal });
  await released(needs, ctx, signal);
  const kept = new Map(
    (await listedMedia(needs, ctx.projectId)).map(({ sig, path }) => [sig, path]),
  );
  const rows = found.map(({ sig, path, row }) => {
    const inProject = kept.get(sig);
    return { ...row, ...(inProject ? { inProject } : { file: path }) };
  });
  return { rows, misses };
}

/** Makes colour looks the project's own. */
export async function lutsIntoProject(
  needs: IntoProjectNeeds,
  ctx: ToolContext,
  luts: GivenLut[],
  signal: AbortSignal,
): Promise<Brought> {
  const rows: Row[] = [];
  const misses: GivenMiss[] = [];
  for (const { given, path, text } of luts) {
    const asked = { name: basename(path), text };
    const limits = { signal, timeoutMs: RELEASE_MS };
    const taken = await askEditor(needs.editors, ctx, "tavren/lut", asked, limits);
    if (taken.ref) {
      const { ref, label, size, file } = taken;
      rows.push({
        path: given,
        kind: "lut",
        lut: ref,
        label,
        size,
        ...(file !== undefined && { inProject: file }),
      });
    } else {
      const fix = `The project did not take this LUT (${taken.error ?? "no answer"}).`;
      misses.push({ path: given, error: "lut_not_kept", fix });
    }
  }
  if (rows.length > 0) await released(needs, ctx, signal);
  return { rows, misses };
}

/** Has the editor store what it was told. If it can't now, it does so later. */
async function released(needs: IntoProjectNeeds, ctx: ToolContext, signal: AbortSignal) {
  const limits = { signal, timeoutMs: RELEASE_MS };
  await askEditor(needs.editors, ctx, "tavren/release", {}, limits).catch(() => {});
}

const isWav = (path: string) => /\.wav$/i.test(path);

/**
 * Whether a sound has the signature of another one, of which `sounds` keeps the first: each speaker of a round
 * may have a track, as long as the others and silent while they talk.
 */
async function isTakenForOne(sounds: Map<string, string>, path: string): Promise<boolean> {
  if (!isWav(path)) return false;
  const sig = await contentSigForFile(path);
  const first = sounds.get(sig) ?? path;
  sounds.set(sig, first);
  return first !== path && !(await hasSameBytes(path, first));
}

/**
 * Copies a sound so that its signature is its own. That is made of few of its bytes, and would be the same for
 * one in which a sentence was said anew. The same sound always gets the same mark.
 */
async function copyMarked(ffmpeg: string, path: string, copy: string, signal: AbortSignal) {
  const content = createHash("sha256");
  await pipeline(createReadStream(path), content, { signal });
  const mark = ["-metadata", `encoded_by=${content.digest("hex")}`, "-bitexact"];
  const sound = ["-i", path, "-c", "copy", ...mark, "-f", "wav", "-rf64", "auto"];
  await run(ffmpeg, ["-v", "error", ...sound, copy], { signal });
}

type Facts = { width?: number; height?: number; durationSec?: number | null; hasAudio?: boolean };

/** Pages may show these even where they can't be read here. */
const RARELY_READ = /\.(svg|hei[cf])$/i;

/**
 * The picture as it is shown: what a phone took upright may be stored lying. Null for what is empty, damaged
 * or cut off, as programs leave it that fail, or no picture but what a site says in its place.
 */
async function shownFacts(
  ffprobe: () => string,
  path: string,
  kind: MediaKind,
): Promise<Facts | null> {
  if (kind === "image") {
    return (await stillSize(ffprobe(), path)) ?? (RARELY_READ.test(path) ? {} : null);
  }
  const told = await probeWithLength(ffprobe)(path);
  if (!told?.container || (await isCutOff(path).catch(() => false))) return null;
  const { video, audio, durationSec } = told;
  const isTurned = Math.abs(video?.rotation ?? 0) % 180 === 90;
  const [width, height] = isTurned ? [video?.height, video?.width] : [video?.width, video?.height];
  return { durationSec, width, height, hasAudio: audio !== undefined };
}

/** Another file in which the project has the same content already. */
async function equalIn(home: string, listed: MediaEntry[], path: string): Promise<string | null> {
  const sig = await contentSigForFile(path);
  for (const one of listed) {
    if (one.sig !== sig || one.hidden) continue;
    const own = await realpath(await asOnDisk(join(home, one.path))).catch(() => null);
    if (own === path) return null;
    if (own && (await contentSigForFile(own).catch(() => null)) === sig) return own;
  }
  return null;
}
