/*
 * Holds the text and the argument schema with which agents are offered the making of better video
 * copies. The noise limits, the upscale sizes, the greatest slowdown and the greatest frame rate
 * come from the runtime's limits, and the modes from the quality settings, so the schema follows
 * when those change. The ranges and timings in the prose are plain text, apart from the list of
 * sizes, and have to be kept in step by hand. Only the mode is required here; that a film is
 * named, and that a swap comes with a clip, is checked when the call is handled.
 */
import { QUALITY_MODES } from "../../models/quality/quality-settings.ts";
import {
  MAX_FPS,
  NOISE_RANGE,
  SLOWDOWN_RANGE,
  UPSCALE_SIZES,
} from "../../models/runtime/quality/limits.ts";
import { bool, enumOf, num, obj, str } from "../../studio/tool-schemas/builders.ts";
import { cancelSchema, waitSecSchema } from "../media/job-arguments.ts";

/**
 * The pair holds the lower bound first. Both ends become the bounds of "strength" in the schema,
 * while the description spells its range out in words, so a change of the range touches two
 * places.
 */
const [LEAST_NOISE, MOST_NOISE] = NOISE_RANGE;

/** What agents are told of the tool. */
export const IMPROVE_VIDEO = {
  description: `Make a better copy of a video on this computer, free, as a new MP4 in the project (the original stays): denoise cleans the grain of dim or night phone footage (strength 5–55, default measured from the footage; higher is smoother and softer); upscale makes it larger and sharper (size: the shorter side of the result, ${UPSCALE_SIZES.join("/")}, at most 4× the source; default twice the source, up to 2160); slow_motion makes it 1.5–8× slower (slowdown, default 2) with new frames made between the real ones instead of repeated ones, and no sound; frame_rate raises the frame rate (fps, e.g. 24 or 25 to 30, 50 or 60) with new in-between frames, sound kept. A cut in the footage gets no blended frames. Denoise, upscale and frame_rate keep the length and the sound of the stretch. HDR footage stays HDR (HEVC 10-bit), the rest is H.264. Pass clipId (its source stretch is the default range), assetId or path, and from/to in source seconds to do only part. swap:true with clipId puts the new file into that clip in place (slow motion makes the clip longer and silent). Work per 1080p frame on a recent Mac's graphics card: denoise about 0.8 s (a minute of 30 fps footage takes about 25 min), upscale 720p→1080p 0.25 s, 1080p→4K 0.6 s, each new in-between frame 0.3 s (1.6 s at 4K); without a graphics card several times slower. Tell the creator how long before a long one. A call waits up to waitSec, otherwise answers running with a jobId for wait_jobs; the file lands in the project by itself; asking again for the same thing is instant. cancel:true stops it.`,
  inputSchema: obj(
    {
      mode: enumOf(QUALITY_MODES),
      clipId: str("A video clip on the timeline."),
      assetId: str("A project video."),
      path: str("A video on this computer (absolute, or relative to your working directory)."),
      from: num("Source seconds (default the start, or the clip's).", { min: 0 }),
      to: num("Source seconds (default the end, or the clip's).", { min: 0 }),
      strength: num("denoise: how strong.", { min: LEAST_NOISE, max: MOST_NOISE }),
      size: {
        type: "integer",
        enum: [...UPSCALE_SIZES],
        description: "upscale: the shorter side of the result in pixels.",
      },
      slowdown: num("slow_motion: how many times slower.", { min: 1.5, max: SLOWDOWN_RANGE[1] }),
      fps: num(
        "frame_rate: the new frame rate. slow_motion: the frame rate of the result (default the source's).",
        { min: 1, max: MAX_FPS },
      ),
      swap: bool("With clipId: put the new file into the clip."),
      waitSec: waitSecSchema,
      cancel: cancelSchema,
    },
    ["mode"],
  ),
};
