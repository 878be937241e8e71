import { createHash } from "node:crypto";
import type { MediaKind } from "../../core/answers/media.ts";

export type WebFile = {
  kind: MediaKind;
  label: string;
  width: number;
  height: number;
  durationSec?: number;
  hasAudio?: boolean;
  /** The address that it came from. */
  source: string;
};

/** How a project's editor is told of a file from the web. The same file is always the same asset. */
export function localProjectMedia(file: WebFile, sig: string) {
  const { kind, label, width, height, durationSec, hasAudio = false, source } = file;
  const host = URL.parse(source)?.hostname.replace(/^www\./, "");
  return {
    id: `web_${createHash("sha256").update(sig).digest("hex").slice(0, 12)}`,
    kind,
    localSig: sig,
    label,
    width,
    height,
    ...(durationSec && { durationSec, hasAudio }),
    description: `From ${source}`,
    tags: host ? ["web", host] : ["web"],
    collection: "Web",
  };
}
