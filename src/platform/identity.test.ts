/*
 * Checks what identity.ts tells about the user's language and folders by faking what it asks:
 * environment variables, a file of the desktop, and shell scripts named like the system's
 * programs. The tests share one process and so its module state: systemLocale keeps the first
 * answer of a Mac, and a chosen language stays until it is reset.
 */
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { otherSystem } from "../../tests/other-system.ts";
import { home } from "../../tests/own-home.ts";
import { folder, setChosenLanguage, systemLocale, userLanguage } from "./identity.ts";

/**
 * An empty variable counts as unset: with LC_ALL "" the Korean LC_MESSAGES wins over LANG.
 * LANGUAGE wins only where it names another language: "es" leaves "es-MX" whole, "ja" replaces
 * "en-US", and "C" ignores it. A missing region is the likeliest one, so "ja" gives "JP".
 */
const locales: [variables: NodeJS.ProcessEnv, tag: string, spoken: string][] = [
  [{ LANG: "ja_JP.UTF-8" }, "ja-JP", "ja_JP"],
  [{ LANG: "en_US.UTF-8", LC_ALL: "", LC_MESSAGES: "ko_KR.UTF-8" }, "ko-KR", "ko_KR"],
  [{ LANG: "ja_JP.UTF-8", LC_ALL: "zh_Hant_HK.UTF-8@x" }, "zh-Hant-HK", "zh_HK"],
  [{ LANG: "es" }, "es", "es_ES"],
  [{ LANG: "es_MX.UTF-8", LANGUAGE: "es:en" }, "es-MX", "es_MX"],
  [{ LANG: "en_US.UTF-8", LANGUAGE: "ja:en_US" }, "ja", "ja_JP"],
  [{ LANG: "C.UTF-8", LANGUAGE: "ja" }, "en-US", "en_US"],
  [{ LANG: "C.UTF-8" }, "en-US", "en_US"],
  [{ LANG: "POSIX" }, "en-US", "en_US"],
  [{}, "en-US", "en_US"],
];
for (const [variables, tag, spoken] of locales) {
  test(`the system speaks ${tag} with ${JSON.stringify(variables)}`, (t) => {
    const { env } = process;
    t.after(() => {
      process.env = env;
    });
    // Replaced as a whole, so that no LC_ALL of the machine has a say.
    process.env = variables;
    const { language, region } = userLanguage();
    assert.deepEqual([systemLocale(), `${language}_${region}`], [tag, spoken]);
  });
}

test("a Mac speaks the first of its languages, also to what is opened from the Dock", async () => {
  const listed = '(\n    "ko-KR",\n    "en-KR"\n)'; // as macOS prints it
  const defaults = `#!/bin/sh\n[ "$*" = "read -g AppleLanguages" ] && echo '${listed}'`;
  await writeFile(join(home, "defaults"), defaults, { mode: 0o755 });
  using _ = otherSystem("darwin", home);
  assert.equal(systemLocale(), "ko-KR");
});

test("programs and sites are told the language that was chosen here", (t) => {
  t.after(() => setChosenLanguage(() => undefined));
  setChosenLanguage(() => "zh-TW");
  assert.deepEqual(userLanguage(), { language: "zh", region: "TW" });
});

test("the videos folder has the name that the desktop gave it", async () => {
  await writeFile(join(home, "user-dirs.dirs"), 'XDG_VIDEOS_DIR="$HOME/ビデオ"\n');
  assert.equal(folder("videos"), join(homedir(), "ビデオ"));
});

test("on Windows the videos folder is where its user has moved it", async (t) => {
  const { HOME } = process.env;
  t.after(() => Object.assign(process.env, { HOME }));
  // The file holds doubled backslashes, as in JSON, so parsing leaves a single one.
  const listed =
    '\ufeff[HKEY_CURRENT_USER\\…]\r\n"My Music"="C:\\\\a"\r\n"My Video"="D:\\\\Vídeos 映像"\r\n';
  await writeFile(join(home, "listed"), listed, "utf16le");
  // It writes to its third argument, the file that is read afterwards.
  const reg = `#!/bin/sh\n[ "$1 $4" = "export /y" ] && [ "\${2##*\\\\}" = "Shell Folders" ] && cp '${home}/listed' "$3"`;
  await writeFile(join(home, "reg"), reg, { mode: 0o755 });
  process.env.HOME = join(home, "none");
  await mkdir(join(home, "none", "Videos"), { recursive: true });
  // A folder with nothing but this file counts as left behind, so the registry is asked.
  await writeFile(join(home, "none", "Videos", "desktop.ini"), "");
  using _ = otherSystem("win32", home);
  assert.equal(folder("videos"), "D:\\Vídeos 映像");
  // The listing has no line for it, so the usual place stays.
  assert.equal(folder("downloads"), join(home, "none", "Downloads"));
});
