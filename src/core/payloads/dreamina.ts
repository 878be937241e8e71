/*
 * Declares three small strict payloads, which choose a region, a kind of model or one model, and
 * refuse unknown fields.
 */
import { z } from "zod";
import { text } from "./fields.ts";

export const DreaminaConnect = z.strictObject({ region: z.enum(["cn", "global"]) });
export type DreaminaConnect = z.infer<typeof DreaminaConnect>;
export const DreaminaModels = z.strictObject({ kind: z.enum(["image", "video", "audio"]) });
export type DreaminaModels = z.infer<typeof DreaminaModels>;
export const DreaminaVoices = z.strictObject({ model: text(1, 100) });
