import { parse } from "node:path";
import { nameWithEnd } from "../../platform/files/file-names.ts";

/** The name of a file that is made of another, such as "Beach Day-matte.mp4". */
export function madeName(label: string, end: string, nameless = "video"): string {
  const stem = parse(label)
    .name.replace(/[\\/:*?"<>|\p{Cc}]/gu, " ")
    .trim();
  return nameWithEnd(stem || nameless, end);
}
