import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import test from "node:test";
import { openKeyring } from "../../tests/keyring.ts";
import { home } from "../../tests/own-home.ts";
import { folder } from "./identity.ts";

/** As another start of the application has it. */
async function start(name: string): Promise<typeof import("./safe-storage.ts").safeStorage> {
  // Modules are cached by their whole URL, query included, so a new name gives a new instance with
  // no state from earlier ones. A repeated name would return the old one.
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
  // Turning around every bit of the last byte makes sure that it differs, whatever it was.
  changed[changed.length - 1] = ~(changed.at(-1) ?? 0);
  await assert.rejects(first.open(changed.toString("base64")));
  await assert.rejects(first.open(""));
  // This instance began without a keyring and must still refuse, although the environment now
  // leads to one.
  await assert.rejects(without.open(sealed), /no keyring/);
});

/** Seals as Windows does, for the user in USER. */
const POWERSHELL = `#!${process.execPath}
const script = Buffer.from(process.argv.at(-1), "base64").toString("utf16le");
const asked = JSON.parse(/ConvertFrom-Json '(.*)'/.exec(script)[1]);
const seal = process.env.USER + "-";
if (/ConvertFrom-SecureString/.test(script)) {
  const [, length] = /New-Object byte\\[\\] (\\d+)/.exec(script);
  const made = require("crypto").randomBytes(+length).toString("base64");
  process.stdout.write(seal + made + " " + made);
} else if (asked.startsWith(seal)) process.stdout.write(asked.slice(seal.length));
else process.exit(1);
`;

/** The keychain of the user in USER. It takes secrets by its input alone, where no other program reads them. */
const SECURITY = `#!/bin/sh
kept="\${0%/*}/$USER-$3-$5"
case "$1" in
  find-generic-password) [ "$2 $4 $6" = "-a -s -w" ] && [ -e "$kept" ] || exit 44; cat "$kept" ;;
  -i) read -r add a account s service w secret
    [ "$add $a $s $w" = "add-generic-password -a -s -w" ] || exit 2
    echo "$secret" > "\${0%/*}/$USER-$account-$service" ;;
esac
`;

for (const [system, program, script] of [
  ["win32", "powershell.exe", POWERSHELL],
  ["darwin", "security", SECURITY],
] as const) {
  test(`on ${system} a sealed text opens after the next start, for the same user alone`, async (t) => {
    const [{ platform }, before] = [process, { ...process.env }];
    // Registered before anything is changed, so the platform and the old values come back even
    // when an assertion fails.
    t.after(() => {
      Object.defineProperty(process, "platform", { value: platform });
      Object.assign(process.env, before);
    });
    writeFileSync(join(home, program), script, { mode: 0o755 });
    // The folder with the script comes first, so a program looked up by name is found there before
    // a real one.
    const PATH = home + delimiter + before.PATH;
    Object.assign(process.env, { APPDATA: home, PATH, USER: "ann" });
    // process.platform is read-only, so a plain assignment would throw.
    Object.defineProperty(process, "platform", { value: system });
    mkdirSync(folder("userData"), { recursive: true });
    const sealed = await (await start(`${system} ann`)).seal("é");
    assert.equal(await (await start(`${system} ann again`)).open(sealed), "é");
    // Both scripts go by USER: the Windows one exits with 1 because the sealed text begins with
    // "ann-", and the macOS one finds no file whose name begins with "ben-".
    process.env.USER = "ben";
    const other = await start(`${system} ben`);
    await assert.rejects(other.open(sealed));
    // Shows that the refusal came from the change of user, as ben can seal and open a text of his
    // own.
    assert.equal(await other.open(await other.seal("é")), "é");
  });
}
