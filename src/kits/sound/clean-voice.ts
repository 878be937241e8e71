/*
 * Offers a tool that takes the noise out of a voice and puts the result in the project as a new
 * file. A call finds its source, checks strength and quality, and hands makeSound a key, a file
 * name and a function that runs the model. makeSound does the queueing, waiting, cancelling and
 * reuse, so this code only decides what makes two calls the same and which model runs.
 */
import { asRecord } from "../../agents/runtimes/loosely.ts";
import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import { roundedTo } from "../../models/runtime/rounded.ts";
import { say } from "../../studio/tool-schemas/builders.ts";
import type { KitNeeds } from "../kit.ts";
import { cancelSchema, waitSecSchema } from "../media/job-arguments.ts";
import { numberOr } from "../media/picture-source.ts";
import { makeSound, soundName, soundSource, soundSourceProps } from "./made-sound.ts";

const NAME = "clean_voice";
const DEFAULT_STRENGTH = 0.8;
/**
 * Turns the model's sample count into seconds, so it must equal the rate of the file that is
 * written.
 */
const RATE = 48_000;

const DESCRIPTION = say(
  "Cleans the noise (hiss, hum, room, traffic, wind) out of the speech of an audio or video file, on this computer, free.",
  "The result is a new audio file of the project: a 48 kHz mono WAV, as long as the source and in time with it.",
  "Pass clipId, assetId or path.",
  "strength 0–1 is the cleaned share (default 0.8; 1 for heavy noise): lower it if the voice turns thin.",
  "It thins music and ambience too; separate_voice keeps them.",
  "denoise_audio cleans the main recording inside the mix; use this tool for any other voice and for files that you mix yourself.",
  'quality "best" uses a larger model, clearly better where other voices or a crowd talk behind, under rumble, and under noise as loud as the voice: about 10 s per minute of sound against about 2.',
  "Neither takes the echo of a room out.",
  "A call waits up to waitSec, otherwise it answers running with a jobId for wait_jobs; calling again with the same arguments also waits, and nothing is redone.",
);

/** Takes the noise out of a voice. */
export function cleanVoice(needs: KitNeeds): LocalTool {
  const lane = needs.lanes.models;
  return {
    name: NAME,
    description: DESCRIPTION,
    inputSchema: {
      type: "object",
      properties: {
        ...soundSourceProps,
        strength: {
          type: "number",
          minimum: 0,
          maximum: 1,
          description: "Cleaned share of the result (default 0.8).",
        },
        quality: {
          type: "string",
          enum: ["fast", "best"],
          description:
            "fast (default) or best: the larger model, for other voices, rumble and very loud noise.",
        },
        waitSec: waitSecSchema,
        cancel: cancelSchema,
      },
    },
    available: () => lane.denoiseAvailable,
    async call(given, ctx, signal) {
      const args = asRecord(given);
      const { path, label, version } = await soundSource(needs, args, ctx);
      const strength = Math.min(1, Math.max(0, numberOr(args.strength, DEFAULT_STRENGTH)));
      // Only a missing or null quality means fast; an empty string is refused below.
      const quality = args.quality ?? "fast";
      if (quality !== "fast" && quality !== "best") {
        throw new Error("unknown_quality: quality is fast or best");
      }
      const isBest = quality === "best";
      // The schema offers best even where its model is missing, so this is checked at each call.
      // It fails openly instead of quietly using the fast model.
      if (isBest && !lane.enhanceAvailable) {
        throw new Error("not_available: quality best is not on this computer; use the default");
      }
      // The share is named only when it isn't the default: "Interview" at 0.5 with best ends in
      // "-clean-best-50.wav". Strengths 0.551 and 0.554 both give 55, but stay separate jobs
      // because the key has the exact number.
      const share = strength === DEFAULT_STRENGTH ? [] : [Math.round(strength * 100)];
      // makeSound builds its key before it looks at cancel, so a cancelling call has to repeat the
      // same source, strength and quality.
      return makeSound(needs, args, ctx, signal, {
        kind: NAME,
        key: [version, strength, ...(isBest ? ["best"] : [])],
        name: soundName(label, ["clean", ...(isBest ? ["best"] : []), ...share].join("-")),
        running: "Still cleaning; the file lands in the project by itself.",
        async make(out, report, stop) {
          const plain = { path, strength, wet: null, wetOut: null, mixOut: out };
          const made = isBest
            ? await lane.enhanceVoice({ path, strength, out }, report, stop)
            : await lane.cleanVoice(plain, report, stop);
          if (!made) throw new Error("no_sound: this file has no sound to clean");
          // For example, 100,000 samples at 48,000 a second are 2.08 s, told as 2.1.
          const durationSec = roundedTo(1)(made.samples / RATE);
          return { durationSec, strength, ...(isBest && { quality }) };
        },
      });
    },
  };
}
