/*
 * Runs `ComputerPermissionsManager` with injected platforms and permission answers, so the system
 * itself is not asked; only the state file is real. The macOS test is one sequence, in which each
 * step relies on the marks and opened panes that earlier steps left behind.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { ComputerPermissionsManager, type PermissionState } from "./permissions.ts";

test("macOS asks the creator once, and then its settings are opened", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "permissions-"));
  const stateFilePath = join(temp.path, "home", "permissions-state.json");
  const opened: string[] = [];
  const state: { is: PermissionState } = { is: "denied" };
  // Each call gives a new manager over the same file, as a restart would, so what an earlier one
  // asked reaches it only through that file.
  const manager = () =>
    new ComputerPermissionsManager({
      platform: "darwin",
      stateFilePath,
      queryPermissions: async () => ({ accessibility: state.is, screenRecording: "granted" }),
      promptAccessibilityOnce: async () => false,
      openExternalUrl: async (url) => void opened.push(url),
    });
  const first = manager();
  await assert.rejects(first.ensureAccessibility(), /Ask the creator to enable Tavren in System/);
  assert.equal(await readFile(stateFilePath, "utf8"), '{\n  "accessibilityPrompted": true\n}\n');
  await assert.rejects(manager().ensureAccessibility(), /Accessibility has been opened; ask/);
  assert.match(opened.join(), /^x-apple\.systempreferences:\S+Privacy_Accessibility$/);
  await first.ensureScreenRecording();
  // Only a literal `true` counts as a mark. With "yes" the creator is asked again, which the
  // capital "A" in the pattern tells from the settings message.
  await writeFile(stateFilePath, '{"accessibilityPrompted":"yes"}');
  await assert.rejects(manager().ensureAccessibility(), /Ask the creator/);
  // `first` still holds its old marks, yet it sees the grant because permissions are queried on
  // every call.
  state.is = "granted";
  await first.ensureAccessibility();
});

test("Windows refuses what runs as Administrator, and Linux everything", async () => {
  const on = (platform: string) =>
    new ComputerPermissionsManager({
      platform,
      stateFilePath: "",
      queryPermissions: async () => assert.fail("nobody is asked"),
    });
  await on("win32").ensureAccessibility();
  const failure = on("win32").translateNativeError("failed with 0x80070005", "Regions");
  assert.match(String(failure), /ELEVATED_WINDOW_BLOCKED: "Regions"/);
  assert.equal(on("darwin").translateNativeError("0x80070005", "Regions"), undefined);
  await assert.rejects(on("linux").ensureScreenRecording(), /UNSUPPORTED_PLATFORM.*linux/);
  assert.equal((await on("linux").status()).accessibility, "unsupported");
});
