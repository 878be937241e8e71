/*
 * Reads the sources under src and ui as text and fails when an import breaks the order of the
 * parts: one that goes upward, features that import each other in a circle, or a page that gets at
 * Node.js or zod. importsOf finds the imports, and faultsIn puts them through the three checks and
 * gives one sentence for each fault. The same faultsIn then runs on small made-up sources, which
 * proves that it does find faults.
 */
import assert from "node:assert/strict";
import { glob, readFile } from "node:fs/promises";
import { dirname, join, posix } from "node:path";
import test from "node:test";

const ROOT = dirname(import.meta.dirname);
const PAGE_FOLDERS = ["src/bridge/", "src/platform/page-side/", "src/render/page-side/", "ui/"];

/** Source texts by their path from the root of the repository. */
type Sources = Map<string, string>;

/** A lower part never knows of a higher one. */
function heightOf(path: string): number {
  if (path.startsWith("src/platform/")) return 0;
  if (path.startsWith("src/core/")) return 1;
  if (path.startsWith("src/start/")) return 3;
  // A file directly in src, such as src/main.ts, has no feature and gets 4: it may import
  // everything, and nothing lower may import it.
  return featureOf(path) ? 2 : 4;
}

function featureOf(path: string): string | undefined {
  const folder = /^src\/([^/]+)\//.exec(path)?.[1];
  return folder && !["platform", "core", "start"].includes(folder) ? folder : undefined;
}

/** What a file imports: a path from the root, or a package or module of Node.js as it is named. */
function importsOf(path: string, sources: Sources) {
  // The middle may run over several lines but stops at `=`, quotes and round brackets, so an
  // export with a value isn't taken for an import. Only a statement that begins with `import type`
  // or `export type` counts as one of types; `import { type A }` counts as loading. An
  // `import("…")` is found anywhere in a line.
  const statements =
    /^(?:import|export)\b(?<type> type\b)?(?:[^"'`;=()]*\bfrom)?\s*"(?<from>[^"]+)"|\bimport\("(?<later>[^"]+)"\)/gm;
  return Array.from(sources.get(path)?.matchAll(statements) ?? [], ({ groups = {} }) => {
    const from = groups.from ?? groups.later ?? "";
    return {
      target: from.startsWith(".") ? posix.join(posix.dirname(path), from) : from,
      isType: groups.type !== undefined,
    };
  });
}

function faultsIn(sources: Sources): string[] {
  const paths = [...sources.keys()];
  const within = paths
    .filter((path) => path.startsWith("src/"))
    .flatMap((path) => importsOf(path, sources).map(({ target }) => ({ path, target })))
    .filter(({ target }) => target.startsWith("src/"));

  // Imports of types count here, too. Equal heights pass, so features among one another are left
  // to circlesAmong.
  const upward = within.filter(({ path, target }) => heightOf(target) > heightOf(path));
  return [
    ...upward.map(({ path, target }) => `${path} imports ${target}, which stands above it`),
    ...circlesAmong(within),
    ...paths.filter(isForPages).flatMap((path) => unfitFor(path, sources)),
  ];
}

function circlesAmong(imports: { path: string; target: string }[]): string[] {
  let left = imports
    .map((found) => ({ ...found, from: featureOf(found.path), to: featureOf(found.target) }))
    .filter(({ from, to }) => from && to && from !== to);
  // Drops imports that can't lie on a circle until a round drops none: first those into a feature
  // that imports no other, then those out of a feature that no other imports. With render and
  // storage importing each other and shell importing render, shell's import goes, as nobody
  // imports shell, and two are left. The list ends empty exactly when there is no circle.
  for (let before = -1; before !== left.length; ) {
    before = left.length;
    left = left.filter((one) => left.some(({ from }) => from === one.to));
    left = left.filter((one) => left.some(({ to }) => to === one.from));
  }
  return left.map(({ path, target }) => `${path} imports ${target}, which closes a circle`);
}

const isForPages = (path: string) => PAGE_FOLDERS.some((folder) => path.startsWith(folder));

/** A page has no Node.js, and zod would be most of what it loads. */
function unfitFor(page: string, sources: Sources): string[] {
  const faults: string[] = [];
  const reached = new Set([page]);
  // A Set being walked also gives what is added on the way, and each path once, so this follows
  // imports to any depth and ends even in a circle. Types are skipped, as they are gone when the
  // page runs.
  for (const path of reached) {
    for (const { target, isType } of importsOf(path, sources)) {
      if (isType) continue;
      if (sources.has(target)) reached.add(target);
      else if (/^(node:|zod\b)/.test(target)) {
        faults.push(`${page} is for pages, but gets ${target} from ${path}`);
      }
    }
  }
  return faults;
}

test("imports point one way", async () => {
  const sources: Sources = new Map();
  for await (const path of glob("{src,ui}/**/*.ts", { cwd: ROOT })) {
    if (path.endsWith(".test.ts")) continue;
    sources.set(path.replaceAll("\\", "/"), await readFile(join(ROOT, path), "utf8"));
  }
  // Without any files found there would be no faults either, and the test would pass for nothing.
  assert.ok(sources.has("src/main.ts"));
  assert.deepEqual(faultsIn(sources), []);
});

/**
 * Faults are compared in order: upward imports, circles, pages. An imported file need not be among
 * the files, unless its own imports matter, as in the last case.
 */
const faulty: [what: string, files: Record<string, string>, faults: string[]][] = [
  [
    "the platform knows the core",
    { "src/platform/a.ts": 'import type {\n  B,\n} from "../core/b.ts";' },
    ["src/platform/a.ts imports src/core/b.ts, which stands above it"],
  ],
  [
    "a feature knows what starts it",
    {
      "src/render/a.ts": 'const { b } = await import("../main.ts");',
      "src/render/c.ts": 'import type { D } from "../start/d.ts";',
    },
    [
      "src/render/a.ts imports src/main.ts, which stands above it",
      "src/render/c.ts imports src/start/d.ts, which stands above it",
    ],
  ],
  [
    "two features stand on each other, and a third on one of them",
    {
      "src/render/a.ts": 'export { b } from "../storage/b.ts";',
      "src/storage/c.ts": 'import "../render/a.ts";',
      "src/shell/d.ts": 'import { a } from "../render/a.ts";',
    },
    [
      "src/render/a.ts imports src/storage/b.ts, which closes a circle",
      "src/storage/c.ts imports src/render/a.ts, which closes a circle",
    ],
  ],
  [
    "a page loads what it can't run, by way of another file",
    {
      "src/bridge/a.ts": 'import { b } from "../core/b.ts";\nimport type { Z } from "zod";',
      "src/core/b.ts": 'import { readFile } from "node:fs";',
    },
    ["src/bridge/a.ts is for pages, but gets node:fs from src/core/b.ts"],
  ],
];
for (const [what, files, faults] of faulty) {
  test(`found: ${what}`, () => assert.deepEqual(faultsIn(new Map(Object.entries(files))), faults));
}
