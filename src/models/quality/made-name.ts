import { parse } from "node:path";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";

/** With room for a number behind it, no disk refuses a name of this length. */
const MAX_NAME_BYTES = 240;

/** The name of a file that is made of another, such as "Beach Day-matte.mp4". */
export function madeName(label: string, end: string, nameless = "video"): string {
  let stem = parse(label)
    .name.replace(/[\\/:*?"<>|\p{Cc}]/gu, " ")
    .trim();
  while (Buffer.byteLength(stem + end) > MAX_NAME_BYTES) {
    stem = sliceUtf16Safe(stem, stem.length - 1).trimEnd();
  }
  return `${stem || nameless}${end}`;
}
