import assert from "node:assert/strict";
import test from "node:test";
import { openKeyring } from "../../tests/keyring.ts";

/** As another start of the application has it. */
async function start(name: string): Promise<typeof import("./safe-storage.ts").safeStorage> {
  return (await import(`./safe-storage.ts?${name}`)).safeStorage;
}

test("a sealed text opens as long as the keyring does, and only unchanged", async () => {
  delete process.env.DBUS_SESSION_BUS_ADDRESS;
  process.env.XDG_RUNTIME_DIR = "/nowhere";
  const without = await start("without");
  assert.equal(await without.isAvailable(), false);
  await assert.rejects(without.seal("é"), /no keyring/);

  await using keyring = await openKeyring();
  Object.assign(process.env, keyring.env);
  const first = await start("first");
  assert.equal(await first.isAvailable(), true);
  const sealed = await first.seal("é");
  assert.equal(await (await start("second")).open(sealed), "é");
  const changed = Buffer.from(sealed, "base64");
  changed[changed.length - 1] = ~(changed.at(-1) ?? 0);
  await assert.rejects(first.open(changed.toString("base64")));
  await assert.rejects(first.open(""));
  await assert.rejects(without.open(sealed), /no keyring/);
});
