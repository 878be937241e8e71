/** Who makes a kind of media, by the creator's choice. No Node.js: pages use this too. */

import type { Picks } from "../agents/host/generation-settings.ts";

export type MadeKind = "image" | "video" | "speech" | "music";

/** Where the creator's pick of each kind stands. */
export const PICK_KEYS = {
  image: "imageModelId",
  video: "videoModelId",
  speech: "speechModelId",
  music: "musicModelId",
} as const satisfies Record<MadeKind, keyof Picks>;

/** What a tool makes whose calls may name somebody else's model. */
export function picturedBy(tool: string): "image" | "video" | null {
  if (tool === "generate_image") return "image";
  return tool === "generate_video" ? "video" : null;
}

const OWN_PREFIX = "agent:";
const DREAMINA_PREFIX = "dreamina:";
/** Some editors offer it. This studio has no such model, and the site makes the speech. */
const LOCAL_SPEECH = "local:qwen3-tts";

/** What an agent makes media with, where it has something of its own. */
export type OwnGenerator = {
  name: string;
  /** Missing when it takes any. */
  aspectRatios?: string[];
};

const NANO_BANANA: OwnGenerator = { name: "Nano Banana" };
const AGENT_OWN_GENERATORS = new Map<string, { [Kind in MadeKind]?: OwnGenerator }>([
  ["codex", { image: { name: "GPT Image 2" } }],
  ["gemini", { image: NANO_BANANA }],
  ["antigravity", { image: NANO_BANANA }],
]);

/** Null for an agent that makes nothing of the kind. */
export function ownGenerator(agentId: string, kind: MadeKind): OwnGenerator | null {
  return AGENT_OWN_GENERATORS.get(agentId)?.[kind] ?? null;
}

/** Reads "agent:codex" and "agent:codex:gpt-image-2". */
export function ownParts(value: unknown): { agent: string; model?: string } | null {
  if (typeof value !== "string" || !value.startsWith(OWN_PREFIX)) return null;
  const [agent = "", ...rest] = value.slice(OWN_PREFIX.length).split(":");
  const model = rest.join(":");
  return agent ? { agent, ...(model && { model }) } : null;
}

export const dreaminaValue = (modelId: string) => DREAMINA_PREFIX + modelId;

export function dreaminaModelOf(value: unknown): string | null {
  const isOnDreamina = typeof value === "string" && value.startsWith(DREAMINA_PREFIX);
  return (isOnDreamina && value.slice(DREAMINA_PREFIX.length)) || null;
}

/** Whether somebody else than the product makes it. */
export function isExternalAccountModel(value: unknown): boolean {
  return dreaminaModelOf(value) !== null || ownParts(value) !== null || value === LOCAL_SPEECH;
}

/** The arguments as the product's site takes them: it only knows its own models. */
export function forTavren<Args extends { modelId?: unknown }>(args: Args): Args {
  if (!isExternalAccountModel(args.modelId)) return args;
  const { modelId: _, ...rest } = args;
  return rest as Args;
}

type Listed = { id?: unknown; kind?: unknown };

/** The creator's pick, if a list of models has it. */
export function chosenAgentModel(kind: MadeKind, picks: Picks, models: Listed[]): string | null {
  const pick = picks[PICK_KEYS[kind]];
  if (!pick || ownParts(pick)) return null;
  const isListed = models.some((one) => one.id === pick && (one.kind ?? kind) === kind);
  return isListed ? pick : null;
}

/** The list with the creator's picks of pictures and video as the defaults. */
export function markAgentDefaults<Model extends Listed>(models: Model[], picks: Picks): Model[] {
  const chosen = new Map<unknown, string>();
  for (const kind of ["image", "video"] as const) {
    const ofKind = models.filter((one) => one.kind === kind);
    const pick = chosenAgentModel(kind, picks, ofKind);
    if (pick) chosen.set(kind, pick);
  }
  return models.map((one) => {
    const pick = chosen.get(one.kind);
    return pick === undefined ? one : withDefault(one, one.id === pick);
  });
}

export function withDefault<Model extends object>(model: Model, isDefault: boolean): Model {
  const { default: _, ...rest } = model as Model & { default?: unknown };
  return (isDefault ? { ...rest, default: true } : rest) as Model;
}
