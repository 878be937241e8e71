/*
 * Declares the payloads for picking and registering media, writing it to the media keep, and
 * reading frames and sound from an open video. A write is named by 32 hex digits and an open video
 * by 24, so one can't pass for the other.
 */
import { z } from "zod";
import { MEDIA_KEEP_MAX_CHUNK } from "../schemes.ts";
import {
  between,
  bytes,
  contentSig,
  frameTime,
  hexId,
  mediaSig,
  path,
  shortHexId as source,
  text,
  ticket,
  word,
} from "./fields.ts";

/**
 * An absent payload passes and null doesn't; kinds, when given, must name at least one.
 */
export const MediaPick = z
  .object({
    multiple: z.boolean().optional(),
    kinds: z
      .array(z.enum(["video", "audio", "image"]))
      .min(1)
      .optional(),
    anyFile: z.boolean().optional(),
  })
  .optional();
export type MediaPick = z.infer<typeof MediaPick>;

export const MediaRegister = z.object({
  paths: z.array(path).max(500),
  anyFile: z.boolean().optional(),
});
export const MediaStill = z.object({ path });
export const MediaSigs = z.object({ sigs: z.array(mediaSig).max(2000) });
/**
 * This ticket needs at least 8 characters, where the shared one is content with a single
 * character.
 */
export const MediaFile = z.object({ sig: mediaSig, ticket: word(8, 64) });

export const MediaKeepLink = z.object({ path, sig: contentSig });

export const MediaKeepOpen = z.object({
  sig: mediaSig,
  name: text(0, 500),
  type: text(0, 200),
  lastModified: z.int().min(0),
  expectedSize: z.int().min(0).nullable(),
  origin: z.enum(["library", "generated"]).optional(),
  source: text(0, 2000, /^https?:\/\//i).optional(),
});
export type MediaKeepOpen = z.infer<typeof MediaKeepOpen>;

export const MediaKeepWrite = z.object({
  id: hexId,
  chunk: bytes(MEDIA_KEEP_MAX_CHUNK, "chunk too large"),
});
export const MediaKeepId = z.object({ id: hexId });
export const MediaKeepSig = z.object({ sig: mediaSig });

export const HostVideoOpen = z.object({ sig: contentSig });
export const HostVideoFrame = z.object({
  source,
  time: frameTime,
  ticket,
  near: z.boolean().optional(),
});
export const HostVideoClose = z.object({ source });
export const HostSoundRead = z.object({ source, time: frameTime, seconds: between(0.01, 10) });
