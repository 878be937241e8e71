/*
 * Offers agents a tool that changes the length of a sound while keeping its pitch. A call settles
 * the source, the stretch and one speed, and refuses what can't be done before any job exists.
 * makeSound then gets a key, a name and a make function, which hands the work to the models lane
 * and shapes the receipt. A wanted length is turned into a speed early, so everything after that
 * deals with speed alone.
 */
import { asRecord } from "../../agents/runtimes/loosely.ts";
import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import { probeFile } from "../../models/runtime/films/probe-file.ts";
import { roundedTo } from "../../models/runtime/rounded.ts";
import { MAX_SPEED, MIN_SPEED } from "../../models/runtime/stretch/stretch-file.ts";
import { say } from "../../studio/tool-schemas/builders.ts";
import type { KitNeeds } from "../kit.ts";
import { cancelSchema, waitSecSchema } from "../media/job-arguments.ts";
import { numberOr } from "../media/picture-source.ts";
import { makeSound, soundName, soundSource, soundSourceProps } from "./made-sound.ts";

const NAME = "stretch_audio";
const RUSHED_SPEED = 1.25;
const LEAST_SEC = 0.01;

const DESCRIPTION = say(
  "Makes the sound of a file faster or slower with its pitch kept, on this computer, free, into a new audio file of the project (48 kHz WAV).",
  "Pass clipId, assetId or path, and speed (1.2 plays 1.2× as fast; 0.5–2) or toSec (the length it should come out).",
  "from/to take one stretch, in source seconds (with clipId, the clip's own by default).",
  "Use it to fit a dubbed line or a passage to a length. Past about 1.25× speech sounds rushed: shorten the words instead.",
  "A clip's speed does the same at export: use this tool when you need the file.",
  "A call waits up to waitSec, otherwise it answers running with a jobId for wait_jobs; calling again with the same arguments also waits, and nothing is redone.",
);

const hundredths = roundedTo(2);

/** Makes a sound longer or shorter. */
export function stretchAudio(needs: KitNeeds): LocalTool {
  return {
    name: NAME,
    description: DESCRIPTION,
    inputSchema: {
      type: "object",
      properties: {
        ...soundSourceProps,
        speed: {
          type: "number",
          minimum: MIN_SPEED,
          maximum: MAX_SPEED,
          description: "Playback rate of the result: above 1 is faster and shorter.",
        },
        toSec: {
          type: "number",
          exclusiveMinimum: 0,
          description: "Length of the result in seconds, instead of speed.",
        },
        from: {
          type: "number",
          minimum: 0,
          description: "Start in the source, seconds (default the start).",
        },
        to: {
          type: "number",
          minimum: 0,
          description: "End in the source, seconds (default the end).",
        },
        waitSec: waitSecSchema,
        cancel: cancelSchema,
      },
    },
    available: () => true,
    async call(given, ctx, signal) {
      const args = asRecord(given);
      const asked = numberOr(args.speed, undefined);
      const toSec = numberOr(args.toSec, 0);
      // True when both are missing or both are given, so exactly one gets through. A toSec of zero
      // or less counts as missing.
      if ((asked === undefined) === !(toSec > 0)) {
        throw new Error(
          "speed_needed: pass speed (1.2 plays 1.2× as fast) or toSec (the length it should come out), one of them",
        );
      }
      const { path, label, version, clip } = await soundSource(needs, args, ctx);
      const { durationSec: length } = await probeFile(needs.ffprobe(), path, signal);
      const { from, to } = stretchIn(args, clip?.source, length);
      // Only for sums and names: the lane is given to itself, where null means up to the end of
      // the sound.
      const end = to ?? length;
      // The negation also refuses NaN. A source of unknown length (0) without an end stops here
      // too, and the message then leaves the length out.
      if (!(end - from > LEAST_SEC)) {
        const inside = length > 0 ? `, inside the ${hundredths(length)} s of the source` : "";
        throw new Error(`invalid_range: from must come before to${inside}`);
      }
      // Rounded before it is checked and put into the key, so requests that differ by less than
      // that share a job. Fitting 7.5 s into 5 s gives 1.5.
      const speed = roundedTo(4)(asked ?? (end - from) / toSec);
      // Needed although the schema limits speed, since a speed worked out from toSec can be
      // anything.
      if (speed < MIN_SPEED || speed > MAX_SPEED) {
        throw new Error(
          `speed_out_of_range: that is ${hundredths(speed)}×; 0.5–2× can be stretched, and past 1.25× speech sounds rushed: shorten the words instead`,
        );
      }
      // A stretch is named by its ends: 2 to 9.5 s at 1.5× becomes "2-9.5s-1.5x", while a whole
      // file gets the speed alone.
      const isPart = from > 0 || to !== null;
      const part = isPart ? `${[from, end].map(roundedTo(1)).join("-")}s-` : "";
      // The key holds the source's version, so a changed file is stretched anew. It has the speed
      // in place of toSec: for a line of 10 s, a speed of 1.25 and a length of 8 s are the same
      // work.
      return makeSound(needs, args, ctx, signal, {
        kind: NAME,
        key: [version, from, to, speed],
        name: soundName(label, `${part}${roundedTo(3)(speed)}x`),
        running: "Still stretching; the file lands in the project by itself.",
        async make(out, report, stop) {
          const made = await needs.lanes.models.stretchFile(
            { path, from, to, speed, out },
            report,
            stop,
          );
          // A source without sound shows only here, when the lane returns nothing.
          if (!made) throw new Error("no_sound: this file has no sound to stretch");
          const note = "Past 1.25× speech sounds rushed; listen to it, or shorten the words.";
          return {
            speed,
            sourceSec: hundredths(made.sourceSec),
            durationSec: hundredths(made.durationSec),
            ...(speed > RUSHED_SPEED && { note }),
          };
        },
      });
    },
  };
}

/** What is to be stretched. Without an end it goes on to the end of the sound. */
function stretchIn(
  args: Record<string, unknown>,
  [first, last]: [number, number] | [] = [],
  length: number,
): { from: number; to: number | null } {
  // What the call names goes before the clip's own stretch, and that before the start of the file.
  const from = Math.max(0, numberOr(args.from, first ?? 0));
  // Null stands for no end. For a source of 10 s, an end of 12 is cut to 10 below, so a wanted
  // length of 10 s gives a speed of 1 instead of 1.2.
  const to = numberOr(args.to, last ?? null);
  // What isn't there would count towards the wanted length.
  return { from, to: to !== null && length > 0 ? Math.min(to, length) : to };
}
