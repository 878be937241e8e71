/*
 * Extends the answer to list_models: the entries of the creator's account go after the site's, the
 * defaults are moved to the creator's picks, and notes say what is made by an agent or on the
 * account. The account's state is read once per list, and entries and notes both draw on it.
 * Trouble with the account never fails the list: without a state or models it only gets shorter,
 * and an answer that holds no list is returned as it came.
 */
import type { Picks } from "../agents/host/generation-settings.ts";
import { asList, asRecord, asText } from "../agents/runtimes/loosely.ts";
import type { RpcResponse } from "../agents/tool-server/json-rpc.ts";
import { receiptOf, withReceipt } from "../agents/tool-server/receipts.ts";
import type { DreaminaKind, DreaminaModel, DreaminaState } from "../core/answers/dreamina.ts";
import { dreaminaName } from "./dreamina/operations.ts";
import type { GenerationNeeds } from "./generation-needs.ts";
import {
  dreaminaModelOf,
  dreaminaValue,
  type MadeKind,
  markAgentDefaults,
  ownGenerator,
  ownParts,
  PICK_KEYS,
  withDefault,
} from "./picks.ts";
import { canSpeakWith, isTavrenSpeechModel } from "./speech-models.ts";

type Needs = Pick<GenerationNeeds, "models" | "dreamina">;
type Model = Record<string, unknown>;

/** The creator's own account, as it is while one list is made. */
type Account = {
  /**
   * Null without the service, or when its state couldn't be read.
   */
  state: DreaminaState | null;
  maker: string;
  models(kind: DreaminaKind): Promise<DreaminaModel[]>;
};

/**
 * A kind that isn't here, or none, is taken as pictures and video. Audio has to be asked for, by
 * itself or with "all".
 */
const LISTED_KINDS = new Map<unknown, DreaminaKind[]>([
  ["image", ["image"]],
  ["video", ["video"]],
  ["audio", ["audio"]],
  ["all", ["image", "video", "audio"]],
]);

/** Adds to the site's list of models what only this computer knows: the creator's account and picks. */
export async function listedModels(
  needs: Needs,
  response: RpcResponse,
  { kind }: Record<string, unknown>,
): Promise<RpcResponse> {
  const receipt = receiptOf(response);
  const data = asRecord(receipt?.data);
  // Also the way out for refusals and errors, which have no models to add to.
  if (!receipt || !Array.isArray(data.models)) return response;
  const picks = needs.models();
  const account = await accountOf(needs);
  const kinds = LISTED_KINDS.get(kind) ?? ["image", "video"];
  // The notes go by the picks and not by the kind asked for, so a list of video models still tells
  // who makes the pictures.
  const [added, onOwnAccount] = await Promise.all([
    Promise.all(kinds.map((one) => accountEntries(account, one))),
    dreaminaNotes(account, picks),
  ]);
  const models = [...asList(data.models).map(asRecord), ...added.flat()];
  // A call without a kind gets the default voice too, though the account's audio models are added
  // only for "audio" and "all".
  const hasSpeech = [undefined, "audio", "all"].includes(kind as string | undefined);
  const voice = hasSpeech && defaultSpeechVoiceField(picks);
  const byAgent = ownMakers(picks);
  // Notes with nothing in them are left out altogether, so their presence alone tells that a pick
  // applies.
  const told = {
    ...data,
    models: markSpeechDefault(markAgentDefaults(models, picks), picks),
    ...(voice && { defaultSpeechVoice: voice }),
    ...(Object.keys(byAgent).length > 0 && { madeByAgent: byAgent }),
    ...(Object.keys(onOwnAccount).length > 0 && { madeOnOwnAccount: onOwnAccount }),
  };
  return withReceipt(response, { ...receipt, data: told });
}

async function accountOf({ dreamina }: Needs): Promise<Account> {
  const state = (await dreamina?.state().catch(() => null)) ?? null;
  return {
    state,
    maker: dreaminaName(state?.region),
    async models(kind) {
      // Only a connected account is asked for models; if asking fails, it counts as having none.
      if (!dreamina || state?.status !== "connected") return [];
      return dreamina.models(kind).catch(() => []);
    },
  };
}

async function accountEntries(account: Account, kind: DreaminaKind): Promise<Model[]> {
  const models = await account.models(kind);
  return models.map((model) => entryOf(model, kind, account));
}

/**
 * Limits the model doesn't state are left out rather than sent empty. Its textMax is called
 * promptMax for pictures and video, where the text is a prompt.
 */
function entryOf(model: DreaminaModel, kind: DreaminaKind, { state, maker }: Account): Model {
  const { id, name, audio, ratios, resolutions, durations, textMax, vip } = model;
  // True, false or unknown. For a vip model, false gives both membersOnly and the sentence in the
  // note, unknown gives membersOnly alone, and true gives neither.
  const isMember = state?.account?.vip;
  const tool = audio === "music" ? "generate_audio" : "generate_speech";
  const forMembers =
    vip && isMember === false ? ` For ${maker} members only, and their account is not one.` : "";
  return {
    id: dreaminaValue(id),
    name,
    kind,
    ...(audio && { makes: audio }),
    ...(ratios.length > 0 && { aspectRatios: ratios }),
    ...(resolutions.length > 0 && { resolutions }),
    ...(durations && { durationSec: { min: durations.min, max: durations.max } }),
    ...(textMax !== undefined && { [kind === "audio" ? "textMax" : "promptMax"]: textMax }),
    ...(vip && !isMember && { membersOnly: true }),
    note:
      kind === "audio"
        ? `On the creator's own ${maker} account; used by ${tool} only when the creator picks it in the model panel.`
        : `On the creator's own ${maker} account: pass this id as modelId; it uses their ${maker} credits, they are asked before any are spent, and Tavren charges nothing.${forMembers}`,
  };
}

function markSpeechDefault(models: Model[], { speechModelId }: Picks): Model[] {
  // With no Tavren speech model picked, the site's own default stands.
  if (!isTavrenSpeechModel(speechModelId)) return models;
  // Every Tavren speech model is set anew, so the site's default loses its mark when another is
  // picked. Other entries are left as they are.
  return models.map((model) =>
    isTavrenSpeechModel(model.id) ? withDefault(model, model.id === speechModelId) : model,
  );
}

/** The voice that speaks when a call names none. */
function defaultSpeechVoiceField({ speechModelId, speechVoiceId }: Picks): string | undefined {
  // A speech pick on the creator's account has its voice told in that account's note instead.
  if (!speechVoiceId || dreaminaModelOf(speechModelId) !== null) return;
  // Without a Tavren pick no model is named, and the voice is judged against the usual one. A
  // voice that model can't speak with isn't told, as the agent would count on it in vain.
  const model = isTavrenSpeechModel(speechModelId) ? speechModelId : undefined;
  return canSpeakWith(speechVoiceId, model) ? speechVoiceId : undefined;
}

const named = (kind: "image" | "video") => (kind === "image" ? "pictures" : "video");

/** What other agents make, in words for the one that asks. */
function ownMakers(picks: Picks): { image?: string; video?: string } {
  const notes: { image?: string; video?: string } = {};
  for (const kind of ["image", "video"] as const) {
    // A pick that names no agent becomes an empty name, finds no generator and so gets no note.
    const { agent = "" } = ownParts(picks[PICK_KEYS[kind]]) ?? {};
    const generator = ownGenerator(agent, kind);
    if (!generator) continue;
    notes[kind] =
      `The creator set ${named(kind)} to be made by the ${agent} agent's own generation tool with its model ${generator.name}: generate_${kind} without modelId hands it the prompt, and Tavren charges no credits. The models, sizes, quality levels and credits listed here apply only when the creator names one of these models.`;
  }
  return notes;
}

/** What is made on the creator's own account, in words for the agent. */
async function dreaminaNotes(account: Account, picks: Picks) {
  const notes: { [Kind in MadeKind]?: string } = {};
  for (const kind of ["speech", "music", "image", "video"] as const) {
    const pick = dreaminaModelOf(picks[PICK_KEYS[kind]]);
    if (!pick) continue;
    const isSound = kind === "speech" || kind === "music";
    const models = await account.models(isSound ? "audio" : kind);
    // Not found when signed out or when the account no longer lists the pick. The note is still
    // written, with the id in place of the name and without facts.
    const model = models.find(({ id }) => id === pick);
    // Speech and music share the audio list, so a music model can sit in the speech pick. Such a
    // pick gets no note; a model that wasn't found gets the benefit of the doubt.
    if (isSound && model && model.audio !== kind) continue;
    const set = `The creator set ${isSound ? kind : named(kind)} to be made on their own ${account.maker} account with the model ${model?.name ?? pick}`;
    notes[kind] = isSound
      ? set + soundNote(kind, model, account, asText(picks.speechVoiceId))
      : `${set}: generate_${kind} without modelId uses it${factsOf(model)}, and Tavren charges no credits. The models, sizes and credits listed here apply only when the creator names one of these models.`;
  }
  return notes;
}

function soundNote(
  kind: "speech" | "music",
  model: DreaminaModel | undefined,
  { maker }: Account,
  voice: string,
): string {
  // Lengths, limits and voices are known only from the model, so nothing is said of them here.
  if (!model) return "; Tavren charges no credits for what it makes.";
  const { durations, textMax } = model;
  if (kind === "music") {
    const lengths = durations ? `, ${durations.min}–${durations.max} s long` : "";
    return `: generate_audio uses it${lengths}, and Tavren charges no credits.`;
  }
  const spoken = voice && `, default voice ${voice}`;
  const limit = textMax === undefined ? "" : `, up to ${textMax} characters per text or line`;
  return `: generate_speech uses it with one of its ${maker} voices (a voiceId it does not know is answered with its voices)${spoken}${limit}, and Tavren charges no credits.`;
}

/**
 * Ratios 1:1 and 9:16 with a textMax of 800 give ", with aspect ratios 1:1, 9:16, prompts up to
 * 800 characters". With no facts the text is empty, and the sentence around it still reads well.
 */
function factsOf(model: DreaminaModel | undefined): string {
  const { ratios = [], durations, resolutions = [], textMax } = model ?? {};
  const facts = [
    ratios.length > 0 && `aspect ratios ${ratios.join(", ")}`,
    durations && `lengths ${durations.min}–${durations.max} s`,
    resolutions.length > 0 && `resolutions ${resolutions.join(", ")}`,
    textMax !== undefined && `prompts up to ${textMax} characters`,
  ].filter(Boolean);
  return facts.length > 0 ? `, with ${facts.join(", ")}` : "";
}
