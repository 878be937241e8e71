/*
 * Runs the removal of unlisted accounts on a data folder filled with empty cookie files, and
 * compares which of them are left. The same files serve for all the lists, so the damaged lists
 * have to come first, while nothing may have been removed yet.
 */
import assert from "node:assert/strict";
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { home } from "../../../tests/own-home.ts";
import { removeUnlistedAccounts } from "./unlisted-accounts.ts";

test("only accounts that are listed stay signed in, unless the list is damaged", async () => {
  const userDataDir = join(home, "Tavren");
  const write = async (name: string, text: string) => {
    const file = join(userDataDir, name);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, text);
  };
  const account = { platform: "films", displayName: "Mara", status: "connected" };
  const listed = { ...account, accountId: "acc_1", transport: "electron" };
  // Written in sorted order, because `left` sorts what it finds and the two are compared directly.
  const cookies = [
    "browser-profiles/connector/films/acc_1/Cookies",
    "browser-profiles/connector/films/acc_2/Cookies",
    "browser-profiles/provider/voices/default/Cookies",
    "partitions/kept/connector+films+acc_1/Cookies",
    "partitions/kept/connector+films+acc_2/Cookies",
    "partitions/kept/provider+voices+default/Cookies",
  ];
  for (const name of cookies) await write(name, "");
  const left = async () => {
    const names = await readdir(userDataDir, { recursive: true });
    return names.filter((name) => name.endsWith("Cookies")).sort();
  };

  // In the first list the second account has no transport, and in the second `accounts` is no
  // array. Neither may cost any account its cookies.
  const unclear = [{ accounts: [listed, { ...account, accountId: "acc_2" }] }, { accounts: 1 }];
  for (const list of unclear) {
    await write("connectors/accounts.json", JSON.stringify(list));
    await removeUnlistedAccounts(userDataDir);
    assert.deepEqual(await left(), cookies);
  }
  // Now both places of acc_2 go, while the provider's stay although no list names them.
  await write("connectors/accounts.json", JSON.stringify({ accounts: [listed] }));
  await removeUnlistedAccounts(userDataDir);
  assert.deepEqual(
    await left(),
    cookies.filter((name) => !name.includes("acc_2")),
  );
});
