/*
 * Plays one long story in the documents corner of a running studio and checks what the page shows
 * against the file on disk. The creator's steps go through the page, the other program is a shell
 * that replaces the file, and the agent's part is set up through the documents calls of the page.
 * The story has two halves: the first studio is killed, and a second one on the same home goes on
 * with what the first left on disk, so the steps can't be reordered.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { hands } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { Studio } from "../tests/studio.ts";

const docs = join(home, "Videos", "Tavren", "Harbour", "docs");
const scene = join(docs, "Opening scene.md");

test("a creator writes, sees another program change the text, goes back, and undoes an agent", async () => {
  {
    await using studio = new Studio(home);
    const { type, press, shows } = hands(studio, ".documents");
    await studio.until("document.querySelectorAll('section').length > 0");
    await studio.run(`{
      document.querySelector("[name=title]").value = "Harbour";
      document.querySelector("form button").click();
    }`);
    await studio.until("!document.querySelector('.documents').hidden");
    await type("document", "Opening scene");
    await studio.run("document.querySelector('.documents form button').click()");
    await studio.until("!document.querySelector('.documents article').hidden");
    await type("text", "A boat comes in.");
    await shows("output", "Saved.");
    assert.equal(readFileSync(scene, "utf8"), "A boat comes in.");
    // This makes 1.6 million characters, so the save is refused and the notice offers "Drop my
    // text", which reads the document from disk again.
    await type("text", "A boat! ".repeat(200_000)); // more than a document holds
    await press("Drop my text");
    await shows("textarea", "A boat comes in.");

    // `$0` is the path of the scene. Each turn writes a new file and moves it over the old one,
    // ten times in quick succession, and the page must end up with the tenth text.
    const replace =
      'for i in 1 2 3 4 5 6 7 8 9 10; do echo "$i boats come in." > new; mv new "$0"; done';
    execFileSync("sh", ["-c", replace, scene], { cwd: docs });
    await shows("textarea", "10 boats come in.");
    await shows("output", "Another program just changed this document.");

    await press("You");
    await shows("pre", "A boat comes in.");
    await press("Go back to this");
    await shows("[role=status]", "You went back to this text.");
    assert.equal(readFileSync(scene, "utf8"), "A boat comes in.");
    // SIGKILL can't be handled, so the studio gets no chance to write anything on its way out:
    // what the second one shows was on disk already.
    studio.process.kill("SIGKILL");
    await studio.ended;
  }

  await using studio = new Studio(home);
  const { press, shows } = hands(studio, ".documents");
  await press("Harbour");
  await press("Opening scene");
  await shows("textarea", "A boat comes in.");
  // The history runs from the newest version down: the creator's return to the old text comes
  // first, the other program's change second.
  await shows("ol li:nth-child(2)", "Another program");

  const path = "docs/Opening scene.md";
  const inProject = (script: string) =>
    studio.run(`(async () => {
      const [{ id }] = await tavrenDesktop.projects.list();
      ${script}
    })()`);
  // Nothing is written to the document here. The text given becomes the one before the agent's
  // changes, so the comparison shows it as removed and "Undo them" brings it back.
  await inProject(`await tavrenDesktop.documents.setReview(id, "${path}", "No boat comes in.");`);
  await press("Opening scene");
  await press("See them");
  await shows("del", "No boat comes in.");
  await press("Undo them");
  await shows("textarea", "No boat comes in.");
  // The remark leaves the list only after the undo has been saved and the review settled, so the
  // file can be read after this.
  await studio.until(`!document.querySelector(".documents ul").textContent.includes("agent")`);
  assert.equal(readFileSync(scene, "utf8"), "No boat comes in.");

  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="70" height="7"/>';
  writeFileSync(join(docs, "boat.svg"), picture);
  const found = await inProject(`
    const found = await tavrenDesktop.documents.images(id, "${path}", ["boat.svg", "gone.svg"]);
    const picture = new Image();
    picture.src = found["boat.svg"];
    await picture.decode();
    return [picture.width, found["gone.svg"]];
  `);
  assert.deepEqual(found, [70, null]);

  rmSync(scene);
  await shows("output", "Somebody just moved or deleted this document.");
});
