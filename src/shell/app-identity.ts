/*
 * Lets a window send its locale and get the application's chosen language back, and installs the
 * application menu.
 */
import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { appLanguage } from "../core/settings.ts";
import { installAppMenu, type MenuNeeds } from "./menu/app-menu.ts";

export function installAppIdentity(needs: MenuNeeds) {
  handle(IPC.appLanguage, (_call, { locale }) => appLanguage().choose(locale));
  installAppMenu(needs);
}
