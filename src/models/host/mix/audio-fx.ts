/*
 * Turns an effects record of unknown shape into a small one that holds nothing but audible
 * settings. The tone is settled first, from the preset's name or from the single fields, and the
 * name is then derived again from those numbers, so the two can't contradict each other. Fields of
 * a wrong type or value fall back to neutral, and neutral fields are dropped. Nothing is thrown
 * and no state is kept.
 */
import type { NativeExportMix } from "../../../core/payloads/exports.ts";

/** The effects of a clip or a segment. What is missing changes nothing. */
export type AudioFx = NonNullable<NativeExportMix["plan"]["segs"][number]["audioFx"]>;
export type AudioTone = Required<Pick<AudioFx, (typeof TONE_FIELDS)[number]>>;
type EqPreset = NonNullable<AudioFx["eqPreset"]>;

/**
 * effectiveTone takes a preset's numbers just when all of these are undefined, so a new tone field
 * belongs here too.
 */
const TONE_FIELDS = ["lowCutHz", "eqLowDb", "eqMidDb", "eqHighDb"] as const;
const CHANNEL_MODES = ["stereo", "mono", "left", "right", "swap"] as const;
const COMPRESSORS = ["off", "light", "voice", "broadcast"] as const;
/**
 * The first entry of this list, as of the two above, is what unknown values become, so the neutral
 * one must stay in front.
 */
const LOW_CUTS_HZ = [0, 80, 120, 200] as const;
const AUDIO_EQ_DB_MAX = 12;
const AUDIO_PAN_MAX = 1;
/**
 * Bands are rounded to tenths before they are compared, so this lets equal tenths match despite
 * float error: 3.04 becomes 3 and is "warm", 3.06 becomes 3.1 and is not.
 */
const EQ_MATCH_EPS = 0.05;
/**
 * The pan is already in hundredths here, so 0.004 has become 0 and 0.01 is the least that stays.
 */
const PAN_EPS = 0.005;

const tone = (
  lowCutHz: AudioTone["lowCutHz"],
  eqLowDb: number,
  eqMidDb: number,
  eqHighDb: number,
) => ({ lowCutHz, eqLowDb, eqMidDb, eqHighDb }) satisfies AudioTone;

/** The first that fits a tone names it. */
const EQ_PRESET_VALUES: Record<Exclude<EqPreset, "custom">, AudioTone> = {
  flat: tone(0, 0, 0, 0),
  voice: tone(80, -2, 3.5, 2),
  podcast: tone(80, 2.5, 2.5, 1.5),
  warm: tone(0, 3, 0.5, -2.5),
  bright: tone(0, -1.5, 1.5, 4),
  bass: tone(0, 5, -1, 0),
  telephone: tone(200, -10, 6, -12),
};

/** Only what changes the sound, whatever the record holds; nothing where nothing does. */
export function normalizeAudioFx(fx: unknown): AudioFx | undefined {
  if (typeof fx !== "object" || fx === null) return undefined;
  const given = fx as Record<string, unknown>;
  const pan = clamped(given.pan, AUDIO_PAN_MAX, 2);
  const channelMode = oneOf(CHANNEL_MODES, given.channelMode);
  const compressor = oneOf(COMPRESSORS, given.compressor);
  const { lowCutHz, eqLowDb, eqMidDb, eqHighDb } = effectiveTone(given);
  // The given name isn't copied: "voice" with a mid of 1 dB has a tone of its own and becomes
  // "custom".
  const eqPreset = matchEqPreset(given);
  const norm: AudioFx = {
    ...(Math.abs(pan) >= PAN_EPS && { pan }),
    ...(channelMode !== "stereo" && { channelMode }),
    ...(lowCutHz && { lowCutHz }),
    ...(eqPreset !== "flat" && { eqPreset }),
    ...(eqLowDb && { eqLowDb }),
    ...(eqMidDb && { eqMidDb }),
    ...(eqHighDb && { eqHighDb }),
    ...(compressor !== "off" && { compressor }),
  };
  return Object.keys(norm).length > 0 ? norm : undefined;
}

export function isAudioFxActive(fx: unknown): boolean {
  return normalizeAudioFx(fx) !== undefined;
}

/** Any tone field, even one that is null, counts more than the preset's name. */
export function effectiveTone(fx: Record<string, unknown>): AudioTone {
  const { eqPreset } = fx;
  // An own key is asked for, or "toString" would be found on the prototype and pass as a preset.
  const isNamed = typeof eqPreset === "string" && Object.hasOwn(EQ_PRESET_VALUES, eqPreset);
  if (isNamed && TONE_FIELDS.every((field) => fx[field] === undefined)) {
    return EQ_PRESET_VALUES[eqPreset as keyof typeof EQ_PRESET_VALUES];
  }
  return {
    lowCutHz: oneOf(LOW_CUTS_HZ, fx.lowCutHz),
    eqLowDb: clamped(fx.eqLowDb, AUDIO_EQ_DB_MAX, 1),
    eqMidDb: clamped(fx.eqMidDb, AUDIO_EQ_DB_MAX, 1),
    eqHighDb: clamped(fx.eqHighDb, AUDIO_EQ_DB_MAX, 1),
  };
}

export function matchEqPreset(fx: Record<string, unknown>): EqPreset {
  const { lowCutHz, ...bands } = effectiveTone(fx);
  const isNear = (preset: AudioTone, band: keyof typeof bands) =>
    Math.abs(preset[band] - bands[band]) < EQ_MATCH_EPS;
  // With all bands at 0 and no low cut this finds "flat", which normalizeAudioFx leaves out.
  const found = Object.entries(EQ_PRESET_VALUES).find(
    ([, preset]) =>
      preset.lowCutHz === lowCutHz &&
      isNear(preset, "eqLowDb") &&
      isNear(preset, "eqMidDb") &&
      isNear(preset, "eqHighDb"),
  );
  return (found?.[0] as EqPreset | undefined) ?? "custom";
}

/** One of a list, and its first where there is something else. */
function oneOf<const T>(all: readonly [T, ...T[]], value: unknown): T {
  // There is no nearest match: a low cut of 100 Hz becomes 0, not 80.
  return all.includes(value as T) ? (value as T) : all[0];
}

/** A number from -limit to limit; halves go upward, below zero too. */
function clamped(value: unknown, limit: number, decimals: number): number {
  // Infinity becomes 0 here as well, not the limit.
  if (typeof value !== "number" || !Number.isFinite(value)) return 0;
  const scale = 10 ** decimals;
  const number = Math.min(limit, Math.max(-limit, value));
  return Math.round(number * scale) / scale || 0; // never -0
}
