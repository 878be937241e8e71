/*
 * Validates requests to the desktop application itself: power, logging, language, menus, cache,
 * fonts and telemetry. The permitted locales and telemetry events come from lists in other
 * modules, so extending those lists widens what is accepted here.
 */
import { z } from "zod";
import { LOCALES } from "../locales.ts";
import { TELEMETRY_EVENTS } from "../telemetry-props.ts";
import { agentProjectId, hexId, recordOf, text } from "./fields.ts";

export const PowerPrevent = z.object({ reason: text(1, 200) });
/**
 * Zero is a valid id, so test for presence and not for truthiness.
 */
export const PowerAllow = z.object({ id: z.int().min(0) });

export const OpenExternal = z.object({ url: text(0, 2048) });
export const AppLog = z.object({
  scope: text(1, 32, /^[a-z][a-z0-9-]*$/),
  message: text(0, 2000),
});
export const AppLanguage = z.strictObject({ locale: z.enum(LOCALES) });

export const MenuSetContext = z.strictObject({
  inProject: z.boolean(),
  projectId: agentProjectId.nullish(),
  sidebarOpen: z.boolean(),
  rightPanelOpen: z.boolean(),
  timelineOpen: z.boolean(),
});
export type MenuSetContext = z.infer<typeof MenuSetContext>;

export const MenuNativeEdit = z.strictObject({ role: z.enum(["undo", "redo"]) });

export const CacheKey = z.object({ key: text(1, 2000) });
/**
 * Inherits the key rule from CacheKey, so reading and writing accept the same keys.
 */
export const CacheSet = CacheKey.extend({ value: z.unknown() });

export const ComputerFontRead = z.object({ token: hexId });

/**
 * The count is checked before optional applies, so the callback never meets undefined: 32
 * properties pass, 33 are refused.
 */
export const TelemetryTrack = z.strictObject({
  event: z.enum(TELEMETRY_EVENTS),
  properties: recordOf(64, z.unknown())
    .refine((properties) => Object.keys(properties).length <= 32, "too many properties")
    .optional(),
});
export type TelemetryTrack = z.infer<typeof TelemetryTrack>;

export const TelemetrySet = z.strictObject({ enabled: z.boolean() });
