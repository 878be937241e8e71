/*
 * Builds one made package for each name in SESSION_PACKAGES, lets a store sync them from an
 * in-memory shelf, then times three ways to fill a new folder. The first untimed placing gives
 * `cp` its source, so both sides handle the same tree. The jobs differ in the store they use: one
 * shared and already used, one opened anew in each round, and none at all for `cp`.
 */
import { mkdtempDisposable, readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { SESSION_PACKAGES, skillSurface } from "../src/core/skill-names.ts";
import { run } from "../src/platform/run.ts";
import { SkillStore } from "../src/skills/skill-store.ts";
import { WorkspaceSkills } from "../src/skills/workspace-skills.ts";
import { mediansMs } from "../tests/medians.ts";
import { SkillShelf, skillPackage } from "../tests/site/skills.ts";

const PAGES = 30;
const PAGE_BYTES = 8000;
const ROUNDS = 15;

/** Placing all packages in a new workspace, against `cp -r` of the same folders. */
export default async function placeSkills(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const text = await readFile(new URL("../package-lock.json", import.meta.url), "utf8");
  const shelf = new SkillShelf();
  for (const name of SESSION_PACKAGES) {
    // Page n starts n * 100 characters into the lockfile, so page 29 starts at 2900 and no two
    // pages begin at the same place.
    const pages = Array.from({ length: PAGES }, (_, n): [string, string] => [
      `references/${n}.md`,
      text.slice(n * 100).slice(0, PAGE_BYTES),
    ]);
    shelf.packages.push(
      await skillPackage(name, {
        "SKILL.md": text.slice(0, PAGE_BYTES),
        ...Object.fromEntries(pages),
      }),
    );
  }
  // Each call gives a new store object over the same folder: what lies on disk is shared, what a
  // store holds in memory is not.
  const open = () =>
    new SkillStore({
      dir: join(temp.path, "store"),
      get: async (path) => shelf.answer(path),
      tools: new Set(),
      log: { info() {}, warn: console.warn },
    });
  const store = open();
  await store.sync();
  const place = async (from: SkillStore, workspace: string) => {
    const skills = new WorkspaceSkills({
      tavren: {
        ensure: async () => {},
        names: async () => (await from.packages()).map(({ name }) => name),
        writeTo: (target, names) => from.writeTo(target, names),
      },
      bringTerminal: () => false,
      log: console,
    });
    await skills.forSession(workspace, "claude", "p1");
  };
  const { dir } = skillSurface("claude");
  const source = join(temp.path, "source");
  await place(store, source);

  let made = 0;
  // A path that does not exist yet, for every run. `cp -r` into an existing folder would put the
  // copy inside it instead of making it that folder.
  const anew = () => join(temp.path, String(++made));
  const [placedMs = 0, firstMs = 0, copiedMs = 0] = await mediansMs(
    ROUNDS,
    () => place(store, anew()),
    () => place(open(), anew()),
    () => run("cp", ["-r", join(source, dir), anew()], AbortSignal.timeout(60_000)),
  );
  // Thirty pages and one SKILL.md make 31 files a package.
  const files = SESSION_PACKAGES.length * (PAGES + 1);
  const ratio = (ms: number) => `${ms.toFixed(0)} ms, ${(ms / copiedMs).toFixed(2)} times as long`;
  return [
    `cp -r of ${files} files: ${copiedMs.toFixed(0)} ms`,
    `placing them as skills: ${ratio(placedMs)}`,
    `the first time after a start, when they are unpacked: ${ratio(firstMs)}`,
  ];
}
