/*
 * Times the media panel of a project with 20,000 small files. The files are written first; then
 * the first panel is timed alone, because every file is new to it, and later ones are set against
 * `find` in turn.
 */
import { execFile } from "node:child_process";
import { hash } from "node:crypto";
import { mkdtempDisposable, stat, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { ProjectFolders } from "../src/storage/project-folders.ts";
import { createPanel } from "../src/storage/project-panel.ts";
import { mediansMs } from "../tests/medians.ts";

const FILES = 20_000;

/** The media panel of a project with as many files as it shows, against `find` over its folder. */
export default async function panelOfManyFiles(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const projects = new ProjectFolders({
    root: join(temp.path, "Videos"),
    dataRoot: join(temp.path, "projects"),
    // The signature comes from path and size, without reading the file, so the cost of registering
    // stays small.
    async register(path) {
      const { size } = await stat(path);
      return { contentSig: `tavren2:${hash("md5", path)}:${size}`, mime: "video/mp4", size };
    },
    trash: async () => {},
    log: console.warn,
  });
  // The project has to be written before its folder is asked for, and the loop below needs the
  // `media` folder in place, since `writeFile` makes none.
  await projects.write("film", "project", '{"title":"Film","comp":{}}');
  const folder = String(await projects.folderOf("film"));
  const longAgo = new Date(Date.now() - 60_000);
  for (let i = 0; i < FILES; i++) {
    const path = join(folder, "media", `take ${i}.mp4`);
    await writeFile(path, `film ${i}`);
    await utimes(path, longAgo, longAgo);
  }
  const panel = createPanel(projects);
  const startedAt = performance.now();
  await panel.panel("film");
  const firstMs = performance.now() - startedAt;
  // The buffer is raised because 20,000 lines can pass the 1 MiB that `execFile` allows by
  // default.
  const [panelMs = 0, findMs = 0] = await mediansMs(
    11,
    () => panel.panel("film"),
    () =>
      promisify(execFile)("find", [folder, "-printf", "%i %s %T@ %p\\n"], { maxBuffer: 2 ** 28 }),
  );
  const times = `${panelMs.toFixed(0)} ms against ${findMs.toFixed(0)} ms`;
  return [
    `the panel of ${FILES} files: ${(panelMs / findMs).toFixed(1)} times as long as find (${times})`,
    `the first time, when they all are new: ${firstMs.toFixed(0)} ms`,
  ];
}
