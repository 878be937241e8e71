/*
 * Runs a small studio process that starts a shell through FfmpegRun, then checks that an interrupt
 * spares the shell while the studio's own death ends it.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposable, readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { isRunning, until } from "../../tests/processes.ts";

test("Ctrl+C in a terminal leaves ffmpeg at work; the studio's end ends it", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "ffmpeg-run-"));
  const note = join(temp.path, "pid");
  // The shell notes its own number, and exec keeps that number for sleep, so the note names the
  // process to watch.
  const studio = `
    import { FfmpegRun } from ${JSON.stringify(import.meta.resolve("./ffmpeg-run.ts"))};
    process.on("SIGINT", () => console.log("asking the creator"));
    new FfmpegRun("sh", ["-c", "echo $$ >${note}; exec sleep 600"]);
    setInterval(() => {}, 1000);
  `;
  const args = ["--input-type=module", "--eval", studio];
  const stdio = ["ignore", "pipe", "inherit"] as const;
  // Being detached gives the studio its own process group, so the signal to the negative number
  // misses the test runner.
  const child = spawn(process.execPath, args, { detached: true, stdio: [...stdio] });
  const ffmpeg = Number(await until(() => readFile(note, "utf8").catch(() => "")));

  process.kill(-Number(child.pid), "SIGINT");
  await once(child.stdout as NonNullable<typeof child.stdout>, "data");
  assert.ok(isRunning(ffmpeg));
  child.kill("SIGKILL");
  await until(() => !isRunning(ffmpeg));
});
