/*
 * Makes an hour of noise and a second recording that is the first without its opening seven
 * seconds, then times syncSounds on the pair. Two baselines decode both files, one after the
 * other, to mono at 8000 samples a second.
 */
import { execFileSync } from "node:child_process";
import { syncSounds } from "../src/models/host/sync/sync-sounds.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";

/** Aligning two recordings of an hour, against decoding both. */
export default async function alignedHours(): Promise<string[]> {
  await using media = await mediaFolder();
  const noise = "anoisesrc=r=48000:d=3600:a=0.3,tremolo=f=3:d=0.9";
  const first = await media.make("first.m4a", "-f", "lavfi", "-i", noise, "-b:a", "96k");
  // Cut by copying, without encoding again, so the second recording begins at second 7 of the
  // first.
  const second = await media.make("second.m4a", "-ss", "7", "-i", first, "-c", "copy");
  const aligned = async () => {
    const { signal } = new AbortController();
    const [, found] = await syncSounds("ffmpeg", "ffprobe", [first, second], signal);
    // A missing result counts as 0, which is 7 seconds off and so throws as well.
    if (Math.abs((found?.startsAtSec ?? 0) - 7) > 0.1) throw new Error(JSON.stringify(found));
  };
  // Decoding yields 3600 * 8000 * 4 bytes, about 115 MB a recording. Through `cat` they cross a
  // pipe, as they must for a program that reads them; into /dev/null they do not.
  const decodedInto = (target: string) => async () => {
    for (const path of [first, second]) {
      const command = `ffmpeg -v error -i "$0" -ac 1 -ar 8000 -f f32le pipe:1 ${target}`;
      execFileSync("sh", ["-c", command, path]);
    }
  };
  const jobs = [aligned, decodedInto("| cat > /dev/null"), decodedInto("> /dev/null")];
  const [ours = 0, read = 0, unread = 0] = await mediansMs(3, ...jobs);
  return [
    `two recordings of an hour: ${ours.toFixed(0)} ms`,
    `decoded by ffmpeg into cat: ${read.toFixed(0)} ms, and with nobody reading: ${unread.toFixed(0)} ms`,
    `ratios: ${(ours / read).toFixed(2)} and ${(ours / unread).toFixed(2)} (at most 1.5)`,
  ];
}
