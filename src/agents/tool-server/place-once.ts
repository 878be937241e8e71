import { asList, asRecord } from "../runtimes/loosely.ts";
import { editorCall } from "./editor-call.ts";

type Clip = { assetId: string; startFrame?: unknown; durationFrames?: unknown };

/** All clips of a timeline, as the editor's `get_state` tells of them. */
export function clipsIn(state: unknown): Record<string, unknown>[] {
  const tracks = asList(asRecord(state).tracks).map(asRecord);
  return tracks.flatMap(({ clips }) => asList(clips).map(asRecord));
}

/**
 * Puts a medium on the timeline, and gives the ids of its clips. Who was interrupted before they could
 * hear that it is there may ask again: what plays at that time already isn't placed a second time.
 */
export async function placeOnce(
  editors: Parameters<typeof editorCall>[0],
  ctx: Parameters<typeof editorCall>[1],
  clip: Clip & Record<string, unknown>,
  limits: Parameters<typeof editorCall>[4],
): Promise<string[]> {
  const state = await editorCall(editors, ctx, "get_state", {}, limits);
  const there = clipsIn(state.data).filter((one) => playsWith(one, clip));
  if (there.length > 0) return there.map(({ id }) => String(id));
  const { data } = await editorCall(editors, ctx, "add_clips", { clips: [clip] }, limits);
  return asList(asRecord(data).clipIds).filter((id) => typeof id === "string");
}

function playsWith(one: Record<string, unknown>, { assetId, startFrame, durationFrames }: Clip) {
  if (one.assetId !== assetId) return false;
  if (typeof startFrame !== "number") return true;
  const [from, to] = asList(one.frames).map(Number);
  const end = startFrame + (typeof durationFrames === "number" ? durationFrames : 1);
  return Number(from) < end && startFrame < Number(to);
}
