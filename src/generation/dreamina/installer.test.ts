/*
 * Runs the installer against a test account whose site answers from a table of routes, then looks
 * at the files left on disk and the requests made. The first test is one long sequence: it
 * installs, damages the program, fails in four ways and repairs it, so each step rests on the one
 * before. The others cover builds that can't install and skill archives with misplaced files.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdir, readdir, readFile, stat, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import test from "node:test";
import { gunzipSync } from "node:zlib";
import { dreaminaAccount } from "../../../tests/dreamina/account.ts";
import { until } from "../../../tests/processes.ts";
import { fetchDownload } from "./download.ts";
import { createDreaminaInstaller } from "./installer.ts";
import { dreaminaPlatform } from "./releases.ts";
import { dreaminaSkillFiles } from "./skill-installer.ts";

/**
 * The installer works out its platform from the same two defaults, so route names built from this
 * match what it asks for.
 */
const platform = dreaminaPlatform(process.platform, process.arch);

test("the program is fetched once, and only the right one is taken", async () => {
  await using account = await dreaminaAccount();
  const { site, root, releases, log } = account;
  const { installer } = account.open();
  assert.equal(await installer.installed("global"), false);
  // The two calls overlap and share one install; run separately they would make four requests.
  const [program] = await Promise.all([installer.ensure("global"), installer.ensure("global")]);
  assert.deepEqual(site.asked.length, 2); // the program and its skill
  assert.equal((await stat(program)).mode & 0o777, 0o755);
  const skill = await installer.ensureSkill("global");
  assert.match(await readFile(join(skill, "SKILL.md"), "utf8"), /1\.5\.2$/);

  const good = await readFile(program, "utf8");
  // The new word is as long as the old one, so the size in the installer's mark stays the same.
  // Only the changed time makes it read the digest again.
  await writeFile(program, good.replace("loggedIn", "loggedOn"));
  await utimes(program, 1, 1); // as old as it likes
  assert.equal(await installer.installed("global"), false);
  const damaged = `GET /canvas-cli/global/dreamina-canvas_${platform}`;
  const right = site.routes[damaged];
  site.routes[damaged] = () => new Response("damaged");
  await assert.rejects(
    installer.ensure("global"),
    /^Error: dreamina-canvas 1\.5\.2 \(global, \w+\) did not match its published checksum$/,
  );
  assert.match(await readFile(program, "utf8"), /loggedOn/); // what was there is left alone
  site.routes[damaged] = () => new Response("gone", { status: 410 });
  await assert.rejects(installer.ensure("global"), /^Error: HTTP 410 for \/canvas-cli\/global\//);

  // This body sends one byte and never closes, so only an abort or a timeout ends the download.
  let hangs = new Response(new ReadableStream({ start: (at) => at.enqueue(Buffer.from("x")) }));
  site.routes[damaged] = () => hangs;
  const stop = new AbortController();
  const stopped = assert.rejects(installer.ensure("global", stop), /enough/);
  // A second entry in the folder is the partial download, so the abort below comes while it is
  // under way.
  await until(async () => (await readdir(join(root, "global", "bin"))).length > 1);
  stop.abort(new Error("enough"));
  await stopped;
  // A response's body can be read only once, so the next attempt needs a new one.
  hangs = new Response(new ReadableStream({ start: (at) => at.enqueue(Buffer.from("x")) }));
  // This installer has the same root but an empty record of verified programs, and its downloads
  // may take 100ms.
  const impatient = { root, releases, download: fetchDownload(fetch, 100), log: () => {} };
  const timeOut = /^Error: dreamina-canvas download timed out after 100ms$/;
  await assert.rejects(createDreaminaInstaller(impatient).ensure("global"), timeOut);

  // After a wrong checksum, an HTTP error, an abort and a timeout, no partial file remains beside
  // the program.
  assert.deepEqual(await readdir(join(root, "global", "bin")), ["dreamina-canvas"]);
  assert.deepEqual((await readdir(join(root, "global", "skill"))).sort(), [
    ".installed",
    "dreamina-canvas-cli",
  ]);
  if (right) site.routes[damaged] = right;
  await installer.ensure("global");
  assert.equal(await readFile(program, "utf8"), good);
  assert.match(log.at(-1) ?? "", /^installed dreamina-canvas 1\.5\.2/);
});

test("a build without the service's hosts or digests installs nothing, and says so", async () => {
  await using account = await dreaminaAccount();
  const about = { root: account.root, download: fetchDownload(fetch), log: () => {} };
  const none = createDreaminaInstaller({ ...about, releases: { cn: null, global: null } });
  await assert.rejects(none.ensure("cn"), /this build names no dreamina-canvas/);
  // These two replace the values of the running machine, so the test gives the same result
  // everywhere.
  const onRisc = { ...about, releases: account.releases, os: "linux", processor: "riscv64" };
  const message = /^Error: dreamina-canvas has no build for linux-riscv64$/;
  await assert.rejects(createDreaminaInstaller(onRisc).ensure("cn"), message);
  // Asking is no error here: without a platform the answer is false before a path is worked out.
  assert.equal(await createDreaminaInstaller(onRisc).installed("cn"), false);
  assert.deepEqual(account.site.asked, []);
});

/**
 * Each row holds the names packed into an archive and the fault that reading it must raise, or
 * null when it is accepted.
 */
const archives: [files: string[], fault: RegExp | null][] = [
  [["dreamina-canvas-cli/SKILL.md", "dreamina-canvas-cli/more/a.md"], null],
  [
    ["dreamina-canvas-cli/SKILL.md", "elsewhere/a.md"],
    /outside dreamina-canvas-cli\/: elsewhere\/a.md$/,
  ],
  [["dreamina-canvas-cli/a.md"], /has no dreamina-canvas-cli\/SKILL.md$/],
  [["dreamina-canvas-cli/SKILL.md", "dreamina-canvas-cli/../../a.md"], /points outside its folder/],
];
for (const [names, fault] of archives) {
  test(`a skill archive with ${names.join(", ")}`, async () => {
    await using account = await dreaminaAccount();
    // Two levels down, the name that climbs out with `../..` still lands inside the account's own
    // folder, in `one`.
    const inner = join(account.folder, "one", "two");
    for (const name of ["more", "../elsewhere", "."]) {
      await mkdir(join(inner, "dreamina-canvas-cli", name), { recursive: true });
    }
    for (const name of names) await writeFile(join(inner, name), "x");
    // With -P the names go in as given; GNU tar would otherwise cut off everything up to the last
    // `..`, and the last row would test nothing.
    const args = ["--format=ustar", "-cPz", "-C", inner, ...names];
    const read = () => dreaminaSkillFiles(gunzipSync(execFileSync("tar", args)));
    if (fault) assert.throws(read, fault);
    else assert.deepEqual([...read().keys()], names);
  });
}
