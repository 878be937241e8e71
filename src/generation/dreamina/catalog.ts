/*
 * Turns loosely typed rows into an account, models and their order. Small readers take a number or
 * its text and give undefined or null for what they can't use, so a malformed field is left out of
 * the result. For pictures and video the modes of a row are folded into one model: ranges widen to
 * cover them, while the text limit shrinks to the shortest. A sound model is read from a single
 * chosen mode instead. Sorting puts models closed to the account last.
 */
import { asList, asRecord } from "../../agents/runtimes/loosely.ts";
import type {
  DreaminaAccount,
  DreaminaKind,
  DreaminaModel,
  DreaminaReferenceLimits,
} from "../../core/answers/dreamina.ts";
import { isRecord } from "../../core/payloads/fields.ts";

/** Reads what the service's program tells of an account and its models. It is loose about types. */

type Json = Record<string, unknown>;
type Range = { min: number; max: number };

export const MEDIA_KINDS: readonly DreaminaKind[] = ["image", "video", "audio"];
/**
 * The order is the rank: an earlier family sorts first.
 */
const FAMILIES = ["seedance", "happywan"];

/**
 * Empty text counts as missing, so callers can fall back with ??.
 */
const textOf = (value: unknown) => (typeof value === "string" && value ? value : undefined);
const recordsIn = (value: unknown): Json[] => asList(value).filter(isRecord);
const isKind = (value: unknown): value is DreaminaKind =>
  MEDIA_KINDS.includes(value as DreaminaKind);

/**
 * Blank text is refused first because Number("") is 0. "10" gives 10, while "abc" and Infinity
 * give undefined.
 */
function numberOf(value: unknown): number | undefined {
  const isNumeric = typeof value === "number" || (typeof value === "string" && value.trim());
  return isNumeric && Number.isFinite(Number(value)) ? Number(value) : undefined;
}

/** A number as its text, too. */
export const wordOf = (value: unknown) =>
  typeof value === "number" && Number.isFinite(value) ? String(value) : textOf(value);

export function dreaminaAccount(data: Json): { account: DreaminaAccount; userId: string | null } {
  const name = textOf(data.displayName);
  const vipLevel = textOf(data.vipLevel);
  // The nested amount counts only as text; a number there is passed over for availableCredits,
  // which may be either.
  const credits = textOf(asRecord(data.credits).available) ?? wordOf(data.availableCredits);
  const account = {
    ...(name && { name }),
    ...(typeof data.isVip === "boolean" && { vip: data.isVip }),
    ...(vipLevel && { vipLevel }),
    ...(credits && { credits }),
  };
  return { account, userId: wordOf(data.userId) ?? null };
}

/**
 * "--Resolution" becomes "resolution", so flagOf has to be asked with lower-case names without
 * leading dashes.
 */
const flagName = ({ flag }: Json) => (textOf(flag) ?? "").replace(/^-+/, "").toLowerCase();

export function flagOf(mode: Json, name: string): Json | null {
  return recordsIn(mode.flags).find((flag) => flagName(flag) === name) ?? null;
}

/**
 * Explicit bounds win over listed values. A list of 5 and "10" gives 5 to 10, and the gaps between
 * the values are not kept.
 */
export function rangeOf(flag: Json): (Range & { step?: number }) | null {
  const [min, max, step = 0] = [flag.min, flag.max, flag.step].map(numberOf);
  // A step that is missing, zero or negative is left out.
  if (min !== undefined && max !== undefined) return { min, max, ...(step > 0 && { step }) };
  const values = asList(flag.values)
    .map(numberOf)
    .filter((value) => value !== undefined);
  // Without this check an empty list would give a range from Infinity to -Infinity.
  return values.length > 0 ? { min: Math.min(...values), max: Math.max(...values) } : null;
}

/** What a mode takes as references; null when it doesn't say. */
export function referenceLimits(value: unknown): DreaminaReferenceLimits | null {
  const { types, requireAnyOfTypes, ...said } = asRecord(value);
  const [min, max] = [numberOf(said.min), numberOf(said.max)];
  if (min === undefined || max === undefined) return null;
  const kinds: DreaminaReferenceLimits["kinds"] = {};
  for (const type of recordsIn(types)) {
    const most = numberOf(type.max);
    // A kind that isn't known here, or that names no maximum, is skipped without giving up the
    // rest.
    if (!isKind(type.mediaType) || most === undefined) continue;
    kinds[type.mediaType] = { min: numberOf(type.min) ?? 0, max: most };
  }
  const anyOf = asList(requireAnyOfTypes).filter(isKind);
  return { min, max, kinds, ...(anyOf.length > 0 && { anyOf }) };
}

/** Covers both. A step only holds where both have it. */
function widen<R extends Range & { step?: number }>(one: R | undefined, other: R): R {
  if (!one) return other;
  // The step is taken off first and put back only if both agree: 4 to 8 in steps of 2 with a
  // stepless 5 to 10 gives 4 to 10 without a step.
  const { step, ...rest } = one;
  const wide = { ...rest, min: Math.min(one.min, other.min), max: Math.max(one.max, other.max) };
  return (step !== undefined && step === other.step ? { ...wide, step } : wide) as R;
}

function widenLimits(
  one: DreaminaReferenceLimits | undefined,
  other: DreaminaReferenceLimits,
): DreaminaReferenceLimits {
  if (!one) return other;
  // Copied, so that the limits passed in stay as they were.
  const kinds = { ...one.kinds };
  for (const kind of MEDIA_KINDS) {
    const range = other.kinds[kind];
    // A kind that only one side takes keeps that side's range.
    if (range) kinds[kind] = widen(kinds[kind], range);
  }
  const { min, max } = widen<Range>(one, other);
  // Where one of them needs none in particular, neither do both.
  const anyOf = one.anyOf && other.anyOf && [...new Set([...one.anyOf, ...other.anyOf])];
  return { min, max, kinds, ...(anyOf && { anyOf }) };
}

const textsIn = (values: unknown) =>
  asList(values)
    .map(wordOf)
    .filter((value) => value !== undefined);

/** A model for pictures or video. `isMember` is what is known of the account. */
export function dreaminaModel(row: Json, isMember: boolean | undefined): DreaminaModel | null {
  const id = textOf(row.model);
  if (!id) return null;
  const modes = recordsIn(row.modes);
  const ratios = new Set<string>();
  const all = new Set<string>();
  const forMembers = new Set<string>();
  // Spread into the model at the end, so a limit that no mode states leaves no key behind.
  const found: Pick<DreaminaModel, "durations" | "counts" | "textMax"> = {};
  const references = new Map<string, DreaminaReferenceLimits>();

  for (const mode of modes) {
    for (const value of textsIn(mode.vipResolutions)) forMembers.add(value);
    const longest = numberOf(flagOf(mode, "prompt")?.maxLength) ?? 0;
    // The shortest limit holds, so a text that fits it fits each mode that states one.
    if (longest > 0) found.textMax = Math.min(found.textMax ?? longest, longest);
    const name = textOf(mode.name);
    const limits = referenceLimits(mode.references);
    // Modes may share a name; their limits are then widened into one entry. Limits of a nameless
    // mode are dropped.
    if (name && limits) references.set(name, widenLimits(references.get(name), limits));
    for (const flag of recordsIn(mode.flags)) {
      const range = rangeOf(flag);
      const named = flagName(flag);
      if (named === "ratio") for (const value of textsIn(flag.values)) ratios.add(value);
      if (named === "resolution") for (const value of textsIn(flag.values)) all.add(value);
      if (named === "duration" && range) found.durations = widen(found.durations, range);
      if (named === "count" && range) {
        // Rebuilt from the bounds alone, which leaves out the step.
        found.counts = widen(found.counts, { min: range.min, max: range.max });
      }
    }
  }

  // Collected over the modes first: a size that one mode keeps for members counts as theirs in the
  // whole model.
  const open = [...all].filter((value) => !forMembers.has(value));
  // The length is checked because every() is true for an empty list, which would close a model
  // that names no modes.
  const isForMembers =
    (modes.length > 0 && modes.every(({ vipRequired }) => vipRequired === true)) ||
    (all.size > 0 && open.length === 0);
  // Only an account known not to be a member loses the members' sizes: of 2k and 4k, with 4k for
  // members, it sees 2k. If that would leave none, they are listed and the model is marked vip
  // instead.
  return {
    id,
    name: textOf(row.displayName) ?? id,
    ...(isForMembers && { vip: true }),
    modes: modes.map(({ name }) => textOf(name)).filter((name) => name !== undefined),
    ratios: [...ratios],
    resolutions: isMember === false && open.length > 0 ? open : [...all],
    ...found,
    ...(references.size > 0 && { references: Object.fromEntries(references) }),
  };
}

/** The mode in which a sound model is used here, and what that makes. */
export function audioModeOf(modes: Json[]) {
  // Speech without a scenario is preferred, then text reading, then music, whatever order the
  // modes come in. An empty scenario counts as none.
  const plain = modes.find(({ name, scenario }) => name === "tts" && !textOf(scenario));
  if (plain) return { mode: plain, name: "tts", audio: "speech" } as const;
  const reading = modes.find(({ name, scenario }) => name === "tts" && scenario === "text-reading");
  if (reading) return { mode: reading, name: "text-reading", audio: "speech" } as const;
  const music = modes.find(({ name }) => name === "music");
  return music ? ({ mode: music, name: "music", audio: "music" } as const) : null;
}

export function dreaminaAudioModel(row: Json): DreaminaModel | null {
  const id = textOf(row.model);
  const usable = audioModeOf(recordsIn(row.modes));
  if (!id || !usable) return null;
  const { mode, name, audio } = usable;
  const isSpeech = audio === "speech";
  const longest = numberOf(flagOf(mode, "prompt")?.maxLength) ?? 0;
  const duration = flagOf(mode, "duration");
  const durations = duration && rangeOf(duration);
  // The mode listed is the name chosen by audioModeOf, so a reading mode appears as "text-reading"
  // and not as "tts". Voices and the text limit are kept for speech alone, durations for music
  // alone.
  return {
    id,
    name: textOf(row.displayName) ?? id,
    ...(mode.vipRequired === true && { vip: true }),
    modes: [name],
    ratios: [],
    resolutions: [],
    audio,
    ...(isSpeech && flagOf(mode, "voice-id") && { voices: true }),
    ...(isSpeech && longest > 0 && { textMax: longest }),
    ...(!isSpeech && durations && { durations }),
  };
}

/** The best first, as far as the account may use them. */
export function orderDreaminaModels(
  models: DreaminaModel[],
  isMember: boolean | undefined,
): DreaminaModel[] {
  // An unknown membership closes nothing; only a known non-member has vip models moved back.
  const isClosed = ({ vip }: DreaminaModel) => Number(isMember === false && vip === true);
  // Sorts a copy, and the family counts only between models that are equally open. Ties keep the
  // order they came in.
  return models.toSorted(
    (a, b) => isClosed(a) - isClosed(b) || modelFamilyRank(a) - modelFamilyRank(b),
  );
}

function modelFamilyRank({ id, name }: DreaminaModel): number {
  // Id and name are searched together, so a family named in either one counts.
  const rank = FAMILIES.findIndex((family) => `${id} ${name}`.toLowerCase().includes(family));
  // A model of no listed family ranks behind the listed ones, here with 2.
  return rank < 0 ? FAMILIES.length : rank;
}
