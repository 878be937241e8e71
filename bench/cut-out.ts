/*
 * Times `cutOutFile` with a ready matte against one ffmpeg command that joins film and matte and
 * encodes the result, first for a transparent film and then for the matte alone. Functions that
 * return a fixed plane or null take the place of the models, so no inference is measured. The
 * command borrows its filters and encoder settings from `encoderArgs`.
 */
import { execFileSync } from "node:child_process";
import { cutOutFile } from "../src/models/host/cut-out/cut-out-file.ts";
import { encoderArgs } from "../src/models/host/cut-out/encoder-args.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";

const FPS = 30;
const SIZE = { width: 1920, height: 1080 };
/** The transparent film takes long to encode. */
const SECONDS = { alpha: 1, matte: 4 };

/** Cutting out with mattes that are there already, against one ffmpeg that joins and encodes them. */
export default async function cutOut(): Promise<string[]> {
  await using media = await mediaFolder();
  const source = ["-f", "lavfi", "-i", "testsrc2=s=1920x1080:r=30:d=4", "-preset", "veryfast"];
  const film = await media.make("film.mp4", ...source);
  // Brightness is 600 minus the distance from the centre, held between 0 and 255. It is 255 up to
  // 345 pixels out, 100 at 500 and 0 from 600, so the disc has a soft edge.
  const disc = "color=s=1920x1080,format=gray,geq=lum='clip(600-hypot(X-960,Y-540),0,255)'";
  const matte = await media.make("matte.png", "-f", "lavfi", "-i", disc, "-frames:v", "1");
  const raw = ["-v", "error", "-i", matte, "-f", "rawvideo", "-pix_fmt", "gray", "-"];
  // One gray plane takes 1920 × 1080 = 2,073,600 bytes, more than the default buffer of 1 MiB, so
  // the limit is raised to 16 MiB.
  const plane = execFileSync("ffmpeg", raw, { maxBuffer: 1 << 24 });
  const tools = {
    ffmpeg: "ffmpeg",
    ffprobe: "ffprobe",
    people: async () => plane,
    subject: async () => null,
    objects: async () => null,
  };
  const { signal } = new AbortController();
  const keep = { still: false, from: 0, people: true, subject: false, objects: null };

  const lines: string[] = [];
  for (const output of ["alpha", "matte"] as const) {
    const seconds = SECONDS[output];
    const frames = seconds * FPS;
    const cut = async () => {
      const job = { ...keep, to: seconds, path: film, out: media.path(`cut-${output}`), output };
      const made = await cutOutFile(tools, job, () => {}, signal);
      if (made.frames !== frames) throw new Error(`${made.frames} frames came`);
    };
    const args = encoderArgs({ output, ...SIZE, fps: FPS, out: media.path(`plain-${output}`) });
    // Relies on the order that `encoderArgs` gives: `pipe:0`, one argument that is skipped, the
    // filters, then the rest. A change of that order must be followed here.
    const [, , filters, ...encoding] = args.slice(args.indexOf("pipe:0"));
    const joined = `[0]format=rgba[a];[1]format=gray[b];[a][b]alphamerge`;
    const graph = `${joined}${output === "matte" ? ",alphaextract" : ""},${filters}`;
    const inputs = ["-v", "error", "-y", "-i", film, "-loop", "1", "-r", String(FPS), "-i", matte];
    // The looped matte never ends, so this count ends the command: 30 frames for `alpha` and 120
    // for `matte`.
    const count = ["-frames:v", String(frames)];
    const plainly = async () =>
      execFileSync("ffmpeg", [...inputs, "-filter_complex", graph, ...count, ...encoding]);
    const [ours = 0, plain = 0] = await mediansMs(3, cut, plainly);
    lines.push(
      `${output}, ${seconds} s of 1080p: ${ours.toFixed(0)} ms, ffmpeg ${plain.toFixed(0)} ms`,
      `ratio: ${(ours / plain).toFixed(2)} (at most 1.5)`,
    );
  }
  return lines;
}
