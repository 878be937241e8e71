import { app } from "./app.ts";
import type { Page } from "./browser/pages.ts";
import { windowOf } from "./browser/windows.ts";

const EDITS = [
  "undo",
  "redo",
  "cut",
  "copy",
  "paste",
  "pasteAndMatchStyle",
  "delete",
  "selectAll",
] as const;
export type EditCommand = (typeof EDITS)[number];

type Key = {
  key: string;
  code: string;
  windowsVirtualKeyCode: number;
  /** Without it only the page hears the key. */
  nativeVirtualKeyCode: number;
  modifiers?: number;
};
const CTRL = 2;
const SHIFT = 8;
/** What the browser does itself when it gets these keys. */
const BROWSERS = {
  resetZoom: {
    key: "0",
    code: "Digit0",
    windowsVirtualKeyCode: 48,
    nativeVirtualKeyCode: 19,
    modifiers: CTRL,
  },
  zoomIn: {
    key: "=",
    code: "Equal",
    windowsVirtualKeyCode: 187,
    nativeVirtualKeyCode: 21,
    modifiers: CTRL,
  },
  zoomOut: {
    key: "-",
    code: "Minus",
    windowsVirtualKeyCode: 189,
    nativeVirtualKeyCode: 20,
    modifiers: CTRL,
  },
  togglefullscreen: {
    key: "F11",
    code: "F11",
    windowsVirtualKeyCode: 122,
    nativeVirtualKeyCode: 95,
  },
  toggleDevTools: {
    key: "I",
    code: "KeyI",
    windowsVirtualKeyCode: 73,
    nativeVirtualKeyCode: 31,
    modifiers: CTRL + SHIFT,
  },
} satisfies Record<string, Key>;

/** The last ones exist on a Mac alone, whose system knows them. */
export type MenuRole =
  | EditCommand
  | keyof typeof BROWSERS
  | ("close" | "minimize" | "quit")
  | (
      | "about"
      | "services"
      | "hide"
      | "hideOthers"
      | "unhide"
      | "zoom"
      | "front"
      | "window"
      | "help"
    );

/** The keys that do the same without the menu. */
export const ROLE_KEYS: Partial<Record<MenuRole, string>> = {
  cut: "Ctrl+X",
  copy: "Ctrl+C",
  paste: "Ctrl+V",
  selectAll: "Ctrl+A",
  resetZoom: "Ctrl+0",
  zoomIn: "Ctrl++",
  zoomOut: "Ctrl+-",
  togglefullscreen: "F11",
  toggleDevTools: "Ctrl+Shift+I",
  close: "Ctrl+W",
};

export async function doRole(page: Page, role: MenuRole) {
  const window = windowOf(page);
  if (role === "quit") app.quit();
  else if (role === "close") await window?.close();
  else if (role === "minimize") await window?.minimize();
  else if (isEdit(role)) await edit(page, role);
  else if (role in BROWSERS) await pressKey(page, BROWSERS[role as keyof typeof BROWSERS]);
}

const isEdit = (role: string): role is EditCommand => (EDITS as readonly string[]).includes(role);

/** Edits where the keyboard is in a page, as its own keys would. */
export async function edit(page: Page, command: EditCommand) {
  const { debugger: connection } = await page.ready;
  // It may be in an outside page that this one shows.
  const isElsewhere = await page.runBeside(`globalThis.guestViews?.edit("${command}")`);
  if (isElsewhere?.value) return;
  await connection.call("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] });
}

async function pressKey(page: Page, key: Key) {
  const { debugger: connection } = await page.ready;
  await connection.call("Input.dispatchKeyEvent", { type: "rawKeyDown", ...key });
  await connection.call("Input.dispatchKeyEvent", { type: "keyUp", ...key });
}
