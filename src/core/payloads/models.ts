/*
 * Declares the payloads about models: a lane, one to eight ids, a single id, or the prefetch
 * switch.
 */
import { z } from "zod";
import { word } from "./fields.ts";

const modelId = word(1, 40);

export const ModelsConnect = z.object({ lane: z.enum(["models", "frames"]) });
export const ModelIds = z.object({ ids: z.array(modelId).min(1).max(8) });
export const ModelId = z.object({ id: modelId });
export const ModelPrefetchSet = z.object({ enabled: z.boolean() });
