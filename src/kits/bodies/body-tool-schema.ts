/*
 * Holds what an agent is told about the body reader and the arguments it may send. The kit spreads
 * `READ_BODY` straight into its tool, so the keys of this object have to be those a tool expects.
 * Nothing is required at the top level, because the footage can be named in several ways; only
 * `follow` insists on its own `clipId`. The counts in the text, 21 points a hand and 33 a body,
 * have to agree with the name lists that the points are read by.
 */
import { arr, bool, num, obj, say, str } from "../../studio/tool-schemas/builders.ts";
import { cancelSchema, waitSecSchema } from "../media/job-arguments.ts";
import { FOLLOW_STEP } from "./point-series.ts";

/**
 * The names are put together from a side and a part, as in left_ + index_tip for left_index_tip. A
 * part without its side, such as "elbow", is not a name that `pointOf` knows and gives null there,
 * so whatever is listed here must stay resolvable by it. The text goes into the description of
 * `points`, and `follow.point` refers to that list.
 */
export const POINT_HELP =
  "head, nose, mouth, chest, or left_/right_ (the person's own side) + shoulder, elbow, wrist, hip, knee, ankle, eye, ear; a hand: left_/right_ + palm, thumb_tip, index_tip, middle_tip, ring_tip, pinky_tip or a joint (index_mcp, index_pip, …)";

/** What agents are told of the tool. */
export const READ_BODY = {
  description: say(
    "Reads the hands and the body in a video or photo, on this computer, free.",
    "Per frame (30 a second): up to four hands (21 points each, and which of the person's hands it is) and the main person's body (33 points: head, shoulders, elbows, wrists, hips, knees, ankles), smoothed, in 0–1 of the source picture.",
    "It returns the gestures pointing (with its direction), open_palm, thumbs_up, thumbs_down, victory, fingers (a count of raised fingers, 1–5), clap and hand_raised, each with from/to in source seconds and, with a clipId, the timeline frames.",
    "It reads about 1–2 s per second of video the first time (a call waits up to waitSec, otherwise answers running with a jobId for wait_jobs) and keeps what it read, so asking again is instant.",
    "points returns where named points are, every `every` seconds.",
    "follow ties a picture clip (a sticker, an emoji, a graphic rendered with render_graphic) to a point of the footage clip given as clipId: its box keeps its size, and its centre stays on the point through trims, moves and reframing of that footage, hidden where the point is not seen.",
    "file writes every frame and the gestures as JSON for a page drawn with code, at a path in your working directory such as body/<video>.json.",
  ),
  inputSchema: obj({
    path: str(
      "A video or photo on this computer (absolute, or relative to your working directory).",
    ),
    assetId: str("A project video or photo."),
    clipId: str(
      "A clip on the timeline; its source stretch is the default range and gestures get timeline frames.",
    ),
    from: num("Source seconds (default the start, or the clip's).", { min: 0 }),
    to: num("Source seconds (default the end, or the clip's).", { min: 0 }),
    points: arr(str(), { description: `Points to return over time: ${POINT_HELP}.` }),
    every: num("Seconds between the returned points (default 0.1).", { min: FOLLOW_STEP }),
    follow: obj(
      {
        clipId: str(
          "The picture clip that follows (a lane above the footage; give it a box of the size it should have).",
        ),
        point: str("A point name as in points."),
        offsetX: num(
          "Canvas units (0–1 of the width) added to the point, e.g. -0.05 to sit left of a fingertip.",
        ),
        offsetY: num("Canvas units (0–1 of the height) added; negative is up."),
        stop: bool("Untie the clip."),
      },
      ["clipId"],
      "With clipId (the footage): tie this picture clip's box to a point.",
    ),
    file: str(
      "Where to write every frame and the gestures as JSON (relative to your working directory).",
    ),
    waitSec: waitSecSchema,
    cancel: cancelSchema,
  }),
};
