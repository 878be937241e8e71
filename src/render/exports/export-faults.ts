/*
 * Gives a failed export one short code to be counted by, and builds two of the errors that exports
 * fail with. The error's own `code` decides first; the lowercased message is searched only when
 * that settles nothing.
 */
import { messageOf } from "../../platform/because.ts";

/** By what a failed export is counted, the first that fits its message. */
const BY_MESSAGE: [code: string, ...signs: string[]][] = [
  ["no_space", "enospc", "no space", "disk is full"],
  ["permission_denied", "eacces", "eperm", "refuses access"],
  ["ffmpeg_spawn", "ffmpeg did not start"],
  ["join_failed", "joining the parts failed"],
  ["encode_failed", "encoding failed", "encoding stopped"],
  ["audio_failed", "sound", "audio"],
  ["disk_write", "could not be written"],
  ["aborted", "stopped", "abort"],
  ["part_failed", "picture is not all there", "encoded alike", "part"],
  ["no_frames", "no picture", "rgba"],
  ["worker_window", "window"],
];

export function classifyExportError(error: unknown): string {
  const code = String((error as { code?: unknown } | null)?.code ?? "").toUpperCase();
  if (code === "ENOSPC") return "no_space";
  if (code === "EACCES" || code === "EPERM") return "permission_denied";
  const message = messageOf(error).toLowerCase();
  // The order of the table decides when several signs fit: "encoding stopped" counts as
  // encode_failed, while "the export was stopped" falls through to aborted.
  const found = BY_MESSAGE.find(([, ...signs]) => signs.some((sign) => message.includes(sign)));
  return found?.[0] ?? "unknown";
}

export const stopped = () => new Error("the export was stopped");
export const stillMixing = () => new Error("the sound is still being mixed");
