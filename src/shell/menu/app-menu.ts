/*
 * Installs the application menu and carries out what its items do. The editor page reports its
 * state by message; `follow` keeps it and rebuilds the menu if a value differs, and a change of
 * language rebuilds it as well. The actions are made once and ask for the context through a
 * function, so they see the one in force at the click. Commands for the editor go back to its page
 * as messages, and failures of the asynchronous work are logged by `attempt`.
 */
import { release } from "node:os";
import { handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { faultMessage, log } from "../../core/log.ts";
import { isEditorPage, isUiOrigin } from "../../core/navigation.ts";
import { DEVTOOLS_ALLOWED, SITE_ORIGIN } from "../../core/origins.ts";
import { workToLose } from "../../core/running-work.ts";
import { appLanguage, shellLanguage } from "../../core/settings.ts";
import { openInBrowser } from "../../core/system-browser.ts";
import { app } from "../../platform/app.ts";
import { writeClipboard } from "../../platform/browser/clipboard.ts";
import { send } from "../../platform/browser/ipc.ts";
import type { Page } from "../../platform/browser/pages.ts";
import { userPresence } from "../../platform/browser/user-presence.ts";
import { messageBox, openDialog } from "../../platform/dialogs.ts";
import { application, folder } from "../../platform/identity.ts";
import { setMenu } from "../../platform/menu.ts";
import { type EditCommand, edit } from "../../platform/menu-roles.ts";
import { openPath, showInFolder } from "../../platform/system.ts";
import { confirmLeave, runGuardedReload } from "../leave-question.ts";
import { getMainWindow } from "../main-window.ts";
import { ownText } from "../own-text.ts";
import type { Updater } from "../updates/updater.ts";
import { appMenuTemplate, type MenuActions, type PageAction } from "./app-menu-template.ts";
import {
  DEFAULT_MENU_CONTEXT,
  type MenuContext,
  menuContext,
  projectIdFromUrl,
} from "./menu-context.ts";
import { buildFeedbackUrl, describeAboutDialog, describeUpdateCheck } from "./menu-dialogs.ts";

/**
 * The index of the copy button in the about dialog. It has to follow the order of the buttons
 * there.
 */
const COPY = 1;

export type MenuNeeds = {
  updater: Pick<Updater, "check" | "install">;
  /** Asks the site whether it still takes this version. */
  checkPolicy(): unknown;
  openFiles(paths: string[]): void;
  /** Extensions of all media. */
  mediaExtensions: string[];
  /**
   * Null means that there is nothing to reveal, and the menu item then does nothing.
   */
  projectFolderOf(id: string): Promise<string | null>;
  showMainWindow(): void;
  /**
   * Null leaves the line about the UI pack out of the about dialog.
   */
  uiPackNumber(): number | null;
};

/** Gives the application its menu, which follows the language and what the editor shows. */
export function installAppMenu(needs: MenuNeeds) {
  let context = DEFAULT_MENU_CONTEXT;
  // The page whose context is in force. The menu is reset only when this one goes away.
  let sender: Page | undefined;
  // Pages that have their listeners already, so that further messages from a page add no more of
  // them. Being weak, the set keeps no closed page in memory.
  const watched = new WeakSet<Page>();
  // A function and not the value, because `follow` replaces the context and the actions would
  // otherwise keep the default one.
  const actions = menuActions(needs, () => context);

  function build() {
    const { name, version } = application;
    const { platform } = process;
    const locale = shellLanguage();
    const about = { locale, platform, name, version, devTools: DEVTOOLS_ALLOWED, context };
    setMenu(appMenuTemplate(about, actions));
  }
  function follow(next: MenuContext) {
    // The values are booleans, strings or null, so comparing them one by one is enough. An equal
    // context leaves the menu as it is.
    const keys = Object.keys(next) as (keyof MenuContext)[];
    if (keys.every((key) => next[key] === context[key])) return;
    context = next;
    build();
  }
  /** The page that has set the context shows no editor any more. */
  function forget(page: Page) {
    const main = getMainWindow();
    // Nothing is reset if another page has set the context since, or if the main window shows a
    // different page. Without a main window the reset goes ahead.
    if (sender !== page || (main && main.page !== page)) return;
    sender = undefined;
    follow(DEFAULT_MENU_CONTEXT);
  }

  handle(IPC.menuSetContext, ({ sender: page }, sent) => {
    // Only the page in the main window decides what the menu shows.
    if (getMainWindow()?.page !== page) return;
    sender = page;
    if (!watched.has(page)) {
      watched.add(page);
      page.once("destroyed", () => forget(page));
      // A page can leave the UI and come back, so this listener stays, while `destroyed` comes
      // once. Moving within the UI's origin keeps the context until the page sends another.
      page.on("did-navigate", (url) => !isUiOrigin(url) && forget(page));
    }
    follow(menuContext(sent));
  });
  // The second half of undo and redo: after `sendAction` the editor can ask for the native edit,
  // which is done in the page that asks.
  handle(IPC.menuNativeEdit, ({ sender: page }, { role }) => edit(page, role));
  appLanguage().onChange(build);
  build();
}

function menuActions(needs: MenuNeeds, context: () => MenuContext): MenuActions {
  // Looked up at each use, since the main window and the address of its page can change between
  // clicks.
  const editorPage = () => {
    const page = getMainWindow()?.page;
    return page && isEditorPage(page.getURL()) ? page : undefined;
  };
  // Without an editor page the action is dropped silently.
  const sendAction = (action: PageAction) => {
    const page = editorPage();
    if (page) send(page, IPC.menuAction, action);
  };
  const reload = (force: boolean) =>
    attempt("reload", () => runGuardedReload(getMainWindow(), workToLose, confirmLeave, force));
  const open = (address: string) => attempt("link", () => openInBrowser(address));
  const site = () => `${SITE_ORIGIN}/${shellLanguage()}`;

  return {
    sendAction,
    edit: (command) => attempt(command, () => dispatchEdit(command, sendAction)),
    about: () => attempt("about dialog", () => showAbout(needs.uiPackNumber())),
    checkForUpdates: () => attempt("update check dialog", () => checkForUpdates(needs)),
    openMedia: () => attempt("open media dialog", () => openMedia(needs)),
    revealProject: () =>
      attempt("reveal project", async () => {
        // The id in the address helps out when the context has none. If neither gives an id, or
        // the id has no folder, nothing is shown.
        const shown = projectIdFromUrl(getMainWindow()?.page.getURL() ?? "");
        const id = context().projectId ?? shown;
        const path = id && (await needs.projectFolderOf(id));
        if (path) await showInFolder(path);
      }),
    showMainWindow: needs.showMainWindow,
    reload: () => reload(false),
    forceReload: () => reload(true),
    website: () => open(site()),
    feedback: () => open(buildFeedbackUrl(SITE_ORIGIN, shellLanguage(), application.version)),
    logs: () =>
      attempt("opening the logs folder", async () => {
        // A failure can come back as text instead of an exception, so it is thrown here for
        // `attempt` to log.
        const fault = await openPath(folder("logs"));
        if (fault) throw new Error(fault);
      }),
    thirdPartyNotices() {
      // Only the editor page can show the notices itself. For any other page, or without a window,
      // the site's page opens in the browser.
      if (!editorPage()) return open(`${site()}/third-party-notices`);
      needs.showMainWindow();
      sendAction("third-party-notices");
    },
  };
}

/** Nobody waits for what a menu item does. */
function attempt(what: string, action: () => Promise<unknown>) {
  // Without this catch a failure would end as an unhandled rejection.
  action().catch((error) => log.warn(`${what} failed: ${faultMessage(error)}`));
}

/** In the main window the editor decides what to undo; it asks back for the text field's own. */
async function dispatchEdit(
  command: EditCommand & PageAction,
  sendAction: MenuActions["sendAction"],
) {
  const main = getMainWindow()?.page;
  const { focusedPage } = userPresence;
  // The order matters. A focused page other than the main one gets the native edit, even while the
  // main window shows the editor. If no page has the focus, the main page is used.
  if (focusedPage && focusedPage !== main) await edit(focusedPage, command);
  else if (main && isEditorPage(main.getURL())) sendAction(command);
  else if (main) await edit(main, command);
}

async function checkForUpdates({ checkPolicy, updater }: MenuNeeds) {
  // Not awaited, so the update check starts without waiting for the answer.
  checkPolicy();
  const state = await updater.check();
  const dialog = describeUpdateCheck(state, application.version, shellLanguage());
  if (!dialog) return;
  const { type, title: message, detail, buttons, action } = dialog;
  const answer = await messageBox({
    parent: getMainWindow(),
    type,
    message,
    detail,
    buttons,
    defaultId: 0,
    cancelId: buttons.length - 1,
  });
  // Cancelling answers with the last button: 1 for "restart, later", but 0 for a single OK. The
  // answer alone therefore can't tell whether to install, and the action is checked too.
  if (action === "install" && answer === 0) await updater.install();
}

async function showAbout(uiPack: number | null) {
  const { name, version } = application;
  // Taken before the waiting below, so the dialog and the clipboard use the same window even if
  // the main window changes meanwhile. Without one, nothing is copied.
  const window = getMainWindow();
  const detail = describeAboutDialog({
    locale: shellLanguage(),
    name,
    version,
    uiPack,
    browserVersion: await app.browserVersion(),
    system: `${process.platform} ${release()} (${process.arch})`,
  });
  const answer = await messageBox({
    parent: window,
    type: "info",
    title: ownText("menu.about"),
    message: name,
    detail,
    buttons: [ownText("updateCheck.ok"), ownText("about.copy")],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  });
  if (answer === COPY && window) await writeClipboard(window.page, `${name}\n${detail}`);
}

async function openMedia({ mediaExtensions, openFiles }: MenuNeeds) {
  // Folders are offered only on a Mac, since the dialogs of Windows and Linux can't pick files and
  // folders at once.
  const paths = await openDialog({
    parent: getMainWindow(),
    files: true,
    folders: process.platform === "darwin",
    multi: true,
    filters: [{ name: ownText("dialog.media"), extensions: mediaExtensions }],
  });
  // A cancelled dialog ends here, just as an empty choice does.
  if (paths?.length) openFiles(paths);
}
