import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { FfmpegRun } from "../../platform/ffmpeg-run.ts";
import { concatArgs, concatList } from "./encode-args.ts";
import { stillMixing, stopped } from "./export-faults.ts";
import type { DrawnPart, Film } from "./export-jobs.ts";
import type { PictureFormat } from "./formats.ts";

/** Joins the parts of a film's picture as they are, and adds the sound. */
export async function joinPicture(
  film: Film,
  parts: (DrawnPart | undefined)[],
  ffmpeg: string,
): Promise<void> {
  const drawn = parts.filter((part) => part !== undefined);
  if (drawn.length === 0 || drawn.length < parts.length) {
    throw new Error("the picture is not all there");
  }
  if (drawn.some(({ stream }) => stream !== drawn[0]?.stream)) {
    throw new Error("the parts of the picture were not encoded alike");
  }
  if (film.sound.isMixing) throw stillMixing();
  await film.sound.close();
  const list = join(film.scratch, "parts.txt");
  await writeFile(list, drawn.map(inList).join(""));
  const sound = await film.sound.forJoin();
  if (film.stopping) throw stopped();
  const format = film.format as PictureFormat;
  const { platform } = process;
  const args = concatArgs({ format, list, out: film.partial, platform, ...sound });
  film.joining = new FfmpegRun(ffmpeg, args);
  await film.joining.finish("joining the parts");
}

/** A file tells its length in whole milliseconds, by which each later part would come too late. */
function inList({ path, durationSec }: DrawnPart): string {
  const duration = durationSec ? `duration ${durationSec.toFixed(6)}\n` : "";
  return concatList([path]) + duration;
}
