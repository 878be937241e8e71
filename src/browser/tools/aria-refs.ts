const DEFAULT_MAX_SNAPSHOTS = 8;
const REF_PATTERN = /^@?(s\d+):((?:f\d+_)?e\d+)$/;

type StaleReason =
  "invalid_format" | "unknown_snapshot" | "navigated" | "superseded_snapshot" | "node_detached";

/** A short name means no element of the page as it is now. */
export class StaleRefError extends Error {
  override readonly name = "StaleRefError";
  readonly code = "stale_ref";
  readonly ref: string;
  readonly reason: StaleReason;
  readonly latestSnapshotId: string | undefined;

  constructor(ref: string, reason: StaleReason, latestSnapshotId?: string) {
    const latest = latestSnapshotId ? ` (latest snapshot is ${latestSnapshotId})` : "";
    super(
      `stale_ref (${reason}): ${ref} is no longer current on this page${latest}. Call browser_snapshot to read the updated page and use a fresh @snapshotId:eN reference.`,
    );
    this.ref = ref;
    this.reason = reason;
    this.latestSnapshotId = latestSnapshotId;
  }
}

/** An element of a snapshot by its short name. */
export type AriaRef = {
  ref: string;
  snapshotId: string;
  navigationEpoch: number;
  frameId: string;
  /** The frame's document. */
  loaderId: string;
  sessionId?: string;
  backendDOMNodeId: number;
  role: string;
  name: string;
};

export type AriaSnapshot = {
  snapshotId: string;
  navigationEpoch: number;
  capturedAt: number;
  refs: Map<string, AriaRef>;
};

export function parseAriaRefString(text: string) {
  const [, snapshotId, elementKey] = REF_PATTERN.exec(text.trim()) ?? [];
  if (!snapshotId || !elementKey) return null;
  return { snapshotId, elementKey, canonical: `@${snapshotId}:${elementKey}` };
}

/** The last snapshots of a page, by which short names are understood. */
export class AriaRefStore {
  #maxSnapshots: number;
  #snapshots = new Map<string, AriaSnapshot>();
  #lastId = 0;
  #latest: string | undefined;

  constructor(maxSnapshots = DEFAULT_MAX_SNAPSHOTS) {
    this.#maxSnapshots = maxSnapshots;
  }

  /** Never the same one twice. */
  nextSnapshotId(): string {
    return `s${++this.#lastId}`;
  }

  latestSnapshotId(): string | undefined {
    return this.#latest;
  }

  record(snapshot: AriaSnapshot) {
    this.#snapshots.delete(snapshot.snapshotId);
    this.#snapshots.set(snapshot.snapshotId, snapshot);
    this.#latest = snapshot.snapshotId;
    for (const id of this.#snapshots.keys()) {
      if (this.#snapshots.size <= this.#maxSnapshots) break;
      this.#snapshots.delete(id);
    }
  }

  lookup(text: string, navigationEpoch: number, { allowOlderSameEpoch = false } = {}): AriaRef {
    const parsed = parseAriaRefString(text);
    const stale = (reason: StaleReason) =>
      new StaleRefError(parsed?.canonical ?? text, reason, this.#latest);
    if (!parsed) throw stale("invalid_format");
    const snapshot = this.#snapshots.get(parsed.snapshotId);
    if (!snapshot) throw stale("unknown_snapshot");
    if (snapshot.navigationEpoch !== navigationEpoch) throw stale("navigated");
    const isLatest = !this.#latest || this.#latest === parsed.snapshotId;
    if (!allowOlderSameEpoch && !isLatest) throw stale("superseded_snapshot");
    const ref = snapshot.refs.get(parsed.canonical);
    if (!ref) throw stale("node_detached");
    return ref;
  }

  invalidateAll() {
    this.#snapshots.clear();
    this.#latest = undefined;
  }
}
