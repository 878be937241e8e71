/*
 * Times contentSigForFile on a 4 GiB file beside one plain read of 320 KiB, both opening the file
 * anew.
 */
import { mkdtempDisposable, open, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { contentSigForFile } from "../src/storage/media/content-signature.ts";
import { mediansMs } from "../tests/medians.ts";

const FILM_BYTES = 4 * 1024 ** 3;
const READ_BYTES = 320 * 1024;

/** Signing a film of 4 GiB against reading as many bytes as its signature takes. */
export default async function sign(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const film = join(temp.path, "film.mp4");
  await writeFile(film, "");
  // Only the length is set: the film reads as zeros and takes next to no room on disk.
  await truncate(film, FILM_BYTES);

  const [signMs = 0, readMs = 0] = await mediansMs(
    501,
    () => contentSigForFile(film),
    async () => {
      await using file = await open(film);
      // One read from the very start of the file; it does not follow where the signature reads.
      await file.read(Buffer.allocUnsafe(READ_BYTES), 0, READ_BYTES, 0);
    },
  );
  return [
    `signing 4 GiB: ${signMs.toFixed(2)} ms`,
    `reading 320 KiB: ${readMs.toFixed(2)} ms`,
    `ratio: ${(signMs / readMs).toFixed(2)}`,
  ];
}
