import { isRecord } from "../../core/payloads/fields.ts";

// Agents differ in what they send. What isn't as it should be reads as nothing.

export const asRecord = (value: unknown) => (isRecord(value) ? value : {});
export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const asText = (value: unknown) => (typeof value === "string" ? value : "");
