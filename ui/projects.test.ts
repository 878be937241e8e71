/*
 * Drives the studio through its page and checks what the page says against the folders on disk.
 * The three tests share one projects folder under the test home, so each makes projects under
 * names of its own. The first takes a project through creating, autosaving, renaming and trashing;
 * the second holds a save back behind a stalled tool; the third blocks file reads inside the
 * studio's process.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { hands, makeProject } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { until } from "../tests/processes.ts";
import { Studio } from "../tests/studio.ts";

const projects = join(home, "Videos", "Tavren");
/**
 * Gives source text, not an element: it is pasted into scripts that run in the page. It matches on
 * how a section's text begins, so the heading has to come first there.
 */
const section = (title: string) =>
  `[...document.querySelectorAll("section")].find((one) => one.textContent.startsWith("${title}"))`;

test("a project is made once, saves itself, and goes only when that is meant", async () => {
  await using studio = new Studio(home);
  const { press, type, shows } = hands(studio, "section:has([name=notes])");
  await makeProject(studio, "Harbour");
  await studio.run(`${section("Projects")}.querySelector("button").click()`); // impatient
  await studio.until(`${section("Open project")}.checkVisibility()`);
  // The whole list is compared, so a second folder made by the extra click would fail here,
  // whatever its name.
  assert.deepEqual(readdirSync(projects), ["Harbour"]);

  await type("notes", "Gulls at dawn");
  await studio.until(`${section("Open project")}.textContent.includes("Saved.")`);
  // Reads the stored project, not the field, so typed but unsaved text doesn't count. It takes the
  // first one listed, which is certain only while Harbour is the sole project.
  const notes = `tavrenDesktop.projects.list()
    .then(([{ id }]) => tavrenDesktop.projects.read(id, "project"))
    .then((text) => JSON.parse(text).comp.notes)`;
  assert.equal(await studio.run(notes), "Gulls at dawn");

  // While the project is read again, as it is when an agent has changed it, the creator writes on.
  await studio.run(`(async () => {
    ${section("Projects")}.querySelector("li button").click();
    for (let i = 0; i < 10; i++) await null;
    const field = document.querySelector("[name=notes]");
    field.value += " and dusk";
    field.dispatchEvent(new Event("input", { bubbles: true }));
  })()`);
  // Both halves must survive. open() compares its count of edits before and after reading; an edit
  // in between sends it round again, to save first and only then fill the fields.
  await studio.until(`${notes}.then((text) => text === "Gulls at dawn and dusk")`);

  await makeProject(studio, "Quay");
  await type("title", "Harbour");
  await shows("[name=title]", "Harbour 2"); // the name is taken
  await type("title", "Pier");
  await press("Harbour"); // at once: the press itself ends the writing
  await shows("[name=notes]", "Gulls");
  // Twice the editor's save delay of 500 ms, so a late save or refresh of Pier would have shown
  // itself by now.
  await wait(1000); // nothing leads back to the renamed one
  assert.equal(
    await studio.run("document.querySelector('[name=notes]').value.slice(0, 5)"),
    "Gulls",
  );

  await press("Move to trash");
  await press("Cancel");
  // The old dialog has to be gone, or the query for its yes button further down could find the
  // wrong one.
  await studio.until(`!document.querySelector("dialog")`);
  assert.ok(existsSync(join(projects, "Harbour")));
  await studio.run(`${section("Open project")}.querySelector("[value=trash]").click()`);
  await studio.run(`document.querySelector("dialog [value=yes]").click()`);
  await until(() => !existsSync(join(projects, "Harbour")));
});

test("a creator who leaves while a save still waits is asked first", async () => {
  const programs = join(home, "programs");
  const isAsked = join(home, "asked");
  const goOn = join(home, "go-on");
  mkdirSync(programs);
  // The fake tool reports its start by creating one file and then waits for the other. It also
  // stops waiting when its own file vanishes, so removing the folder ends it too.
  const wait = `while [ -e "${isAsked}" ] && [ ! -e "${goOn}" ]; do sleep 0.1; done`;
  const slow = `#!/bin/sh\n>"${isAsked}"\n${wait}\necho {}`;
  writeFileSync(join(programs, "ffprobe"), slow, { mode: 0o755 });
  // With no tools of its own the studio takes those that it finds first.
  const env = { TAVREN_TOOLS: programs, PATH: `${programs}:${process.env.PATH}` };
  await using studio = new Studio(home, env);
  const { type, shows } = hands(studio, "section:has([name=notes])");
  await makeProject(studio, "Cliffs");
  const film = join(projects, "Cliffs", "media", "surf.wav");
  mkdirSync(join(film, ".."), { recursive: true });
  writeFileSync(film, "a recording");
  utimesSync(film, 1, 1);
  await until(() => existsSync(isAsked));

  await type("notes", "Foam");
  // Saves at once instead of after the delay. save() clears isEdited before it waits, so from here
  // only isStoring() can hold the page back.
  await studio.run(`${section("Open project")}.querySelector("form").requestSubmit()`);
  await studio.run("location.reload()");
  await until(() => studio.log.includes("nobody can answer: Work is still in progress"));
  writeFileSync(goOn, "");
  await shows("output", "Saved.");
});

test("reads that never end, as on a disk that doesn't answer, hold up nothing else", async () => {
  const pipe = join(home, "pipe");
  // Opening a named pipe for reading blocks until somebody opens it for writing, and nobody does
  // here.
  execFileSync("mkfifo", [pipe]);
  const stuck = `import { open } from "node:fs";
    process.on("SIGWINCH", () => { for (let i = 0; i < 5; i++) open(${JSON.stringify(pipe)}, () => {}); });`;
  // The script travels inside an option that is split at spaces; encoding it leaves none.
  const first = `--import=data:text/javascript,${encodeURIComponent(stuck)}`;
  await using studio = new Studio(home, { NODE_OPTIONS: first });
  await makeProject(studio, "Cove");
  // Five opens outnumber the four threads that Node gives file work by default, so the pool is
  // full before Bay is made.
  studio.process.kill("SIGWINCH");
  await makeProject(studio, "Bay");
  assert.ok(existsSync(join(projects, "Bay")));
});
