/*
 * Writes small text files in place of films, saves a project whose clips refer to them by
 * signature, and returns the means to save it again. The files lie beside the project folders, so
 * only the map of originals leads from a signature to its path.
 */
import { mkdir, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ProjectFolders } from "../src/storage/project-folders.ts";

/** A project whose editor lists many films that lie outside of it. */
export async function projectWith(assets: number, home: string) {
  const films = join(home, "films");
  await mkdir(films, { recursive: true });
  const originals = new Map<
    string,
    { path: string; size: number; mtimeMs: number; dev: number; ino: number }
  >();
  const localAssets = [];
  for (let i = 0; i < assets; i++) {
    const path = join(films, `take ${i}.mp4`);
    await writeFile(path, `film ${i}`);
    const { size, mtimeMs, dev, ino } = await stat(path);
    // The padded index keeps signatures apart where sizes are equal: "film 3" and "film 4" both
    // have 6 bytes.
    const contentSig = `tavren2:${String(i).padStart(32, "0")}:${size}`;
    originals.set(contentSig, { path, size, mtimeMs, dev, ino });
    localAssets.push({ assetId: `local_${i}`, contentSig, label: `take ${i}.mp4` });
  }
  const projects = new ProjectFolders({
    root: join(home, "Videos"),
    dataRoot: join(home, "projects"),
    // A signature that isn't in the map gives null.
    original: async (sig) => originals.get(sig) ?? null,
    trash: async () => {},
    log: console.warn,
  });
  const clips = localAssets.map(({ assetId, contentSig }) => ({
    assetId,
    locator: { localSig: contentSig },
  }));
  const timeline = JSON.stringify({ title: "Film", comp: { clips }, context: { localAssets } });
  // Each call writes the same text, as the timeline is turned into JSON once.
  const save = () => projects.write("film", "project", timeline);
  await save();
  return { projects, folder: String(await projects.folderOf("film")), save };
}
