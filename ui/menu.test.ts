/*
 * Drives a running studio with real key presses, sent by xdotool to its virtual display, and
 * checks what the page makes of them. One test goes through undo and redo in a text field, the Alt
 * menu, a font of the computer, and last a site page outside the studio's own. The steps share one
 * studio, so each waits for its effect before the next key is sent.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import { home } from "../tests/own-home.ts";
import { until } from "../tests/processes.ts";
import { Studio } from "../tests/studio.ts";

test("with the keyboard, text is undone once, the menu opens, and a font of the computer writes", async () => {
  await using studio = new Studio(home);
  await studio.until("!!document.querySelector('[name=line]')");
  // The display's number is read from what the studio printed, for instance ":99", and xdotool
  // sends its keys there.
  const [, display = ""] = /a virtual one, (:\d+)/.exec(studio.output) ?? [];
  const press = (...keys: string[]) => {
    const toPage = ["search", "--onlyvisible", "--name", "tavren", "windowfocus", "key"];
    const env = { ...process.env, DISPLAY: display };
    execFileSync("xdotool", [...toPage, ...keys], { env, timeout: 10_000 });
  };
  const line = "document.querySelector('[name=line]')";
  await studio.run(`${line}.value = ""; ${line}.focus()`);
  await until(() => {
    press("a"); // a new window gets no keys at first
    return studio.run(`${line}.value !== ""`);
  });
  await studio.run(`${line}.select()`);
  press("x");
  await studio.until(`${line}.value === "x"`);
  // The listener is added after the typing, so it counts only undos from here on. Each one adds
  // true, which is 1.
  await studio.run(`${line}.setSelectionRange(0, 0); undone = 0;
    ${line}.addEventListener("input", ({ inputType }) => { undone += inputType === "historyUndo"; }); 1`);
  press("ctrl+z");
  await studio.until("undone > 0");
  press("ctrl+y");
  await studio.until(`${line}.value === "x"`);
  // It is checked after the redo, so that a second undo from the same key press would have been
  // counted too.
  assert.equal(await studio.run("undone"), 1);

  press("Alt_L", "Right", "Right", "Down", "Right", "Return"); // View, Layout, Sidebar
  await studio.until("document.body.innerText.includes('Chosen: toggle-sidebar')");

  const part = "document.querySelector('[name=font]')";
  await studio.run(`${part}.scrollIntoView(); ${part}.focus()`);
  await studio.until(`${part}.options.length > 10`);
  await studio.run(`{
    const font = [...${part}.options].find(({ text }) => text === "Liberation Serif Regular");
    ${part}.value = font.value;
    ${part}.form.requestSubmit();
  }`);
  await studio.until("[...document.fonts].some(({ status }) => status === 'loaded')");

  // A page of the site, where somebody signs in, knows nothing of the menu.
  await studio.run("location = '/auth/sign-in'; 1");
  await studio.until("location.pathname === '/auth/sign-in' && document.body !== null");
  // The page gets a lone field of the same name, so that the selector in line finds it here as
  // well.
  await studio.run(`document.body.innerHTML = "<input name=line>"; 1`);
  await studio.run(`${line}.focus()`);
  await until(() => {
    press("a");
    return studio.run(`${line}.value !== ""`);
  });
  press("ctrl+z");
  await studio.until(`${line}.value === ""`);
});
