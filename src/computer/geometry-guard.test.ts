/*
 * Checks the mapping of points and the lifetime of pictures with a fake list of windows and a fake
 * clock, so that no desktop and no waiting is needed. Each row of the table registers the same
 * picture, then maps a point against windows that may have changed since.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { GeometryGuard, type LiveWindow } from "./geometry-guard.ts";

/**
 * The picture has two pixels to a point in both directions, and names no window id, so the window
 * is found by its application's name.
 */
const shot = {
  targetKind: "window" as const,
  app: "Figma",
  windowBounds: { x: 100, y: 50, width: 800, height: 600 },
  imageWidth: 1600,
  imageHeight: 1200,
};
/**
 * The name is in lower case here and capitalised in the picture, so finding the window relies on
 * case being ignored.
 */
const live = (more: Partial<LiveWindow> = {}): LiveWindow => ({
  ...{ id: "w-1", appName: "figma", pid: 1, title: "", visible: true, minimized: false, zOrder: 0 },
  bounds: shot.windowBounds,
  ...more,
});
const moved = (x: number, width = 800) => live({ bounds: { ...shot.windowBounds, x, width } });

/**
 * Pixel (401, 301) is (200.5, 150.5) in the window, and with the origin (100, 50) it lands on
 * (300.5, 200.5). A shift of 2 points is followed, giving 302.5, while 3 points are refused. At
 * the right edge, 1600 / 2 + 100 = 900 is still inside.
 */
const steps: [what: string, point: object, window: LiveWindow[], outcome: unknown][] = [
  ["as it was", { x: 401, y: 301 }, [live()], [300.5, 200.5]],
  ["a little aside", { x: 401, y: 301 }, [moved(102)], [302.5, 200.5]],
  ["moved", { x: 401, y: 301 }, [moved(103)], "WINDOW_GEOMETRY_CHANGED"],
  ["wider", { x: 401, y: 301 }, [moved(100, 803)], "WINDOW_GEOMETRY_CHANGED"],
  ["minimised", { x: 1, y: 1 }, [live({ minimized: true })], "WINDOW_NOT_VISIBLE"],
  ["closed", { x: 1, y: 1 }, [], "WINDOW_NOT_VISIBLE"],
  ["as it was, at its edge", { x: 1600, y: 0 }, [live()], [900, 50]],
  ["as it was, beside it", { x: -0.1, y: 0 }, [live()], "POINTER_OUT_OF_BOUNDS"],
  ["as it was, nowhere", { x: Number.NaN, y: 0 }, [live()], "POINTER_OUT_OF_BOUNDS"],
  ["as it was, half a drag", { x: 1, y: 1, toX: 2 }, [live()], "POINTER_OUT_OF_BOUNDS"],
  [
    "free, but not where a drag ends",
    { x: 1, y: 1, toX: 1600, toY: 9 },
    [live()],
    "OCCLUDED_BY_BLOCKED_WINDOW",
  ],
];
for (const [what, point, windows, outcome] of steps) {
  test(`a point in a picture of a window that is ${what}`, async () => {
    const guard = new GeometryGuard();
    const { screenshotId } = guard.registerScreenshot("a", shot);
    const step = point as { x: number; y: number };
    const found = guard.verifyAndMapPointer("a", screenshotId, step, {
      queryLiveWindows: async () => windows,
      // Only a drag meets the protected window, and only right of 800: it starts free at 100.5 and
      // is refused for its end at 900.
      findOccludingBlockedApp: async ({ x }) => ("toX" in point && x > 800 ? "1Password" : null),
    });
    // A refusal becomes its code, so one comparison serves both kinds of row.
    const place = found.then(({ absX, absY }) => [absX, absY]);
    assert.deepEqual(await place.catch(({ code }) => code), outcome);
  });
}

test("a picture is known for five minutes, to its chat, and while it is one of the last", () => {
  let now = 0;
  const guard = new GeometryGuard({ now: () => now });
  const { screenshotId: first } = guard.registerScreenshot("a", shot);
  assert.throws(() => guard.peek("b", first), /SCREENSHOT_EXPIRED/);
  // An age of exactly five minutes still counts as known.
  now = 300_000;
  assert.equal(guard.peek("a", first).screenshotId, first);
  // These 31 and the first fill the 32 places. The next one pushes the first out, although it has
  // just been peeked at: looking a picture up doesn't renew it.
  for (let i = 0; i < 31; i++) guard.registerScreenshot("b", shot);
  assert.equal(guard.peek("a", first).screenshotId, first);
  const { screenshotId: last } = guard.registerScreenshot("b", shot);
  assert.throws(() => guard.peek("a", first), /SCREENSHOT_EXPIRED/);
  // The last picture was taken at 300000, so it is now 300001 ms old, one too many.
  now = 600_001;
  assert.throws(() => guard.peek("b", last), /SCREENSHOT_EXPIRED/);
});
