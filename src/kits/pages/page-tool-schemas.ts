/*
 * Holds the wording and input schemas through which an agent learns to look at a page, render its
 * frames and mount it on the timeline. A tool spreads its entry in beside its name and its call,
 * as mountCodeStage does. Since the descriptions state defaults, numbering and behaviour in plain
 * text, they have to be changed together with the code that acts on them.
 */
import { arr, bool, int, num, obj, say, str } from "../../studio/tool-schemas/builders.ts";
import { cancelSchema, waitSecSchema } from "../media/job-arguments.ts";
import { pageMotionSchema } from "./page-motion.ts";

/**
 * A longer list is also refused when the tool is called, with a message that names this number.
 */
export const MAX_STILLS = 12;
/**
 * The least and the most feed the schema below, but its text spells out the default of 960 by
 * hand, so a new usual height has to be written there as well.
 */
export const STILL_HEIGHT = { least: 240, usual: 960, most: 1920 };

/**
 * Serves the tools that look and render; the one that mounts has its own wording with an example.
 */
const page = () =>
  str("File name of the page in edit/ in your working directory (default: the one saved last).");

export const LOOK = {
  description:
    "Render the HTML page in edit/ on its own using frameAt(t). Returns one picture per requested time and optional motion measurements.",
  inputSchema: obj(
    {
      times: arr(num(undefined, { min: 0 }), {
        minItems: 1,
        maxItems: MAX_STILLS,
        description: "Times in seconds relative to the start of the page.",
      }),
      page: page(),
      height: {
        ...int("Maximum picture height in pixels (default 960).", STILL_HEIGHT.least),
        maximum: STILL_HEIGHT.most,
      },
      motion: pageMotionSchema,
    },
    ["times"],
  ),
};

/**
 * The example in the text rests on the default of 30 fps: 30 s is 900 frames, so the run starts at
 * 00901, and 4 s more are 120 frames, up to 01020. At 60 fps the same arguments would start at
 * 01801. It has to agree with how renderFrames numbers its files.
 */
export const RENDER_FRAMES = {
  description: say(
    "Renders your composition page (HTML in edit/) to numbered JPEG frames, as the skill's render script does, but without a browser of its own.",
    "With transparent, as with that script's transparent option, the frames are PNG and what the page leaves unpainted is see-through, for a clip that lies over other footage.",
    "The frames go to edit/frames/ (or to out, a folder inside edit/), numbered by their place in the whole video: frame 00001 is time 0, so `from: 30, duration: 4` re-renders 00901-01020 in place after a fix.",
    "It answers what the skill's render script prints (frames, fps, out, pattern, seconds); then mix and encode as your method says.",
    "A call waits up to waitSec, then answers running with a jobId for wait_jobs while the render goes on.",
    "The same arguments again join a render still running and render again once it finished; cancel stops it.",
  ),
  inputSchema: obj(
    {
      duration: { type: "number", exclusiveMinimum: 0, description: "Seconds to render." },
      from: num("Seconds into the video where the run starts (default 0).", { min: 0 }),
      fps: num("Default 30.", { min: 1, max: 60 }),
      page: page(),
      out: str("Directory inside edit/ in your working directory for the frames (default frames)."),
      transparent: bool(
        "PNG frames with the unpainted parts see-through; leave the page and #stage background transparent.",
      ),
      waitSec: waitSecSchema,
      cancel: cancelSchema,
    },
    ["duration"],
  ),
};

/**
 * No field is required, since one schema serves mounting, updating and removing. The limits on the
 * frame numbers are checked again by wholeNumber in mountCodeStage, which also takes null for a
 * field left open.
 */
export const MOUNT_CODE_STAGE = {
  description: say(
    "Mounts a composition page of edit/ (an HTML file that defines frameAt and sets __ready) live on the timeline, in Tavren's dedicated Vistrel sandbox, or updates one.",
    "It plays in the editor's player: transparent over the lower timeline tracks by default, or full-frame and opaque with `opaque: true`, also on timelines without video clips.",
    "It reloads by itself as files in edit/ change, and renders natively on export: no baking with render_frames or the skill's encode script is needed.",
    "Leave out startFrame and durationFrames to span the current timeline length, or pass durationFrames when the timeline is empty.",
    "clipId updates one stage clip in place; `remove: true` unmounts it.",
  ),
  inputSchema: obj({
    page: str(
      "File name of the page in edit/ in your working directory (default: the one saved last, e.g. page.html).",
    ),
    startFrame: int(
      "Timeline frame where the stage starts (defaults to 0 when spanning the timeline).",
    ),
    durationFrames: int(
      "Timeline duration in frames (defaults to current timeline length when omitted; required if the timeline is empty).",
      1,
    ),
    label: str("Short timeline label."),
    query: str("Optional query string passed to the page URL, e.g. theme=dark&v=2."),
    opaque: bool(
      "Set true when the page paints an opaque full-frame scene; false (default) leaves unpainted pixels transparent over lower tracks.",
    ),
    clipId: str("Existing codeStage clip ID to update in place or remove."),
    remove: bool("Set true to remove the mounted codeStage clip from the timeline."),
  }),
};
