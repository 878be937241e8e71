import {
  isLengthGuessed,
  numberIn,
  Report,
  rotationOf,
} from "../../../storage/media/media-facts.ts";
import { kindFor } from "../../../storage/media/media-kinds.ts";
import { run } from "../../../storage/media/run-program.ts";
import { withDuration } from "./packet-duration.ts";
import { probeAll } from "./probe-stream.ts";

export type FileFacts = {
  /** What the file's kind is called, such as "mov,mp4,m4a,3gp,3g2,mj2". */
  container: string;
  /** 0 when unknown. */
  durationSec: number;
  /** The picture as it is shown. */
  video?: { width: number; height: number; fps: number };
  audio?: { channels: number; sampleRate: number };
  hasAudio: boolean;
  /** How many sounds it has side by side, such as one for each microphone. */
  soundTracks: number;
};

/** The few facts of a media file, or of its bytes, that agents' tools go by. Fails for what can't be read. */
export async function probeFile(
  ffprobe: string,
  file: string | Uint8Array,
  signal?: AbortSignal,
): Promise<FileFacts> {
  const { format, streams } = Report.parse(await reportOn(file, ffprobe, signal));
  const picture = streams.find(
    ({ codec_type, disposition }) => codec_type === "video" && !disposition.attached_pic,
  );
  const sounds = streams.filter(({ codec_type }) => codec_type === "audio");
  const [sound] = sounds;
  const isTurned = picture !== undefined && Math.abs(rotationOf(picture)) % 180 === 90;
  const sides = [picture?.width ?? 0, picture?.height ?? 0];
  const [width = 0, height = 0] = isTurned ? sides.reverse() : sides;
  const said = numberIn(format.duration) ?? 0;
  const told = { duration: isLengthGuessed(format) ? 0 : said };
  const isLasting = typeof file === "string" && kindFor(file) !== "image";
  const { duration } = isLasting ? await withDuration(told, ffprobe, file, signal) : told;
  return {
    container: format.format_name ?? "",
    durationSec: duration || said,
    ...(width && height && { video: { width, height, fps: rateOf(picture?.avg_frame_rate) } }),
    ...(sound && {
      audio: { channels: sound.channels ?? 0, sampleRate: numberIn(sound.sample_rate) ?? 0 },
    }),
    hasAudio: sound !== undefined,
    // Phones add one for their own players, in a form that others don't know.
    soundTracks: sounds.filter(({ codec_name = "unknown" }) => codec_name !== "unknown").length,
  };
}

/** A film that was asked about before is known. What can't be read is asked about once more, to hear why. */
async function reportOn(file: string | Uint8Array, ffprobe: string, signal?: AbortSignal) {
  const isNamed = typeof file === "string";
  const known = isNamed && (await probeAll(ffprobe, file, signal).catch(() => null));
  if (known && known.streams.length > 0) return known;
  const [name, input] = isNamed ? [file] : ["pipe:0", file];
  const args = ["-v", "error", "-print_format", "json", "-show_format", "-show_streams", name];
  return JSON.parse(await run(ffprobe, args, { capture: "stdout", signal, input }));
}

/** With two decimals, from a text such as "30000/1001". */
function rateOf(text = "0/1"): number {
  const [over = 0, under = 0] = text.split("/").map(Number);
  const rate = over / under;
  return Number.isFinite(rate) ? Math.round(rate * 100) / 100 : 0;
}
