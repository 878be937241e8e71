import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import type { BrowserControlService } from "./browser-control.ts";

/** Answers pages about the creator's accounts. What does the work is loaded when they first ask. */
export function registerConnectorIpc(control: () => Promise<BrowserControlService>) {
  const accounts = async () => (await control()).profiles.accounts;
  handle(IPC.connectorsList, async (_call, asked) =>
    (await accounts()).listAccounts(asked?.platform),
  );
  handle(IPC.connectorsConnect, async (_call, { platform, ...how }) => {
    const { profiles, workbench } = await control();
    const begun = profiles.accounts.signingIn(platform, how);
    if (!begun) return profiles.accounts.connectAccount(platform, how);
    await workbench.openForAccount(begun.accountId); // its creator has lost sight of it
    return begun.connecting;
  });
  handle(IPC.connectorsVerify, async (_call, { accountId }) =>
    (await accounts()).verifyAccount(accountId),
  );
  handle(IPC.connectorsDisconnect, async (_call, { accountId }) =>
    (await accounts()).disconnectAccount(accountId),
  );
  handle(IPC.connectorsOpenWorkbench, async (_call, asked) =>
    (await control()).workbench.openForAccount(asked?.accountId),
  );
  handle(IPC.workbenchHandoffAction, async (_call, { action, targetId }) =>
    (await control()).workbench.resolveHandoff(action, targetId),
  );
}
