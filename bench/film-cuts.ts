/*
 * Makes a one-minute test film, then times shotCuts on it and an ffmpeg command whose output is
 * thrown away, and returns both medians with their ratio.
 */
import { execFileSync } from "node:child_process";
import { shotCuts } from "../src/models/host/measure/shot-cuts.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";

/** Finding a film's cuts, against the same ffmpeg command that nobody reads. */
export default async function filmCuts(): Promise<string[]> {
  await using media = await mediaFolder();
  const part = ["-f", "lavfi", "-i", "testsrc2=s=1280x720:r=25:d=60", "-preset", "veryfast"];
  const film = await media.make("film.mp4", ...part);
  const found = async () => {
    const times = await shotCuts(film, 600_000, new AbortController().signal);
    // A missing result fails here too, because undefined is not 0, so a search without an answer
    // is not timed as a fast one.
    if (times?.length !== 0) throw new Error(`cuts at ${times} where there are none`);
  };
  const filters = "fps=5,scale=64:64:flags=area,showinfo";
  const output = "-fps_mode passthrough -pix_fmt rgba -f rawvideo pipe:1";
  // The shell puts the argument after the command, the film's path, into $0, so the path needs no
  // escaping here.
  const command = `ffmpeg -nostats -i "$0" -map 0:v:0 -vf ${filters} ${output} > /dev/null 2>&1`;
  const plainly = async () => {
    execFileSync("sh", ["-c", command, film]);
  };
  const [ours = 0, plain = 0] = await mediansMs(7, found, plainly);
  return [
    `the cuts of a minute: ${ours.toFixed(0)} ms, ffmpeg alone ${plain.toFixed(0)} ms`,
    `ratio: ${(ours / plain).toFixed(2)} (at most 1.3)`,
  ];
}
