import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { CutOutJob, CutOutResult } from "../../models/host/cut-out/cut-out-file.ts";
import { JPEG_COLOURS, pageColours } from "../../models/runtime/films/page-colours.ts";
import { pictureSource } from "../../models/runtime/films/still-picture.ts";
import { run } from "../../storage/media/run-program.ts";
import type { KitNeeds } from "../kit.ts";
import { alphaDecoder } from "../media/alpha-decoder.ts";

/** Seen through what is transparent: hardly any footage has it. */
const MAGENTA = "0xff00ff";
const SIZE = `scale=-2:360:${JPEG_COLOURS}`;
/** In shares of the film. */
const MOMENTS = [0.15, 0.5, 0.85];

/** A JPEG of what was cut out, as base64: of a film three moments side by side. */
export async function cutoutPreview(
  { ffmpeg, ffprobe, scratch }: Pick<KitNeeds, "ffmpeg" | "ffprobe" | "scratch">,
  { out, width, height, durationSec }: CutOutResult,
  { output, still }: Pick<CutOutJob, "output" | "still">,
  signal: AbortSignal,
): Promise<string> {
  await using folder = await scratch("vision", "cutout");
  const [made, input] = still ? await pictureSource(out) : [out];
  const draw = (args: string[]) => {
    const quiet = ["-hide_banner", "-loglevel", "error", "-y"];
    return run(ffmpeg(), [...quiet, ...args], { cwd: folder.path, input, signal });
  };
  const isAlpha = output === "alpha";
  const decoder = still ? [] : await alphaDecoder(ffprobe(), out, signal);
  // A later moment's first frame lies a little behind the background's: it would show only that.
  const colours = still ? [] : await pageColours(ffprobe(), out, signal);
  const shown = ["setpts=PTS-STARTPTS", ...colours, "format=gbrap"].join();
  const overMagenta = `[0:v]${shown}[cut];[1:v][cut]overlay=format=auto,${SIZE}`;
  const look = isAlpha
    ? [
        "-f",
        "lavfi",
        "-i",
        `color=c=${MAGENTA}:s=${width}x${height}`,
        "-filter_complex",
        overMagenta,
      ]
    : ["-vf", SIZE];
  const names: string[] = [];
  for (const share of still ? [0] : MOMENTS) {
    const name = `p_${names.length}.jpg`;
    const moment = still ? [] : ["-ss", (share * durationSec).toFixed(3)];
    await draw([...moment, ...decoder, "-i", made, ...look, "-frames:v", "1", "-q:v", "4", name]);
    names.push(name);
  }
  if (names.length > 1) {
    const side = ["-filter_complex", `hstack=inputs=${names.length}`, "-q:v", "4"];
    await draw([...names.flatMap((name) => ["-i", name]), ...side, "preview.jpg"]);
  }
  return await readFile(join(folder.path, names.length > 1 ? "preview.jpg" : "p_0.jpg"), "base64");
}
