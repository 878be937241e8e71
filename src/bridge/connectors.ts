/*
 * Passes requests about connected accounts and the workbench to the main process, and tells a
 * listener when the accounts change. Optional fields are left out when they say nothing, with one
 * exception in connect.
 */
import { IPC } from "../core/ipc-table.ts";
import type { ConnectorsConnect } from "../core/payloads/browser.ts";
import type { Sent } from "../core/payloads/payloads.ts";
import { on } from "../platform/page-side/bridge-world.ts";
import { given, invoke } from "./invoke.ts";

type Action = Sent<typeof IPC.workbenchHandoffAction>["action"];

/** The creator's accounts on other platforms. */
export const connectors = {
  // An empty platform is dropped like a missing one, so both send {}.
  list: (platform?: string) => invoke(IPC.connectorsList, given({ platform })),
  connect(platform: string, options: Omit<ConnectorsConnect, "platform"> = {}) {
    const { transport, unattachedAuth } = options;
    // Tested against undefined because given would drop a false value, and the main process could
    // not tell it from a missing one.
    const unattached = unattachedAuth === undefined ? {} : { unattachedAuth };
    return invoke(IPC.connectorsConnect, { platform, ...given({ transport }), ...unattached });
  },
  verify: (accountId: string) => invoke(IPC.connectorsVerify, { accountId }),
  disconnect: (accountId: string) => invoke(IPC.connectorsDisconnect, { accountId }),
  openWorkbench: (accountId?: string) => invoke(IPC.connectorsOpenWorkbench, given({ accountId })),
  handoffAction: (action: Action, targetId?: string) =>
    invoke(IPC.workbenchHandoffAction, { action, ...given({ targetId }) }),
  onChanged: (listener: (accounts: unknown[]) => void) =>
    on(IPC.connectorsChanged, (accounts) => {
      // A push that isn't a list is ignored; its entries are not checked.
      if (Array.isArray(accounts)) listener(accounts);
    }),
};
