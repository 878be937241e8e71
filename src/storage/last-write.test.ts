/*
 * Runs the studio as a process of its own and ends it while a timeline write is held up behind a
 * slow look at a media file. The test puts its own ffprobe first on the path, waits until that has
 * been called, sends the write and then the signal to quit. What counts is the file on disk after
 * the process has ended.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { makeProject } from "../../tests/hands.ts";
import { home } from "../../tests/own-home.ts";
import { until } from "../../tests/processes.ts";
import { Studio } from "../../tests/studio.ts";

test("what an editor saved is on disk after a quit, though a new film was still being looked at", async () => {
  const programs = join(home, "programs");
  const isAsked = join(home, "asked");
  mkdirSync(programs);
  // The empty file is made before the sleep, so its presence means that the probe has begun and
  // has about a second to go.
  const slow = `#!/bin/sh\n>"${isAsked}"\nsleep 1\necho {}`;
  writeFileSync(join(programs, "ffprobe"), slow, { mode: 0o755 });
  // With no tools of its own the studio takes those that it finds first.
  const env = { TAVREN_TOOLS: programs, PATH: `${programs}:${process.env.PATH}` };
  await using studio = new Studio(home, env);
  await makeProject(studio, "Cliffs");
  const id = await studio.run("tavrenDesktop.projects.list().then(([{ id }]) => id)");
  const film = join(home, "Videos", "Tavren", "Cliffs", "media", "surf.wav");
  mkdirSync(dirname(film), { recursive: true });
  writeFileSync(film, "a recording");
  // Sets the file's times to one second after the epoch, so it doesn't look newly written.
  utimesSync(film, 1, 1);
  await until(() => existsSync(isAsked));

  // Turned into JSON twice: here into the text of the document, below into a string literal within
  // the expression that the studio runs.
  const timeline = JSON.stringify({ title: "Cliffs", comp: { notes: "Foam" } });
  const write = `tavrenDesktop.projects.write("${id}", "project", ${JSON.stringify(timeline)})`;
  // Its answer waits for the film. That to the next call tells that it has come.
  await studio.run(`${write}; tavrenDesktop.cache.keys().then(() => 1)`);
  studio.process.kill("SIGTERM");
  // Reading before the process has ended could miss a write that is still being finished.
  await studio.ended;
  const stored = join(home, "Tavren", "projects", String(id), "timeline.json");
  assert.match(readFileSync(stored, "utf8"), /Foam/);
});
