/*
 * Checks what ConnectorAccounts leaves behind when a sign-in fails, using a real store and stubs
 * for signing in and removing data. One test makes the saving fail; the other rejects the sign-in
 * itself and holds the clean-up open to look at the state in between.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { until } from "../../../tests/processes.ts";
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
  // A folder with something in it now blocks the file's place, so the next write fails. The first
  // account is still in the store's memory.
  await rm(file);
  await mkdir(join(file, "in the way"), { recursive: true });

  await assert.rejects(accounts.connectAccount("films"));
  // Only the failed account's data is removed. Its row had already reached the list in memory and
  // must be taken out again.
  assert.deepEqual(cleared, ["acc_2"]);
  assert.deepEqual(
    (await accounts.listAccounts()).map((one) => one.accountId),
    ["acc_1"],
  );
});

test("who asks again joins the sign-in that goes on, but none that was cancelled", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "accounts-"));
  const [cancelled, cleared] = [Promise.withResolvers<never>(), Promise.withResolvers<void>()];
  const accounts = new ConnectorAccounts({
    store: new ConnectorAccountStore(join(temp.path, "accounts.json")),
    auth: {
      connectInteractive: () => cancelled.promise,
      verifySession: async () => ({ valid: true }),
    },
    removeData: () => cleared.promise,
  });
  const connecting = accounts.connectAccount("films");
  assert.equal(accounts.signingIn("films", {})?.connecting, connecting);
  assert.equal(accounts.signingIn("films", { transport: "chrome-cdp" }), undefined);
  cancelled.reject(new Error("cancelled"));
  // The clean-up still hangs on "cleared" here, so the sign-in must stop being offered before its
  // promise rejects.
  await until(() => !accounts.signingIn("films", {}));
  cleared.resolve();
  await assert.rejects(connecting, /cancelled/);
});
