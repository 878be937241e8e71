/*
 * Compares listing copied system fonts without a cache file to listing them with one, and returns
 * the medians and their ratio.
 */
import { cp, mkdtempDisposable, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ComputerFontList } from "../src/shell/fonts/computer-fonts.ts";
import { mediansMs } from "../tests/medians.ts";

const COPIES = 5;

/** A second look at fonts that have not changed against the first. */
export default async function computerFonts(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const dirs = Array.from({ length: COPIES }, (_, copy) => join(temp.path, `fonts-${copy}`));
  for (const dir of dirs) await cp("/usr/share/fonts/truetype", dir, { recursive: true });
  const cache = join(temp.path, "computer.json");
  // A new list object is made for each look, so the second look can gain from the cache file but
  // not from the object's memory.
  const look = () => new ComputerFontList(dirs, cache).list();

  const [firstMs = 0, secondMs = 0] = await mediansMs(
    9,
    async () => {
      // `force` covers the first round, when there is no cache file yet.
      await rm(cache, { force: true });
      await look();
    },
    look,
  );
  return [
    `first look: ${firstMs.toFixed(1)} ms`,
    `second look: ${secondMs.toFixed(1)} ms`,
    `ratio: ${(secondMs / firstMs).toFixed(2)}`,
  ];
}
