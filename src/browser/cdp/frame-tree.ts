import type { Protocol } from "devtools-protocol";
import type { FrameInfo } from "./cdp-session.ts";

/**
 * The frames of one session's tree, each before those inside it. Some may be served by sessions of
 * their own, all others by `ownSession`.
 */
export function flattenFrameTree(
  node: Protocol.Page.FrameTree | undefined,
  sessionByFrameId: ReadonlyMap<string, string>,
  ownSession?: string,
): FrameInfo[] {
  if (!node?.frame?.id) return [];
  const { id, parentId, url = "", securityOrigin = "", loaderId = "" } = node.frame;
  const sessionId = sessionByFrameId.get(id) ?? ownSession;
  const frame = {
    frameId: id,
    ...(parentId && { parentFrameId: parentId }),
    ...(sessionId && { sessionId }),
    url,
    securityOrigin,
    loaderId,
  };
  const inner = (node.childFrames ?? []).flatMap((child) =>
    flattenFrameTree(child, sessionByFrameId, ownSession),
  );
  return [frame, ...inner];
}

/** Puts the frames of other sites, which have trees of their own, among those that they lie in. */
export function joinFrames(frames: FrameInfo[], others: FrameInfo[][]): FrameInfo[] {
  const joined = [...frames];
  const isKnown = ([first]: FrameInfo[]) => frames.some((one) => one.frameId === first?.frameId);
  let left = others.filter((tree) => tree.length > 0 && !isKnown(tree));
  for (let before = -1; before !== left.length; ) {
    before = left.length;
    left = left.filter((tree) => {
      const at = joined.findIndex(({ frameId }) => frameId === tree[0]?.parentFrameId);
      if (at < 0) return true;
      joined.splice(endOf(joined, at), 0, ...tree);
      return false;
    });
  }
  return [...joined, ...left.flat()];
}

/** Where the frames inside one end. */
function endOf(frames: FrameInfo[], at: number): number {
  const inside = new Set([frames[at]?.frameId]);
  let end = at + 1;
  for (; inside.has(frames[end]?.parentFrameId); end++) inside.add(frames[end]?.frameId);
  return end;
}
