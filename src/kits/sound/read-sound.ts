/*
 * Offers a tool that measures how files sound and where speech is in them, without making a file.
 * Each source is probed, its stretch is measured by levels, and then speech frames of the whole
 * file are narrowed to that stretch. The frames are the costly part, so they are remembered by
 * file version and shared between calls that run at the same time. Files that can't be read as
 * sound get an error entry of their own beside the results of the others.
 */
import { asRecord } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import { probeFile } from "../../models/runtime/films/probe-file.ts";
import { roundedTo } from "../../models/runtime/rounded.ts";
import { SharedRuns } from "../../models/shared-runs.ts";
import { RecentlyUsed } from "../../platform/recently-used.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";
import { say } from "../../studio/tool-schemas/builders.ts";
import type { KitNeeds } from "../kit.ts";
import { versionOf } from "../media/file-version.ts";
import { isMiss, listedSources, type Source } from "../media/media-sources.ts";
import { refOf } from "../media/picture-source.ts";
import { levels, unheardTracks } from "./levels.ts";
import { type PackedFrames, packFrames, speechFacts } from "./speech-facts.ts";
import { stretchOf } from "./stretch-of.ts";

const SPEECH_CACHE = 8;
/**
 * The tool's description tells agents this level and the 0.5 s below, so a change here has to be
 * made there too.
 */
const QUIET_DB = -50;
const LEAST_SILENCE_SEC = 0.5;

const DESCRIPTION = say(
  "Measures how files sound, on this computer, without making any file: integrated loudness in LUFS, loudness range, true peak, loudness each second, silences under −50 dBFS for 0.5 s or more, and speech.",
  "speech has its spans in source seconds, its seconds, the voice's level `voiceDb` and the level the sound falls to inside the spans, `gapsDb`.",
  "The detector also hears singing and busy music as speech. A talk falls 10 dB or more under its voice between the words; music, or a loud bed under the voice, keeps gapsDb within a few dB of voiceDb.",
  "Pass assetIds or paths, and from/to for one stretch.",
  "Use it to check a mix or a file against a loudness target, to find where talk starts and stops, or to tell whether a recording carries music.",
  "speech reads the whole file; speech:false skips it.",
);

const hundredths = roundedTo(2);

/** Says how files sound. */
export function readSound(needs: KitNeeds): LocalTool {
  // Made once per tool, not per call, so that later calls find what earlier ones heard.
  const speechOf = speechReader(needs);

  async function read(source: Source, args: Record<string, unknown>, signal: AbortSignal) {
    const { path, label, kind } = source;
    const about = { ...refOf(source), label };
    const silent = (fix: string) => ({ ...about, error: "no_sound", fix });
    if (kind === "image") return silent("Pass an audio or video file.");
    const facts = await probeFile(needs.ffprobe(), path, signal);
    const { audio, durationSec } = facts;
    if (!audio) return silent("This file has no sound.");
    // A duration of 0 would leave no stretch to read, so Infinity is passed as the limit instead.
    const { from, to } = stretchOf(args, durationSec, durationSec || Number.POSITIVE_INFINITY);
    const found = await levels(needs.ffmpeg(), path, from, to, QUIET_DB, LEAST_SILENCE_SEC, {
      channels: audio.channels,
      signal,
    });
    // Takes out the fields that are reported under other names or in another place; the rest is
    // spread as it is. silencesTotal appears only when the list was cut: of 340 silences, 300 are
    // listed and the total says 340.
    const { quiet, quietTotal, loudnessEverySecond, ...loudness } = found;
    const report = {
      ...about,
      durationSec: hundredths(durationSec),
      range: { from: hundredths(from), to: hundredths(to) },
      ...audio,
      ...unheardTracks(facts),
      ...loudness,
      loudnessEverySecond,
      silences: quiet,
      ...(quietTotal && { silencesTotal: quietTotal }),
    };
    // Without speech the report lacks the field altogether, whereas a failed detection gives null.
    if (args.speech === false) return report;
    // A failure to find speech must not cost the agent the levels that are already measured.
    const frames = await speechOf(path, signal).catch(() => null);
    // The catch above swallows a cancelled call as well. This check turns that back into an error,
    // so it has to follow the catch.
    signal.throwIfAborted();
    // The frames cover the whole file, so one hearing serves any later stretch of it.
    return { ...report, speech: frames && (await speechFacts(frames, from, to)) };
  }

  return {
    name: "read_sound",
    description: DESCRIPTION,
    inputSchema: {
      type: "object",
      properties: {
        assetIds: {
          type: "array",
          items: { type: "string" },
          minItems: 1,
          description: "Project audio or video.",
        },
        paths: {
          type: "array",
          items: { type: "string" },
          minItems: 1,
          description: "Audio or video files on this computer.",
        },
        from: {
          type: "number",
          minimum: 0,
          description: "Start of the stretch to read, source seconds (default the start).",
        },
        to: {
          type: "number",
          minimum: 0,
          description: "End of the stretch, source seconds (default the end).",
        },
        speech: { type: "boolean", description: "Find where speech is (default true)." },
      },
    },
    available: () => true,
    async call(given, ctx, signal) {
      const args = asRecord(given);
      const sources: object[] = [];
      // Files are read one after another, and their entries keep the order of the sources.
      for (const one of await listedSources(needs, args, ctx)) {
        const heard = isMiss(one) ? one : readUnchanged([one], () => read(one, args, signal));
        sources.push(await heard);
      }
      const [only] = sources;
      // A single source is answered flat, without a list around it. Two or more, or none, come
      // under sources.
      return receiptContent({ ...(sources.length === 1 ? only : { sources }) });
    },
  };
}

/** Hears each file once for all who ask, and remembers the last ones. */
function speechReader({ lanes }: KitNeeds) {
  const runs = new SharedRuns();
  const heard = new RecentlyUsed<PackedFrames>(SPEECH_CACHE);
  return async (path: string, signal: AbortSignal): Promise<PackedFrames> => {
    // The key is the file's version and not its path alone, so a changed file is heard anew.
    const key = await versionOf(path);
    // Uses the signal that the shared run hands it, not the caller's own, since several callers
    // may be waiting for the same run.
    const listen = async (stop: AbortSignal) => {
      const speech = (await lanes.models.scanSound(path, ["speech"], stop))?.speech;
      // Throwing here means that nothing is kept, so a later call tries again.
      if (!speech) throw new Error("no speech can be found in this file");
      return heard.keep(key, await packFrames(speech.frames));
    };
    // What is remembered comes first; otherwise the caller joins a run with the same key or starts
    // one.
    return heard.get(key) ?? runs.run(key, listen, signal);
  };
}
