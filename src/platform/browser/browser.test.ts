/*
 * Starts real browsers and checks what a user, a site or another program would notice of them:
 * windows, leftovers on the disk, languages and file names. Each test calls `ensureDisplay`,
 * `prepareProfile` and `startBrowser` in this order, on a profile folder of its own, so that no
 * browser meets another's lock. What a browser does in its own time is awaited with `until`.
 * Changes to `process.env` and to the chosen language are undone after a test, because the tests
 * share one process.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, readFile, readlink, rm, symlink, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { basename, dirname, join } from "node:path";
import { test } from "node:test";
import { home } from "../../../tests/own-home.ts";
import { processesFor, until } from "../../../tests/processes.ts";
import { ensureDisplay } from "../display.ts";
import { setChosenLanguage } from "../identity.ts";
import { run } from "../run.ts";
import { startBrowser } from "./browser.ts";
import { prepareProfile } from "./browser-profile.ts";
import { ruleDownloads } from "./downloads.ts";

test("a lock left from before a restart costs no other program its life", async () => {
  const profile = join(home, "profile");
  const other = spawn("sleep", ["60"]);
  await mkdir(profile);
  // This process lives, so its number alone would make it look like the profile's holder.
  await symlink(`computer-${other.pid}`, join(profile, "SingletonLock"));
  const socket = join(home, "gone", "SingletonSocket");
  await mkdir(dirname(socket));
  // A plain file takes no connections. So `prepareProfile` finds no living browser behind the
  // lock, neither waits for one nor kills the number, and clears the folder away.
  await writeFile(socket, "");
  await symlink(socket, join(profile, "SingletonSocket"));

  await ensureDisplay();
  await prepareProfile(profile);
  const browser = await startBrowser({ profile });
  await browser.close();
  assert.ok(!existsSync(dirname(socket)));
  assert.equal(other.signalCode, null);
  // `kill` returns true only if the signal could be sent, and it also ends the helper.
  assert.ok(other.kill());
});

test("on a Wayland desktop its windows are those of X11, whose ways they need", async (t) => {
  await ensureDisplay();
  // The display's name is looked up in `XDG_RUNTIME_DIR`, so "way" means the file of that name in
  // `home`.
  const desktop = { XDG_RUNTIME_DIR: home, XDG_SESSION_TYPE: "wayland", WAYLAND_DISPLAY: "way" };
  Object.assign(process.env, desktop);
  t.after(() => {
    for (const name in desktop) delete process.env[name];
  });
  await writeFile(join(home, "way"), ""); // whoever asks there fails
  const profile = join(home, "wayland");
  await prepareProfile(profile);
  const browser = await startBrowser({
    profile,
    firstWindow: "data:text/html,<title>Seen</title>",
  });
  t.after(() => browser.close());
  // `xwininfo` lists the windows of the X server alone: a title found there belongs to an X11
  // window.
  await until(async () => {
    const listed = await run("xwininfo", ["-root", "-tree"], AbortSignal.timeout(10_000));
    return listed.toString().includes('"Seen"');
  });
});

test("a page that nobody sees brings no list of suggestions for an address bar", async (t) => {
  const profile = join(home, "suggestions");
  await ensureDisplay();
  await prepareProfile(profile);
  const browser = await startBrowser({ profile });
  t.after(() => browser.close());
  const window = { newWindow: true, windowState: "minimized" } as const;
  for (const url of ["data:,1", "data:,2"])
    await browser.root.call("Target.createTarget", { url, ...window });
  // The empty entry matches targets of every type. Without a filter some types are left out of the
  // answer, and the test could pass for that reason.
  const { targetInfos } = await browser.root.call("Target.getTargets", { filter: [{}] });
  const drawn = targetInfos.filter(({ type }: { type: string }) => type === "browser_ui");
  assert.deepEqual(drawn, []);
});

test("further windows leave no measurements on the disk", async (t) => {
  const profile = join(home, "windows");
  const left = join(profile, "DeferredBrowserMetrics");
  await ensureDisplay();
  await prepareProfile(profile);
  // Made by hand, so that its absence at the end shows a removal and not just that nothing was
  // written.
  await mkdir(left); // not every browser measures
  const browser = await startBrowser({ profile });
  t.after(() => browser.close());
  await browser.openWindow("data:text/html,");
  assert.ok(!existsSync(left));
});

test("further windows open when the system has cleaned away the browser's temporary files", async (t) => {
  const profile = join(home, "cleaned");
  await ensureDisplay();
  await prepareProfile(profile);
  const browser = await startBrowser({ profile });
  t.after(() => browser.close());
  // Removes the folder that the link points to. The link itself stays in the profile and now leads
  // nowhere.
  await rm(dirname(await readlink(join(profile, "SingletonSocket"))), { recursive: true });
  // The proof is the new page among the targets, not the end of this call.
  void browser.openWindow("data:text/html,<title>Further</title>");
  await until(async () => {
    const { targetInfos } = await browser.root.call("Target.getTargets");
    return targetInfos.some(({ title }) => title === "Further");
  });
});

test("sites are asked for the user's language, which the browser itself may not speak", async (t) => {
  const { LANG } = process.env;
  process.env.LANG = "es_MX.UTF-8";
  t.after(() => {
    process.env.LANG = LANG;
  });
  const profile = join(home, "spanish");
  await ensureDisplay();
  await prepareProfile(profile);
  // A title is text, so the list of languages becomes one string joined by commas, which the
  // targets then show.
  const firstWindow = "data:text/html,<script>document.title = navigator.languages</script>";
  const browser = await startBrowser({ profile, firstWindow });
  t.after(() => browser.close());
  await until(async () => {
    const { targetInfos } = await browser.root.call("Target.getTargets");
    return targetInfos.some(({ title }) => title === "es-MX,es,en-US,en");
  });
  // Without the package with its languages nothing in its pages would tell.
  // Some of its processes write over what they began with.
  const environments = [...processesFor(profile).keys()].map((pid) =>
    readFile(`/proc/${pid}/environ`, "utf8").catch(() => ""),
  );
  // Entries in `environ` end with a zero byte. Asking for one on both sides matches a whole entry,
  // and joining with one keeps the processes apart. One that has ended gives an empty text.
  assert.match((await Promise.all(environments)).join("\0"), /\0LANGUAGE=es_MX\0/);
});

test("files of older Korean sites keep their names, also in a browser that speaks English", async (t) => {
  t.after(() => setChosenLanguage(() => undefined));
  // Comes before `prepareProfile`, which writes the character set for older sites into the
  // preferences.
  setChosenLanguage(() => "ko");
  const site = createServer((_request, response) => {
    // `latin1` turns each byte into one character and headers are sent the same way, so the six
    // bytes arrive unchanged and without a word on their character set. Read rightly they are
    // three syllables.
    const name = Buffer.from("c8bfb0fac0bd", "hex").toString("latin1"); // in the character set of Korea
    response.writeHead(200, { "content-disposition": `attachment; filename="${name}.mp3"` });
    response.end("sound");
  });
  t.after(() => site.close());
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(site.listen(0, "127.0.0.1"), "listening");
  const profile = join(home, "korean");
  await ensureDisplay();
  await prepareProfile(profile);
  const browser = await startBrowser({ profile });
  t.after(() => browser.close());
  await ruleDownloads(browser.root);
  // Listens before the window opens, as a small file may be complete at once.
  const saved = new Promise<string>((resolve) => {
    browser.root.on("Browser.downloadProgress", ({ state, filePath }) => {
      if (state === "completed") resolve(filePath ?? "");
    });
  });
  void browser.openWindow(`http://127.0.0.1:${(site.address() as AddressInfo).port}`);
  assert.equal(basename(await saved), "효과음.mp3");
});

// The first locale says nothing of UTF-8, the second names a language that does not exist.
for (const LANG of ["C", "xx_XX.UTF-8"]) {
  test(`files of any name can be given where the system's locale is ${LANG}`, async (t) => {
    const before = process.env.LANG;
    process.env.LANG = LANG;
    t.after(() => {
      process.env.LANG = before;
    });
    const film = join(home, "映画 ñandú.mp4");
    await writeFile(film, "film");
    const profile = join(home, LANG);
    await ensureDisplay();
    await prepareProfile(profile);
    const browser = await startBrowser({
      profile,
      firstWindow: "data:text/html,<input type=file>",
    });
    t.after(() => browser.close());
    const { targetId } = await until(async () => {
      const { targetInfos } = await browser.root.call("Target.getTargets");
      return targetInfos.find(({ url }) => url.startsWith("data:"));
    });
    // With `flatten` the page's messages travel over the browser's own connection, told apart by
    // the session's id.
    const attached = await browser.root.call("Target.attachToTarget", { targetId, flatten: true });
    const page = browser.connection(attached.sessionId);
    const evaluate = (expression: string) => page.call("Runtime.evaluate", { expression });
    // Until the document has its field the result is null, which has no `objectId`, so the
    // question is asked again.
    const field = await until(async () => {
      const { result } = await evaluate("document.querySelector('input')");
      return result.objectId;
    });
    await page.call("DOM.setFileInputFiles", { objectId: field, files: [film] });
    // If the browser took no file, this gives undefined and the comparison fails, instead of an
    // error in the page.
    const { result } = await evaluate("document.querySelector('input').files[0]?.name");
    assert.equal(result.value, "映画 ñandú.mp4");
  });
}

test("the browser has nothing to say to its user, even of a damaged profile", async (t) => {
  const profile = join(home, "damaged");
  await ensureDisplay();
  await prepareProfile(profile);
  const names = ["History", "Web Data"].map((name) => join(profile, "Default", name));
  // 7000 bytes that are no database, put in place before the browser first opens them.
  for (const name of names) await writeFile(name, "damaged".repeat(1000));

  const switches = ["--ignore-certificate-errors-spki-list=none"];
  const firstWindow = "data:text/html,<title>Alone</title>";
  const browser = await startBrowser({ profile, switches, firstWindow });
  t.after(() => browser.close());
  const { root } = browser;
  const page = await until(async () => {
    const { targetInfos } = await root.call("Target.getTargets");
    return targetInfos.find(({ title }) => title === "Alone");
  });
  const { sessionId } = await root.call("Target.attachToTarget", { ...page, flatten: true });
  // The height that the window has beyond its page. A bar with a warning would take its room from
  // the page, and the difference would no longer be 0.
  const expression = "outerHeight - innerHeight";
  const bar = await browser.connection(sessionId).call("Runtime.evaluate", { expression });
  assert.equal(bar.result.value, 0);

  // It is away for a moment before the new one stands there.
  const isDamaged = async (name: string) =>
    (await readFile(name, "latin1").catch(() => "damaged")).includes("damaged");
  // Both files must have been replaced first: only then has the browser met the damage, and a
  // missing message means something.
  await until(async () => !(await Promise.all(names.map(isDamaged))).includes(true));
  const listed = await run("xwininfo", ["-root", "-tree"], AbortSignal.timeout(10_000));
  // Such a message would be a window of its own, with a title that begins like this.
  assert.doesNotMatch(listed.toString(), /"Profile error/);
});
