/*
 * Checks which browser is chosen on each system, where its data lies and how a running one is
 * found. Most tests describe a computer through a `ChromeFinder` with recorded answers, so macOS
 * and Windows can be played anywhere. The others lay real files in a temporary folder where their
 * content matters.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdir, mkdtempDisposable, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { defaultBrowserUserDataDirs } from "./browser-folders.ts";
import type { ChromeFinder } from "./chrome-finder.ts";
import { candidateBrowserPaths, findSystemChrome, requireSystemChrome } from "./find-chrome.ts";
import { activateRunningDefaultBrowser, probeLiveUserBrowserCdp } from "./live-browser.ts";

/** Programs answer as they were recorded to; the rest are silent. */
const answering = (answers: Record<string, string>) => async (file: string, args: string[]) => {
  const asked = [file, ...args].join(" ");
  // The first entry whose words occur anywhere in the call wins, so the order of the answers
  // counts when several would fit.
  return Object.entries(answers).find(([words]) => asked.includes(words))?.[1] ?? null;
};

const handler = (scheme: string, role: string, date?: number) => ({
  LSHandlerURLScheme: scheme,
  LSHandlerRoleAll: role,
  ...(date !== undefined && { LSHandlerModificationDate: date }),
});
/**
 * The handlers stand for the list in which macOS keeps the program for each kind of address.
 * Further answers are looked at after it.
 */
const mac = (handlers: object[], answers: Record<string, string> = {}): ChromeFinder => ({
  platform: "darwin",
  homeDir: "/Users/ada",
  env: {},
  // Candidates are listed whether or not they exist, so this doesn't shorten the list.
  exists: () => false,
  execCommand: answering({
    "launchservices.secure.plist": JSON.stringify({ LSHandlers: handlers }),
    ...answers,
  }),
});
/**
 * Laid out as the registry tool prints a value, blank line and indentation included, since the
 * code has to find its way through them.
 */
const choice = (id: string) => `\r\n    ProgId    REG_SZ    ${id}\r\n`;
const command = (text: string) => `\r\n    (Default)    REG_EXPAND_SZ    ${text}\r\n`;
/**
 * `id` is the user's choice for https, and `open` the command that is registered under that id.
 * `files` are the only paths that exist.
 */
const windows = (id: string, open: string, files: string[] = []): ChromeFinder => ({
  platform: "win32",
  homeDir: "C:\\Users\\ada",
  env: { LocalAppData: "D:\\Local" },
  exists: (path) => files.includes(path),
  execCommand: answering({ "https\\UserChoice": choice(id), [`HKCR\\${id}\\`]: command(open) }),
});

/**
 * Each row has the expected first browser and the number of all candidates once duplicates are
 * gone. The counts show where the first came from: a Mac has 16 usual places, so Brave in its
 * usual one leaves 16, while two copies on other volumes make 18. On Windows a further path turns
 * 21 into 22. A change to the usual places changes these numbers.
 */
const firsts: [string, ChromeFinder, first: string | undefined, count: number][] = [
  [
    "the newest program for https, though another one opens http since",
    mac([
      handler("https", "com.apple.Safari", 5),
      handler("https", "com.brave.Browser", 7),
      handler("http", "com.google.chrome", 9),
    ]),
    "brave /Applications/Brave Browser.app/Contents/MacOS/Brave Browser",
    16,
  ],
  [
    "one outside of the usual folders",
    mac([handler("https", "com.google.chrome")], {
      '== "com.google.Chrome"': "/Volumes/Old/Google Chrome.app\n/Volumes/New/Google Chrome.app\n",
    }),
    "chrome /Volumes/New/Google Chrome.app/Contents/MacOS/Google Chrome",
    18,
  ],
  [
    "Safari, which can't be driven",
    mac([handler("https", "com.apple.Safari")]),
    "chrome /Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
    16,
  ],
  [
    "a path with a variable in it",
    windows("VivaldiHTM.X", '"%LOCALAPPDATA%\\Vivaldi\\vivaldi.exe" --single-argument %1'),
    "vivaldi D:\\Local\\Vivaldi\\vivaldi.exe",
    22,
  ],
  [
    "an unknown one with Chromium's library beside it",
    windows("Other", "D:\\other\\other.exe %1", ["D:\\other\\chrome_elf.dll"]),
    "chromium D:\\other\\other.exe",
    22,
  ],
  [
    "an entry that is no browser's name",
    windows('Chrome" & calc', "D:\\calc.exe"),
    "chrome D:\\Local\\Google\\Chrome\\Application\\chrome.exe",
    21,
  ],
  [
    "the one that is named, before the creator's own",
    {
      platform: "linux",
      env: { TAVREN_CHROME_PATH: " /opt/mine " },
      execCommand: answering({ "xdg-settings get": "brave-browser.desktop\n" }),
    },
    "chrome /opt/mine",
    28,
  ],
];
for (const [what, finder, first, count] of firsts) {
  test(`the browser to try first: ${what}`, async () => {
    const found = await candidateBrowserPaths(finder);
    assert.equal(`${found[0]?.kind} ${found[0]?.executablePath}`, first);
    assert.equal(found.length, count);
    // As many different paths as candidates: none is listed twice.
    assert.equal(new Set(found.map(({ executablePath }) => executablePath)).size, count);
  });
}

test("an unknown application of a Mac is a browser only with Chromium's crash handler in it", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "browsers-"));
  // Builds an application with Chromium's crash handler in each of the named frameworks, and tells
  // which program is found when that application is the one for https.
  const firstWith = async (app: string, ...frameworks: string[]) => {
    for (const name of frameworks) {
      const helpers = join(temp.path, app, "Contents/Frameworks", name, "Helpers");
      await mkdir(helpers, { recursive: true });
      await writeFile(join(helpers, "chrome_crashpad_handler"), "");
    }
    const finder = mac([handler("https", "org.own.browser")], {
      'mdfind kMDItemCFBundleIdentifier ==[c] "org.own.browser"': `${join(temp.path, app)}\n`,
      "Info.plist": '{"CFBundleExecutable":"Own"}',
    });
    // The program itself is never written, so its path is let through by its ending. The crash
    // handlers are looked for on the disk.
    const exists = (path: string) => existsSync(path) || path.endsWith("/Own");
    return (await findSystemChrome({ ...finder, exists }))?.executablePath;
  };
  assert.equal(await firstWith("Plain.app"), undefined);
  const own = join(temp.path, "Own.app/Contents/MacOS/Own");
  assert.equal(await firstWith("Own.app", "Own Framework.framework"), own);
  // An Electron application carries the same crash handler without being a browser. It must be
  // turned down even if another framework would fit.
  const shell = "Electron Framework.framework";
  assert.equal(await firstWith("Notes.app", shell, "Own Framework.framework"), undefined);
});

test("without a browser it says what is missing", async () => {
  // With `exists` replaced and no `execCommand` given, no program of the real computer is asked.
  // The result is therefore the same where a browser is installed.
  await assert.rejects(requireSystemChrome({ exists: () => false }), {
    name: "ChromeNotFoundError",
    code: "chrome_not_installed",
    message:
      "chrome_not_installed: Google Chrome or Microsoft Edge is required on this computer for external browser sign-in.",
  });
});

test("a browser's channel has its own folder beside the usual one", async () => {
  // The path contains "chrome beta", which is the word for that channel on Windows.
  const beta = { kind: "chrome", executablePath: "C:\\Google\\Chrome Beta\\chrome.exe" } as const;
  const found = await defaultBrowserUserDataDirs(beta, windows("", ""));
  // The finder's variable is spelled `LocalAppData`, and a plain object tells capitals apart, so
  // the root comes from `homeDir`.
  const root = "C:\\Users\\ada\\AppData\\Local\\Google";
  assert.deepEqual(found, [`${root}\\Chrome Beta\\User Data`, `${root}\\Chrome\\User Data`]);
});

test("the creator's running browser is found while it runs, and brought forward", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "browsers-"));
  const folder = join(temp.path, "google-chrome");
  await mkdir(folder);
  const opened: string[] = [];
  const finder: ChromeFinder = {
    platform: "linux",
    env: { XDG_CONFIG_HOME: temp.path },
    // The only program that exists, and so the one whose folder is searched and which is brought
    // forward.
    exists: (path) => path === "/usr/bin/google-chrome",
    runOpenCommand: async (file, args) => opened.push([file, ...args].join(" ")),
  };
  // Chromium writes this file when it can be driven over a port: the port in the first line, the
  // path of the socket in the second.
  const portFile = (text: string) => writeFile(join(folder, "DevToolsActivePort"), text);
  const probed = async () => (await probeLiveUserBrowserCdp(finder))?.wsUrl;
  await portFile("9222\n/devtools/browser/a1\n");
  // The file outlives the browser, so without a lock on the profile it proves nothing.
  assert.equal(await probed(), undefined); // it has quit
  // Chromium's lock is a link that needs no target: its text names the computer and the process.
  // This test's own id stands for a browser that is alive.
  await symlink(`host-${process.pid}`, join(folder, "SingletonLock"));
  assert.equal(await probed(), "ws://127.0.0.1:9222/devtools/browser/a1");
  // Above 65535, the highest port there is. The lock still holds, so only the number can be the
  // reason.
  await portFile("70000\n");
  assert.equal(await probed(), undefined);

  // A web address is passed on to the browser. For a file's address the browser is only brought
  // forward, which is why the second call below has no argument.
  for (const address of ["https://films.example/a", "file:///etc/passwd"]) {
    await activateRunningDefaultBrowser(address, finder);
  }
  const program = "/usr/bin/google-chrome";
  assert.deepEqual(opened, [`${program} https://films.example/a`, program]);
});
