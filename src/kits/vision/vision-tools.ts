import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import type { KitNeeds } from "../kit.ts";
import { cutOut } from "./cut-out.ts";
import { detectFaces } from "./detect-faces.ts";
import { findFrames } from "./find-frames.ts";
import { followObjects } from "./follow-objects.ts";
import { measureColor } from "./measure-color.ts";
import { portraitVideo } from "./portrait-video.ts";

/** Lets agents look at footage, and take out of it what they need. */
export const visionKit = (needs: KitNeeds): LocalTool[] =>
  [findFrames, detectFaces, cutOut, followObjects, measureColor, portraitVideo].map((tool) =>
    tool(needs),
  );
