/*
 * Turns the arguments of a speech or music call into takes, the single requests to be made, or
 * into a refusal that says what to change. Speech gives one take for each line and checks texts
 * before it asks for voices; music gives a single take. What was asked for but can't be had, such
 * as a speaking speed or a length out of range, doesn't stop the work: it is told in the note.
 */
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import type { DreaminaModel, DreaminaVoice } from "../../core/answers/dreamina.ts";
import type { DreaminaPlan, DreaminaReference } from "./operations.ts";
import { musicPlan, type PlannedReference, type PlanRefusal, speechPlan } from "./plan.ts";

const SPEECH_SETTINGS = ["language", "speed", "instruction", "emotion", "pauseStyle", "pauses"];
const LINE_SETTINGS = ["speed", "instruction", "emotion"];
const VOICES_SHOWN = 40;

type Args = Record<string, unknown>;

/** One request to the account. `n` is the spoken line that it is for. */
export type DreaminaTake = {
  plan: DreaminaPlan;
  prompt: string;
  refs: DreaminaReference[];
  n?: number;
};
/** `ratio` is the shape that was asked for, `note` what the agent should know. */
export type DreaminaWork = {
  takes: DreaminaTake[];
  /** The references of its only take, which are still to be found. */
  planned?: PlannedReference[];
  ratio?: string;
  note?: string;
};

/** A text without blanks around it, or a number as text; empty for all else. */
export const wordsIn = (value: unknown) =>
  typeof value === "number" && Number.isFinite(value) ? String(value) : asText(value).trim();

/**
 * The promise at the end holds because both callers refuse while still planning, before they
 * return a take.
 */
const refuse = (error: string, fix: string): PlanRefusal => ({
  refusal: { error, fix: `${fix} Nothing was charged.` },
});

/** Speaks a text, or line by line, each in its voice. */
export async function speechWork(
  model: DreaminaModel,
  maker: string,
  args: Args,
  {
    voicesOf,
    usualVoice,
  }: { voicesOf(modelId: string): Promise<DreaminaVoice[]>; usualVoice: string | undefined },
): Promise<DreaminaWork | PlanRefusal> {
  const account = `${model.name} on the creator's ${maker} account`;
  const given = asList(args.lines).map(asRecord);
  const hasLines = given.length > 0;
  // An empty list of lines counts as none, and then the text argument is spoken. Lines are
  // numbered from 0, in messages as in takes, and one without its own voice gets the voice of the
  // whole call.
  const lines = hasLines
    ? given.map(({ text, voiceId }, n) => {
        return { n, where: `line ${n}`, text, voice: wordsIn(voiceId) || wordsIn(args.voiceId) };
      })
    : [{ n: undefined, where: "the text", text: args.text, voice: wordsIn(args.voiceId) }];

  // Every line is checked before the voices are asked for, so a bad text is refused without that
  // request.
  for (const { where, text } of lines) {
    // Counted with the blanks around it, since the text is sent untrimmed.
    const { length } = asText(text);
    if (!asText(text).trim()) {
      const missing = hasLines ? `text in ${where}` : "text, or lines with text";
      return refuse("text_missing", `generate_speech needs ${missing}.`);
    }
    // No limit, or one of 0, lets a text of any length through.
    const limit = model.textMax;
    if (limit && length > limit) {
      return refuse(
        "text_too_long",
        `${account} speaks at most ${limit} characters at a time; ${where} has ${length}. Split it into lines of at most ${limit} characters (lines speaks them one after another) and call generate_speech again.`,
      );
    }
  }

  // Null means that the model takes no voice, which differs from an empty list: a model that needs
  // a voice but has none can't speak.
  const voices = model.voices ? await voicesOf(model.id) : null;
  if (voices?.length === 0) {
    return refuse(
      "dreamina_no_voices",
      `${maker} lists no voices for ${model.name}. Tell the creator they can choose another ${maker} speech model in the model panel.`,
    );
  }
  const isVoice = (id: string | undefined) => voices?.some((voice) => voice.id === id);
  // The usual voice may belong to another model, so it counts only if this one lists it.
  const preferred = isVoice(usualVoice) ? usualVoice : undefined;
  const takes: DreaminaTake[] = [];
  for (const { n, where, text, voice } of lines) {
    // A voice that was asked for but isn't listed is refused, not swapped for the usual one. One
    // such line refuses the whole call, so no speech is made with lines missing.
    const spoken = voice || preferred;
    if (voices && !isVoice(spoken)) {
      const start = spoken ? `"${spoken}" is not a voice` : "No voice was given";
      const place = hasLines ? ` (${where})` : "";
      return refuse(
        "voice_not_found",
        `${start} of ${account}${place}. Its voices include: ${voiceList(voices)}. Call generate_speech again with voiceId set to one of these ids. The creator can pick a voice in the model panel (the Speech tab); their message then names it as "voice <id>".`,
      );
    }
    const plan = speechPlan(model, voices ? spoken : undefined);
    takes.push({ plan, prompt: asText(text), refs: [], ...(n !== undefined && { n }) });
  }

  // A set, so a setting given both for the call and in a line is named once. With speed in both
  // and emotion in a line, the note says "speed, emotion" and "those were". The name alone counts,
  // whatever its value.
  const leftOut = new Set([
    ...SPEECH_SETTINGS.filter((name) => name in args),
    ...LINE_SETTINGS.filter((name) => given.some((line) => name in line)),
  ]);
  if (leftOut.size === 0) return { takes };
  const those = leftOut.size === 1 ? "that was" : "those were";
  const note = `${maker} speaks the text as written in the chosen voice; it does not take ${[...leftOut].join(", ")}, so ${those} left out.`;
  return { takes, note };
}

function voiceList(voices: DreaminaVoice[]): string {
  const shown = voices.slice(0, VOICES_SHOWN).map(({ id, name }) => `${name} (${id})`);
  // Of 45 voices 40 are listed, followed by "and 5 more".
  const more = voices.length - shown.length;
  return shown.join(", ") + (more > 0 ? `, and ${more} more` : "");
}

export function musicWork(
  model: DreaminaModel,
  maker: string,
  args: Args,
): DreaminaWork | PlanRefusal {
  const prompt = wordsIn(args.prompt);
  if (!prompt) {
    return refuse("prompt_missing", "generate_audio needs a prompt describing the music.");
  }
  const { plan, seconds } = musicPlan(model, args.durationSec);
  const takes = [{ plan, prompt, refs: [] }];
  const { durationSec: asked } = args;
  const { durations } = model;
  // Differences under a second go unmentioned: 30.4 s asked and 30 s planned gives no note, while
  // 31 s asked and 30 s planned does. A length that wasn't given as a finite number gives none
  // either.
  const isOther =
    typeof asked === "number" &&
    Number.isFinite(asked) &&
    seconds !== null &&
    Math.abs(seconds - asked) >= 1;
  if (!isOther || !durations) return { takes };
  const note = `${model.name} on the creator's ${maker} account makes music ${durations.min}–${durations.max} s long, so it makes ${seconds} s, not ${asked} s.`;
  return { takes, note };
}
