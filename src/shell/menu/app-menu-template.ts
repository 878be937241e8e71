/*
 * Builds the whole menu bar as plain data from a language, a platform and the state of the editor,
 * and leaves installing it to the caller. Small local builders turn a message key into an item
 * with a translated label and a role, a click handler or a submenu. The platform then decides
 * which items and which menus are in the result. Clicks run the caller's actions, and those meant
 * for the editor page go through `sendAction`. Labels, check marks and enabled states are fixed
 * once built, so another language or context needs another call.
 */
import type { Locale } from "../../core/locales.ts";
import type { ShellMessageKey } from "../../core/shell-messages/en.ts";
import { shellText } from "../../core/shell-messages.ts";
import type { MenuItem } from "../../platform/menu.ts";
import type { MenuRole } from "../../platform/menu-roles.ts";
import type { MenuContext } from "./menu-context.ts";

/** What the editor page does itself. */
export type PageAction =
  | "export"
  | "undo"
  | "redo"
  | "toggle-sidebar"
  | "toggle-right-panel"
  | "toggle-timeline"
  | "reset-layout"
  | "third-party-notices";

export type MenuActions = Record<
  | "about"
  | "checkForUpdates"
  | "openMedia"
  | "revealProject"
  | "showMainWindow"
  | "reload"
  | "forceReload"
  | "website"
  | "feedback"
  | "logs"
  | "thirdPartyNotices",
  () => void
> & { sendAction(action: PageAction): void; edit(command: "undo" | "redo"): void };

/**
 * Keeps the message keys that start with `menu.` and takes that start off, so `menu.undo` becomes
 * `undo`. The builders below accept only these, so a key without a menu text fails to compile.
 */
type Key = ShellMessageKey extends infer K
  ? K extends `menu.${infer Name}`
    ? Name
    : never
  : never;

/**
 * One object serves for all separators in the template, so it must not be changed in place.
 */
const separator: MenuItem = { type: "separator" };

/** The application's menu in one language, for one system and what the editor shows. */
export function appMenuTemplate(
  about: {
    locale: Locale;
    platform: NodeJS.Platform;
    version: string;
    name: string;
    devTools: boolean;
    context: MenuContext;
  },
  actions: MenuActions,
): MenuItem[] {
  const { locale, platform, version, name, devTools, context } = about;
  const isMac = platform === "darwin";
  const { inProject, projectId, sidebarOpen, rightPanelOpen, timelineOpen } = context;

  const text = (key: Key) => shellText(locale, `menu.${key}`);
  const menu = (key: Key, submenu: MenuItem[]): MenuItem => ({ label: text(key), submenu });
  const role = (key: Key, role: MenuRole): MenuItem => ({ label: text(key), role });
  // `more` is spread last, so a label or click in it would win over the ones given here.
  const act = (key: Key, click: () => void, more: Partial<MenuItem> = {}): MenuItem => ({
    label: text(key),
    click,
    ...more,
  });
  const push = (key: Key, action: PageAction, more?: Partial<MenuItem>) =>
    act(key, () => actions.sendAction(action), more);
  // The mark shows the context at the time of building. A click only sends the action; the new
  // state appears when a menu is built from the page's next context.
  const layout = (key: Key, action: PageAction, checked: boolean, more: Partial<MenuItem>) =>
    push(key, action, { type: "checkbox", checked, ...more });

  // Made once for two places: the application menu on a Mac, the help menu elsewhere.
  const updates = act("checkForUpdates", actions.checkForUpdates);
  const application: MenuItem = {
    label: name,
    submenu: [
      role("about", "about"),
      updates,
      separator,
      role("services", "services"),
      separator,
      role("hide", "hide"),
      role("hideOthers", "hideOthers"),
      role("showAll", "unhide"),
      separator,
      role("quit", "quit"),
    ],
  };

  // The Mac label speaks of folders because the dialog behind `openMedia` offers them only there.
  // Revealing needs an id as well as an open project: with `inProject` true and `projectId` null,
  // export is enabled and reveal is not.
  const file = menu("file", [
    act(isMac ? "openMediaOrFolder" : "openMedia", actions.openMedia, {
      accelerator: "CmdOrCtrl+O",
    }),
    push("exportVideo", "export", { accelerator: "CmdOrCtrl+E", enabled: inProject }),
    separator,
    act(isMac ? "revealProjectMac" : "revealProjectWin", actions.revealProject, {
      enabled: inProject && projectId !== null,
    }),
    separator,
    isMac ? role("closeWindow", "close") : role("exit", "quit"),
  ]);

  // Undo and redo call `edit` instead of having a role, since the editor may have to decide what
  // is undone and a role would pass it by.
  const edit = menu("edit", [
    act("undo", () => actions.edit("undo"), { accelerator: "CmdOrCtrl+Z" }),
    act("redo", () => actions.edit("redo"), { accelerator: isMac ? "Cmd+Shift+Z" : "Ctrl+Y" }),
    separator,
    role("cut", "cut"),
    role("copy", "copy"),
    role("paste", "paste"),
    ...(isMac ? [role("pasteAndMatchStyle", "pasteAndMatchStyle")] : []),
    role("delete", "delete"),
    ...(isMac ? [] : [separator]),
    role("selectAll", "selectAll"),
  ]);

  // The sidebar can be toggled without a project, so it has no `enabled` of its own, unlike the
  // other layout items.
  const view = menu("view", [
    menu("layout", [
      layout("layoutSidebar", "toggle-sidebar", sidebarOpen, {
        accelerator: "CmdOrCtrl+Shift+\\",
      }),
      layout("layoutInspector", "toggle-right-panel", rightPanelOpen, { enabled: inProject }),
      layout("layoutTimeline", "toggle-timeline", timelineOpen, { enabled: inProject }),
      separator,
      push("layoutReset", "reset-layout", { enabled: inProject }),
    ]),
    separator,
    act("reload", actions.reload, { accelerator: "CmdOrCtrl+R" }),
    act("forceReload", actions.forceReload, { accelerator: "CmdOrCtrl+Shift+R" }),
    ...(devTools ? [role("devTools", "toggleDevTools")] : []),
    separator,
    role("actualSize", "resetZoom"),
    role("zoomIn", "zoomIn"),
    role("zoomOut", "zoomOut"),
    separator,
    role("fullScreen", "togglefullscreen"),
  ]);

  // Outside a Mac the file menu ends with exit, so closing the window has its place here.
  const window = menu(
    "window",
    isMac
      ? [
          role("minimize", "minimize"),
          role("zoom", "zoom"),
          separator,
          act("showMainWindow", actions.showMainWindow),
          role("front", "front"),
        ]
      : [role("minimize", "minimize"), role("closeWindow", "close")],
  );

  // Without an application menu, the update check and the about item have to be here. The version
  // line is disabled because it is only there to be read.
  const help = menu("help", [
    act("website", actions.website),
    act("feedback", actions.feedback),
    act("logs", actions.logs),
    act("thirdPartyNotices", actions.thirdPartyNotices),
    separator,
    ...(isMac ? [] : [updates, act("about", actions.about), separator]),
    { label: text("version").replace("{version}", version), enabled: false },
  ]);

  // macOS takes the first menu as the application's own, so that one must lead the list.
  return [
    ...(isMac ? [application] : []),
    file,
    edit,
    view,
    { ...window, role: "window" },
    { ...help, role: "help" },
  ];
}
