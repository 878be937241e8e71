import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { type Box, workAreas } from "../platform/browser/screens.ts";
import type { Place, Window } from "../platform/browser/windows.ts";
import { writeAtomic } from "../platform/files/write-file.ts";
import { folder } from "../platform/identity.ts";

const DEFAULT_WINDOW_SIZE = { width: 1440, height: 900 };
const WRITE_DELAY_MS = 400;
const FILE = join(folder("userData"), "window-state.json");

const Rect = z.object({
  x: z.number(),
  y: z.number(),
  width: z.number().positive(),
  height: z.number().positive(),
});
const WindowState = z.object({
  maximized: z.boolean().catch(false),
  /** Where the window stands when it is not maximised. */
  bounds: Rect.optional().catch(undefined),
});
type WindowState = z.infer<typeof WindowState>;

/** Where the main window was last, as far as today's screens allow it. */
export async function restoreWindowState(): Promise<Place> {
  // A browser that can't say how large the screens are leaves the place to the system.
  const areas = workAreas().catch(() => []);
  return placeWindow(await readState(), await areas);
}

async function readState(): Promise<WindowState> {
  try {
    return WindowState.parse(JSON.parse(await readFile(FILE, "utf8")));
  } catch {
    return { maximized: false };
  }
}

/** Fits a window into the screen that holds most of it; without one the system places it. */
export function placeWindow(
  { maximized: isMaximized, bounds }: WindowState,
  areas: Box[],
  fallback = DEFAULT_WINDOW_SIZE,
): Place {
  if (!bounds) return { ...fallback, isMaximized };
  let home: Box | undefined;
  let most = 0;
  for (const area of areas) {
    const shared = overlap(bounds, area);
    if (shared <= most) continue;
    home = area;
    most = shared;
  }
  const width = wholeLength(Math.min(bounds.width, home?.width ?? Infinity));
  const height = wholeLength(Math.min(bounds.height, home?.height ?? Infinity));
  if (!home) return { width, height, isMaximized };
  const x = within(bounds.x, home.x, home.x + home.width - width);
  const y = within(bounds.y, home.y, home.y + home.height - height);
  return { width, height, position: { x, y }, isMaximized };
}

function overlap(a: Box, b: Box): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(width, 0) * Math.max(height, 0);
}

function wholeLength(length: number): number {
  return Math.max(Math.round(length), 1);
}

function within(at: number, least: number, most: number): number {
  return Math.round(Math.min(Math.max(at, least), most));
}

/** Notes where the window stands whenever that changes. Gives what notes it at once. */
export function keepWindowState(window: Window): () => Promise<void> {
  let timer: NodeJS.Timeout | undefined;

  async function save() {
    clearTimeout(timer);
    if (window.isDestroyed) return;
    try {
      const { width, height, position, isMaximized } = await window.place();
      const state = { maximized: isMaximized, bounds: { ...position, width, height } };
      await writeAtomic(FILE, JSON.stringify(state), { sync: false });
    } catch {
      // the next start finds the place before this one
    }
  }

  const saveSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(save, WRITE_DELAY_MS).unref();
  };
  window.on("resize", saveSoon);
  window.on("move", saveSoon);
  return save;
}
