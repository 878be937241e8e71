import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { shownIn } from "../../models/runtime/films/frames.ts";
import { JPEG_COLOURS, pageColours } from "../../models/runtime/films/page-colours.ts";
import { ON_GREY, pictureSource } from "../../models/runtime/films/still-picture.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { run } from "../../storage/media/run-program.ts";
import { alphaDecoder } from "./alpha-decoder.ts";

/** A sheet can only be put together of pictures that are stored alike. */
const STORED = "format=yuvj420p";
/** Camcorders and DVDs have films whose points are wider than high. */
const SQUARE_POINTS = "scale=iw*sar:ih,setsar=1";
const AT_ONCE = 4;
const SHEET_WIDTH_PX = 1500;
const LEAST_CELL_PX = 64;
const USUAL_ASPECT = 16 / 9;

/** What a film shows at a moment in seconds; a photo has none. */
export type Shot = { path: string; at?: number };

type Tools = { ffmpeg(): string; ffprobe(): string };

/** How many pictures stand beside and below each other, so that the sheet is close to a square. */
export function sheetGrid(count: number, width: number, height: number, widest = SHEET_WIDTH_PX) {
  const aspect = width > 0 && height > 0 ? width / height : USUAL_ASPECT;
  const cols = Math.max(2, Math.min(count, Math.round(Math.sqrt(count / aspect))));
  const cellWidth = Math.max(LEAST_CELL_PX, Math.floor(widest / cols / 2) * 2);
  return { cols, rows: Math.ceil(count / cols), cellWidth };
}

/** The middle of each of as many equal parts of a stretch. */
export function sheetTimes(from: number, to: number, count: number): number[] {
  const part = (to - from) / count;
  return Array.from(
    { length: count },
    (_, at) => Math.round((from + part * (at + 0.5)) * 100) / 100,
  );
}

/** Fits pictures into the cells of a sheet. Calls and screens are recorded in sizes that change. */
export function cellFilter(width: number, height: number): string {
  const size = `${width}:${height}`;
  const fitted = `scale=${size}:force_original_aspect_ratio=decrease:${JPEG_COLOURS}`;
  return `${fitted},pad=${size}:(ow-iw)/2:(oh-ih)/2:color=black:eval=frame`;
}

/**
 * Draws a JPEG of each shot into a folder, and gives their names. Past its end a film shows its last
 * picture. `filter` makes a picture's size.
 */
export async function drawShots(
  { ffmpeg, ffprobe }: Tools,
  shots: Shot[],
  { folder, filter, signal }: { folder: string; filter: string; signal?: AbortSignal },
): Promise<string[]> {
  const films = new Map<string, ReturnType<typeof open>>();
  const open = async (path: string) => {
    const colours = await pageColours(ffprobe(), path, signal);
    const decoder = await alphaDecoder(ffprobe(), path, signal);
    const shown = await shownIn(ffmpeg(), path, { signal, staysAtEnd: true, colours });
    return async (at: number) => {
      const { input, filter: found } = await shown(at);
      const filters = [found, SQUARE_POINTS, filter, ...(decoder.length > 0 ? [ON_GREY] : [])];
      return { input: [...decoder, ...input], bytes: undefined, filter: filters.join() };
    };
  };
  const sourceOf = async ({ path, at }: Shot) => {
    if (at === undefined) {
      const [name, bytes] = await pictureSource(path);
      return { input: ["-i", name], bytes, filter: `${filter},${ON_GREY}` };
    }
    const film = films.get(path) ?? open(path);
    films.set(path, film);
    return (await film)(at);
  };
  return sideBySide(shots.entries(), AT_ONCE, async ([index, shot]) => {
    const name = `cell_${String(index).padStart(3, "0")}.jpg`;
    const source = await sourceOf(shot);
    const drawn = ["-vf", `${source.filter},${STORED}`, "-frames:v", "1", "-q:v", "4", name];
    const args = ["-hide_banner", "-loglevel", "error", "-y", ...source.input, ...drawn];
    await run(ffmpeg(), args, { cwd: folder, input: source.bytes, signal });
    return name;
  });
}

/** Draws shots side by side on one sheet, a JPEG. */
export async function drawSheet(
  tools: Tools,
  shots: Shot[],
  { columns, ...drawn }: { columns: number; folder: string; filter: string; signal?: AbortSignal },
): Promise<Buffer> {
  const { folder, signal } = drawn;
  await drawShots(tools, shots, drawn);
  const tile = `tile=${columns}x${Math.ceil(shots.length / columns)}:padding=4:color=black`;
  const cells = ["-framerate", "1", "-i", "cell_%03d.jpg"];
  const sheet = ["-vf", tile, "-frames:v", "1", "-q:v", "4", "sheet.jpg"];
  const args = ["-hide_banner", "-loglevel", "error", "-y", ...cells, ...sheet];
  await run(tools.ffmpeg(), args, { cwd: folder, signal });
  return readFile(join(folder, "sheet.jpg"));
}
