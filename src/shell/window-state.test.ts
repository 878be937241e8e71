/*
 * Checks how a saved window place is fitted to the screens, and how it passes from one run to the
 * next. The table calls placeWindow directly with two made-up screens, so its results are plain
 * arithmetic. The last test starts the application on a prepared file, moves and resizes the
 * window, ends the process and reads the same file back.
 */
import assert from "node:assert/strict";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { home } from "../../tests/own-home.ts";
import { Studio } from "../../tests/studio.ts";
import { placeWindow } from "./window-state.ts";

const left = { x: 0, y: 25, width: 1440, height: 875 };
const right = { x: 1440, y: 0, width: 1920, height: 1040 };

/**
 * In the third case the window spans y 900 to 1700: it shares no height with left, which ends at
 * 900, but 1060 by 140 with right, so y is pulled up to 1040 - 800 = 240. In the last case both
 * screens share 100 by 100; the earlier one wins a tie, so x becomes 1440 - 200 = 1240.
 */
const cases: [what: string, bounds: Parameters<typeof placeWindow>[0]["bounds"], place: object][] =
  [
    ["nothing is known", undefined, { width: 1440, height: 900 }],
    [
      "its screen is gone",
      { x: 5000, y: 0, width: 1200.4, height: 800 },
      { width: 1200, height: 800 },
    ],
    [
      "most of it is on the right screen, and some on none",
      { x: 1300, y: 900, width: 1200, height: 800 },
      { width: 1200, height: 800, position: { x: 1440, y: 240 } },
    ],
    [
      "it is larger than its screen",
      { x: -50, y: -50, width: 1460, height: 2000 },
      { width: 1440, height: 875, position: { x: 0, y: 25 } },
    ],
    [
      "two screens have as much of it",
      { x: 1340, y: 100, width: 200, height: 100 },
      { width: 200, height: 100, position: { x: 1240, y: 100 } },
    ],
  ];
for (const [what, bounds, place] of cases) {
  test(`the window's place when ${what}`, () => {
    const saved = { maximized: true, ...(bounds && { bounds }) };
    assert.deepEqual(placeWindow(saved, [left, right]), { ...place, isMaximized: true });
  });
}

test("the window opens where it was, and notes where it is when it closes", async () => {
  const folder = join(home, "Tavren");
  const file = join(folder, "window-state.json");
  const bounds = { x: 300, y: 100, width: 1100, height: 700 };
  await mkdir(folder);
  // The file has to be there before the application starts, since the place is read from it.
  await writeFile(file, JSON.stringify({ maximized: false, bounds }));
  await using studio = new Studio(home);
  await studio.until("[screenX, screenY, outerWidth, outerHeight].join() === '300,100,1100,700'");

  await studio.run("resizeTo(800, 500); moveTo(200, 150)");
  // The window ends up at 1024 by 640 although 800 by 500 was asked for, and that real size is
  // what the file must hold.
  await studio.until("outerWidth === 1024 && outerHeight === 640 && screenX === 200");
  studio.process.kill("SIGINT");
  await studio.ended;
  assert.deepEqual(JSON.parse(await readFile(file, "utf8")), {
    maximized: false,
    bounds: { x: 200, y: 150, width: 1024, height: 640 },
  });
});
