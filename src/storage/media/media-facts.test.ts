/*
 * Puts a shell script in the place of ffprobe that adds a line to a file at each run, so that the
 * runs can be counted.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { probeWith } from "./media-facts.ts";

test("a film is read once for all who ask about it, and again when it has changed or couldn't be", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-facts-"));
  const [film, program, runs] = ["film.mp4", "ffprobe", "runs"].map((name) =>
    join(temp.path, name),
  );
  // It fails only when all have asked.
  await writeFile(
    String(program),
    `#!/bin/sh\necho run >>'${runs}'\ngrep -q broken '${film}' && sleep 0.2 && exit 1\necho '{"format":{"format_name":"mov"}}'`,
    { mode: 0o755 },
  );
  const probe = probeWith(() => String(program));
  const contents = ["broken", "broken", "whole film", "whole film", "another film"];
  for (const [at, content] of contents.entries()) {
    // Written only when the content differs, since a write alone changes the file's time and would
    // make the probe ask again.
    if (content !== contents[at - 1]) await writeFile(String(film), content);
    for (const facts of await Promise.all([probe(String(film)), probe(String(film))])) {
      assert.equal(facts?.container, content === "broken" ? null : "mov");
    }
  }
  // Ten questions make four runs: two for "broken", whose failure isn't remembered, one for both
  // rounds of "whole film" and one for "another film".
  assert.equal((await readFile(String(runs), "utf8")).trim().split("\n").length, 4);
});
