/** What a file name says about its content. No imports: pages use this table too. */

import type { MediaKind } from "../../core/answers/media.ts";

export const ALL_MEDIA_KINDS: readonly MediaKind[] = ["video", "audio", "image"];

/** In the order in which open dialogs list them; the first extension of a type is its usual one. */
const TABLE: [extension: string, mime: string, kind: MediaKind][] = [
  ["mp4", "video/mp4", "video"],
  ["m4v", "video/mp4", "video"],
  ["mov", "video/quicktime", "video"],
  ["webm", "video/webm", "video"],
  ["mkv", "video/x-matroska", "video"],
  ["avi", "video/x-msvideo", "video"],
  ["mts", "video/mp2t", "video"],
  ["m2ts", "video/mp2t", "video"],
  ["mxf", "application/mxf", "video"],
  ["mp3", "audio/mpeg", "audio"],
  ["m4a", "audio/mp4", "audio"],
  ["aac", "audio/aac", "audio"],
  ["wav", "audio/wav", "audio"],
  ["flac", "audio/flac", "audio"],
  ["ogg", "audio/ogg", "audio"],
  ["opus", "audio/opus", "audio"],
  ["aif", "audio/aiff", "audio"],
  ["aiff", "audio/aiff", "audio"],
  ["jpg", "image/jpeg", "image"],
  ["jpeg", "image/jpeg", "image"],
  ["png", "image/png", "image"],
  ["webp", "image/webp", "image"],
  ["gif", "image/gif", "image"],
  ["avif", "image/avif", "image"],
  ["heic", "image/heic", "image"],
  ["heif", "image/heif", "image"],
  ["svg", "image/svg+xml", "image"],
];

/** Photos that pages can't show: they get a JPEG still instead. */
export const STILL_EXTENSIONS: readonly string[] = ["heic", "heif"];

export function mimeFor(name: string): string {
  return rowOf(name)?.[1] ?? "application/octet-stream";
}

export function kindFor(name: string): MediaKind | null {
  return rowOf(name)?.[2] ?? null;
}

export function extensionsFor(kinds: readonly MediaKind[]): string[] {
  return TABLE.filter(([, , kind]) => kinds.includes(kind)).map(([extension]) => extension);
}

function rowOf(name: string) {
  const extension = /[^/\\]\.([^./\\]+)$/.exec(name)?.[1]?.toLowerCase();
  return TABLE.find((row) => row[0] === extension);
}
