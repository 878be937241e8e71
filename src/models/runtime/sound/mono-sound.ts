import { decodedFrames } from "../films/decoded-frames.ts";
import { MonoMixer } from "./mono.ts";
import { channelsOf } from "./sound-channels.ts";
import { soundInPlace, soundRangeArgs } from "./sound-range.ts";

/** Sound with more channels is first made what two speakers play. */
const TWO_SIDES = "aformat=sample_fmts=fltp:channel_layouts=mono|stereo";
/** Else a voice that both sides have would come out 3 dB louder, and be cut off where it is loud. */
const HALF_OF_EACH = "aresample=rematrix_maxval=1";

const SAMPLED_AT_SEC = [0, 5, 15, 45, 135, 405, 1215, 3645];
const SAMPLED_SEC = 5;
const SAMPLED_RATE = 8000;

/** How ffmpeg reads a span of a file's first sound as one channel, in place as `soundInPlace` has it. */
export async function monoInPlace(
  ffmpeg: string,
  path: string,
  fromSec: number,
  lengthSec: number,
  signal?: AbortSignal,
) {
  const { input, filter, written } = await soundInPlace(path, fromSec, lengthSec);
  const isTurned = await isTurnedIn(ffmpeg, path, fromSec, lengthSec, signal);
  const turned = isTurned ? ",pan=stereo|c0=c0|c1=-1*c1" : "";
  const mixed = `${filter},${TWO_SIDES}${turned},${HALF_OF_EACH}`;
  return { input, mono: ["-af", mixed, "-ac", "1"], written };
}

/** Whether right is left upside down, by what is loudest in a few places: see `MonoMixer`. */
async function isTurnedIn(
  ffmpeg: string,
  path: string,
  fromSec: number,
  lengthSec: number,
  signal?: AbortSignal,
): Promise<boolean> {
  const mixer = new MonoMixer();
  let heardAt: number | undefined;
  for (const at of SAMPLED_AT_SEC) {
    if (at >= lengthSec) break;
    const length = Math.min(SAMPLED_SEC, lengthSec - at);
    const args = await soundRangeArgs(path, fromSec + at, length, 2, SAMPLED_RATE);
    for await (const sound of decodedFrames(ffmpeg, args, 2, signal)) {
      mixer.mix(channelsOf(sound, 2));
      heardAt = at;
    }
    if (heardAt !== undefined && heardAt < at) break; // the sound has ended: who asks may not know when
  }
  return mixer.isTurned;
}
