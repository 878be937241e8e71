/*
 * Validates requests that capture overlays and code stages. Both kinds of capture share a pattern:
 * an open request carries the page and picture size, then frame and close requests refer to a
 * sessionId. Field sets common to several requests are plain objects spread into each strict
 * schema, so a change to one reaches every request that spreads it.
 */
import { z } from "zod";
import {
  agentProjectId,
  anyRecord,
  frameTime,
  pictureSide,
  shortHexId as sessionId,
  text,
  ticket,
} from "./fields.ts";

/** The page of a code stage as a path inside its workspace, or null when it is no such path. */
export function validateCodeStageEntry(entry: unknown): string | null {
  if (typeof entry !== "string") return null;
  // Surrounding blanks are removed before the checks, so the 512 limit applies to the trimmed
  // path.
  const path = entry.trim();
  if (path === "" || path.length > 512) return null;
  // The set subtraction leaves the control characters below 0x20 and 0x7f refused, while 0x80 to
  // 0x9f pass. It needs the v flag.
  if (/[\\?#]|:\/\/|[\p{Cc}--[\x80-\x9f]]/v.test(path)) return null;
  // An empty segment reveals a leading, trailing or doubled slash: "/a.html" splits into "" and
  // "a.html".
  if (path.split("/").some((segment) => ["", ".", ".."].includes(segment))) return null;
  return /\.html?$/i.test(path) ? path : null;
}

const size = { width: pictureSide, height: pictureSide };
const outputSize = { outputWidth: pictureSide.optional(), outputHeight: pictureSide.optional() };

export const OverlayCaptureOpen = z.strictObject({
  html: text(1, 64 * 1024 * 1024),
  ...size,
  ...outputSize,
  css: text(0, 1024 * 1024).optional(),
});
export type OverlayCaptureOpen = z.infer<typeof OverlayCaptureOpen>;

export const OverlayCaptureFrame = z.strictObject({
  sessionId,
  t: frameTime,
  blockIds: z.array(text(1, 200)).max(2000).optional(),
});
export const OverlayCaptureClose = z.strictObject({ sessionId });

/**
 * The refinement only tests the entry; it does not put the validator's trimmed path into the
 * result.
 */
const stage = {
  projectId: agentProjectId,
  entry: text(1, 512).refine(
    (entry) => validateCodeStageEntry(entry) !== null,
    "invalid code stage entry",
  ),
  query: text(0, 4096).optional(),
};

export const CodeStageResolve = z.strictObject(stage);
export const CodeStageWatch = z.strictObject({ projectId: agentProjectId });

export const CodeStageCaptureOpen = z.strictObject({
  ...stage,
  ...size,
  ...outputSize,
  transparent: z.boolean().optional(),
  context: anyRecord.optional(),
  /** Under which a page that takes long to get ready can be given up. */
  ticket: ticket.optional(),
});
export type CodeStageCaptureOpen = z.infer<typeof CodeStageCaptureOpen>;

export const CodeStageCaptureFrame = z.strictObject({ sessionId, t: frameTime });
export const CodeStageCaptureClose = z.strictObject({ sessionId });
