import { z } from "zod";

/** Lengths count UTF-16 units, as `length` does; zod's own limits count code points. */
export function text(min: number, max: number, form?: RegExp) {
  const measured = z.string().refine((value) => value.length >= min && value.length <= max, {
    error: `must be ${min} to ${max} characters long`,
    abort: true, // no pattern runs over an endless text
  });
  return form ? measured.refine((value) => form.test(value), "has the wrong form") : measured;
}

/** A text of letters, digits, "_" and "-". */
export const word = (min: number, max: number) => text(min, max, /^[\w-]+$/);

const hex = (digits: number) => text(digits, digits, /^[0-9a-f]+$/);

export const between = (min: number, max: number) => z.number().min(min).max(max);
export const whole = (min: number, max: number) => z.int().min(min).max(max);

export const anyBytes = z.custom<Uint8Array>(
  (value) => value instanceof Uint8Array,
  "must be bytes",
);
export const bytes = (max: number, tooMany: string) =>
  anyBytes.refine((value) => value.byteLength <= max, tooMany);

export function isRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== "object" || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

// The next three pass on the very record they were given: zod's own kinds copy it and lose a
// member named "__proto__".

export const anyRecord = z.custom<Record<string, unknown>>(isRecord, "must be a record");

/** A record that may hold more fields than those named here. */
export function openRecord<Shape extends z.core.$ZodShape>(shape: Shape) {
  const named = z.object(shape);
  type Open = z.infer<typeof named> & Record<string, unknown>;
  return z.custom<Open>(isRecord, "must be a record").check(({ value, issues }) => {
    const fault = named.safeParse(value).error?.issues[0];
    if (!fault) return;
    issues.push({ code: "custom", input: value, path: fault.path, message: fault.message });
  });
}

/** A record of any number of fields, all of one kind. */
export function recordOf<T>(maxKeyLength: number, field: z.ZodType<T>) {
  return z.custom<Record<string, T>>(isRecord, "must be a record").check(({ value, issues }) => {
    for (const [key, member] of Object.entries(value)) {
      const fault =
        key.length > maxKeyLength
          ? "has too long a key"
          : field.safeParse(member).error?.issues[0]?.message;
      if (fault === undefined) continue;
      issues.push({ code: "custom", input: value, path: [key], message: fault });
      return;
    }
  });
}

/** The payload of a channel that takes nothing. */
export const Empty = z.strictObject({}).nullish();

export const uuid = z
  .string()
  .regex(/^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i);

const CONTENT_SIG = "tavren2:[0-9a-f]{32}:[0-9]+";
export const contentSig = z.string().regex(new RegExp(`^${CONTENT_SIG}$`));
/** All that a document names, wherever it does that. */
export const contentSigsIn = (document: unknown): string[] =>
  JSON.stringify(document).match(new RegExp(CONTENT_SIG, "g")) ?? [];
/** Names media of any kind: local, generated or from the library. */
export const mediaSig = text(1, 1000);
/** Names a media handle or a write to the media keep. */
export const hexId = hex(32);
/** Names an export, a capture session or an open video. */
export const shortHexId = hex(24);

export const ticket = word(1, 64);
export const projectId = word(1, 100);
/** Names a folder, so it can't lead out of the one it stands in. */
export const agentProjectId = text(1, 200, /^(?!\.+$)[^/\\\p{Cc}]+$/u);

export const path = text(1, 4096);
export const plainPath = text(1, 4096, /^\P{Cc}+$/u);
export const pictureSide = whole(2, 8192);
export const frameRate = whole(1, 120);
export const share = between(0, 1);
/** In seconds. */
export const frameTime = between(-60, 86_400);
