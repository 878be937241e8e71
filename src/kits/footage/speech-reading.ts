import { hash } from "node:crypto";
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { roundedTo } from "../../models/runtime/rounded.ts";
import {
  ANY_VOICE,
  CLEAR_MIN_SEC,
  CLEAR_SHARE,
  CLEAR_VOICE,
  PIECE_SEC,
} from "./speech-stretches.ts";

/** A file, and the stretch of it that is asked for, in seconds of the file. */
export type SpeechSource = {
  path: string;
  from: number;
  to: number;
  /** 0 when unknown. */
  durationSec?: number;
  /** The file's content signature. */
  sig: string;
};

export type SpeechReading = {
  language: string | null;
  segments: { from: number; to: number; text: string }[];
};

/** Another revision makes earlier readings unknown. */
export const SPEECH_REV = "1";
export const SPEECH_FILES = {
  model: "ggml-large-v3-turbo-q5_0.bin",
  vad: "ggml-silero-v6.2.0.bin",
};
const RECIPE = [
  SPEECH_FILES.model,
  SPEECH_FILES.vad,
  ...[CLEAR_VOICE, ANY_VOICE, CLEAR_MIN_SEC, CLEAR_SHARE, PIECE_SEC],
].join(":");

const KEY_DIGITS = 32;
const SLACK_SEC = 0.01;
const WORDLESS = /^[\s\p{P}\p{S}]*$/u;

const hundredths = roundedTo(2);

export function isWhole({ from, to, durationSec = 0 }: SpeechSource): boolean {
  return from <= SLACK_SEC && (durationSec === 0 || to >= durationSec - SLACK_SEC);
}

/** The name of a kept reading, of a whole file or of a stretch. */
export function speechKey(sig: string, range?: { from: number; to: number }): string {
  const span = range ? `${range.from.toFixed(2)}-${range.to.toFixed(2)}` : "all";
  return hash("sha256", [SPEECH_REV, RECIPE, sig, span].join(":")).slice(0, KEY_DIGITS);
}

/** Reads what the recogniser writes. */
export function parseWhisperJson(text: string): SpeechReading {
  // The program leaves line breaks in a text as they are, which JSON doesn't allow.
  const { transcription, result } = asRecord(JSON.parse(text.replace(/\p{Cc}/gu, " ")));
  const segments = asList(transcription).flatMap((entry) => {
    const { offsets, text } = asRecord(entry);
    const said = asText(text).trim();
    const from = offsetMs(asRecord(offsets).from);
    const to = offsetMs(asRecord(offsets).to);
    if (!Number.isFinite(from) || !Number.isFinite(to) || WORDLESS.test(said)) return [];
    return [{ from: from / 1000, to: Math.max(from, to) / 1000, text: said }];
  });
  const language = asText(asRecord(result).language);
  return { language: segments.length > 0 && language ? language : null, segments };
}

function offsetMs(value: unknown): number {
  if (typeof value === "number") return value;
  return asText(value).trim() ? Number(value) : Number.NaN;
}

/** A reading that begins at `offset`, in the file's own time and without what lies outside. */
export function onSourceClock(
  { language, segments }: SpeechReading,
  offset: number,
  from: number,
  to: number,
): SpeechReading {
  const inside = segments
    .map((segment) => ({
      from: hundredths(Math.max(from, segment.from + offset)),
      to: hundredths(Math.min(to, segment.to + offset)),
      text: segment.text,
    }))
    .filter((segment) => segment.to > segment.from);
  return { language: inside.length > 0 ? language : null, segments: inside };
}
