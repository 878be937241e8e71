import type { NativeExportOpen } from "../../core/payloads/exports.ts";

export type ExportFormat = NativeExportOpen["format"];
export type ProresProfile = NonNullable<NativeExportOpen["prores"]>;

export const NATIVE_AUDIO_FORMATS = ["wav", "m4a", "mp3"] as const;
export type AudioFormat = (typeof NATIVE_AUDIO_FORMATS)[number];
export type PictureFormat = Exclude<ExportFormat, AudioFormat>;

export const NATIVE_EXPORT_EXTENSION: Record<ExportFormat, string> = {
  prores: "mov",
  hevc: "mp4",
  h264: "mp4",
  wav: "wav",
  m4a: "m4a",
  mp3: "mp3",
};

/** What ffmpeg calls the containers. */
export const MUXER: Record<ExportFormat, string> = {
  prores: "mov",
  hevc: "mp4",
  h264: "mp4",
  wav: "wav",
  m4a: "ipod",
  mp3: "mp3",
};

/** For the sound of a film that is encoded on its own and joined to the picture later. */
export const ENCODED_SOUND_EXTENSION: Record<PictureFormat, string> = {
  prores: "mov",
  hevc: "m4a",
  h264: "m4a",
};

export const PRORES_PROFILE: Record<ProresProfile, string> = {
  proxy: "0",
  lt: "1",
  standard: "2",
  hq: "3",
  "4444": "4",
};

export function isAudioFormat(format: ExportFormat): format is AudioFormat {
  return (NATIVE_AUDIO_FORMATS as readonly string[]).includes(format);
}

/** Whether a page may encode the picture itself. */
export function isStreamFormat(format: ExportFormat): format is "h264" | "hevc" {
  return format === "h264" || format === "hevc";
}

const usualBitrate = (bitsPerPoint: number) => (width: number, height: number, fps: number) =>
  Math.round((width * height * fps * bitsPerPoint) / 100_000) * 100_000;

export const h264Bitrate = usualBitrate(0.16);
export const hevcBitrate = usualBitrate(0.12);

export type PictureSpec = {
  format: ExportFormat;
  width: number;
  height: number;
  fps: number;
  /** In bits per second, where the creator has chosen it. */
  bitrate?: number | undefined;
};

export function videoBitrate({ format, width, height, fps, bitrate }: PictureSpec): number {
  return bitrate ?? (format === "h264" ? h264Bitrate : hevcBitrate)(width, height, fps);
}

/** What a page is told that encodes the picture itself. */
export const pageEncoderBitrate = videoBitrate;
