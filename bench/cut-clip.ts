/*
 * Times lending out ten seconds of a generated film through `SourceCuts` against one ffmpeg
 * command that encodes the same span. The film is made once, but each timed run builds, uses and
 * ends its own `SourceCuts`, so it doesn't meet a cut held by an earlier object.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { SourceCuts } from "../src/generation/source-cuts.ts";
import { scratchFolder } from "../src/platform/files/scratch-folder.ts";
import { toolContext } from "../tests/kit-needs.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";

/**
 * In seconds. The cut must report 22 - 12 = 10 or the bench throws, and the command by hand
 * repeats the span as `-ss 12` and `-t 10`, so these have to change together.
 */
const SPAN: [from: number, to: number] = [12, 22];

/** Cutting the seconds of a clip for who changes them, against ffmpeg by hand. */
export default async function cutClip(): Promise<string[]> {
  await using media = await mediaFolder();
  const source = ["-f", "lavfi", "-i", "testsrc2=s=1920x1080:r=30:d=30"];
  const sound = ["-f", "lavfi", "-i", "sine=d=30", "-preset", "veryfast"];
  const path = await media.make("film.mp4", ...source, ...sound);
  const root = media.path("scratch");
  const { signal } = new AbortController();

  const ours = async () => {
    const cuts = new SourceCuts({
      ffmpeg: () => "ffmpeg",
      ffprobe: () => "ffprobe",
      scratch: (kit, name) => scratchFolder(kit, name, root),
    });
    const piece = { path, span: SPAN, version: "1" };
    await cuts.lend(toolContext(), piece, signal, async ({ sec }) => {
      if (sec !== 10) throw new Error(`the cut is ${sec} s long`);
    });
    await cuts.end();
  };
  const video = ["-c:v", "libx264", "-preset", "veryfast", "-crf", "18", "-pix_fmt", "yuv420p"];
  const audio = ["-c:a", "aac", "-b:a", "192k", "-movflags", "+faststart"];
  // `-ss` before `-i` seeks in the input instead of decoding everything up to second 12. The `?`
  // makes the sound track optional.
  const span = ["-ss", "12", "-i", path, "-t", "10", "-map", "0:v:0", "-map", "0:a:0?"];
  const args = ["-y", "-v", "error", ...span, ...video, ...audio, media.path("plain.mp4")];
  const byHand = () => promisify(execFile)("ffmpeg", args);

  const [cut = 0, plain = 0] = await mediansMs(7, ours, byHand);
  return [
    `10 s of 1080p: ${cut.toFixed(0)} ms, ffmpeg by hand ${plain.toFixed(0)} ms`,
    `ratio: ${(cut / plain).toFixed(2)} (at most 1.1)`,
  ];
}
