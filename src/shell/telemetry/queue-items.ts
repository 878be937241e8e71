/*
 * Checks queue items read back from disk against two shapes, events and identifications, dropping
 * unknown keys and cleaning the properties; what fits neither becomes null.
 */
import { z } from "zod";
import { anyRecord } from "../../core/payloads/fields.ts";
import { sanitizeTelemetryProps, TELEMETRY_EVENTS } from "../../core/telemetry-props.ts";

export const SAFE_TOKEN_RE = /^[\w-]{8,64}$/;
export const SAFE_ID_RE = /^[\w.:-]{1,128}$/;

const token = z.string().regex(SAFE_TOKEN_RE);
const id = z.string().regex(SAFE_ID_RE);
const properties = anyRecord.transform(sanitizeTelemetryProps);
/**
 * Must be parseable, since the queue compares ages by it.
 */
const timestamp = z.string().refine((text) => !Number.isNaN(Date.parse(text)));

/**
 * An item without a type is read as an event; an identification has to name its type.
 */
const EventItem = z.object({
  type: z.literal("event").default("event"),
  event: z.enum(TELEMETRY_EVENTS),
  eventId: token,
  timestamp,
  distinctId: id,
  sessionId: token,
  properties,
});

/**
 * Properties that are empty after cleaning are left out of the item.
 */
const IdentifyItem = z
  .object({
    type: z.literal("identify"),
    eventId: token,
    timestamp,
    anonId: token,
    userId: id,
    properties: z.unknown().transform(sanitizeTelemetryProps).optional(),
  })
  .transform(({ properties, ...item }) => ({
    ...item,
    ...(properties && Object.keys(properties).length > 0 && { properties }),
  }));

const QueueItem = z.union([EventItem, IdentifyItem]);
export type QueueItem = z.infer<typeof QueueItem>;

/** A line of the queue file, with nothing in it that this version would not write. */
export function parseQueueItem(raw: unknown): QueueItem | null {
  return QueueItem.safeParse(raw).data ?? null;
}
