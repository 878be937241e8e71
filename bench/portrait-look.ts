/*
 * Makes an eight-second film from one still scene, then times two ways to decode and encode it.
 * One goes through portraitFile with the look; the other pipes raw RGBA from one ffmpeg to
 * another, with encoder arguments from portraitEncodeArgs. Both write to the same output path, so
 * the jobs must not overlap.
 */
import { portraitEncodeArgs } from "../src/models/host/portrait/portrait-coding.ts";
import { portraitFile } from "../src/models/host/portrait/portrait-file.ts";
import { run } from "../src/platform/run.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";
import { writeFilm } from "../tests/picture-film.ts";
import { portraitScene } from "../tests/portrait-scene.ts";

const SIZE = { width: 1920, height: 1080 };
const FPS = 30;
const SECONDS = 8;
const LOOK = { blur: 0.6, smooth: 0.5, blemish: 0.5 };
const NEVER = new AbortController().signal;

/** A film that gets the whole look, its readings being there, against two ffmpegs and a pipe between. */
export default async function portraitLook(): Promise<string[]> {
  await using media = await mediaFolder();
  const { rgba, reading } = await portraitScene(SIZE.width, SIZE.height);
  const scene = writeFilm(media.path("scene.mp4"), [{ ...SIZE, data: rgba }], 1);
  // The window is 64 by 36 pixels smaller than the picture and its offsets swing over 0 to 64 and
  // 0 to 36, so it never leaves the frame. Scaling then restores 1920 × 1080.
  const moving = "crop=iw-64:ih-36:32+32*sin(t*2):18+18*cos(t),scale=1920:1080";
  // `loop=-1:1` repeats the single picture without end, and `sine` has no end either: only `-t`
  // stops the film.
  const film = await media.make(
    "film.mp4",
    ...["-i", scene, "-f", "lavfi", "-i", "sine", "-t", String(SECONDS)],
    ...["-vf", `loop=-1:1,fps=${FPS},${moving},noise=alls=3:allf=t`, "-preset", "veryfast"],
  );
  const out = media.path("out.mp4");

  // Every read gives the one ready reading, so finding it costs no time here.
  const tools = { ffmpeg: "ffmpeg", ffprobe: "ffprobe", read: async () => reading };
  const job = { path: film, out, from: 0, to: SECONDS, output: "video", look: LOOK } as const;
  const withLook = () => portraitFile(tools, job, () => {}, NEVER);

  const coded = { ...SIZE, path: film, from: 0, fps: FPS, count: SECONDS * FPS };
  const decode = ["-v", "error", "-i", film, "-an", "-pix_fmt", "rgba", "-f", "rawvideo", "pipe:1"];
  const encode = await portraitEncodeArgs(coded, "video", out);
  // The encoder's arguments arrive as "$@", after the "sh" that fills $0, so the shell does not
  // split them again.
  const both = `ffmpeg ${decode.join(" ")} | ffmpeg "$@"`;
  const without = () => run("sh", ["-c", both, "sh", ...encode], NEVER);

  const [ours = 0, plain = 0] = await mediansMs(3, withLook, without);
  // Eight seconds at 30 frames are 240 frames: 4800 ms in all would give 20 ms a frame.
  const perFrame = (ms: number) => `${(ms / (SECONDS * FPS)).toFixed(0)} ms`;
  return [
    `a frame of 1920 × 1080 with the whole look: ${perFrame(ours)}, decoding and encoding through a pipe ${perFrame(plain)}`,
    `ratio: ${(ours / plain).toFixed(2)} (at most 5)`,
  ];
}
