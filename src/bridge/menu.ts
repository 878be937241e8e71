import { IPC } from "../core/ipc-table.ts";
import type { Sent } from "../core/payloads/payloads.ts";
import type { MenuSetContext } from "../core/payloads/system.ts";
import { on } from "../platform/page-side/bridge-world.ts";
import { forget } from "./invoke.ts";

/** The application's menu, which follows what the page shows and has the page act. */
export const menu = {
  onAction: (listener: (action: string) => void) =>
    on(IPC.menuAction, (action) => listener(action as string)),
  setContext: (context: MenuSetContext) => forget(IPC.menuSetContext, context),
  nativeEdit: (role: Sent<typeof IPC.menuNativeEdit>["role"]) =>
    forget(IPC.menuNativeEdit, { role }),
};
