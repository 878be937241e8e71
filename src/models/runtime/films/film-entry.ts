import { constants, open } from "node:fs/promises";
import { run } from "../../../platform/run.ts";
import { readOutput } from "../program-output.ts";

/** How ffmpeg is led to a moment of a film. */
export type Entry = {
  /** What stands before "-i". */
  seek: string[];
  /** The moment as filters count it, in seconds. */
  stamp: number;
};

/** Pictures shown just before a whole one may need it and those before it: then an earlier one helps. */
const LEADING_SEC = 0.4;
/** Most films have a whole picture every two seconds, and nearly all every ten. */
const EARLIER_SEC = [2, 10, 60];

/** Recorders write notes of some KiB before they say what a file holds. */
const HEAD_BYTES = 16 * 1024;
/** WebM and MKV. */
const MATROSKA = "\x1aE\xdf\xa3";
/** MP4 and MOV: the length of their first part, then its kind. */
const MP4 = /^.{4}(ftyp|moov|mdat|wide|free|skip)/s;
/** Has ffmpeg count by time stamps, and not from the first picture or sound. */
const BY_STAMPS = ["-seek_timestamp", "1"];
/**
 * In streams ffmpeg takes each time without sound that is longer than ten seconds for a fault, and leaves
 * it out. Hardly any recording pauses for an hour.
 */
const WITH_PAUSES = ["-dts_delta_threshold", "3600"];
const PROGRAM_STREAM = "\x00\x00\x01\xba";
/** Each packet of a transport stream begins with a "G". */
const TRANSPORT_STREAMS = [188, 192, 204].map(
  (size) => new RegExp(`^.{0,${size - 1}}(G.{${size - 1}}){4}`, "s"),
);

/**
 * How ffmpeg reads a stretch of a film, in seconds: what stands before "-i", and the filters that cut it
 * out of the picture and the sound. Their time begins with it.
 */
export async function stretchOfFilm(
  ffmpeg: string,
  path: string,
  [from, to]: readonly [number, number],
  signal?: AbortSignal,
) {
  const { seek, stamp } = await (await entriesOf(ffmpeg, path, signal))(from);
  const part = `${plain(stamp)}:${plain(stamp + to - from)}`;
  return {
    seek,
    picture: `trim=${part},${countedFrom(stamp)}`,
    sound: `atrim=${part},asetpts=PTS-${plain(stamp)}/TB`,
  };
}

/**
 * Gives the function that finds the way to what is shown at a moment. Mostly ffmpeg goes back to a
 * whole picture by itself. But transport and program streams have no index: there it goes on to the
 * next one, and begins to count where it likes.
 */
export async function entriesOf(
  ffmpeg: string,
  path: string,
  signal?: AbortSignal,
): Promise<(time: number) => Promise<Entry>> {
  const head = await headOf(path);
  if (countsByStamps(head)) {
    const asStored = ["-copyts", ...BY_STAMPS];
    return async (time) => ({ seek: [...asStored, ...seekTo(time - LEADING_SEC)], stamp: time });
  }
  if (!isStream(head)) {
    // In films that count in whole frames, ffmpeg could not count from a moment between two of them.
    const fromZero = ["-copyts", "-start_at_zero"];
    return async (time) => ({ seek: [...fromZero, ...seekTo(time - LEADING_SEC)], stamp: time });
  }
  const begin = await beginOf(ffmpeg, path, signal);
  return async (time) => {
    const stamp = begin + time;
    for (const earlier of EARLIER_SEC) {
      const seek = ["-copyts", ...seekTo(time - earlier)];
      if (time <= earlier || (await showsAnything(ffmpeg, path, seek, stamp, signal))) {
        return { seek, stamp };
      }
    }
    return { seek: ["-copyts"], stamp };
  };
}

function seekTo(time: number): string[] {
  return time > 0 ? ["-noaccurate_seek", "-ss", plain(time)] : [];
}

/** Has filters count from a moment, at least in milliseconds: some films count in whole frames. */
export const countedFrom = (stamp: number) =>
  `settb='min(intb,0.001)',setpts=PTS-${plain(stamp)}/TB`;

/** ffmpeg doesn't read "1e-7". */
export const plain = (seconds: number) => seconds.toFixed(6);

/** Whether there is a whole picture between ffmpeg's entry and a moment. */
async function showsAnything(
  ffmpeg: string,
  path: string,
  seek: string[],
  stamp: number,
  signal?: AbortSignal,
): Promise<boolean> {
  let isFound = false;
  const input = ["-v", "error", "-skip_frame", "nokey", ...seek, "-i", path, "-an", "-sn"];
  const one = ["-vf", `trim=end=${plain(stamp)},scale=1:1`, "-frames:v", "1"];
  const found = () => {
    isFound = true;
  };
  await readOutput(ffmpeg, [...input, ...one, "-f", "rawvideo", "pipe:1"], found, signal);
  return isFound;
}

/** A film's first time stamp, which ffmpeg tells while it complains that there is nothing to do. */
async function beginOf(ffmpeg: string, path: string, signal = new AbortController().signal) {
  const told = await run(ffmpeg, ["-i", path], signal).catch(String);
  signal.throwIfAborted();
  return Number(/^ +Duration: [^,]+, start: ([-\d.]+)/m.exec(String(told))?.[1] ?? 0);
}

/** Stands before "-i" and has ffmpeg count a film's time as pages do. */
export async function inPageTime(path: string): Promise<string[]> {
  const head = await headOf(path);
  if (countsByStamps(head)) return BY_STAMPS;
  return isStream(head) ? WITH_PAUSES : [];
}

/** The time stamp from which a film's time counts, by what ffprobe says of the file. */
export async function zeroOf(path: string, format: { start_time?: string } = {}): Promise<number> {
  return countsByStamps(await headOf(path)) ? 0 : Math.max(0, Number(format.start_time) || 0);
}

/**
 * Pages count the time of films that they can play by the stamps. These may begin a little before 0, or
 * long after it in a part of a recording. The stamps of other files begin anywhere, and their time with them.
 */
function countsByStamps(head: string): boolean {
  return head.startsWith(MATROSKA) || MP4.test(head);
}

/** How a file begins, a character for each byte. */
export async function headOf(path: string): Promise<string> {
  // A pipe would be waited for until somebody writes, and nobody could stop that.
  const flags = constants.O_RDONLY | constants.O_NONBLOCK;
  await using file = await open(path, flags).catch(() => null); // ffmpeg says what is wrong with it
  if (!file) return "";
  const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES));
  return buffer.toString("latin1", 0, bytesRead);
}

/** Whether a file that begins so is a recording as it was sent, without an index. */
export function isStream(head: string): boolean {
  return head.startsWith(PROGRAM_STREAM) || TRANSPORT_STREAMS.some((form) => form.test(head));
}
