import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { appLanguage } from "../core/settings.ts";

export function installAppIdentity() {
  handle(IPC.appLanguage, (_call, { locale }) => appLanguage().choose(locale));
}
