import type { CdpSession, FrameInfo } from "../cdp/cdp-session.ts";
import type { Point } from "./input-driver.ts";

const LOOK_MS = 5000;

/** Where a point of a frame lies in the page, from which the pointer is moved. */
export async function placeInPage(
  cdp: CdpSession,
  frameId: string,
  point: Point,
  signal?: AbortSignal,
): Promise<Point> {
  if (frameId === (await cdp.mainFrameId())) return point;
  const frames = new Map((await cdp.frames()).map((frame) => [frame.frameId, frame]));
  const parentOf = (frame: FrameInfo | undefined) => frames.get(frame?.parentFrameId ?? "");
  let { x, y } = point;
  for (let frame = frames.get(frameId); frame; ) {
    const parent = parentOf(frame);
    if (!parent) break;
    const { sessionId } = parent;
    const asked = { sessionId, timeoutMs: LOOK_MS, signal };
    const owner = await cdp.send("DOM.getFrameOwner", { frameId: frame.frameId }, asked);
    const { backendNodeId } = owner;
    const { model } = await cdp.send("DOM.getBoxModel", { backendNodeId }, asked);
    const [left = 0, top = 0] = model.content;
    x += left;
    y += top;
    // That place is counted from the outermost frame that the session has.
    frame = parent;
    for (let outer = parentOf(frame); outer && outer.sessionId === sessionId; ) {
      frame = outer;
      outer = parentOf(frame);
    }
  }
  return { x, y };
}
