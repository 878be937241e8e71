/*
 * Ties a picture clip to a named body point, or releases it, by setting its "follow" property
 * through the editor's set_keyframes call. tieIn sorts loosely typed arguments into a tie, an
 * untie or null without touching the editor. For a tie, tieClip samples the point from smoothed
 * frames and sends the track; untieClip sends the property without a value. Both then hand the
 * answer to checkDone, which throws unless the editor reports success.
 */
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { editorCall } from "../../agents/tool-server/editor-call.ts";
import type { EditorBridge } from "../../agents/tool-server/editor-upstream.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { isRecord } from "../../core/payloads/fields.ts";
import { roundedTo, thousandths } from "../../models/runtime/rounded.ts";
import { numberOr } from "../media/picture-source.ts";
import { POINT_NAMES, pointOf } from "./body-points.ts";
import { POINT_HELP } from "./body-tool-schema.ts";
import type { SmoothFrame } from "./smooth-bodies.ts";

/** A picture clip, and the point of the footage that it follows. */
type Tie = { clipId: string; point: string; offset?: { x: number; y: number } };
/** It should no longer follow anything. */
type Untie = { clipId: string; point: null };

const exact = roundedTo(4);

/** What a call wants tied. Nothing when it doesn't speak of that. */
export function tieIn({ follow, clipId: footage }: Record<string, unknown>): Tie | Untie | null {
  if (!isRecord(follow)) return null;
  const clipId = asText(follow.clipId);
  if (!clipId) throw new Error("follow_needs: follow.clipId, the picture clip that follows");
  // Checked before footage and point, so an untie needs nothing but follow.clipId.
  if (follow.stop === true) return { clipId, point: null };
  if (!asText(footage)) {
    throw new Error("follow_needs: clipId, the footage clip whose point is followed");
  }
  const point = asText(follow.point);
  if (!POINT_NAMES.includes(point)) throw new Error(`unknown_point: follow.point is ${POINT_HELP}`);
  // One offset is enough, and the other then becomes 0: offsetX of 0.1 alone gives { x: 0.1, y: 0
  // }. With neither, the key is left out altogether.
  const [x, y] = [numberOr(follow.offsetX, null), numberOr(follow.offsetY, null)];
  const isMoved = x !== null || y !== null;
  return { clipId, point, ...(isMoved && { offset: { x: x ?? 0, y: y ?? 0 } }) };
}

/** Has the editor keep a clip on a point of an asset wherever that plays, by where the point was seen. */
export async function tieClip(
  editors: EditorBridge,
  { clipId, point, offset }: Tie,
  { assetId, frames }: { assetId: string; frames: SmoothFrame[] },
  ctx: ToolContext,
  signal: AbortSignal,
) {
  // A flat list of t, x, y triples. Frames where the point isn't seen add nothing, so an empty
  // track means it was never seen.
  const track = frames.flatMap((frame) => {
    const at = pointOf(frame, point);
    return at ? [thousandths(frame.t), exact(at.x), exact(at.y)] : [];
  });
  if (track.length === 0) {
    throw new Error(
      `not_seen: ${point} is not seen in this clip; pick another point (the gestures and seen shares say what is visible)`,
    );
  }
  const follow = { assetId, point, track, ...(offset && { offset }) };
  const asked = { clipId, property: "follow", follow };
  const answer = await editorCall(editors, ctx, "set_keyframes", asked, { signal });
  checkDone(answer, "the clip could not be tied to the point");
  // Three numbers stand for one seen frame: 90 numbers from 40 frames give 30 / 40 = 0.75.
  return { clipId, point, seen: thousandths(track.length / 3 / frames.length) };
}

export async function untieClip(
  editors: EditorBridge,
  clipId: string,
  ctx: ToolContext,
  signal: AbortSignal,
) {
  const asked = { clipId, property: "follow" };
  const answer = await editorCall(editors, ctx, "set_keyframes", asked, { signal });
  checkDone(answer, "the clip could not be untied");
  return { ok: true, clipId, following: false };
}

/**
 * Only a strict ok: true passes. The editor's own error text goes before the general fault.
 */
function checkDone(answer: unknown, fault: string) {
  const { ok, error } = asRecord(answer);
  if (ok !== true) throw new Error(asText(error) || fault);
}
