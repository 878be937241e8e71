import type { CdpSession, FrameInfo } from "../cdp/cdp-session.ts";

const LOOK_MS = 5000;
const NOTHING_HIT = "no element hit at center coordinates";

export type Point = { x: number; y: number };
/** A point of a frame, as the outermost frame of a session around it has it. */
type View = {
  sessionId: string | undefined;
  point: Point;
  /** What the point must be seen in there: a frame, and the element that shows it. */
  inner: { frameId: string; owner: number };
};
type Frames = Map<string, FrameInfo>;

const framesOf = async (cdp: CdpSession): Promise<Frames> =>
  new Map((await cdp.frames()).map((frame) => [frame.frameId, frame]));

/** Where a point of a frame lies in the page, from which the pointer is moved. */
export async function placeInPage(
  cdp: CdpSession,
  frameId: string,
  point: Point,
  signal?: AbortSignal,
): Promise<Point> {
  if (frameId === (await cdp.mainFrameId())) return point;
  let place = point;
  for await (const view of viewsOf(cdp, await framesOf(cdp), { frameId, point, signal })) {
    place = view.point;
  }
  return place;
}

/** Why a pointer doesn't reach a point of a frame through all that lies around that frame, or null. */
export async function coverOfFrame(
  cdp: CdpSession,
  frameId: string,
  point: Point,
  signal?: AbortSignal,
): Promise<string | null> {
  if (frameId === (await cdp.mainFrameId())) return null;
  const frames = await framesOf(cdp);
  for await (const view of viewsOf(cdp, frames, { frameId, point, signal })) {
    const cover = await coverIn(cdp, frames, view, signal);
    if (cover) return cover;
  }
  return null;
}

/** From the frame outwards, one for each session. */
async function* viewsOf(
  cdp: CdpSession,
  frames: Frames,
  { frameId, point, signal }: { frameId: string; point: Point; signal: AbortSignal | undefined },
): AsyncGenerator<View> {
  const parentOf = (frame: FrameInfo | undefined) => frames.get(frame?.parentFrameId ?? "");
  let { x, y } = point;
  for (let frame = frames.get(frameId); !frame || frame.parentFrameId; ) {
    const parent = parentOf(frame);
    // Without it, the point would mean another place of the page.
    if (!frame || !parent) throw new Error("frame_gone: the element's frame is no longer there");
    const { sessionId } = parent;
    const asked = { sessionId, timeoutMs: LOOK_MS, signal };
    const inner = { frameId: frame.frameId };
    const { backendNodeId } = await cdp.send("DOM.getFrameOwner", inner, asked);
    const { model } = await cdp.send("DOM.getBoxModel", { backendNodeId }, asked);
    const [left = 0, top = 0] = model.content;
    x += left;
    y += top;
    yield { sessionId, point: { x, y }, inner: { ...inner, owner: backendNodeId } };
    // That place is counted from the outermost frame that the session has.
    frame = parent;
    for (let outer = parentOf(frame); outer && outer.sessionId === sessionId; ) {
      frame = outer;
      outer = parentOf(frame);
    }
  }
}

async function coverIn(
  cdp: CdpSession,
  frames: Frames,
  { sessionId, point, inner }: View,
  signal: AbortSignal | undefined,
): Promise<string | null> {
  const asked = { sessionId, timeoutMs: LOOK_MS, signal };
  const { cssLayoutViewport: seen } = await cdp.send("Page.getLayoutMetrics", undefined, asked);
  const [x, y] = [Math.round(point.x), Math.round(point.y)];
  if (x < 0 || y < 0 || x >= seen.clientWidth || y >= seen.clientHeight) return NOTHING_HIT;
  const place = { x: x + Math.round(seen.pageX), y: y + Math.round(seen.pageY) };
  const hit = await cdp.send("DOM.getNodeForLocation", place, asked).catch(() => null);
  if (!hit) return NOTHING_HIT;
  if (hit.backendNodeId === inner.owner) return null; // the frame is another site's
  for (let at = frames.get(hit.frameId); at; at = frames.get(at.parentFrameId ?? "")) {
    if (at.frameId === inner.frameId) return null;
  }
  const { backendNodeId } = hit;
  const { node } = await cdp.send("DOM.describeNode", { backendNodeId }, asked);
  const { localName, attributes = [] } = node;
  const named = ["role", "aria-label", "id"].map((name) => {
    const at = attributes.findIndex((one, index) => index % 2 === 0 && one === name);
    return at < 0 ? "" : attributes[at + 1];
  });
  return `covered by ${[localName, ...named].filter(Boolean).join("#") || "overlay"}`;
}
