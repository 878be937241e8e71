/*
 * Declares what may be sent during an export: opening it, feeding it sound, frames and file
 * chunks, rendering it in parts and mixing its sound. Messages about the export as a whole carry
 * its exportId, while those about a single part carry that part's token instead. The rules for
 * fades, masks and effects are nested in the mix plan, so a fault deep inside is reported with its
 * full path, such as plan.segs.1.audioFx.lowCutHz.
 */
import { z } from "zod";
import {
  anyRecord,
  between,
  bytes,
  shortHexId as exportId,
  frameRate,
  mediaSig,
  openRecord,
  pictureSide,
  recordOf,
  text,
  whole,
} from "./fields.ts";

const MIB = 1024 * 1024;

const prores = z.enum(["proxy", "lt", "standard", "hq", "4444"]);
const frameIndex = whole(0, 100_000_000);

export const NativeExportOpen = z.object({
  suggestedName: text(1, 255),
  format: z.enum(["prores", "hevc", "h264", "wav", "m4a", "mp3"]),
  width: pictureSide,
  height: pictureSide,
  fps: frameRate,
  prores: prores.optional(),
  bitrate: whole(100_000, 2_000_000_000).optional(),
});
export type NativeExportOpen = z.infer<typeof NativeExportOpen>;

export const NativeExportAudio = z.object({
  exportId,
  samples: bytes(32 * MIB, "chunk too large"),
  sampleRate: whole(8000, 192_000),
  channels: whole(1, 8),
});

/**
 * The ceiling is 268,435,456 bytes, four for each pixel of the largest picture that pictureSide
 * admits. The export's real width and height aren't known here, so an exact size can't be checked.
 */
export const NativeExportFrame = z.object({
  exportId,
  rgba: bytes(8192 * 8192 * 4, "frame too large"),
});

/**
 * z.int takes safe integers only, so a position of 2 ** 53 is refused. The chunk may hold 1 to
 * 67,108,864 bytes.
 */
export const NativeExportWrite = z.object({
  exportId,
  position: z.int().min(0),
  data: bytes(64 * MIB, "chunk too large").refine((data) => data.byteLength > 0, "empty chunk"),
});

export const NativeExportId = z.object({ exportId });

/**
 * The hint may be undefined or null, and the transform turns both into {}, so a handler can read
 * its fields without testing the payload first. The inferred type is the one after that step.
 */
export const NativeExportWorkers = z
  .object({
    width: pictureSide.optional(),
    height: pictureSide.optional(),
    fps: frameRate.optional(),
    durationSec: between(0, 86_400).optional(),
    heavy: z.boolean().optional(),
  })
  .nullish()
  .transform((hint) => hint ?? {});
export type NativeExportWorkers = z.infer<typeof NativeExportWorkers>;

/**
 * endFrame lies just past the part's last frame: 0 to 1 is one frame, and 1 to 1 is refused as
 * empty. Each part is checked alone, without regard to its neighbours.
 */
export const NativeExportParts = z.object({
  exportId,
  projectId: text(1, 200, /^[^/\\\p{Cc}]+$/u),
  document: anyRecord,
  render: z.object({
    res: pictureSide,
    fps: frameRate,
    format: z.enum(["prores", "hevc", "h264"]),
    cover: z.boolean().optional(),
    prores: prores.optional(),
    bitrateMbps: z.number().positive().max(2000).optional(),
  }),
  parts: z
    .array(
      z
        .object({ startFrame: frameIndex, endFrame: frameIndex })
        .refine((part) => part.endFrame > part.startFrame, "a part needs a frame"),
    )
    .min(1)
    .max(64),
  workers: whole(1, 6).optional(),
  cover: bytes(64 * MIB, "cover too large").optional(),
});
export type NativeExportParts = z.infer<typeof NativeExportParts>;

/**
 * The exact length of 25 leaves 24 hex digits after the "p".
 */
const partToken = text(25, 25, /^p[0-9a-f]+$/);

export const ExportPartToken = z.object({ token: partToken });
export const ExportPartOpen = z.object({
  token: partToken,
  width: pictureSide,
  height: pictureSide,
  fps: frameRate,
});
export const ExportPartEncoder = z.object({ token: partToken, ready: z.boolean() });
export const ExportPartProgress = z.object({ token: partToken, done: frameIndex });
export const ExportPartFinish = z.object({ token: partToken, stream: text(0, 8192).optional() });
export const ExportPartFail = z.object({ token: partToken, message: text(0, 4000) });

/**
 * zod's number refuses NaN and the infinities but takes negative values, so a segment may have a
 * srcStart of -1.
 */
const seconds = z.number();
const fadeCurve = z.enum(["smooth", "linear", "log"]);
const decibels = between(-12, 12);

/**
 * openRecord checks the named fields and hands on the very record it was given, so further members
 * survive; a plain z.object would drop them.
 */
const maskRange = openRecord({ start: seconds, end: seconds, audio: text(0, 20).optional() });
const maskRanges = z.array(maskRange).max(10_000);

const envelope = z.object({
  fade: z.object({
    audioFadeInSec: seconds.optional(),
    audioFadeOutSec: seconds.optional(),
    audioFadeCurve: fadeCurve.optional(),
    lenSec: seconds,
    headSpliced: z.boolean(),
    tailSpliced: z.boolean(),
  }),
  masks: z
    .object({ ranges: maskRanges, srcStart: seconds, srcEnd: seconds, timelineLen: seconds })
    .optional(),
});

/**
 * Every effect may be left out. lowCutHz takes just the four listed values, so 100 is refused
 * although it lies between two of them.
 */
const audioFx = z.object({
  pan: between(-1, 1).optional(),
  channelMode: z.enum(["stereo", "mono", "left", "right", "swap"]).optional(),
  lowCutHz: z.literal([0, 80, 120, 200]).optional(),
  eqPreset: z
    .enum(["flat", "voice", "podcast", "warm", "bright", "bass", "telephone", "custom"])
    .optional(),
  eqLowDb: decibels.optional(),
  eqMidDb: decibels.optional(),
  eqHighDb: decibels.optional(),
  compressor: z.enum(["off", "light", "voice", "broadcast"]).optional(),
});

/**
 * The plan is capped at six hours, which is 21,600 seconds, and each list has its own limit. A
 * clip is an open record of which only the id is checked, and its other members reach the handler
 * unchanged. Keys of sources may be as long as a segment's key, 300 characters.
 */
export const NativeExportMix = z.object({
  exportId,
  plan: z.object({
    totalSec: between(0, 6 * 60 * 60),
    segs: z
      .array(
        z.object({
          srcStart: seconds,
          srcEnd: seconds,
          timelineStart: seconds,
          timelineEnd: seconds,
          key: text(1, 300),
          gain: between(0, 100),
          envelope: envelope.optional(),
          audioFx: audioFx.optional(),
          fadeCurve: fadeCurve.optional(),
          preservePitch: z.boolean().optional(),
        }),
      )
      .max(20_000),
    sources: recordOf(300, mediaSig),
    clips: z
      .array(
        z.object({
          clip: openRecord({ id: text(0, 300) }),
          source: mediaSig,
          masks: maskRanges.optional(),
        }),
      )
      .max(2000),
    tones: z.array(z.object({ timelineStart: seconds, timelineEnd: seconds })).max(20_000),
    loudness: z.object({ targetLufs: between(-70, 0), gainDb: between(-60, 60) }).optional(),
  }),
});
export type NativeExportMix = z.infer<typeof NativeExportMix>;
