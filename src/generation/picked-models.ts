import { asList, asRecord, asText } from "../agents/runtimes/loosely.ts";
import type { ToolContext } from "../agents/tool-server/tool-contract.ts";
import type { GenerationNeeds } from "./generation-needs.ts";
import { localVideoSeconds } from "./mp4-length.ts";
import {
  chosenAgentModel,
  dreaminaModelOf,
  isExternalAccountModel,
  PICK_KEYS,
  picturedBy,
} from "./picks.ts";
import { locate, referenceFields, referencesIn } from "./references.ts";
import { canSpeakWith, isTavrenSpeechModel } from "./speech-models.ts";

/** A silent site must not hold up what is to be made. */
const LIST_MS = 10_000;

type Args = Record<string, unknown>;

/** A call names its model, or leaves it to the creator's pick. */
export const namesModel = ({ modelId }: Args) => asText(modelId) !== "";

const hasWord = (value: unknown) => asText(value).trim() !== "" || Number.isFinite(value);

/** Has a picture or video made with the site's model that the creator picked. Null leaves all as it is. */
export async function pickedModel(
  needs: Pick<GenerationNeeds, "models" | "site" | "origin">,
  tool: string,
  args: Args,
  signal: AbortSignal,
): Promise<Args | null> {
  const kind = picturedBy(tool);
  if (!kind || namesModel(args)) return null;
  const picks = needs.models();
  const pick = picks[PICK_KEYS[kind]];
  if (!pick || isExternalAccountModel(pick)) return null;
  const modelId = chosenAgentModel(kind, picks, await enabledModels(needs, kind, signal));
  return modelId ? { ...args, modelId } : null;
}

/** The models that the site has now; none while it can't be asked. */
async function enabledModels(
  { site, origin }: Pick<GenerationNeeds, "site" | "origin">,
  kind: string,
  signal: AbortSignal,
): Promise<Args[]> {
  try {
    const inTime = AbortSignal.any([signal, AbortSignal.timeout(LIST_MS)]);
    const answer = await site(`${origin}/api/models?kind=${kind}`, { signal: inTime });
    const { models } = asRecord(answer.ok ? await answer.json() : null);
    return asList(models).map(asRecord);
  } catch {
    return [];
  }
}

/** Has speech spoken by the model and the voice that the creator picked. Null leaves all as it is. */
export function tavrenSpeechModel({ models }: Pick<GenerationNeeds, "models">, args: Args) {
  const { speechModelId: model, speechVoiceId: voice } = models();
  const isPicked = !namesModel(args) && isTavrenSpeechModel(model);
  const asked = isPicked ? { ...args, modelId: model } : args;
  const speaker = asText(asked.modelId).trim() || undefined;
  const takesVoice =
    voice !== undefined &&
    dreaminaModelOf(model) === null &&
    !hasWord(args.voiceId) &&
    !hasWord(args.voice) &&
    canSpeakWith(voice, speaker);
  if (takesVoice) return { ...asked, voiceId: voice };
  return isPicked ? asked : null;
}

/** Tells the price of a call how long its films are: only this computer knows. */
export async function withVideoSeconds(
  needs: Pick<GenerationNeeds, "editors" | "pathForSig">,
  ctx: ToolContext,
  { referenceVideoSeconds: _, ...args }: Args,
): Promise<Args> {
  const field = referenceFields("generate_video").find(({ name }) => name === "referenceVideos");
  const refs = field ? referencesIn(args, field) : [];
  const seconds = await Promise.all(
    refs.map(async (ref) => {
      const found = await locate(needs, ctx, ref, ["video"]).catch(() => null);
      return found && "path" in found ? localVideoSeconds(found.path) : null;
    }),
  );
  const isKnown = seconds.some((one) => one !== null);
  return isKnown ? { ...args, referenceVideoSeconds: seconds } : args;
}
