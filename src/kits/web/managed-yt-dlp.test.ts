/*
 * Runs the studio's downloader and the agents' command against offered releases and checks that
 * both share one copy of the program. The tests build on each other: the first fetches the copy
 * into the tools folder, later ones age its check mark and change the offered release, and the
 * last removes it. They therefore have to run in this order.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdir, readFile, rm, stat, utimes } from "node:fs/promises";
import { delimiter, dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { test } from "node:test";
import { holdOpen } from "../../../tests/held-open.ts";
import { otherSystem } from "../../../tests/other-system.ts";
import { offerYtDlp } from "../../../tests/yt-dlp-releases.ts";
import { folder } from "../../platform/identity.ts";
import { createManagedYtDlp } from "./managed-yt-dlp.ts";
import { agentsVideoPath, installVideoFetcher, shimFolder } from "./start-video-downloader.ts";
import { ytDlpProgram } from "./yt-dlp-program.ts";

const offered = offerYtDlp();
const releases = process.env.TAVREN_YTDLP_RELEASES ?? "";
const tools = join(folder("userData"), "tools");
const lines: string[] = [];
const log = { info: (line: string) => lines.push(line), warn: (line: string) => lines.push(line) };
const program = ytDlpProgram({ tools, releases, fetch });
const studios = createManagedYtDlp({
  program,
  shimFolder: shimFolder(),
  log,
  // No program of the creator's is found, so a failed fetch ends in an error instead of a
  // fallback.
  systemBinary: async () => null,
});

/** Runs the agents' command. */
async function command(...args: string[]) {
  const child = spawn(join(shimFolder(), "yt-dlp"), args, { stdio: ["ignore", "pipe", "pipe"] });
  // Both outputs are read while waiting for the exit, so a full pipe can't hold the child up.
  const [out, said, [code]] = await Promise.all([
    text(child.stdout),
    text(child.stderr),
    once(child, "exit"),
  ]);
  return { out, said, code };
}

/**
 * Stands in for a newer release. It answers an interrupt with exit code 7, and with "wait" it runs
 * until it is interrupted.
 */
const NEWER = `#!/bin/sh
trap "exit 7" INT
echo newer
while [ "$1" = wait ]; do sleep 0.1; done
`;

/**
 * Sets the time of the last check for updates: 8 makes it eight days old, a negative number puts
 * it in the future.
 */
const checked = (daysAgo: number) => {
  const then = Date.now() / 1000 - daysAgo * 24 * 60 * 60;
  return utimes(join(tools, "yt-dlp", "checked"), then, then);
};

test("the studio and its agents have one copy, whoever fetches it first", async () => {
  await installVideoFetcher(process.execPath);
  // Asking what is available fetches nothing, so there is still no program after the install.
  assert.equal(await studios.availableNow(), null);
  const getting = "Getting the video download tool (once, about 50 MB)...\n";
  const [path, twice, ...agents] = await Promise.all([
    studios.ensure(),
    studios.ensure(),
    command("--version"),
    command("--version"),
  ]);
  assert.deepEqual([path, twice], [program.path, program.path]);
  for (const { out, said, code } of agents) {
    assert.match(out, /^\d{4}\.\d\d\.\d\d\n$/);
    // Only a command that does the fetching itself says so; one that waits for another's copy
    // stays silent. Who comes first is left open here.
    assert.ok([getting, ""].includes(said), said);
    assert.equal(code, 0);
  }
  // The full list also shows that no half-made copy or lock is left lying beside the tool.
  assert.deepEqual((await readdir(tools)).sort(), ["bin", "video-fetcher.mjs", "yt-dlp"]);

  offered.asked.length = 0;
  assert.equal((await command("--no-such-option")).code, 2);
  await studios.ensure();
  assert.deepEqual(offered.asked, []); // it was compared with the latest a moment ago
});

test("an antivirus program may look at the new copy first", async () => {
  using _ = holdOpen(tools, 80);
  const looked = ytDlpProgram({ tools: join(tools, "looked"), releases, fetch, platform: "linux" });
  await looked.fetchTool();
  assert.ok(await looked.isThere());
  await rm(join(tools, "looked"), { recursive: true });
});

test("who has fetched it later leaves the copy that others run already", async () => {
  const shared = { tools: join(tools, "shared"), releases };
  // Holds back each request of the slow fetch until the other one has put its copy in place.
  const held = Promise.withResolvers<void>();
  const slow = ytDlpProgram({
    ...shared,
    async fetch(...asked) {
      await held.promise;
      return fetch(...asked);
    },
  });
  const fetching = slow.fetchTool();
  await ytDlpProgram({ ...shared, fetch }).fetchTool();
  const { ino } = await stat(slow.path);
  held.resolve();
  await fetching;
  // The same inode means that the file wasn't replaced, which equal contents alone wouldn't show.
  assert.equal((await stat(slow.path)).ino, ino);
  await rm(shared.tools, { recursive: true });
});

test("a newer release is taken a week later, and only as its maker listed it", async () => {
  const first = await readFile(program.path, "utf8");
  // What is served differs from what the checksum was listed for, so the update has to be refused.
  Object.assign(offered, {
    release: "#!/bin/sh\necho forged\n",
    listed: NEWER,
  });
  await checked(8);
  await studios.ensure();
  assert.match(lines.at(-1) ?? "", /update check skipped: the download of \S+ did not match its/);
  // The mark is aged again so that the agents' command, too, finds a check due.
  await checked(8);
  assert.match((await command("--version")).said, /^Updating the video download tool\.\.\.\n$/);
  // Both refused updates leave the program that was there, byte for byte.
  assert.equal(await readFile(program.path, "utf8"), first);

  await studios.ensure();
  offered.release = offered.listed;
  // The mark lies 300 days ahead. Such a mark counts as due, or no update would come until that
  // day.
  await checked(-300); // by a clock that was ahead
  assert.equal((await command()).out, "newer\n");
  const waiting = spawn(join(shimFolder(), "yt-dlp"), ["wait"], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // The script prints only after its trap is set, so an interrupt sent from here on is sure to
  // meet it.
  await once(waiting.stdout, "data");
  waiting.kill("SIGINT");
  assert.deepEqual(await once(waiting, "exit"), [7, null]); // the program's own answer to it
  assert.deepEqual((await readdir(tools)).sort(), ["bin", "video-fetcher.mjs", "yt-dlp"]);
});

test("agents on Windows run the program itself, which the studio keeps new", async () => {
  process.env.APPDATA = dirname(folder("userData"));
  using _ = otherSystem("win32");
  const [first = "", ...others] = agentsVideoPath().split(delimiter);
  // The program's own folder comes before that of the command, so it is the one found first.
  assert.deepEqual([first, others], [join(tools, "yt-dlp"), [shimFolder()]]);
  offered.release = offered.listed = "#!/bin/sh\necho newest\n";
  await checked(8);
  // Given the program, the install also updates it: the newest release is there without a call of
  // ensure.
  await installVideoFetcher(process.execPath, program);
  assert.equal(await readFile(program.path, "utf8"), offered.release);
});

test("who can't fetch it is told", async () => {
  await rm(join(tools, "yt-dlp"), { recursive: true });
  // The listed checksum no longer fits the served release, so the fetch fails without any loss of
  // the network.
  offered.listed = "another";
  const { said, code } = await command("--version");
  assert.equal(code, 69);
  assert.match(said, /could not be fetched: the download of .* checksum\. Check the connection/);
  assert.deepEqual((await readdir(tools)).sort(), ["bin", "video-fetcher.mjs"]);
  const refusal = /^Error: The built-in video downloader could not be fetched \(the download of/;
  await assert.rejects(studios.ensure(), refusal);
  // The fetch would fail here as well, but a stopped caller hears of the stop.
  await assert.rejects(studios.ensure(AbortSignal.abort()), /cancelled: the download was stopped/);
});
