import { editorCall } from "../../agents/tool-server/editor-call.ts";
import type { ToolContent, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import type { KitNeeds } from "../kit.ts";

const FRACTIONS = [0.15, 0.5, 0.9];
const PATIENCE_MS = 300_000;

/** The timeline's frames in which a graphic is looked at. */
export function inspectionMoments(startFrame: number, frames: number): number[] {
  const count = Math.max(1, frames);
  const moments = FRACTIONS.map(
    (fraction) => startFrame + Math.min(count - 1, Math.floor(count * fraction)),
  );
  return [...new Set(moments)];
}

/** Pictures of the timeline with all that is on it. Without them a graphic is there all the same. */
export async function inspected(
  { editors }: Pick<KitNeeds, "editors">,
  ctx: ToolContext,
  frames: number[],
  signal: AbortSignal,
): Promise<{ pictures: number[]; images: ToolContent[] }> {
  const limits = { signal, timeoutMs: PATIENCE_MS };
  return editorCall(editors, ctx, "inspect_timeline", { frames }, limits).then(
    ({ images }) => ({ pictures: frames, images }),
    () => ({ pictures: [], images: [] }),
  );
}
