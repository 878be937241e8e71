import {
  type AudioFormat,
  isAudioFormat,
  MUXER,
  type PictureFormat,
  type PictureSpec,
  PRORES_PROFILE,
  type ProresProfile,
  videoBitrate,
} from "./formats.ts";

/** 32-bit float samples, little-endian, the channels interleaved, without a header. */
export type SoundFile = {
  path: string;
  sampleRate: number;
  channels: number;
};

type Platform = NodeJS.Platform;

export type EncodeSpec = PictureSpec & {
  out: string;
  platform: Platform;
  prores?: ProresProfile | undefined;
  audio?: SoundFile | undefined;
};

export type JoinSpec = {
  format: PictureFormat;
  /** The path of a `concatList`. */
  list: string;
  out: string;
  platform: Platform;
  /** The path of a sound track that is encoded already. */
  sound?: string;
  audio?: SoundFile;
};

const HEAD = ["-hide_banner", "-loglevel", "error", "-y"];
const FAST_START = ["-movflags", "+faststart"];
const COLOUR_TAGS = [
  ...["-color_primaries", "bt709"],
  ...["-color_trc", "bt709"],
  ...["-colorspace", "bt709"],
];

const rawSound = ({ path, sampleRate, channels }: SoundFile) => [
  ...["-f", "f32le", "-ar", String(sampleRate), "-ac", String(channels)],
  ...["-i", path],
];

const aacEncoder = (platform: Platform) => [
  "-c:a",
  platform === "darwin" ? "aac_at" : "aac",
  "-b:a",
  "320k",
];

function soundCodec(format: AudioFormat, platform: Platform) {
  if (format === "wav") return ["-c:a", "pcm_s16le"];
  if (format === "mp3") return ["-c:a", "libmp3lame", "-b:a", "320k"];
  return [...aacEncoder(platform), ...FAST_START];
}

function videoSoundCodec(format: PictureFormat, platform: Platform): string[] {
  return format === "prores" ? ["-c:a", "pcm_s16le"] : aacEncoder(platform);
}

/** ffmpeg takes no higher ones. */
const MAX_RATE = 2 ** 31 - 1;
const rateControl = (bitrate: number) => [
  ...["-b:v", String(bitrate)],
  ...["-maxrate", String(Math.min(MAX_RATE, Math.round(bitrate * 1.5)))],
  ...["-bufsize", String(Math.min(MAX_RATE, bitrate * 2))],
];

/** Has ffmpeg make a picture in the usual colours, and say so. */
export const inColours = (pixelFormat: string, before = "") => [
  "-vf",
  `${before}scale=out_color_matrix=bt709:out_range=tv,format=${pixelFormat},` +
    "setparams=color_primaries=bt709:color_trc=bt709:colorspace=bt709:range=tv",
];

function pictureCodec(format: PictureFormat, spec: EncodeSpec): string[] {
  const isMac = spec.platform === "darwin";
  if (format === "prores") {
    const { prores = "hq" } = spec;
    const sampling = prores === "4444" ? "4" : "2";
    const pixelFormat = isMac ? `p${sampling}10le` : `yuv4${sampling}${sampling}p10le`;
    return [
      ...inColours(pixelFormat, sampling === "2" ? withoutRest(spec, 1) : ""),
      ...["-c:v", isMac ? "prores_videotoolbox" : "prores_ks"],
      ...["-profile:v", PRORES_PROFILE[prores], "-vendor", "apl0"],
    ];
  }
  // The computer's own encoders always aim at a bitrate, the others at a quality.
  const rate = isMac
    ? rateControl(videoBitrate(spec))
    : ["-preset", "medium", ...(spec.bitrate ? rateControl(spec.bitrate) : ["-crf", "18"])];
  const codec =
    format === "h264"
      ? ["-c:v", isMac ? "h264_videotoolbox" : "libx264", "-profile:v", "high", ...rate]
      : ["-c:v", isMac ? "hevc_videotoolbox" : "libx265", ...rate, "-tag:v", "hvc1"];
  return [...inColours("yuv420p", withoutRest(spec, 2)), ...codec];
}

/** Where two columns, and maybe two rows, share their colours, an odd last one has no place. */
function withoutRest({ width, height }: EncodeSpec, rows: 1 | 2): string {
  const [w, h] = [width - (width % 2), height - (height % rows)];
  return w === width && h === height ? "" : `crop=${w}:${h}:0:0,`;
}

/** Encodes raw RGBA frames from the standard input, with or without sound, or a sound alone. */
export function encodeArgs(spec: EncodeSpec): string[] {
  const { format, width, height, fps, audio, out, platform } = spec;
  const target = ["-f", MUXER[format], out];
  if (isAudioFormat(format)) {
    if (!audio) throw new Error("a sound-only export needs sound");
    const codec = soundCodec(format, platform);
    return [...HEAD, ...rawSound(audio), "-map", "0:a", ...codec, ...target];
  }
  return [
    ...HEAD,
    ...["-f", "rawvideo", "-pix_fmt", "rgba", "-s", `${width}x${height}`, "-r", String(fps)],
    ...["-i", "pipe:0"],
    ...(audio ? rawSound(audio) : []),
    ...["-map", "0:v"],
    ...(audio ? ["-map", "1:a"] : []),
    ...pictureCodec(format, spec),
    ...(audio ? videoSoundCodec(format, platform) : []),
    ...(format === "prores" ? [] : FAST_START),
    ...COLOUR_TAGS,
    ...target,
  ];
}

/** Encodes the sound of a film on its own, for a join that then only copies it. */
export function soundTrackArgs(spec: {
  format: PictureFormat;
  audio: SoundFile;
  out: string;
  platform: Platform;
}): string[] {
  const { format, audio, out, platform } = spec;
  const codec = videoSoundCodec(format, platform);
  const muxer = format === "prores" ? "mov" : "ipod";
  return [...HEAD, ...rawSound(audio), "-map", "0:a", ...codec, "-f", muxer, out];
}

/** The text by which ffmpeg finds the parts of a film. */
export function concatList(paths: string[]): string {
  if (paths.some((path) => /[\r\n\0]/.test(path))) {
    throw new Error("export segment path contains a line break or null byte");
  }
  return paths.map((path) => `file '${path.replaceAll("'", "'\\''")}'\n`).join("");
}

/** Joins the parts of a picture as they are, and adds the sound. */
export function concatArgs({ format, list, out, platform, sound, audio }: JoinSpec): string[] {
  const input = sound ? ["-i", sound] : audio ? rawSound(audio) : [];
  const codec = sound ? ["-c:a", "copy"] : audio ? videoSoundCodec(format, platform) : [];
  return [
    ...HEAD,
    ...["-f", "concat", "-safe", "0", "-i", list],
    ...input,
    ...["-map", "0:v"],
    ...(input.length > 0 ? ["-map", "1:a"] : []),
    ...["-c:v", "copy"],
    ...(format === "hevc" ? ["-tag:v", "hvc1"] : []),
    ...codec,
    ...(format === "prores" ? [] : FAST_START),
    ...["-f", MUXER[format], out],
  ];
}
