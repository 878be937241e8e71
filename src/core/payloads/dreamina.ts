import { z } from "zod";
import { text } from "./fields.ts";

export const DreaminaConnect = z.strictObject({ region: z.enum(["cn", "global"]) });
export const DreaminaModels = z.strictObject({ kind: z.enum(["image", "video", "audio"]) });
export const DreaminaVoices = z.strictObject({ model: text(1, 100) });
