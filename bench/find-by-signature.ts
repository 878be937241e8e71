/*
 * Compares lookups by signature in a registry loaded with 50 rows and in one loaded with 50,000,
 * for signatures that are known and for ones that are not. It writes both registry files,
 * registers the same 50 real films in each and collects their signatures, then times resolveBySig
 * and returns the medians with their ratios.
 */
import { hash } from "node:crypto";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { LocalMediaRegistry } from "../src/storage/media/media-registry.ts";
import { mediansMs } from "../tests/medians.ts";

const FEW = 50;
const MANY = 50_000;

/** Finding a file by its signature among many known files against finding it among few. */
export default async function findBySignature(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));

  async function registryOf(size: number) {
    const file = join(temp.path, `${size}.json`);
    const entries = Object.fromEntries(Array.from({ length: size }, (_, i) => [idOf(i), rowOf(i)]));
    await writeFile(file, JSON.stringify({ version: 1, entries }));
    return new LocalMediaRegistry(file);
  }
  const idOf = (i: number) => hash("sha256", String(i)).slice(0, 32);
  // These rows only fill the registry: their paths lead into a films folder that is not made here.
  const rowOf = (i: number) => ({
    contentSig: `tavren2:${idOf(i)}:${i}`,
    path: join(temp.path, "films", `film ${i}.mp4`),
    name: `film ${i}.mp4`,
    size: i,
    mtimeMs: 0,
    mime: "video/mp4",
    addedAt: i,
    lastAccessAt: i,
  });

  const films = await Promise.all(
    Array.from({ length: FEW }, async (_, i) => {
      const path = join(temp.path, `found ${i}.mp4`);
      await writeFile(path, `film ${i}`);
      return path;
    }),
  );
  const registries = [await registryOf(FEW), await registryOf(MANY)];
  const sigs: string[] = [];
  for (const registry of registries) {
    for (const film of films) sigs.push((await registry.register(film)).contentSig ?? "");
  }

  const finding = (sig: (round: number) => string) =>
    registries.map((registry) => {
      // Each registry counts its own rounds, so both are asked for signatures in the same order.
      let round = 0;
      return () => registry.resolveBySig(sig(round++));
    });
  const lines: string[] = [];
  // 50 films in two registries give 100 signatures, so round 100 starts again with the first. The
  // unknown ones hash -1, -2 and so on, while the rows hash numbers from 0 up, and each round asks
  // for a new one.
  const cases: [name: string, sig: (round: number) => string][] = [
    ["a file that is there", (round) => sigs[round % sigs.length] ?? ""],
    ["a file that is nowhere", (round) => `tavren2:${idOf(-1 - round)}:7`],
  ];
  for (const [name, sig] of cases) {
    const [fewMs = 0, manyMs = 0] = await mediansMs(2001, ...finding(sig));
    lines.push(
      `${name}: ${fewMs.toFixed(3)} ms among ${FEW}, ${manyMs.toFixed(3)} ms among ${MANY}`,
      `ratio: ${(manyMs / fewMs).toFixed(2)}`,
    );
  }
  // The registry files lie in the temporary folder, so flushing comes before that folder is
  // removed on return.
  for (const registry of registries) await registry.flush();
  return lines;
}
