/*
 * Checks that watchFolder still hears files deep in a folder after the folder was swapped, remade
 * or moved. Each script runs in a fresh temporary folder, and then a new file below "docs" must be
 * heard twice, when made and when changed.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { until } from "../../../tests/processes.ts";
import { watchFolder } from "./watch-folder.ts";

/**
 * In the last case the event for "new/deep/a" is handled when "new/deep" is already a file, so
 * looking at that path fails and must not end the watching.
 */
const replacements: [what: string, script: string][] = [
  ["replaced by another", "mv docs old; mv new docs"],
  ["deleted and made again", "rm -r docs; mkdir docs"],
  ["moved away and back", "mv docs old; mv old docs"],
  [
    "moved while another became a file",
    "touch new/deep/a; rm -r new/deep; touch new/deep; mv docs old; mv old docs",
  ],
];
for (const [what, script] of replacements) {
  test(`changes are heard in a folder that was ${what}`, async () => {
    await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-watch-"));
    for (const name of ["docs", "new"])
      await mkdir(join(temp.path, name, "deep"), { recursive: true });
    const heard = new Set<string | undefined>();
    const watcher = watchFolder(temp.path, (path) => heard.add(path));
    try {
      execFileSync("sh", ["-c", script], { cwd: temp.path }); // all of it before any event arrives
      await until(() => heard.has("docs"));
      await mkdir(join(temp.path, "docs", "deep", "est"), { recursive: true });
      await writeFile(join(temp.path, "docs", "deep", "est", "a.md"), "a");
      await until(() => heard.has("docs/deep/est/a.md"));
      // The first time, the file may have been heard merely because a new folder was listed. After
      // clearing, only a working watcher on "est" can tell of it.
      heard.clear();
      await writeFile(join(temp.path, "docs", "deep", "est", "a.md"), "b");
      await until(() => heard.has("docs/deep/est/a.md"));
    } finally {
      watcher.close();
    }
  });
}
