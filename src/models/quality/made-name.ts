import { parse } from "node:path";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";

/** With room for a number behind it, no disk refuses a name of this length. */
const MAX_NAME_BYTES = 240;

/** A name whose end says what a file is: its beginning gives way where the whole would be too long. */
export function nameWithEnd(beginning: string, end: string): string {
  let kept = beginning;
  while (Buffer.byteLength(kept + end) > MAX_NAME_BYTES) {
    kept = sliceUtf16Safe(kept, kept.length - 1).trimEnd();
  }
  return kept + end;
}

/** The name of a file that is made of another, such as "Beach Day-matte.mp4". */
export function madeName(label: string, end: string, nameless = "video"): string {
  const stem = parse(label)
    .name.replace(/[\\/:*?"<>|\p{Cc}]/gu, " ")
    .trim();
  return nameWithEnd(stem || nameless, end);
}
