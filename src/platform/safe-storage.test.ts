import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import test from "node:test";
import { openKeyring } from "../../tests/keyring.ts";
import { home } from "../../tests/own-home.ts";
import { folder } from "./identity.ts";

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

/** Seals as Windows does, for the user in USER. */
const POWERSHELL = `#!${process.execPath}
const script = Buffer.from(process.argv.at(-1), "base64").toString("utf16le");
if (!/ConvertTo-SecureString .+ConvertFrom-SecureString/.test(script)) process.exit(64);
const { isSealed, text } = JSON.parse(/ConvertFrom-Json '(.*)'/.exec(script)[1]);
const seal = process.env.USER + " ";
if (isSealed && !text.startsWith(seal)) process.exit(1);
process.stdout.write(isSealed ? text.slice(seal.length) : seal + text);
`;

test("on Windows a sealed text opens after the next start, for the same user alone", async (t) => {
  const [{ platform }, before] = [process, { ...process.env }];
  t.after(() => {
    Object.defineProperty(process, "platform", { value: platform });
    Object.assign(process.env, before);
  });
  writeFileSync(join(home, "powershell.exe"), POWERSHELL, { mode: 0o755 });
  Object.assign(process.env, { APPDATA: home, PATH: home + delimiter + before.PATH, USER: "ann" });
  Object.defineProperty(process, "platform", { value: "win32" });
  mkdirSync(folder("userData"), { recursive: true });
  const sealed = await (await start("ann")).seal("é");
  assert.equal(await (await start("ann again")).open(sealed), "é");
  process.env.USER = "ben";
  const other = await start("ben");
  await assert.rejects(other.open(sealed));
  assert.equal(await other.open(await other.seal("é")), "é");
});
