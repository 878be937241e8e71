import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { run } from "../src/platform/run.ts";
import { PATIENCE_MS } from "./processes.ts";

/** A folder for media made with ffmpeg, for `await using`. */
export async function mediaFolder() {
  const folder = await mkdtempDisposable(join(tmpdir(), "tavren-media-"));
  return {
    path: (name: string) => join(folder.path, name),
    /** Makes a file from ffmpeg's arguments and gives its path. */
    async make(name: string, ...args: string[]): Promise<string> {
      const file = join(folder.path, name);
      await run("ffmpeg", ["-v", "error", ...args, file], AbortSignal.timeout(PATIENCE_MS));
      return file;
    },
    [Symbol.asyncDispose]: () => folder[Symbol.asyncDispose](),
  };
}

/** Arguments for a film whose every frame is as bright as its number, 25 a second, with a tone. */
export function countingFilm(seconds: number): string[] {
  const frames = `color=s=32x32:r=25:d=${seconds},format=gray,geq=lum='mod(N,250)'`;
  const sources = ["-f", "lavfi", "-i", frames, "-f", "lavfi", "-i", `sine=d=${seconds}`];
  return [...sources, "-c:v", "libx264", "-qp", "0", "-g", "50", "-pix_fmt", "yuv444p"];
}

/**
 * Arguments for a film of 6.75 seconds whose mono sound begins after 0.75. From then on, each last
 * third of one and a half seconds is a word, and between words there is noise 40 dB below them.
 */
export function lateVoice(): string[] {
  const words = "volume='if(gt(mod(t,1.5),1),1,0.01)':eval=frame";
  const sound = `anoisesrc=r=44100:d=6:a=0.4:seed=3,asetnsamples=441,${words}`;
  const picture = ["-f", "lavfi", "-i", "color=s=32x32:d=5"];
  return [...picture, "-itsoffset", "0.75", "-f", "lavfi", "-i", sound, "-c:a", "pcm_s16le"];
}
