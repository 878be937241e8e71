import { run } from "../../storage/media/run-program.ts";
import type { KitNeeds } from "../kit.ts";
import { alphaDecoder } from "../media/alpha-decoder.ts";

/** Of 255. What was opaque comes back from a film as a little less. */
const HALF_SEEN = 128;
const LEAST = "lavfi.signalstats.YMIN";

/** For tools that make films which show all: the background of what was cut out would be back. */
export async function refuseTransparent(
  { ffmpeg, ffprobe }: Pick<KitNeeds, "ffmpeg" | "ffprobe">,
  path: string,
  signal?: AbortSignal,
) {
  const decoder = await alphaDecoder(ffprobe(), path, signal);
  // Browsers say of each canvas that they record that it may be transparent.
  if (decoder.length === 0 || !(await isSeenThrough(ffmpeg(), decoder, path, signal))) return;
  throw new Error(
    "transparent: the new file would not be. Use the film that this one was cut out of, then cut that out again",
  );
}

async function isSeenThrough(
  ffmpeg: string,
  decoder: string[],
  path: string,
  signal?: AbortSignal,
) {
  const look = `alphaextract,signalstats,metadata=print:key=${LEAST}:file=-`;
  const args = [...decoder, "-i", path, "-frames:v", "1", "-vf", look, "-f", "null", "-"];
  const told = await run(ffmpeg, ["-v", "error", ...args], { capture: "stdout", signal }).catch(
    () => "", // nothing says how transparent it is
  );
  const [, least = 255] = new RegExp(`${LEAST}=(\\d+)`).exec(told) ?? [];
  return Number(least) < HALF_SEEN;
}
