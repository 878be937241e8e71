import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import type { KitNeeds } from "../kit.ts";
import { cleanVoice } from "./clean-voice.ts";
import { readSound } from "./read-sound.ts";
import { stretchAudio } from "./stretch-audio.ts";

/** Lets agents work with sound. */
export const soundKit = (needs: KitNeeds): LocalTool[] => [
  cleanVoice(needs),
  stretchAudio(needs),
  readSound(needs),
];
