import { h264Bitrate } from "../../../render/exports/formats.ts";

type Film = {
  width: number;
  height: number;
  fps: number;
  /** Such as "4/3", where the source's points aren't square. */
  pointShape?: string | null;
  /** How the source's colours are meant, where they aren't the usual ones. */
  primaries?: string;
  transfer?: string;
};
type CutOutFilm = Film & { output: "alpha" | "matte"; out: string };

const LEAST_BITRATE = 4_000_000;

/** In bits per second, for encoders that don't take a quality. */
export const bitrateOf = ({ width, height, fps }: Film) =>
  String(Math.max(LEAST_BITRATE, h264Bitrate(width, height, fps)));

export const shaped = ({ pointShape }: Film) => (pointShape ? `,setsar=${pointShape}` : "");

export const ALPHA_ENCODE = [
  ...["-c:v", "libvpx-vp9", "-pix_fmt", "yuva420p", "-b:v", "0", "-crf", "24"],
  ...["-deadline", "good", "-cpu-used", "4", "-row-mt", "1", "-auto-alt-ref", "0"],
];
export const MP4 = ["-movflags", "+faststart", "-f", "mp4"];
export const colourTags = ({ primaries = "bt709", transfer = "bt709" }: Partial<Film>) => [
  ...["-colorspace", "bt709", "-color_primaries", primaries, "-color_trc", transfer],
];

/** For ffmpeg, which gets a cut-out film's frames on its standard input. */
export function encoderArgs(film: CutOutFilm, platform: string = process.platform): string[] {
  const { output, width, height, fps, out } = film;
  const pixels = output === "matte" ? "gray" : "rgba";
  return [
    ...["-hide_banner", "-loglevel", "error", "-y"],
    ...["-f", "rawvideo", "-pix_fmt", pixels, "-s", `${width}x${height}`],
    ...["-framerate", String(fps), "-i", "pipe:0"],
    ...(output === "matte" ? [...greyArgs(film, platform), ...MP4] : alphaArgs(film)),
    ...["-an", out],
  ];
}

const alphaArgs = (film: Film) => [
  ...["-vf", `scale=out_color_matrix=bt709:out_range=tv,format=yuva420p${shaped(film)}`],
  ...[...ALPHA_ENCODE, ...colourTags(film), "-f", "webm"],
];

/** A film in full range, so that what is white stays so. */
export function greyArgs(film: Film, platform: string): string[] {
  return [
    ...["-vf", `scale=out_range=pc,format=yuv420p${shaped(film)}`, "-color_range", "pc"],
    ...(platform === "darwin"
      ? ["-c:v", "h264_videotoolbox", "-b:v", bitrateOf(film)]
      : ["-c:v", "libx264", "-preset", "veryfast", "-crf", "12"]),
  ];
}
