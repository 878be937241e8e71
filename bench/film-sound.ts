/*
 * Runs three comparisons on generated pink noise: mixing three ten-minute tracks with effects
 * against an ffmpeg filter graph, the peak memory of a 60-minute mix against that of a 6-minute
 * one, and a sound scan against plain decoding. An hour looped from the first track feeds the
 * memory runs. The mixes and ffmpeg write to the same output file, so they have to run one after
 * another.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import type { MixPlan } from "../src/models/host/mix/mix-plan.ts";
import { startLane } from "../tests/lanes.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";

const MINUTE_SEC = 60;
const PRESETS = ["voice", "warm", "bright"] as const;
/** The same effects as the presets, as ffmpeg has them. */
const FILTERS = [
  "highpass=f=80,bass=f=120:g=-2,equalizer=f=1500:t=q:w=1:g=3.5,treble=f=8000:g=2",
  "bass=f=120:g=3,equalizer=f=1500:t=q:w=1:g=0.5,treble=f=8000:g=-2.5",
  "bass=f=120:g=-1.5,equalizer=f=1500:t=q:w=1:g=1.5,treble=f=8000:g=4",
];
const COMPRESSOR = "acompressor=threshold=-22dB:ratio=4:attack=8:release=140:knee=2:makeup=1.5";

/** Mixing a film's sound and measuring it, against ffmpeg doing the same and decoding it. */
export default async function filmSound(): Promise<string[]> {
  await using media = await mediaFolder();
  const noise = (seed: number) => `anoisesrc=c=pink:a=0.4:seed=${seed}:d=${10 * MINUTE_SEC}`;
  const stereo = ["-ac", "2", "-ar", "48000"];
  const tracks = await Promise.all(
    PRESETS.map((name, seed) =>
      media.make(`${name}.m4a`, "-f", "lavfi", "-i", noise(seed), ...stereo),
    ),
  );
  // Looping 5 more times plays the track 6 times, which makes 60 minutes, and copying the stream
  // spares a new encoding.
  const hour = await media.make(
    "hour.m4a",
    "-stream_loop",
    "5",
    "-i",
    `${tracks[0]}`,
    "-c",
    "copy",
  );
  const out = media.path("mixed.f32");

  // Gives a function that mixes once and resolves to the worker's peak memory in MiB. Each call
  // starts a lane of its own, so that an earlier mix does not count towards the peak.
  const mix = (minutes: number, files: string[], loudness?: MixPlan["loudness"]) => async () => {
    await using lane = startLane();
    const plan: MixPlan = {
      totalSec: minutes * MINUTE_SEC,
      segs: [],
      sources: {},
      clips: files.map((source, track) => {
        const audioFx = { eqPreset: PRESETS[track % 3], compressor: "voice" };
        return { clip: { id: `${track}`, volumeDb: -6, audioFx }, source };
      }),
      tones: [],
      ...(loudness && { loudness }),
    };
    // The files are keyed by path, so two clips of the same hour share one entry, while their ids,
    // 0 and 1, keep them apart.
    await lane.mixExport(plan, Object.fromEntries(files.map((file) => [file, file])), out);
    const { pid } = await lane.worker();
    // VmHWM is the highest resident memory of the process in kB, so 204800 gives 200 MiB. It has
    // to be read before the lane is disposed at the end of this function.
    return Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, "utf8"))?.[1]) / 1024;
  };
  const chains = FILTERS.map((chain, at) => `[${at}]${chain},${COMPRESSOR},volume=-6dB[t${at}]`);
  // With normalize=0 amix adds the tracks without scaling them down, so their levels stay as the
  // chains left them.
  const graph = `${chains.join(";")};[t0][t1][t2]amix=3:normalize=0`;
  const raw = ["-f", "f32le", "-y", out];
  const inputs = tracks.flatMap((track) => ["-i", track]);
  const ffmpeg = async (...args: string[]) => execFileSync("ffmpeg", ["-v", "error", ...args]);
  const [ours = 0, plain = 0] = await mediansMs(3, mix(10, tracks), () =>
    ffmpeg(...inputs, "-filter_complex", graph, ...raw),
  );

  const target = { targetLufs: -14, gainDb: 0 };
  // Both runs read the same hour-long file, so only the length of the mix differs.
  const short = await mix(6, [hour, hour], target)();
  const long = await mix(60, [hour, hour], target)();

  await using lane = startLane();
  const [film = ""] = tracks;
  const [scan = 0, decode = 0] = await mediansMs(
    5,
    () => lane.scanSound(film, ["peaks", "level", "loudness"]),
    async () =>
      execFileSync("sh", ["-c", 'ffmpeg -v error -i "$0" -f f32le - | cat > /dev/null', film]),
  );
  const seconds = (ms: number) => `${(ms / 1000).toFixed(1)} s`;
  return [
    `10 minutes of three tracks with effects: ${seconds(ours)}, ffmpeg ${seconds(plain)}`,
    `ratio: ${(ours / plain).toFixed(2)} (at most 2)`,
    `peak memory of 60 minutes: ${long.toFixed(0)} MiB, of 6 minutes ${short.toFixed(0)} MiB`,
    `ratio: ${(long / short).toFixed(2)} (at most 1.2)`,
    `waveform, level and loudness of 10 minutes: ${seconds(scan)}, decoding ${seconds(decode)}`,
    `ratio: ${(scan / decode).toFixed(2)} (at most 1.5)`,
  ];
}
