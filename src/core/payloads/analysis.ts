/*
 * Declares the payloads of media analysis: cleaning and separating sound, finding beats, listing
 * and naming people, improving video. Where one request is another plus a field, its schema
 * extends the other, so a change to VoiceSeparate or PeopleList reaches the derived ones too.
 */
import { z } from "zod";
import { STEMS } from "../stems.ts";
import { contentSig, mediaSig, share, text, ticket, word } from "./fields.ts";

/**
 * Allows 200 characters, where the shared projectId ends at 100.
 */
const projectKey = word(1, 200);

export const VoiceClean = z.object({
  sig: contentSig,
  strength: share,
  wetKey: mediaSig,
  mixKey: mediaSig,
  ticket,
});
export type VoiceClean = z.infer<typeof VoiceClean>;

export const VoiceCleanCancel = z.object({ ticket });

export const VoiceSeparate = z.object({
  sig: contentSig,
  projectId: projectKey,
  label: text(0, 200),
  ticket,
});
export type VoiceSeparate = z.infer<typeof VoiceSeparate>;

export const StemsSeparate = VoiceSeparate.extend({
  keep: z.array(z.enum(STEMS)).min(1).max(6),
});
export type StemsSeparate = z.infer<typeof StemsSeparate>;

export const BeatsDetect = z.object({ sig: mediaSig });

export const PeopleList = z.object({
  projectId: projectKey,
  sources: z
    .array(
      z.object({
        sig: mediaSig,
        label: text(0, 300),
        kind: z.enum(["video", "image"]),
        assetId: text(1, 200),
      }),
    )
    .max(200),
});
export type PeopleList = z.infer<typeof PeopleList>;

export const PeopleScan = PeopleList.extend({ ticket: ticket.optional() });
export const PeopleForget = PeopleList;

/**
 * Two to seven characters leave room for "p" and one to six digits, such as "p12". A null name
 * passes, a missing one doesn't.
 */
export const PeopleName = z.object({
  projectId: projectKey,
  personId: text(2, 7, /^p[0-9]+$/),
  name: text(0, 80).nullable(),
});

/**
 * Each end of the range is checked on its own: from 5 with to 1 passes.
 */
export const VideoImprove = z.object({
  sig: contentSig,
  projectId: projectKey,
  label: text(0, 200),
  mode: z.enum(["denoise", "upscale", "slow_motion", "frame_rate"]),
  from: z.number().min(0),
  to: z.number().positive(),
  strength: z.number().optional(),
  size: z.int().optional(),
  slowdown: z.number().optional(),
  fps: z.number().optional(),
  ticket,
});
export type VideoImprove = z.infer<typeof VideoImprove>;
