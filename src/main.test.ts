/*
 * Runs copies of the application one after another on a single home folder and drives their pages
 * with scripts. Each step builds on what the last one left on disk, so the order matters: a copy
 * is killed, the next must find its language and storage, and two more are ended politely.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { makeProject } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { programsFor, until } from "../tests/processes.ts";
import { Studio } from "../tests/studio.ts";

/** The browser writes page storage a moment later. Some of its files are there only for a moment. */
function isKept() {
  const folder = join(home, "Tavren", "browser", "Default", "Local Storage", "leveldb");
  try {
    return readdirSync(folder).some((name) => readFileSync(join(folder, name)).includes("kept"));
  } catch {
    // A folder that isn't there yet, or a file that went between listing and reading, counts as
    // not kept, and the caller asks again.
    return false;
  }
}

/** A letter that looks otherwise in Japan than in China. */
const DRAWN = `((lang) => {
  const canvas = document.body.appendChild(document.createElement("canvas"));
  canvas.lang = lang;
  const pen = canvas.getContext("2d");
  pen.font = "80px sans-serif";
  pen.fillText("直", 0, 90);
  canvas.remove();
  return canvas.toDataURL();
})`;

const ready = "document.querySelectorAll('section').length > 0";

test("a studio keeps its language and its page's storage, and leaves nothing running", async () => {
  await using studio = new Studio(home);
  await studio.until(ready);
  assert.match(studio.output, /no display here: using a virtual one/);

  await using second = new Studio(home);
  assert.deepEqual(await second.ended, [0, null]);
  assert.match(second.output, /Tavren is already open, so this copy is closing\./);
  // The reload waits for a timer so that this script can answer first. A page without `mark` is
  // then a new one.
  await studio.run("mark = 1; setTimeout(() => location.reload()); 1");
  await studio.until(`typeof mark === "undefined" && ${ready}`);
  await studio.run("localStorage.kept = 'yes'; tavrenDesktop.setLanguage('ja')");

  // SIGKILL leaves no time for writing, so the word has to be on disk before it.
  await until(isKept);
  studio.process.kill("SIGKILL");
  await studio.ended;
  // The system's language is Chinese here, so Japanese can only come from what was stored.
  await using again = new Studio(home, { LANG: "zh_CN.UTF-8" });
  await again.until(ready);
  assert.equal(await again.run("location.pathname + localStorage.kept"), "/ja/studioyes");
  assert.equal(await again.run("document.querySelector('[name=language]').value"), "ja");
  assert.equal(await again.run("navigator.language"), "ja-JP"); // as sites are asked
  assert.equal(await again.run(`${DRAWN}("") === ${DRAWN}("ja")`), true);
  assert.equal(await again.run(`${DRAWN}("") === ${DRAWN}("zh")`), false);
  await makeProject(again, "京都");
  const date = "document.querySelector('main ul li').lastChild.textContent";
  assert.match(String(await again.run(date)), /^\d{4}\/\d\d\/\d\d$/);

  again.process.kill("SIGINT");
  // Unlike the second copy above, this one has to come up, though the one before it hasn't ended
  // yet.
  await using last = new Studio(home); // while that one is ending
  assert.deepEqual(await again.ended, [0, null]);
  await last.until(ready);
  last.process.kill("SIGINT");
  assert.deepEqual(await last.ended, [0, null]);
  await until(() => programsFor(home).length === 0);
  assert.deepEqual(
    readdirSync(join(home, "Tavren")).filter((name) => name.endsWith(".sock")),
    [],
  );
});
