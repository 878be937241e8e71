/*
 * Times the lane's cleaning and slowing of a short film against a decoding ffmpeg piped into an
 * encoding one, and returns a line with the ratio for each job. The film is made and probed first,
 * and what the probe found goes into the arguments that throughPipe builds for both commands.
 */
import { spawn } from "node:child_process";
import { decodeArgs, improvementEncodeArgs } from "../src/models/host/quality/coding.ts";
import type { ImproveJob } from "../src/models/host/quality/improve-video.ts";
import { probeQuality, type SourceVideo } from "../src/models/runtime/quality/probe-quality.ts";
import { startLane } from "../tests/lanes.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";
import { writeIdleQualityGraphs } from "../tests/quality-graphs.ts";

const SECONDS = 2;
const ROUNDS = 3;
const FROM_START = { seek: [], stamp: 0 };

/**
 * Improving a 720p film with models that do nothing, against both ffmpeg commands joined by a pipe.
 * The plain way writes as many pictures of the same size.
 */
export default async function improveVideo(): Promise<string[]> {
  await using media = await mediaFolder();
  // Disposal runs in reverse order, so the lane ends before the folder that holds its models is
  // removed.
  await using lane = startLane(await writeIdleQualityGraphs(media.path("models")));
  const film = ["-f", "lavfi", "-i", "testsrc2=s=1280x720:r=30", "-t", String(SECONDS)];
  const path = await media.make("film.mp4", ...film, "-pix_fmt", "yuv420p");
  const source = (await probeQuality("ffprobe", path)) as SourceVideo;
  const plain = { ...source, path, out: media.path("plain.mp4") };
  // Slowing by 2 needs twice the pictures: at 60 fps two seconds hold 120, where cleaning at 30
  // fps has 60.
  const jobs: [what: string, job: Pick<ImproveJob, "op" | "slowdown">, plain: Plain][] = [
    ["cleaning", { op: "denoise" }, plain],
    ["slowing", { op: "frames", slowdown: 2 }, { ...plain, fps: 2 * source.fps }],
  ];
  const lines: string[] = [];
  for (const [what, job, plain] of jobs) {
    const out = media.path("ours.mp4");
    const [ours = 0, theirs = 0] = await mediansMs(
      ROUNDS,
      () => lane.improveVideo({ path, out, from: 0, to: SECONDS, ...job }),
      () => throughPipe(source, plain),
    );
    lines.push(
      `${what} ${SECONDS} s of 720p: ${ours.toFixed(0)} ms, ffmpeg alone ${theirs.toFixed(0)} ms, ratio ${(ours / theirs).toFixed(2)} (at most 2)`,
    );
  }
  return lines;
}

type Plain = { path: string; out: string; fps: number; width: number; height: number };

async function throughPipe(source: SourceVideo, { path, out, fps, width, height }: Plain) {
  const size = { width, height };
  // The job's fps takes the place of the film's own, so that decoder and encoder are given the
  // same rate.
  const decode = decodeArgs(path, { ...source, fps }, FROM_START, SECONDS, width, height);
  const encode = await improvementEncodeArgs(null, source, size, size, fps, out);
  const script = `ffmpeg ${decode.map(quoted).join(" ")} | ffmpeg ${encode.map(quoted).join(" ")}`;
  const shell = spawn("bash", ["-c", script], { stdio: "inherit" });
  await new Promise<void>((resolve, reject) => {
    shell.on("error", reject);
    // A shell that was ended by a signal has null as its code and so rejects as well.
    shell.on("close", (code) => (code === 0 ? resolve() : reject(new Error(`it ended (${code})`))));
  });
}

/**
 * Quotes a word for the shell. A single quote inside ends the quoted part, adds an escaped quote
 * and opens a new part, so it's becomes 'it'\''s'.
 */
const quoted = (word: string) => `'${word.replaceAll("'", "'\\''")}'`;
