/*
 * Drives the menu in a real window, with keys from xdotool, key events made in the page and calls
 * to the debugger. Chosen entries add their label to a list, and the page notes the keys that
 * reach it, so a test can tell which side got a key. All tests share the window and its text, so
 * their order matters. The open bar is recognised by a DIV as the last element of the document,
 * where BODY stands otherwise.
 */
import "../../tests/own-home.ts";
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { until } from "../../tests/processes.ts";
import { registerSchemes } from "./addresses.ts";
import { app } from "./app.ts";
import { defaultSession } from "./browser/session.ts";
import { userPresence } from "./browser/user-presence.ts";
import { Window } from "./browser/windows.ts";
import { type MenuItem, setMenu } from "./menu.ts";
import { edit } from "./menu-roles.ts";
import { run } from "./run.ts";

/**
 * A hard case for a bar that is drawn in the page: its styles hide each div, and a modal dialog
 * lies above the rest.
 */
const PAGE = `<!doctype html><title>Text</title><style>div { display: none !important }</style>
  Some text<dialog><input></dialog>`;

let window: Window;
let chosen: string[] = [];
const choose = (label: string, more: Partial<MenuItem> = {}): MenuItem => ({
  label,
  // The list is looked up at the click, so tests may put a new one in its place.
  click: () => chosen.push(label),
  ...more,
});

const MENU: MenuItem[] = [
  {
    label: "File",
    submenu: [
      choose("Open", { accelerator: "CmdOrCtrl+O" }),
      choose("Locked", { accelerator: "CmdOrCtrl+L", enabled: false }),
      { type: "separator" },
      { label: "More", submenu: [choose("Deep"), choose("Deeper", { checked: true })] },
      { label: "Quit", role: "quit" },
    ],
  },
  {
    label: "Edit",
    submenu: [
      { label: "Undo", role: "undo" },
      { label: "Select All", role: "selectAll" },
      { label: "Cut", role: "cut" },
      { label: "Paste", role: "paste" },
      { label: "Zoom In", role: "zoomIn" },
    ],
  },
];

async function press(...keys: string[]) {
  // Keys go to whichever window has the focus, so the one with exactly this title gets it first.
  const toPage = ["search", "--onlyvisible", "--name", "^Text$", "windowfocus"];
  await run("xdotool", [...toPage, "key", ...keys], AbortSignal.timeout(10_000));
}
const shows = (script: string) => until(() => window.page.run(script));

before(async () => {
  registerSchemes([{ scheme: "app" }]);
  defaultSession.schemes.handle("app", () => {
    // The page's own policy is strict as well: no scripts are loaded, and no trusted types can be
    // made.
    const policy = "default-src 'none'; style-src 'unsafe-inline'; trusted-types 'none'";
    const headers = { "content-type": "text/html", "content-security-policy": policy };
    return new Response(PAGE, { headers });
  });
  setMenu(MENU);
  window = new Window({ width: 900, height: 600 });
  await window.page.loadURL("app://text/");
  await window.page.run(`document.querySelector("dialog").showModal();
    keys = []; addEventListener("keydown", (event) => keys.push(event.key)); 1`);
  await until(async () => {
    await press("F2"); // a new window gets no keys at first
    return window.page.run("keys.length > 0");
  });
});
after(() => defaultSession.close());

test("an entry's keys choose it, unless the page takes them or it is off", async () => {
  await press("ctrl+o", "ctrl+l");
  await until(() => chosen.length > 0);
  await window.page.run(
    `addEventListener("keydown", (event) => event.key === "o" && event.preventDefault()); 1`,
  );
  await press("ctrl+o");
  // Once the page has heard both, a second "Open" would have had its chance to be listed.
  await shows("keys.filter((key) => key === 'o').length === 2");
  assert.deepEqual(chosen, ["Open"]);
  assert.equal(userPresence.focusedPage, window.page);
  assert.ok(userPresence.idleSeconds < 10);
});

test("on a Mac entries have Cmd, which also hides the application, and Ctrl is for texts", async (t) => {
  chosen = [];
  const { debugger: connection } = await window.page.ready;
  const { userAgent } = (await defaultSession.start()).browser;
  // The page now takes itself to be on a Mac. The process does so just while the menu is set, so
  // that what follows sees the real system again.
  await connection.call("Emulation.setUserAgentOverride", { userAgent, platform: "MacIntel" });
  const { platform } = process;
  Object.defineProperty(process, "platform", { value: "darwin" });
  setMenu(MENU);
  Object.defineProperty(process, "platform", { value: platform });
  // Gives what dispatchEvent gives: false where a listener prevented the default, which means that
  // the menu kept the key, and true where it goes on.
  const press = (key: string, held: object) => {
    const how = { key, code: `Key${key.toUpperCase()}`, ...held, bubbles: true, cancelable: true };
    const event = `new KeyboardEvent("keydown", ${JSON.stringify(how)})`;
    return window.page.run(`document.body.dispatchEvent(${event})`);
  };
  // Pressed until it works, as nothing here tells when the new menu has reached the page.
  await until(async () => {
    await press("O", { metaKey: true });
    return chosen.includes("Open");
  });
  // Replaced, or Cmd+Q would quit the application in the middle of the tests.
  const quit = t.mock.method(app, "quit", async () => {});
  assert.equal(await press("q", { metaKey: true }), false);
  await until(() => quit.mock.callCount() === 1);
  const goesOn = [press("h", { metaKey: true }), press("n", { ctrlKey: true })];
  assert.deepEqual(await Promise.all(goesOn), [true, true]);
  // No entry has this key, yet it is kept from the browser.
  assert.equal(await press("n", { metaKey: true }), false);
  await connection.call("Emulation.setUserAgentOverride", { userAgent: "" });
  setMenu(MENU);
});

test("keys of an input method that composes a word choose no entry", async () => {
  chosen = [];
  const { debugger: connection } = await window.page.ready;
  const type = "rawKeyDown";
  // Both events share these values, 2 being Ctrl, and differ by the key's name alone. "Process" is
  // what browsers call a key that an input method has taken. One "Open" for two events shows that
  // it chose nothing.
  const key = { code: "KeyO", modifiers: 2, windowsVirtualKeyCode: 229 };
  await window.page.run("keys = []; 1");
  await connection.call("Input.dispatchKeyEvent", { type, ...key, key: "Process" });
  await connection.call("Input.dispatchKeyEvent", { type, ...key, key: "O" });
  await until(() => chosen.length > 0);
  assert.deepEqual([chosen, await window.page.run("keys")], [["Open"], ["Process", "O"]]);
});

test("the browser prints no page and opens no tab, whatever alphabet the keyboard has", async () => {
  // The first letter is what the key types, the second its place on the keyboard: "зP" is a key
  // that types "з" where P is.
  for (const [key, code] of ["pP", "зP", "еT", "ะT"]) {
    const how = { ctrlKey: true, bubbles: true, cancelable: true };
    const event = `new KeyboardEvent("keydown", ${JSON.stringify({ key, code: `Key${code}`, ...how })})`;
    const goesOn = await window.page.run(`document.body.dispatchEvent(${event})`);
    assert.equal(goesOn, false, key);
  }
});

test("Alt opens the bar above the page's dialog, and its entries work where the text is", async () => {
  chosen = [];
  await press("a", "b", "Alt_L");
  await shows("document.documentElement.lastElementChild.tagName === 'DIV'");
  await window.page.run("keys = []; 1");
  // Down stops at Open, then at Locked although it is off, then skips the separator to More. Right
  // enters its submenu at Deep, and Down goes on to Deeper.
  await press("Down", "Down", "Down", "Right", "Down");
  await press("Return");
  await until(() => chosen.length > 0);
  assert.deepEqual(chosen, ["Deeper"]);
  // While the bar was open, the page heard none of these keys.
  assert.deepEqual(await window.page.run("keys"), []);

  const text = "document.querySelector('input').value";
  await shows(`${text} === 'ab'`);
  await press("Alt_L", "Right", "Down", "Down", "Return"); // selects all
  await press("Alt_L", "Right", "Down", "Down", "Down", "Return"); // cuts it
  await shows(`${text} === ''`);
  await press("Alt_L", "Right", "Down", "Return"); // undoes that
  await shows(`${text} === 'ab'`);
  // The typed "x" replaces the selected "ab", which is still on the clipboard from the cut, so
  // pasting gives "xab".
  await edit(window.page, "selectAll");
  await press("x");
  await press("Alt_L", "Right", "Up", "Up", "Return"); // pastes, from the end
  await shows(`${text} === 'xab'`);
  const before = (await window.page.run("innerWidth")) as number;
  // Up starts from the end, at Zoom In. A larger zoom leaves the page fewer pixels of its own, so
  // its width shrinks.
  await press("Alt_L", "Right", "Up", "Return");
  await shows(`innerWidth < ${before}`);
  await press("Alt_L");
  await shows("document.documentElement.lastElementChild.tagName === 'DIV'");
  await press("Alt_L");
  await shows("document.documentElement.lastElementChild.tagName !== 'DIV'");

  // The page has a use of its own for Alt with another key, and tells nobody.
  const keep = "keydown', (event) => event.key === 'j' && event.stopImmediatePropagation(), true";
  // It listens while the event is on its way down and stops it there, so listeners further on
  // never hear of "j".
  await window.page.run(`addEventListener('${keep}); keys = []; 1`);
  // The "k" comes after Alt is let go: once the page has it, a bar would have opened already.
  await press("alt+j", "k");
  await shows("keys.includes('k')");
  assert.equal(await window.page.run("document.documentElement.lastElementChild.tagName"), "BODY");
});

test("short cuts of the desktop, of which the page only gets Alt and what is let go, open no bar", async () => {
  const { debugger: connection } = await window.page.ready;
  // The last figure is the sum of the held modifiers, with Alt as 1 and Ctrl as 2. Print Screen is
  // let go without ever having been pressed, as far as the page can tell.
  const pictureOfWindow = [
    ["rawKeyDown", "Alt", 1],
    ["keyUp", "PrintScreen", 1],
    ["keyUp", "Alt", 0],
  ] as const;
  const nextDesktop = [
    ["rawKeyDown", "Control", 2],
    ["rawKeyDown", "Alt", 3],
    ["keyUp", "Alt", 2],
    ["keyUp", "Control", 0],
  ] as const;
  for (const keys of [pictureOfWindow, nextDesktop]) {
    for (const [type, key, modifiers] of keys) {
      await connection.call("Input.dispatchKeyEvent", { type, key, modifiers });
    }
    assert.equal(
      await window.page.run("document.documentElement.lastElementChild.tagName"),
      "BODY",
    );
  }
});

test("Alt opens no bar while something is dragged, nor as it is dropped", async () => {
  const { debugger: connection } = await window.page.ready;
  const key = (type: "rawKeyDown" | "keyUp") =>
    connection.call("Input.dispatchKeyEvent", { type, key: "Alt", modifiers: 1 });
  const mouse = (type: "mousePressed" | "mouseMoved" | "mouseReleased", x: number) =>
    connection.call("Input.dispatchMouseEvent", { type, x, y: 90, button: "left", buttons: 1 });
  // The button stays down through the first round and is let go in the second, each time between
  // Alt's press and its release.
  await mouse("mousePressed", 50);
  for (const ends of ["mouseMoved", "mouseReleased"] as const) {
    await key("rawKeyDown");
    await mouse(ends, 90);
    await key("keyUp");
    const last = "document.documentElement.lastElementChild.tagName";
    assert.equal(await window.page.run(last), "BODY", ends);
  }
});
