/*
 * Turns what an agent gives, a path or an asset id, into a short MP3 file from which a voice can
 * be cloned. voiceSource finds the source; voiceSample then probes it, settles the stretch, cuts
 * it into the caller's folder and measures how loud the result is. Refusals about sound and length
 * come before the cutting, while silence is measured on the finished sample. The caller owns the
 * folder and has to keep it for as long as it needs the file.
 */
import { basename, join } from "node:path";
import { asText } from "../../agents/runtimes/loosely.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { probeWithLength } from "../../models/runtime/films/media-length.ts";
import { thousandths } from "../../models/runtime/rounded.ts";
import { monoInPlace } from "../../models/runtime/sound/mono-sound.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";
import { run } from "../../storage/media/run-program.ts";
import type { KitNeeds } from "../kit.ts";
import { assetRow } from "../media/sound-files.ts";
import { readGiven } from "./given-files.ts";

const VOICE_SAMPLE_MIN_SEC = 10;
const VOICE_SAMPLE_MAX_SEC = 300;
/**
 * The mean volume in decibels that a sample has to exceed.
 */
const QUIET_DB = -50;
/**
 * Ten minutes for the program runs of one sample together, since they share one signal.
 */
const PROGRAM_MS = 10 * 60_000;

type Args = Record<string, unknown>;
type Needs = Pick<KitNeeds, "editors" | "pathForSig" | "ffmpeg" | "ffprobe">;
/** A small MP3 file of somebody who speaks, and which seconds of the source it has. */
export type VoiceSample = { file: string; from: number; to: number };

const told = (seconds: number) => seconds.toFixed(1);

/** The file from which a voice is to be cloned. */
export async function voiceSource(
  { editors, pathForSig }: Needs,
  args: Args,
  ctx: ToolContext,
): Promise<string> {
  // A path wins over an assetId when both are given.
  const given = asText(args.path).trim();
  if (given) {
    const found = await readGiven(given, ctx);
    if ("error" in found) throw new Error(`${found.error}: ${found.fix}`);
    // Only pictures are refused here; whether a video has any sound is for voiceSample to find
    // out.
    if (found.kind !== "image") return found.path;
    throw new Error("not_audio: a voice is cloned from an audio or video file");
  }
  const assetId = asText(args.assetId).trim();
  if (!assetId) throw new Error("source_needed: pass assetId or path");
  const { kind, contentSig } = await assetRow(editors, ctx, assetId);
  if (kind === "image") {
    throw new Error("not_audio: a voice is cloned from an audio or video asset");
  }
  // An asset without a signature isn't looked up, and ends in the same refusal as one whose file
  // isn't found.
  const sig = asText(contentSig);
  const path = sig && (await pathForSig(sig));
  if (path) return path;
  throw new Error(
    "not_on_this_computer: this asset's file is not on this computer; pass audioAssetId of an audio file in the account instead, or ask the creator for the file",
  );
}

/** Cuts a sample out of a file, and refuses what no voice could be cloned from. */
export async function voiceSample(
  { ffmpeg, ffprobe }: Needs,
  path: string,
  range: unknown,
  folder: string,
  signal: AbortSignal,
): Promise<VoiceSample> {
  const facts = await probeWithLength(ffprobe)(path);
  if (!facts?.audio) throw new Error("no_sound: this file has no sound to clone a voice from");
  // An unknown length counts as 0: without a range that gives [0, 0], which is refused below as
  // too short, and with one the stretch is taken as asked.
  const [from, to] = stretchIn(range, facts.durationSec ?? 0);
  const seconds = to - from;
  // Counted after the range was fitted to the source: [35, 60] of a 40 s file leaves 5 s and is
  // refused.
  if (seconds < VOICE_SAMPLE_MIN_SEC) {
    throw new Error(
      `sample_too_short: cloning needs 10 s or more of the person speaking; this is ${told(seconds)} s`,
    );
  }
  // Exactly 300 s still passes.
  if (seconds > VOICE_SAMPLE_MAX_SEC) {
    throw new Error(
      "range_needed: cloning takes at most 5 minutes; pass range, 10–300 s where only that person speaks clearly (the transcript shows where)",
    );
  }

  const file = join(folder, "voice-sample.mp3");
  const program = ffmpeg();
  const limits = {
    signal: AbortSignal.any([signal, AbortSignal.timeout(PROGRAM_MS)]),
    faultOf: (_code: number | null, said: string) =>
      `${basename(program)} failed: ${said.split("\n").slice(-3).join(" ")}`,
  };
  const { input, mono } = await monoInPlace(program, path, from, seconds, limits.signal);
  // At 128 kbit/s the longest sample, 300 s, comes to about 4.8 MB.
  const small = [...mono, "-ar", "44100", "-c:a", "libmp3lame", "-b:a", "128k"];
  const quietly = ["-hide_banner", "-loglevel", "error", "-y"];
  await readUnchanged([{ path }], () =>
    run(program, [...quietly, ...input, ...small, file], limits),
  );
  // volumedetect reports in the log at info level, so this run can't have the "-loglevel error" of
  // the one before. The decoded sound itself is discarded.
  const measured = ["-i", file, "-af", "volumedetect", "-f", "null", "-"];
  const log = await run(program, ["-hide_banner", "-nostats", ...measured], limits);
  const [, mean = "-inf"] = /mean_volume: (\S+) dB/.exec(log) ?? [];
  // Number("-inf") is NaN, which fails any comparison. The negation turns that into a refusal,
  // where a plain mean <= QUIET_DB would let a log without a usable value pass.
  if (!(Number(mean) > QUIET_DB)) {
    throw new Error(
      "no_speech_heard: that stretch is nearly silent; pick a range where the person speaks",
    );
  }
  // Rounded for the answer; the cut was made with the numbers as they came.
  return { file, from: thousandths(from), to: thousandths(to) };
}

/** The stretch that is asked for; `length` is 0 for a file that doesn't say how long it is. */
function stretchIn(range: unknown, length: number): [from: number, to: number] {
  if (range === undefined || range === null) return [0, length];
  // Anything but an array of two leaves both undefined, which the next check refuses.
  // Number.isFinite converts nothing, so "5" is refused as well.
  const [from, to] = Array.isArray(range) && range.length === 2 ? range : [];
  if (!(Number.isFinite(from) && Number.isFinite(to) && from >= 0 && to > from)) {
    throw new Error("invalid_range: range is [fromSec, toSec] in the source, from before to");
  }
  if (length > 0 && from >= length) {
    throw new Error(`invalid_range: the source is ${told(length)} s long`);
  }
  // An end beyond the source is drawn back to it: [30, 60] of 40 s becomes [30, 40]. With an
  // unknown length there is nothing to hold it to, so it stays.
  return [from, length > 0 ? Math.min(to, length) : to];
}
