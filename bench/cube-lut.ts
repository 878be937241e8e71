/*
 * Writes a cube file of 65³ colours and times `parseCube` against splitting the same text and
 * calling `Number` on its words. Both sides read the file anew, so reading it weighs on both.
 */
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { parseCube } from "../src/studio/color/cube-lut.ts";
import { mediansMs } from "../tests/medians.ts";

const SIZE = 65;

/** Parsing the largest ".cube" file against turning its words into numbers. */
export default async function cubeLut(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const file = join(temp.path, "look.cube");
  // The first of the three values changes fastest. For `i` = 66 the indexes are 1, 1 and 0, which
  // gives `0.015625 0.015625 0.000000`, as 1 / 64 is 0.015625.
  const point = (i: number) => ((i % SIZE) / (SIZE - 1)).toFixed(6);
  const colors = Array.from({ length: SIZE ** 3 }, (_, i) =>
    [i, Math.floor(i / SIZE), Math.floor(i / SIZE ** 2)].map(point).join(" "),
  );
  await writeFile(file, `TITLE "Bench"\nLUT_3D_SIZE ${SIZE}\n${colors.join("\n")}\n`);

  const [parseMs = 0, plainMs = 0] = await mediansMs(
    15,
    async () => parseCube(await readFile(file, "utf8")),
    async () => {
      // The words of the header become NaN here, which doesn't matter, as the values are never
      // used.
      const values: number[] = [];
      for (const line of (await readFile(file, "utf8")).split("\n")) {
        for (const word of line.split(" ")) values.push(Number(word));
      }
    },
  );
  return [
    `parsing ${SIZE}³ colours: ${parseMs.toFixed(0)} ms`,
    `reading their numbers: ${plainMs.toFixed(0)} ms`,
    `ratio: ${(parseMs / plainMs).toFixed(2)}`,
  ];
}
