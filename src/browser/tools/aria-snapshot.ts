import { type CdpSession, DEFAULT_WORLD_NAME, type FrameInfo } from "../cdp/cdp-session.ts";
import { createWorld } from "../cdp/isolated-worlds.ts";
import { Outline, type OutlineLine } from "./aria-outline.ts";
import { type AriaRef, AriaRefStore, StaleRefError } from "./aria-refs.ts";
import type { DialogGuard, DialogRecord } from "./dialog-guard.ts";

const READ_MS = 10_000;
const SHORT_MS = 5000;
const IS_CONNECTED = "function () { return this.isConnected === true; }";

export type CaptureOptions = {
  interactiveOnly?: boolean;
  maxDepth?: number;
  maxNodes?: number;
  /** Only what lies in this element. */
  rootRef?: string;
  includeBounds?: boolean;
  signal?: AbortSignal | undefined;
};

export type AriaSnapshotResult = {
  snapshotId: string;
  navigationEpoch: number;
  url: string;
  title: string;
  tree: string;
  refCount: number;
  truncated: boolean;
  dialogs: DialogRecord[];
};

/** Tells what a page shows as an outline, in which elements have short names. */
export type AriaSnapshotEngine = {
  latestSnapshotId(): string | undefined;
  invalidateAll(): void;
  resolveRef(
    ref: string,
    options?: { allowOlderSameEpoch?: boolean; signal?: AbortSignal | undefined },
  ): Promise<AriaRef>;
  capture(options?: CaptureOptions): Promise<AriaSnapshotResult>;
};

const within = (value: number, least: number, most: number) =>
  Math.min(most, Math.max(least, value));

export function createAriaSnapshotEngine(
  cdp: CdpSession,
  dialogs?: DialogGuard,
): AriaSnapshotEngine {
  const store = new AriaRefStore();

  const resolveRef: AriaSnapshotEngine["resolveRef"] = async (text, { signal, ...how } = {}) => {
    const found = store.lookup(text, cdp.navigationEpoch(), how);
    if (await verifyNodeStillConnected(cdp, found, signal)) return found;
    throw new StaleRefError(found.ref, "node_detached", store.latestSnapshotId());
  };

  async function framesNow(): Promise<{ frames: FrameInfo[]; url: string; title: string }> {
    const [frames, url, title] = await Promise.all([
      cdp.frames(),
      cdp.currentUrl(),
      cdp.currentTitle(),
    ]);
    if (frames.length > 0) return { frames, url, title };
    const frameId = await cdp.mainFrameId().catch(() => "main");
    return { frames: [{ frameId, url, securityOrigin: "", loaderId: "" }], url, title };
  }

  return {
    latestSnapshotId: () => store.latestSnapshotId(),
    invalidateAll: () => store.invalidateAll(),
    resolveRef,

    async capture(options = {}) {
      const { interactiveOnly = false, rootRef, includeBounds = false, signal } = options;
      const root = rootRef && (await resolveRef(rootRef, { allowOlderSameEpoch: true, signal }));
      const navigationEpoch = cdp.navigationEpoch();
      const snapshotId = store.nextSnapshotId();
      const { frames, url, title } = await framesNow();
      const refs = new Map<string, AriaRef>();
      const outline = new Outline({
        interactiveOnly,
        maxDepth: within(options.maxDepth ?? 14, 1, 25),
        maxNodes: within(options.maxNodes ?? 800, 20, 2500),
        root: root ? root.backendDOMNodeId : undefined,
      });

      for (const [index, frame] of frames.entries()) {
        if (outline.isTruncated) break;
        const { frameId, loaderId, sessionId } = frame;
        if (root && root.frameId !== frameId) continue;
        // Without its name, a frame inside another site's would show that one's outermost.
        const asked = { sessionId, timeoutMs: READ_MS, signal };
        const tree = await cdp
          .send("Accessibility.getFullAXTree", { frameId }, asked)
          .catch(() => ({ nodes: [] }));
        const named: [AriaRef, OutlineLine][] = [];
        const document = { frameId, loaderId, ...(sessionId && { sessionId }) };
        const place = { snapshotId, navigationEpoch, ...document };
        outline.addFrame(
          tree.nodes ?? [],
          { index, url: frame.url },
          ({ key, ...element }, line) => {
            const ref = `@${snapshotId}:${key}`;
            const found = { ref, ...place, ...element };
            refs.set(ref, found);
            named.push([found, line]);
            return ref;
          },
        );
        if (!includeBounds) continue;
        for (const [found, line] of named) line.text += await boundsOf(cdp, found, signal);
      }

      store.record({ snapshotId, navigationEpoch, capturedAt: Date.now(), refs });
      return {
        snapshotId,
        navigationEpoch,
        url,
        title,
        tree: `${outline}`,
        refCount: refs.size,
        truncated: outline.isTruncated,
        dialogs: dialogs?.drain() ?? [],
      };
    },
  };
}

async function verifyNodeStillConnected(
  cdp: CdpSession,
  { frameId, loaderId, sessionId, backendDOMNodeId: backendNodeId }: AriaRef,
  signal: AbortSignal | undefined,
): Promise<boolean> {
  if (sessionId) {
    // The next site's process numbers its elements anew: the same number would mean another one.
    const frame = (await cdp.frames()).find((one) => one.frameId === frameId);
    if (frame?.loaderId !== loaderId) return false;
  }
  const asked = { sessionId, timeoutMs: SHORT_MS, signal };
  const executionContextId = await createWorld(cdp.send, frameId, DEFAULT_WORLD_NAME, asked).catch(
    () => undefined,
  );
  const node = { backendNodeId, ...(executionContextId !== undefined && { executionContextId }) };
  const found = await cdp.send("DOM.resolveNode", node, asked).catch(() => undefined);
  const objectId = found?.object?.objectId;
  if (!objectId) return false;
  try {
    const question = { objectId, functionDeclaration: IS_CONNECTED, returnByValue: true };
    const { result } = await cdp.send("Runtime.callFunctionOn", question, asked);
    return result?.value === true;
  } finally {
    const release = { sessionId, timeoutMs: SHORT_MS };
    await cdp.send("Runtime.releaseObject", { objectId }, release).catch(() => {});
  }
}

/** Where an element lies in its frame; nothing when it has no size. */
async function boundsOf(
  cdp: CdpSession,
  { sessionId, backendDOMNodeId: backendNodeId }: AriaRef,
  signal: AbortSignal | undefined,
): Promise<string> {
  const asked = { sessionId, timeoutMs: READ_MS, signal };
  const box = await cdp.send("DOM.getBoxModel", { backendNodeId }, asked).catch(() => undefined);
  const corners = box?.model?.content ?? [];
  if (corners.length < 8) return "";
  const [xs, ys] = [0, 1].map((axis) => corners.filter((_, at) => at % 2 === axis));
  const [x, width] = spanOf(xs);
  const [y, height] = spanOf(ys);
  return width > 0 && height > 0 ? ` {${x},${y},${width}x${height}}` : "";
}

function spanOf(values: number[] = []): [start: number, length: number] {
  const start = Math.round(Math.min(...values));
  return [start, Math.round(Math.max(...values) - start)];
}
