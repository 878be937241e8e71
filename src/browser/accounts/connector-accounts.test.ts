import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { ConnectorAccountStore } from "./account-store.ts";
import { ConnectorAccounts } from "./connector-accounts.ts";

test("no cookies stay behind when the list of accounts can't be written", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "accounts-"));
  const file = join(temp.path, "accounts.json");
  const cleared: string[] = [];
  let ids = 0;
  const accounts = new ConnectorAccounts({
    store: new ConnectorAccountStore(file, Date.now, () => `acc_${++ids}`),
    auth: {
      connectInteractive: async () => ({ displayName: "Mara" }),
      verifySession: async () => ({ valid: true }),
    },
    removeData: async ({ accountId }) => void cleared.push(accountId),
  });
  await accounts.connectAccount("films");
  await rm(file);
  await mkdir(join(file, "in the way"), { recursive: true });

  await assert.rejects(accounts.connectAccount("films"));
  assert.deepEqual(cleared, ["acc_2"]);
  assert.deepEqual(
    (await accounts.listAccounts()).map((one) => one.accountId),
    ["acc_1"],
  );
  await assert.rejects(accounts.disconnectAccount("acc_1"));
  assert.deepEqual(cleared, ["acc_2", "acc_1"]);
});
