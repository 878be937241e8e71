/*
 * Runs ConnectorAccountStore on real files in temporary folders that go away with each test. The
 * clock and the ids count up from 1, so exact rows can be expected. Calling open() gives another
 * store on the same file, which has to read from disk because it shares no list with the first.
 */
import assert from "node:assert/strict";
import {
  chmod,
  mkdir,
  mkdtempDisposable,
  readdir,
  readFile,
  stat,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { ConnectorAccountStore } from "./account-store.ts";

const account = {
  platform: "films",
  displayName: "Mara",
  transport: "electron",
  status: "connected",
} as const;

async function storeIn(folder: string) {
  let now = 0;
  let id = 0;
  const file = join(folder, "connectors", "accounts.json");
  const open = () =>
    new ConnectorAccountStore(
      file,
      () => ++now,
      () => `acc_${++id}`,
    );
  return { file, open, store: open() };
}

test("accounts are kept in their order, and changes that come together all count", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "accounts-"));
  const { file, store, open } = await storeIn(temp.path);
  // Neither call waits for the other, yet the store takes them in turn: the first gets time 1 and
  // acc_1, the second time 2 and acc_2.
  await Promise.all([
    store.upsert({ ...account, handle: "@mara" }),
    store.upsert({ ...account, platform: "sounds" }),
  ]);
  // The handle is left out, so it must be gone afterwards, while createdAt stays 1 and
  // lastVerifiedAt becomes 3.
  await store.upsert({ ...account, accountId: "acc_1", displayName: "Mara B." });
  await store.updateStatus("acc_2", "expired", { displayName: "M" });
  assert.equal(await store.updateStatus("acc_9", "expired"), null);
  // The order of keys matters, since the file's text is compared with JSON made from these rows.
  const kept = [
    { accountId: "acc_1", ...account, displayName: "Mara B.", createdAt: 1, lastVerifiedAt: 3 },
    {
      accountId: "acc_2",
      ...account,
      platform: "sounds",
      displayName: "M",
      status: "expired",
      createdAt: 2,
      lastVerifiedAt: 4,
    },
  ];
  assert.deepEqual(await open().list(), kept);
  assert.equal(
    await readFile(file, "utf8"),
    `${JSON.stringify({ schemaVersion: 1, accounts: kept }, null, 2)}\n`,
  );
  assert.equal((await stat(file)).mode & 0o777, 0o600);
  assert.deepEqual(await store.list("films"), kept.slice(0, 1));
  assert.equal((await store.remove("acc_1"))?.displayName, "Mara B.");
  assert.deepEqual(await open().list(), kept.slice(1));
});

test("what can't be understood is kept aside, and what can't be read is never written over", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "accounts-"));
  const { file, store, open } = await storeIn(temp.path);
  await mkdir(join(temp.path, "connectors"));
  const rows = [
    { ...account, accountId: "acc_8" },
    { ...account, accountId: "acc_9", transport: "live-user-chrome" },
  ];
  await writeFile(file, JSON.stringify({ accounts: rows }));
  assert.deepEqual(
    (await open().list()).map(({ accountId }) => accountId),
    ["acc_8"],
  );

  await writeFile(file, '{"accounts": [');
  // This store has not read before, so it meets the cut-off JSON now. Listing gives nothing, and
  // the next change must save the old text under another name before writing.
  assert.deepEqual(await store.list(), []);
  await store.upsert(account);
  const [aside = ""] = (await readdir(join(temp.path, "connectors"))).filter((name) =>
    name.includes("unreadable"),
  );
  assert.equal(await readFile(join(temp.path, "connectors", aside), "utf8"), '{"accounts": [');

  // A folder can't be read as a file, whoever asks.
  const folder = join(temp.path, "other");
  // Reading a folder fails with EISDIR, not ENOENT. Listing hides that error, but a change must
  // reject instead of starting from an empty list.
  await mkdir(join(folder, "accounts.json"), { recursive: true });
  const blocked = new ConnectorAccountStore(join(folder, "accounts.json"));
  assert.deepEqual(await blocked.list(), []);
  await assert.rejects(blocked.upsert(account), { code: "EISDIR" });
  await chmod(folder, 0o700);
});
