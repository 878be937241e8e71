/*
 * Lays out a project and a workspace in a temporary folder, then resolves one spelling of a path
 * after another and compares the whole result: a document, a file to reveal, or nothing found.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, realpath, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { pathToFileURL } from "node:url";
import { resolveAgentFile } from "./agent-file.ts";

test("a file is found however an agent writes of it", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-agent-file-"));
  // Results are real paths. Where the temporary folder is itself reached through a link, paths
  // built from the unresolved name would not equal them.
  const root = await realpath(temp.path);
  const [project, workspace] = [join(root, "My trip"), join(root, "workspace")];
  for (const path of ["My trip/docs/a", "My trip/media", "workspace/edit"]) {
    await mkdir(join(root, path), { recursive: true });
  }
  const plan = join(project, "docs", "a", "Plan 1.md");
  const cut = join(workspace, "edit", "cut 100%.html");
  const picture = join(project, "docs", "map.png");
  // The name is stored decomposed, which is a different string from its composed spelling though
  // both look alike.
  const fromMac = join(workspace, "가을 café.mp4".normalize("NFD"));
  for (const file of [plan, cut, picture, fromMac]) await writeFile(file, "");

  const document = { kind: "document", path: "docs/a/Plan 1.md" };
  // " docs/a/Plan%201.md:12:3 " is trimmed, decoded to "docs/a/Plan 1.md:12:3", and found once
  // ":12:3" is cut off. The bare percent sign in "cut 100%.html" must survive that decoding.
  const written: [text: string, found: object][] = [
    ["docs/a/Plan 1.md", document],
    [" docs/a/Plan%201.md:12:3 ", document],
    [`${plan}#L3-L9`, document],
    [pathToFileURL(plan).href, document],
    [pathToFileURL(plan).href.replace("file://", "FILE://localhost"), document],
    ["edit/cut 100%.html", { kind: "reveal", full: cut }],
    ["~/workspace/edit/cut 100%.html", { kind: "reveal", full: cut }],
    ["docs/map.png", { kind: "reveal", full: picture }],
    ["docs/a", { kind: "reveal", full: join(project, "docs", "a") }],
    ["가을 café.mp4", { kind: "reveal", full: fromMac }],
    ["docs/none.md", { kind: "missing" }],
    ["docs/\0.md", { kind: "missing" }],
  ];
  // The null stands for a place that is not there and is skipped. With the root as home,
  // "~/workspace" leads to the workspace.
  const places = { bases: [null, project, workspace], documents: project, home: root };
  for (const [text, found] of written) {
    assert.deepEqual(await resolveAgentFile(text, places), found, text);
  }
});
