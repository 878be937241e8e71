/*
 * Turns a path that an agent passed into either something usable or a miss that says what to do
 * about it. `readGiven` and `readLut` return the faults they foresee instead of throwing, so one
 * bad path doesn't end a call that names others. The caller tells the results apart by their
 * fields: `error` marks a miss, `text` a look. `NothingBroughtIn` carries all misses in its
 * message, for a call that has nothing else to answer.
 */
import { readFile } from "node:fs/promises";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import type { MediaKind } from "../../core/answers/media.ts";
import { faultMessage } from "../../core/log.ts";
import { LUT_TEXT_MAX } from "../../storage/project/project-luts.ts";
import { parseCube } from "../../studio/color/cube-lut.ts";
import { filePath, givenFile, isMiss } from "../media/media-sources.ts";

const FIX: Record<string, string> = {
  not_found: "Pass the path of a file on this computer.",
  not_media: "Only video, audio and image files can be media of a project.",
};
const LUT_NOT_FOUND = "Pass the path of a .cube file on this computer.";
const LUT_TOO_LARGE = "A LUT file is at most 16 MB.";
const UNREADABLE = "The file could not be read; check it opens on this computer.";

/** `given` is the text that the agent passed, `path` where it led. */
export type GivenFile = { given: string; path: string; kind: MediaKind };
export type GivenLut = { given: string; path: string; text: string; size: number };
export type GivenMiss = { path: string; error: string; fix: string };

/** None of the files can become media. */
export class NothingBroughtIn extends Error {
  constructor(misses: GivenMiss[]) {
    super(`nothing was brought in: ${JSON.stringify(misses)}`);
  }
}

export const isLutName = (path: string) => /\.cube$/i.test(path);

export const unreadable = (given: string): GivenMiss => ({
  path: given,
  error: "unreadable",
  fix: UNREADABLE,
});

/** The media file at a path that an agent passed. */
export async function readGiven(given: string, ctx: ToolContext): Promise<GivenFile | GivenMiss> {
  const found = await filePath(given, ctx);
  // An error that has no entry in `FIX` keeps the advice that came with it.
  if (isMiss(found)) return { path: given, error: found.error, fix: FIX[found.error] ?? found.fix };
  return { given, path: found.path, kind: found.kind };
}

/** The look at a path that an agent passed. */
export async function readLut(given: string, ctx: ToolContext): Promise<GivenLut | GivenMiss> {
  const found = await givenFile(given, ctx);
  if (!found) return { path: given, error: "not_found", fix: LUT_NOT_FOUND };
  // The size is checked before the text is read, so that a huge file isn't loaded just to be
  // refused. A file of exactly `LUT_TEXT_MAX` bytes still passes.
  if (found.sizeBytes > LUT_TEXT_MAX) {
    return { path: given, error: "lut_too_large", fix: LUT_TOO_LARGE };
  }
  const text = await readFile(found.path, "utf8").catch(() => null);
  if (text === null) return unreadable(given);
  // Parsing serves as the check and gives the size.
  try {
    return { given, path: found.path, text, size: parseCube(text).size };
  } catch (error) {
    const fix = `This is not a .cube LUT this app can read (${faultMessage(error)}): it needs LUT_3D_SIZE or LUT_1D_SIZE and that many rows of three numbers.`;
    return { path: given, error: "not_a_lut", fix };
  }
}
