/*
 * Compares the menu template as text: `read` flattens nested items into indented lines, so one
 * expected string covers labels, order, shortcuts, check marks and roles. The other tests check
 * the helpers for the context, the editor's addresses and the dialog texts. No click handler is
 * ever called, which is why the actions can be an empty object.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { LOCALES } from "../../core/locales.ts";
import type { MenuItem } from "../../platform/menu.ts";
import { appMenuTemplate, type MenuActions } from "./app-menu-template.ts";
import { DEFAULT_MENU_CONTEXT, menuContext, projectIdFromUrl } from "./menu-context.ts";
import { buildFeedbackUrl, describeAboutDialog, describeUpdateCheck } from "./menu-dialogs.ts";

/** Every line of a menu, as the creator would read it. */
function read(items: MenuItem[], indent = ""): string[] {
  // An item gives its own line and then those of its submenu, two spaces deeper, so the text keeps
  // the order of the tree.
  return items.flatMap((item) => {
    // A missing `enabled` counts as enabled, so ✗ stands only at items that are switched off
    // explicitly.
    const { type, label, accelerator = "", enabled = true, checked, role, submenu = [] } = item;
    if (type === "separator") return [`${indent}-`];
    const marks = `${checked ? "✓" : ""}${enabled ? "" : "✗"}`;
    // An empty accelerator stays an empty string, so no stray space follows the label.
    const keys = accelerator && ` ${accelerator}`;
    const line = `${indent}${marks}${label}${keys}${role ? ` (${role})` : ""}`;
    return [line, ...read(submenu, `${indent}  `)];
  });
}

const actions = {} as MenuActions;
const common = { locale: "en", name: "Tavren", version: "1.2.3", devTools: false } as const;
/**
 * The right panel is closed here, so its line must have neither ✓ nor ✗: being closed is not being
 * disabled.
 */
const inProject = menuContext({
  inProject: true,
  projectId: "p",
  sidebarOpen: true,
  rightPanelOpen: false,
  timelineOpen: true,
});

test("the menu of a Mac with a project open", () => {
  const about = { ...common, platform: "darwin", context: inProject } as const;
  assert.deepEqual(
    read(appMenuTemplate(about, actions)).join("\n"),
    `Tavren
  About Tavren (about)
  Check for Updates…
  -
  Services (services)
  -
  Hide Tavren (hide)
  Hide Others (hideOthers)
  Show All (unhide)
  -
  Quit Tavren (quit)
File
  Open Media or Folder… CmdOrCtrl+O
  Export Video… CmdOrCtrl+E
  -
  Reveal Project in Finder
  -
  Close Window (close)
Edit
  Undo CmdOrCtrl+Z
  Redo Cmd+Shift+Z
  -
  Cut (cut)
  Copy (copy)
  Paste (paste)
  Paste and Match Style (pasteAndMatchStyle)
  Delete (delete)
  Select All (selectAll)
View
  Layout
    ✓Sidebar CmdOrCtrl+Shift+\\
    Inspector Panel
    ✓Timeline
    -
    Reset Layout
  -
  Reload CmdOrCtrl+R
  Force Reload CmdOrCtrl+Shift+R
  -
  Actual Size (resetZoom)
  Zoom In (zoomIn)
  Zoom Out (zoomOut)
  -
  Toggle Full Screen (togglefullscreen)
Window (window)
  Minimize (minimize)
  Zoom (zoom)
  -
  Show Main Window
  Bring All to Front (front)
Help (help)
  Tavren Website
  Feedback & Support
  Open Logs Folder
  Third-Party Notices
  -
  ✗Version 1.2.3`,
  );
});

test("without a project, what needs one rests, in every language", () => {
  // The id `p` is still in what is sent although no project is open, and `menuContext` has to drop
  // it.
  const sent = { ...inProject, inProject: false };
  const context = menuContext(sent);
  assert.equal(context.projectId, null);
  for (const locale of LOCALES) {
    const lines = read(appMenuTemplate({ ...common, locale, platform: "linux", context }, actions));
    // The six are export, reveal, inspector, timeline, layout reset and the version line, which is
    // disabled with a project too.
    assert.equal(lines.filter((line) => line.includes("✗")).length, 6);
    // A label that came out undefined would be printed as that word.
    assert.ok(lines.every((line) => !line.includes("undefined")));
  }
});

/**
 * The id is the segment after a language and `studio`, decoded, with or without a slash at the
 * end. Reserved names, a missing language, the broken escape `%ff` and an empty address give null.
 */
const pages: [url: string, id: string | null][] = [
  ["tavren-app://app/en/studio/a%20b", "a b"],
  ["tavren-app://app/en/studio/abc/", "abc"],
  ["tavren-app://app/en/studio/projects", null],
  ["tavren-app://app/en/studio/welcome/", null],
  ["tavren-app://app/studio/abc", null],
  ["tavren-app://app/en/studio/%ff", null],
  ["", null],
];
for (const [url, id] of pages) {
  test(`the project at "${url}"`, () => assert.equal(projectIdFromUrl(url), id));
}

test("what the dialogs say", () => {
  const say = (status: "checking" | "up-to-date" | "downloaded", version?: string) =>
    describeUpdateCheck({ status, channel: "stable", ...(version && { version }) }, "1.0", "en");
  assert.equal(say("checking"), null);
  // The text names the running version 1.0, not the 2.0 in the state.
  assert.equal(say("up-to-date", "2.0")?.detail, "Tavren 1.0 is the latest version.");
  assert.deepEqual(say("downloaded", "2.0"), {
    type: "info",
    title: "Update ready to install",
    detail: "Tavren 2.0 has been downloaded. Restart to install it.",
    buttons: ["Restart to update", "Later"],
    action: "install",
  });
  const about = { ...common, browserVersion: "156", system: "linux 6 (x64)" };
  assert.equal(describeAboutDialog({ ...about, uiPack: null }).split("\n").length, 4);
  assert.match(describeAboutDialog({ ...about, uiPack: 7 }), /^Version: 1.2.3\nUI Pack: #7\n/);
  // A bare + in a query reads as a space, so the one in the version has to become %2B.
  assert.equal(
    buildFeedbackUrl("https://s.example", "en", "1.0+2", "linux-x64"),
    "https://s.example/en/feedback?source=desktop&version=1.0%2B2&platform=linux-x64",
  );
  assert.deepEqual(DEFAULT_MENU_CONTEXT, menuContext({ ...DEFAULT_MENU_CONTEXT, projectId: "x" }));
});
