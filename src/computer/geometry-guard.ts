/*
 * Turns a pixel of a screenshot into a point on the screen, and refuses with a coded error when
 * the picture can't be relied on any more. Registering a picture stores where its target lay and
 * how many pixels go to a point; a later step looks that record up, checks its coordinates,
 * compares the window with how it stands now, maps the point and asks whether something protected
 * covers it. The checks that need no outside query come first. All chats share one store of at
 * most 32 records, so the pictures of one chat can push out those of another.
 */
import { randomBytes } from "node:crypto";
import { CodedError } from "./fault.ts";

const TTL_MS = 5 * 60_000;
const MAX_RECORDS = 32;
/**
 * Holds for each side separately and includes the limit itself: a difference of exactly 2 passes.
 */
const DRIFT_TOLERANCE_PT = 2;
const PNG_SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);

export type Bounds = { x: number; y: number; width: number; height: number };
export type Point = { x: number; y: number };

export const centreOf = ({ x, y, width, height }: Bounds): Point => ({
  x: x + width / 2,
  y: y + height / 2,
});

/**
 * All four edges belong to the rectangle, so a point on the border between two adjoining ones lies
 * in both.
 */
export const contains = ({ x, y, width, height }: Bounds, point: Point): boolean =>
  point.x >= x && point.x <= x + width && point.y >= y && point.y <= y + height;

/** A window as it stands now, in points of the screen. */
export type LiveWindow = {
  id: string;
  appName: string;
  bundleId?: string;
  pid: number;
  title: string;
  bounds: Bounds;
  visible: boolean;
  minimized: boolean;
  /** 0 is the front-most, where its source knows. */
  zOrder: number;
};

/**
 * Two systems of measure meet here: the bounds are in points of the screen, the image's size is in
 * pixels after any scaling down. Mixing them up would put each mapped point in the wrong place.
 */
type Shot = {
  targetKind: "window" | "screen";
  app: string;
  bundleId?: string;
  pid?: number;
  windowId?: string;
  windowTitle?: string;
  screenIndex?: number;
  /** Where the window or display lay, in points of the screen. */
  windowBounds: Bounds;
  /** In pixels, as the agent was given the picture. */
  imageWidth: number;
  imageHeight: number;
};

/**
 * The scales are pixels per point, so a pixel is divided by them to give a point: 1600 pixels over
 * 800 points is 2.
 */
export type ScreenshotRecord = Shot & {
  screenshotId: string;
  sessionId: string;
  createdAt: number;
  scaleToTargetX: number;
  scaleToTargetY: number;
};

/** Where a step lands, in points of the window and of the screen. */
export type MappedPointer = {
  record: ScreenshotRecord;
  liveWindow?: LiveWindow;
  winX: number;
  winY: number;
  absX: number;
  absY: number;
  toWinX?: number;
  toWinY?: number;
  toAbsX?: number;
  toAbsY?: number;
};

/**
 * `toX` and `toY` make the step a drag, and count only as a pair.
 */
type Pointed = { x: number; y: number; toX?: number; toY?: number };

type Live = {
  queryLiveWindows(app: string): Promise<LiveWindow[]>;
  /** The protected application that lies over a point, if any. */
  findOccludingBlockedApp?(point: Point, windowId: string | undefined): Promise<string | null>;
};

type GuardCode =
  | "SCREENSHOT_EXPIRED"
  | "POINTER_OUT_OF_BOUNDS"
  | "WINDOW_NOT_VISIBLE"
  | "WINDOW_GEOMETRY_CHANGED"
  | "OCCLUDED_BY_BLOCKED_WINDOW";

/** A step on a picture that no longer shows what is there. Nothing was sent. */
class GeometryGuardError extends CodedError {
  override name = "GeometryGuardError";
  readonly delivery = "not_delivered";
  readonly details: Record<string, unknown>;

  constructor(code: GuardCode, text: string, details: Record<string, unknown> = {}) {
    super(code, text);
    this.details = details;
  }
}

/** Knows what each screenshot showed, so that a point in it becomes the same place on the screen. */
export class GeometryGuard {
  #now: () => number;
  /** The newest last. */
  #records = new Map<string, ScreenshotRecord>();

  constructor({ now = Date.now }: { now?: () => number } = {}) {
    this.#now = now;
  }

  registerScreenshot(sessionId: string, shot: Shot): ScreenshotRecord {
    this.pruneExpired();
    const { windowBounds, imageWidth, imageHeight } = shot;
    const { width, height } = windowBounds;
    // Negated so that NaN is refused along with zero and less. A width of zero would make the
    // scale infinite and map each pixel onto the window's corner.
    if (!(width > 0 && height > 0)) {
      throw new Error("INVALID_TARGET_BOUNDS: window or display has zero area.");
    }
    if (!(imageWidth > 0 && imageHeight > 0)) {
      throw new Error("INVALID_IMAGE_SIZE: screenshot has zero dimensions.");
    }
    // The bounds are copied, so that a caller who changes its own object later doesn't move the
    // recorded place. Each axis has its own scale, since rounding the image's size can make them
    // differ slightly.
    const record: ScreenshotRecord = {
      ...shot,
      screenshotId: `ss_${randomBytes(6).toString("hex")}`,
      sessionId,
      createdAt: this.#now(),
      windowBounds: { ...windowBounds },
      scaleToTargetX: imageWidth / width,
      scaleToTargetY: imageHeight / height,
    };
    this.#records.set(record.screenshotId, record);
    // The first key is the oldest. Each registration adds one record, so removing one is enough to
    // get back to the limit.
    const [oldest] = this.#records.keys();
    if (oldest && this.#records.size > MAX_RECORDS) this.#records.delete(oldest);
    return record;
  }

  peek(sessionId: string, screenshotId: string): ScreenshotRecord {
    this.pruneExpired();
    const record = this.#records.get(screenshotId);
    // A picture of another chat is answered just like an unknown or expired one, and the remedy is
    // the same: take a new one.
    if (record?.sessionId === sessionId) return record;
    throw new GeometryGuardError(
      "SCREENSHOT_EXPIRED",
      `Screenshot "${screenshotId}" is unknown or expired. Capture a fresh screenshot with computer_observe({ action: "screenshot" }) before calling computer_pointer.`,
    );
  }

  /** Where a step lands now, if what the picture showed is still there and nothing protected covers it. */
  async verifyAndMapPointer(
    sessionId: string,
    screenshotId: string,
    { x, y, toX, toY }: Pointed,
    { queryLiveWindows, findOccludingBlockedApp }: Live,
  ): Promise<MappedPointer> {
    const record = this.peek(sessionId, screenshotId);
    assertPointWithinImage(record, { x, y }, "x/y");
    // Either coordinate alone already marks a drag, so that half a drag is refused here and not
    // carried out as a plain press.
    const isDrag = toX !== undefined || toY !== undefined;
    if (isDrag && (toX === undefined || toY === undefined)) {
      const both = "Both toX and toY are required for drag.";
      throw new GeometryGuardError("POINTER_OUT_OF_BOUNDS", both);
    }
    const to = toX !== undefined && toY !== undefined ? { x: toX, y: toY } : undefined;
    if (to) assertPointWithinImage(record, to, "toX/toY");

    // The windows are asked for at each step, as they may have moved since the last one. A picture
    // of a whole screen has no window to compare, and relies on its recorded bounds.
    const liveWindow =
      record.targetKind === "window"
        ? liveWindowOf(record, await queryLiveWindows(record.app))
        : undefined;
    // The live origin wins over the recorded one, so a window that drifted by 2 points is still
    // hit at the same spot inside it.
    const origin = liveWindow?.bounds ?? record.windowBounds;
    const from = mapped(record, origin, { x, y });
    const end = to && mapped(record, origin, to);

    // A picture recorded without a window id takes that of the window just found, so the search
    // for covering windows knows which one is meant.
    const windowId = liveWindow?.id ?? record.windowId;
    if (findOccludingBlockedApp) {
      const find = (point: Point) => findOccludingBlockedApp(point, windowId);
      // These are points of the screen, not of the window. The start is checked first, so a drag
      // covered at both ends is refused for its start.
      await assertNotCovered({ x: from.absX, y: from.absY }, find);
      if (end) await assertNotCovered({ x: end.absX, y: end.absY }, find, "Drag destination");
    }
    // `from` supplies the window and screen coordinates; those of the destination are present only
    // for a drag.
    return {
      record,
      ...(liveWindow && { liveWindow }),
      ...from,
      ...(end && { toWinX: end.winX, toWinY: end.winY, toAbsX: end.absX, toAbsY: end.absY }),
    };
  }

  clearSession(sessionId: string) {
    // A Map allows the current entry to be deleted during its own loop, so no copy of the keys is
    // needed here or in `pruneExpired`.
    for (const [id, record] of this.#records) {
      if (record.sessionId === sessionId) this.#records.delete(id);
    }
  }

  pruneExpired() {
    for (const [id, { createdAt }] of this.#records) {
      // Strictly more, so a record is still good at exactly 300000 ms. Both registering and
      // peeking come through here, so no timer is needed.
      if (this.#now() - createdAt > TTL_MS) this.#records.delete(id);
    }
  }
}

/** Refuses to press where a protected window lies. */
export async function assertNotCovered(
  point: Point,
  findOccluding: (point: Point) => Promise<string | null>,
  which = "Target point",
) {
  const occludingApp = await findOccluding(point);
  if (!occludingApp) return;
  // The application and the point go along as details, so a caller needn't read them out of the
  // message.
  throw new GeometryGuardError(
    "OCCLUDED_BY_BLOCKED_WINDOW",
    `${which} (${point.x}, ${point.y}) is currently covered by protected window "${occludingApp}". No input was sent.`,
    { occludingApp, point },
  );
}

function assertPointWithinImage(record: ScreenshotRecord, { x, y }: Point, label: string) {
  const { imageWidth, imageHeight, screenshotId } = record;
  // Both ends are included: in a picture 1600 wide, x = 1600 is its right edge. NaN fails each
  // comparison and so ends in the error, as it should not reach the mapping.
  if (x >= 0 && x <= imageWidth && y >= 0 && y <= imageHeight) return;
  throw new GeometryGuardError(
    "POINTER_OUT_OF_BOUNDS",
    `Coordinate ${label}=(${x}, ${y}) is outside screenshot ${screenshotId} bounds (${imageWidth}×${imageHeight}).`,
    { imageWidth, imageHeight, x, y },
  );
}

/** The window that a picture shows, where it still stands as it did. */
function liveWindowOf(record: ScreenshotRecord, windows: LiveWindow[]): LiveWindow {
  const { windowId, app, windowBounds, screenshotId } = record;
  // A recorded id must match exactly, even if the application has other windows. Without one, the
  // first window of that name is taken, whatever its case, so the order of the list decides.
  const live = windows.find(({ id, appName }) =>
    windowId ? id === windowId : appName.toLowerCase() === app.toLowerCase(),
  );
  // A window that wasn't found is undefined and fails the first test, so a closed one is refused
  // like a hidden one.
  if (!live?.visible || live.minimized) {
    throw new GeometryGuardError(
      "WINDOW_NOT_VISIBLE",
      `Target window ${windowId ?? app} is closed, hidden, or minimized. Capture a fresh screenshot after restoring it.`,
      { windowId, app },
    );
  }
  const sides = ["x", "y", "width", "height"] as const;
  // Compared with the bounds in the picture, not with those at the last step, so small shifts
  // can't add up unnoticed: from x = 100, a move to 102 passes and a further one to 103 doesn't. A
  // change of size counts too, since the recorded scale would no longer fit.
  const hasChanged = sides.some(
    (side) => Math.abs(live.bounds[side] - windowBounds[side]) > DRIFT_TOLERANCE_PT,
  );
  if (!hasChanged) return live;
  const [recorded, now] = [windowBounds, live.bounds].map((bounds) => JSON.stringify(bounds));
  throw new GeometryGuardError(
    "WINDOW_GEOMETRY_CHANGED",
    `Window ${live.id} ("${live.appName}") moved or resized since ${screenshotId} was captured (recorded ${recorded}, live ${now}). No click was sent; call computer_observe({ action: "screenshot" }) to re-anchor coordinates.`,
    { windowId: live.id, recordedBounds: windowBounds, liveBounds: live.bounds },
  );
}

/**
 * With a scale of 2 and an origin at x = 100, pixel 401 is 200.5 in the window and 300.5 on the
 * screen. The sum is rounded again because adding fractions can bring back a long tail of digits.
 */
function mapped(record: ScreenshotRecord, origin: Point, { x, y }: Point) {
  const winX = tenths(x / record.scaleToTargetX);
  const winY = tenths(y / record.scaleToTargetY);
  return { winX, winY, absX: tenths(origin.x + winX), absY: tenths(origin.y + winY) };
}

/**
 * Turns 200.46 into 200.5. Halves go up, also below zero, where a display to the left of the main
 * one may lie: -0.25 becomes -0.2.
 */
const tenths = (value: number) => Math.round(value * 10) / 10;

/** The size that a PNG file tells in its header; null for anything else. */
export function readPngDimensions(png: Buffer): { width: number; height: number } | null {
  // The signature takes 8 bytes, the first chunk's length and type 4 each, and width and height 4
  // each, which makes 24. The length is tested first, as reading a number beyond the end of a
  // buffer throws.
  const isPng =
    png.length >= 24 &&
    png.subarray(0, 8).equals(PNG_SIGNATURE) &&
    png.toString("latin1", 12, 16) === "IHDR";
  if (!isPng) return null;
  // PNG stores its numbers with the highest byte first, so reading them the other way round would
  // give wildly wrong sizes.
  const [width, height] = [png.readUInt32BE(16), png.readUInt32BE(20)];
  return width > 0 && height > 0 ? { width, height } : null;
}
