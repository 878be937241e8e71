/*
 * Checks requests to scan or measure media, and derives the TypeScript types from the same schemas
 * so the two cannot drift apart. Requests with several variants are told apart by a literal field,
 * kind or op, which picks the branch that validates the rest. Refinements add rules that span
 * several fields, such as a buffer's size against its dimensions.
 */
import { z } from "zod";
import { anyBytes, between, contentSig, path, share, text, ticket, whole } from "./fields.ts";

/**
 * A scan may go without a ticket, but ScanCancel requires one, so a scan sent without it cannot be
 * named there.
 */
const scanTicket = ticket.optional();
const DAY_SECONDS = 24 * 60 * 60;
const time = between(0, DAY_SECONDS);

/**
 * Four bytes per pixel, with no row padding: a 1920 by 1080 frame must have exactly 8,294,400
 * bytes.
 */
export const VisionMatte = z
  .object({
    rgba: anyBytes,
    width: whole(1, 4096),
    height: whole(1, 4096),
    mode: z.enum(["video", "photo", "subject"]).optional(),
    stream: z.object({ id: text(1, 200), t: z.number() }).optional(),
  })
  .refine(
    (frame) => frame.rgba.byteLength === frame.width * frame.height * 4,
    "frame size does not match",
  );
export type VisionMatte = z.infer<typeof VisionMatte>;

export const FramesIndex = z.object({
  sig: contentSig,
  step: between(0.1, 60),
  maxFrames: whole(1, 10_000).optional(),
  ticket: scanTicket,
});

export const ScanCancel = z.object({ ticket });

export const FramesScan = z.discriminatedUnion("kind", [
  z.object({
    sig: contentSig,
    kind: z.enum(["mouths", "people"]),
    times: z.array(time).max(5000),
    ticket: scanTicket,
  }),
  z.object({
    sig: contentSig,
    kind: z.literal("geometry"),
    duration: z.number().positive().max(DAY_SECONDS),
    ticket: scanTicket,
  }),
]);
export type FramesScan = z.infer<typeof FramesScan>;

/**
 * An empty points array counts as no points, because its length of 0 is falsy; such a prompt
 * passes only with a box.
 */
const prompt = z
  .object({
    t: time,
    points: z
      .array(z.object({ x: share, y: share, keep: z.boolean() }))
      .max(32)
      .optional(),
    box: z.object({ x: share, y: share, w: share, h: share }).optional(),
  })
  .refine(({ points, box }) => box || points?.length, "a prompt needs a point or a box");

/**
 * Equal times are refused too, so a job spans more than zero seconds.
 */
export const ObjectsTrack = z.object({
  sig: contentSig,
  job: z
    .object({
      from: time,
      to: time,
      objects: z.array(z.object({ prompts: z.array(prompt).min(1).max(32) })).min(1),
    })
    .refine((job) => job.to > job.from, "to must come after from"),
  ticket: scanTicket,
});
export type ObjectsTrack = z.infer<typeof ObjectsTrack>;

export const PortraitSource = z.object({ source: path, sig: contentSig.optional() });

export const SoundScan = z.object({
  sig: contentSig,
  want: z
    .array(z.enum(["peaks", "level", "loudness", "speech"]))
    .min(1)
    .max(4),
  ticket: scanTicket,
});
export type SoundScan = z.infer<typeof SoundScan>;

export const Measure = z.discriminatedUnion("op", [
  z.object({ sig: contentSig, op: z.literal("cuts"), ticket: scanTicket }),
  z.object({
    sig: contentSig,
    op: z.literal("footage"),
    asset: z.object({ id: text(1, 200), kind: z.enum(["video", "image"]), durationSec: time }),
    perVideo: whole(1, 100),
    ticket: scanTicket,
  }),
  z.object({
    sig: contentSig,
    op: z.literal("speech"),
    range: z.object({ start: z.number().min(0), end: z.number().min(0) }).optional(),
    ticket: scanTicket,
  }),
]);
export type Measure = z.infer<typeof Measure>;
/**
 * The conditional makes Omit run on each member of the union separately. Omit on the whole union
 * would keep only the keys common to its members, here op, and lose asset, perVideo and range.
 */
type Request<Sent> = Sent extends unknown ? Omit<Sent, "sig" | "ticket"> : never;
/** What is measured, whichever film it is and whoever asks. */
export type MeasureRequest = Request<Measure>;
export type FootageAsset = Extract<MeasureRequest, { op: "footage" }>["asset"];
/**
 * Includes undefined, since range is optional.
 */
export type SpeechRange = Extract<MeasureRequest, { op: "speech" }>["range"];
