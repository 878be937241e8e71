import { GRID_H, GRID_W } from "../../../studio/safe-zone.ts";
import type { Picture } from "../../runtime/picture-size.ts";
import type { FaceAdapter } from "./face-adapter.ts";

/** How much of a person a cell's middle has to show. */
const SEGMENT_KEEP = 0.4;

/** Which cells of a frame a person covers; none where nobody can say. */
export async function occupancy(frame: Picture, adapter: FaceAdapter): Promise<Uint8Array> {
  const { width, height } = frame;
  const grid = new Uint8Array(GRID_W * GRID_H);
  const personAt = await adapter.segment(frame).catch(() => null);
  if (!personAt) return grid;
  const middle = (cell: number, cells: number, side: number) =>
    Math.min(side - 1, Math.floor(((cell + 0.5) / cells) * side));
  return grid.map((_, cell) => {
    const x = middle(cell % GRID_W, GRID_W, width);
    const y = middle(Math.floor(cell / GRID_W), GRID_H, height);
    return personAt(x, y) > SEGMENT_KEEP ? 1 : 0;
  });
}
