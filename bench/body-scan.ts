/*
 * Times `scanBody` over 300 frames of a generated film against ffmpeg decoding and scaling frames
 * into a pipe that is thrown away. The body graphs are idle, so the ratio shows what the scan
 * costs around its models.
 */
import { execFileSync } from "node:child_process";
import { scanBody } from "../src/models/host/bodies/scan-body.ts";
import { BodyModel } from "../src/models/runtime/bodies/body-model.ts";
import { writeIdleBodyGraphs } from "../tests/body-graphs.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";

/**
 * Ten seconds at 30 frames a second. The scan throws if another number comes back, so a short scan
 * can't pass for a fast one.
 */
const FRAMES = 300;

/** A body scan whose models do nothing, against ffmpeg giving the same frames to nobody. */
export default async function bodyScan(): Promise<string[]> {
  await using media = await mediaFolder();
  const source = ["-f", "lavfi", "-i", "testsrc2=s=1920x1080:r=30:d=10", "-preset", "veryfast"];
  const film = await media.make("film.mp4", ...source);
  const body = new BodyModel(await writeIdleBodyGraphs(media.path("models")));
  const tools = { ffmpeg: "ffmpeg", ffprobe: "ffprobe", body };
  const job = { from: 0, step: 1 / 30, count: FRAMES };
  const { signal } = new AbortController();

  const scan = async () => {
    const chunk = await scanBody(tools, film, job, () => {}, signal);
    if (chunk?.count !== FRAMES) throw new Error(`${chunk?.count} frames came`);
  };
  const filters = "fps=fps=30:start_time=0:round=up,scale=960:540:flags=bilinear";
  const output = `-fps_mode passthrough -frames:v ${FRAMES} -f rawvideo -pix_fmt rgba pipe:1`;
  const plainly = async () => {
    // `sh -c` hands the first argument after the command over as `$0`, so the film's path is never
    // pasted into the shell text.
    const command = `ffmpeg -v error -i "$0" -an -sn -vf ${filters} ${output} | cat > /dev/null`;
    execFileSync("sh", ["-c", command, film]);
  };
  await scan(); // opens the models
  const [scanned = 0, plain = 0] = await mediansMs(5, scan, plainly);
  body.close();
  return [
    `ten seconds of a film: ${scanned.toFixed(0)} ms, ffmpeg into cat ${plain.toFixed(0)} ms`,
    `ratio: ${(scanned / plain).toFixed(2)} (at most 2)`,
  ];
}
