import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { lstat, mkdir, mkdtemp, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import test, { after } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { otherSystem } from "../../tests/other-system.ts";
import { openExternal, openPath, powerBlocker, showInFolder, trash } from "./system.ts";

// No test may open windows on the developer's desktop: these stand in for its programs.
const temp = await mkdtemp(join(tmpdir(), "tavren-system-"));
after(() => rm(temp, { recursive: true }));
process.env.PATH = `${temp}${delimiter}${process.env.PATH}`;
process.env.XDG_DATA_HOME = join(temp, "data");
// Nothing listens at this path, so the call to the file manager fails and `showInFolder` has to
// open the folder instead.
process.env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${temp}/no-bus`;
// That this is set at all makes `hasSystemBus` true, so the blocker starts `systemd-inhibit` on a
// computer without a bus too.
process.env.DBUS_SYSTEM_BUS_ADDRESS = `unix:path=${temp}/no-bus`;

async function standIn(name: string, script: string) {
  // The script changes to the temporary folder first, so a plain `>opened` lands where `appears`
  // looks.
  await writeFile(join(temp, name), `#!/bin/sh\ncd '${temp}'\n${script}\n`, { mode: 0o755 });
}

/**
 * The shell creates the file before `echo` has written to it, so only a final newline counts as
 * done. There is no time limit here.
 */
async function appears(name: string): Promise<string> {
  for (;;) {
    const text = await readFile(join(temp, name), "utf8").catch(() => "");
    if (text.endsWith("\n")) return text.trim();
    await sleep(20);
  }
}

async function goes(name: string) {
  while (existsSync(join(temp, name))) await sleep(20);
}

const isRunning = (pid: string) => {
  try {
    // Signal 0 is not delivered: it only asks whether the process exists, and throws if it
    // doesn't.
    return process.kill(Number(pid), 0);
  } catch {
    return false;
  }
};

/** A process of its own that has this module, to be killed. */
function studio(code: string) {
  // Code given by `--eval` has no place of its own beside this file, so the module is imported by
  // its full URL.
  const script = `import * as system from ${JSON.stringify(import.meta.resolve("./system.ts"))};\n${code}`;
  const args = ["--input-type=module", "--eval", script];
  // Detached, the child leads a process group of its own, which a test can signal without hitting
  // the test runner.
  const child = spawn(process.execPath, args, { detached: true, stdio: "inherit" });
  after(() => child.kill("SIGKILL"));
  return child;
}

test("an address reaches the browser as it is, whatever a shell would make of it", async () => {
  await standIn("xdg-open", 'echo "$#" "$1" >opened');
  await openExternal("https://site.example/?q=$(id)&a=`id`;b|c'd");
  // The leading 1 is the count of arguments: the address came as one piece. Parsing the URL turns
  // the quote in its query into %27.
  assert.equal(await appears("opened"), "1 https://site.example/?q=$(id)&a=`id`;b|c%27d");
});

// The first three parse but have another protocol. `--help` is no URL, so `URL.parse` gives null,
// which is refused by the same check.
for (const address of ["file:///etc/passwd", "javascript:alert(1)", "tavren://open", "--help"]) {
  test(`not opened in the browser: ${address}`, async () => {
    await standIn("xdg-open", "echo yes >wrong");
    await assert.rejects(openExternal(address), /only web addresses/);
    await assert.rejects(readFile(join(temp, "wrong")));
  });
}

test("what can't be opened says why", async () => {
  await standIn("xdg-open", "exit 3");
  await assert.rejects(openExternal("https://site.example/"), /no program could open it/);
  // `openPath` gives the reason as text where `openExternal` rejects. A path that is gone fails at
  // `access`, before any program is started.
  assert.match(await openPath(temp), /no program could open it/);
  assert.match(await openPath(join(temp, "gone")), /no such file/);
});

test("a file is shown by opening its folder when no file manager answers", async () => {
  await standIn("xdg-open", 'echo "$1" >shown');
  await mkdir(join(temp, "it's"));
  await showInFolder(join(temp, "it's", "clip.mp4"));
  assert.equal(await appears("shown"), join(temp, "it's"));
});

test("the user's browser outlives the studio", async () => {
  // `exec` keeps the process id, so the number written is that of the running `sleep`. It doesn't
  // end within 3 seconds, so `launch` counts it as started.
  await standIn("xdg-open", "echo $$ >browser; exec sleep 60");
  const child = studio(
    'await system.openExternal("https://site.example/"); setInterval(() => {}, 1000);',
  );
  const browser = await appears("browser");
  process.kill(-Number(child.pid), "SIGINT"); // Ctrl+C in a terminal reaches the whole group
  await once(child, "exit");
  assert.ok(isRunning(browser));
  process.kill(Number(browser));
});

test("the trash takes a link and leaves what it leads to", async () => {
  const film = join(temp, "film.mp4");
  // The leading dash would read as an option, but `trash` passes on the full path.
  const link = join(temp, "-link.mp4");
  await writeFile(film, "film");
  await symlink(film, link);
  await trash(link);
  await assert.rejects(lstat(link));
  assert.equal(await readFile(film, "utf8"), "film");
  assert.ok((await lstat(join(temp, "data/Trash/files/-link.mp4"))).isSymbolicLink());
  await assert.rejects(trash(link), /No such file/);
});

test("the computer is kept awake until the blocker stops or the studio dies", async () => {
  // As the real one does, it holds on while the command behind its options runs.
  await standIn(
    "systemd-inhibit",
    'why=$(echo "$3" | cut -d= -f2); echo "$1" >"$why"; "$4"; rm "$why"',
  );
  const id = powerBlocker.start("export");
  assert.equal(await appears("export"), "--what=sleep");
  assert.ok(powerBlocker.isStarted(id));
  powerBlocker.stop(id);
  assert.ok(!powerBlocker.isStarted(id));
  await goes("export");

  const child = studio('system.powerBlocker.start("turn"); setInterval(() => {}, 1000);');
  await appears("turn");
  // SIGKILL leaves the studio no chance to clean up. The system closes its end of the pipe, `cat`
  // ends, and the file goes.
  child.kill("SIGKILL");
  await goes("turn");
});

test("a computer that can't be kept awake stops no work", async () => {
  await standIn("systemd-inhibit", "exit 1");
  const ids = [powerBlocker.start("one"), powerBlocker.start("two")];
  // Time for both scripts to fail. Their exit is only logged, so the ids count as started until
  // they are stopped.
  await sleep(100);
  assert.deepEqual(ids.map(powerBlocker.isStarted), [true, true]);
  for (const id of ids) powerBlocker.stop(id);
});

test("on Windows files are opened, shown and kept for the trash whatever their names", async () => {
  const film = join(temp, "a,b Jim’s 保存.mp4");
  await writeFile(film, "film");
  await standIn("explorer.exe", 'echo "$#" "$1" >explored; exit 1'); // as the real one always ends
  await standIn("powershell.exe", 'for last; do :; done; echo "$last" >recycled');
  using _ = otherSystem("win32");
  assert.equal(await openPath(film), "");
  assert.equal(await appears("explored"), `1 "${film}"`);
  // `explore` returns once the program has been spawned, so the old file would be taken for the
  // next answer.
  await rm(join(temp, "explored"));
  await showInFolder(film);
  assert.equal(await appears("explored"), `1 /select,"${film}"`);
  await trash(film, temp);
  const script = Buffer.from(await appears("recycled"), "base64").toString("utf16le");
  // PowerShell takes the curly quote for a closing one too, so it is doubled inside the quoted
  // text.
  assert.ok(script.includes(`ConvertFrom-Json '["${film.replace("’", "’’")}","${temp}"]'\n`));
  await standIn("powershell.exe", "exit 1"); // such as a drive without a bin
  await assert.rejects(trash(film));
});

/** Runs its script as the real one would, with a trash in the home folder. */
const OSASCRIPT = `#!${process.execPath}
const [language, name, option, script, ...given] = process.argv.slice(2);
if ([language, name, option].join(" ") !== "-l JavaScript -e") process.exit(2);
const trashItemAtURLResultingItemURLError = (file, made, fault) => {
  if (made !== null || fault !== null) throw new Error("these can't be given back");
  const path = require("url").fileURLToPath(file);
  try {
    require("fs").renameSync(path, process.env.HOME + "/.Trash/" + require("path").basename(path));
    return true;
  } catch {
    return false;
  }
};
const $ = {
  NSURL: { URLWithString: (text) => new URL(text) },
  NSFileManager: { defaultManager: { trashItemAtURLResultingItemURLError } },
};
new Function("$", "ObjC", script + "; return run")($, { import() {} })(given);
`;

test("on every Mac files go to the trash whatever their names, and what stays is told", async () => {
  const { platform } = process;
  const { HOME } = process.env;
  await writeFile(join(temp, "osascript"), OSASCRIPT, { mode: 0o755 });
  await mkdir(join(temp, ".Trash"));
  const names = ["50% #1?.mp4", "가 é.mp4"];
  for (const name of names) await writeFile(join(temp, name), name);
  process.env.HOME = temp;
  Object.defineProperty(process, "platform", { value: "darwin" });
  try {
    // The missing file comes first, to show that the names after it are still moved. The pattern
    // ends at `gone.mp4`, so the moved ones are not listed as left.
    const all = ["gone.mp4", ...names].map((name) => join(temp, name));
    await assert.rejects(trash(...all), /no trash for .*gone\.mp4$/m);
    for (const name of names)
      assert.equal(await readFile(join(temp, ".Trash", name), "utf8"), name);
  } finally {
    Object.defineProperty(process, "platform", { value: platform });
    process.env.HOME = HOME;
  }
});
