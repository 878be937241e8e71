/*
 * Times the unchanged save of two projects that differ in their number of assets.
 */
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { mediansMs } from "../tests/medians.ts";
import { projectWith } from "../tests/project-with.ts";

const FEW = 200;
const MANY = 2000;

/** Saving a project again when nothing changed: how its assets count. */
export default async function saveAssets(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const few = await projectWith(FEW, join(temp.path, "few"));
  const many = await projectWith(MANY, join(temp.path, "many"));
  // There are ten times as many assets in the second project: a ratio near 10 means the cost grows
  // with them, near 1 that they hardly count.
  const [fewMs = 0, manyMs = 0] = await mediansMs(21, few.save, many.save);
  return [
    `an unchanged save: ${fewMs.toFixed(1)} ms with ${FEW} assets, ${manyMs.toFixed(1)} ms with ${MANY}`,
    `ratio: ${(manyMs / fewMs).toFixed(1)}`,
  ];
}
