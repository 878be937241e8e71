/*
 * Describes to agents what they can ask about the people in a project's footage, and which
 * arguments go with it. The description explains the actions and how they follow on each other,
 * and the input schema gives the shape of the arguments. `action` alone is required; what else an
 * action needs is said in the field descriptions, so the handler has to check it when called.
 */
import { arr, bool, enumOf, obj, say, str } from "../../studio/tool-schemas/builders.ts";
import { waitSecSchema } from "../media/job-arguments.ts";

/**
 * The handler in people-tool.ts branches on these same words and repeats them in its error text,
 * and the description above the schema explains each one. A word added here without a branch there
 * would be offered to agents and then end in `action_needed`, so the places have to change
 * together.
 */
const ACTIONS = ["scan", "list", "name", "merge", "split", "find", "forget"];

/** What agents are told of the tool. */
export const MANAGE_PEOPLE = {
  description: say(
    "Tells who is in the footage, on this computer, free: the faces in the project's videos and photos, grouped into people, named and found.",
    "scan reads the footage (about 5–15 s per minute of video, more with more faces; a call waits up to waitSec, otherwise answers running with a jobId for wait_jobs) and groups the faces; footage read once is not read again.",
    "list shows each person (an id like p3, the name, how long they appear, in which media) with one face picture each, in order.",
    'name gives a person the name the creator uses ("Maya", "the guest"); an empty name removes it.',
    "merge joins people that are one person.",
    "split moves one asset's appearances of a person into a new person, when two people were taken for one.",
    "find takes person (an id or a name) and gives every stretch where they are seen, per asset in source seconds, with where the face sits in the picture (box, 0–1 of the frame: x,y top-left, w,h), and the timeline frames on each clip that shows them.",
    "Name a person only with a name the creator gave; never guess who someone is.",
    "Faces stay on this computer; forget deletes this project's faces and names.",
  ),
  inputSchema: obj(
    {
      action: enumOf(ACTIONS),
      assetIds: arr(str(), {
        description: "Which videos and photos of the project (default: all of them).",
      }),
      paths: arr(str(), {
        description:
          "Files on this computer instead of assetIds (absolute, or relative to your working directory).",
      }),
      person: str("find: a person id (p3) or the name given."),
      personId: str("name, split: the person."),
      name: { ...str("name: the name to show."), maxLength: 80 },
      personIds: arr(str(), {
        minItems: 2,
        description: "merge: the people that are one person; the first keeps its id.",
      }),
      assetId: str("split: the asset whose appearances are someone else."),
      path: str("split: the file instead of assetId."),
      waitSec: { ...waitSecSchema, description: "scan: longest wait in this call (default 40)." },
      cancel: bool("scan: stop the scan that is running."),
    },
    ["action"],
  ),
};
