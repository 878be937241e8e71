/*
 * Runs the real helper class against an installed desktop program, to see how long the recorder's
 * process lives. One test signals a separate studio process, the other asks for something while
 * the recorder is quitting.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { installDesktopPrograms } from "../../../tests/desktop/install.ts";
import { programsFor, until } from "../../../tests/processes.ts";
import { RecorderHelper } from "./recorder-helper.ts";

test("Ctrl+C in a terminal leaves the recorder at work; the studio's end ends it", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "recorder-"));
  const programs = join(temp.path, "programs");
  const { recorder } = installDesktopPrograms(programs, join(temp.path, "home"));
  const studio = `
    import { RecorderHelper } from ${JSON.stringify(import.meta.resolve("./recorder-helper.ts"))};
    const helper = new RecorderHelper({ binaryPath: () => process.env.RECORDER });
    process.on("SIGINT", () => console.log("asking the creator"));
    await helper.ping();
    console.log("recording");
  `;
  // Detached gives the studio a process group of its own, so the signal below doesn't reach the
  // test.
  const child = spawn(process.execPath, ["--input-type=module", "--eval", studio], {
    env: { ...process.env, RECORDER: recorder },
    detached: true,
    stdio: ["ignore", "pipe", "inherit"],
  });
  await once(child.stdout, "data");
  // A negative pid signals the whole group, as a terminal does on Ctrl+C.
  process.kill(-Number(child.pid), "SIGINT");
  // The second output shows that the studio has handled the signal, so the count isn't taken too
  // early.
  await once(child.stdout, "data");
  assert.equal(programsFor(programs).length, 1);
  // SIGKILL can't be handled, so the studio gets no chance to shut its recorder down.
  child.kill("SIGKILL");
  await until(() => programsFor(programs).length === 0);
});

test("whoever asks while a recorder ends is answered by the next one", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "recorder-"));
  const { recorder } = installDesktopPrograms(join(temp.path, "programs"), join(temp.path, "home"));
  const helper = new RecorderHelper({ binaryPath: () => recorder });
  await helper.ping();
  // Not awaited yet, so that the next request falls between the quit and the exit.
  const ended = helper.shutdown();
  assert.equal((await helper.sources()).windows.length, 2);
  await ended;
  await helper.shutdown();
});
