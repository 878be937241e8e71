/*
 * Checks which errors explainDiskFault rewords and which it hands back untouched. The first test
 * provokes real failures on the file system, while the other two build errors by hand, since code,
 * syscall, platform and the start of the message decide the outcome. Strict equality here means
 * that the very same object comes back.
 */
import assert from "node:assert/strict";
import { constants } from "node:fs";
import { copyFile, mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { otherSystem } from "../../../tests/other-system.ts";
import { smallDisk } from "../../../tests/small-disk.ts";
import { explainDiskFault } from "./disk-faults.ts";

/** A file that even root may not write. */
const REFUSING = "/proc/sys/kernel/version";

test("what the disk refuses is said in words, and what else fails stays as it is", async (t) => {
  await using folder = await mkdtempDisposable(join(tmpdir(), "disk-faults-"));
  const file = join(folder.path, "film");
  await writeFile(file, "");
  // Copying a file onto itself with COPYFILE_EXCL fails with EEXIST, a code that none of the lists
  // has.
  const taken = await copyFile(file, file, constants.COPYFILE_EXCL).catch((error) => error);
  assert.equal(explainDiskFault(taken), taken);
  assert.equal(explainDiskFault("a text"), "a text");

  const refused = await writeFile(REFUSING, "x").catch((error) => error);
  const said = explainDiskFault(refused) as NodeJS.ErrnoException;
  assert.match(said.message, /refuses access: allow .* \("\/proc\/.*"\)$/);
  assert.equal(said.code, refused.code);
  // The reworded error carries a code but no syscall, so a second pass leaves it alone.
  assert.equal(explainDiskFault(said), said);

  await using disk = await smallDisk(64);
  if (!disk) return t.skip("no small disk can be mounted here");
  const full = await writeFile(join(disk.path, "a"), Buffer.alloc(2 ** 20)).catch((error) => error);
  assert.match((explainDiskFault(full) as Error).message, /the disk is full: free some space/);
});

test("a network disk whose server is away is told from a site that can't be reached", () => {
  const fault = (message: string, more: object) =>
    Object.assign(new Error(message), { code: "ETIMEDOUT", ...more });
  const said = "ETIMEDOUT: connection timed out, read"; // who reads an open file hears no path
  const files = [
    fault(said, { syscall: "read" }),
    fault(said, { syscall: "open", path: "/nas/a" }),
  ];
  const told = files.map((one) => (explainDiskFault(one) as Error).message);
  // Joining puts a comma right behind the first message, which shows that it names no place when
  // the error has no path.
  assert.match(told.join(), /then try again,.* then try again \("\/nas\/a"\)$/);
  // Without "ETIMEDOUT:" at its start the message counts as a site's, though code and syscall are
  // the same.
  const site = fault("read ETIMEDOUT", { syscall: "read" });
  assert.equal(explainDiskFault(site), site);
});

test("on Windows what is open elsewhere is told from what nobody may write", () => {
  using _ = otherSystem("win32");
  const said = (code: string, syscall: string) => {
    const fault = Object.assign(new Error(`${code}: ${syscall}`), {
      code,
      syscall,
      path: "D:\\a.mp4",
    });
    return (explainDiskFault(fault) as Error).message;
  };
  // EPERM needs both a moving call and win32 to mean an open file; EBUSY means it for other calls
  // too, such as open.
  for (const fault of [said("EPERM", "rename"), said("EBUSY", "unlink"), said("EBUSY", "open")])
    assert.match(fault, /^it is open in a program.* then try again \("D:\\a.mp4"\)$/);
  assert.match(said("EPERM", "open"), /^the system refuses access/);
  assert.match(said("UNKNOWN", "read"), /^a disk gives errors, or a cloud can't be reached/);
  const program = Object.assign(new Error("spawn a.exe UNKNOWN"), {
    code: "UNKNOWN",
    syscall: "spawn a.exe",
  });
  assert.equal(explainDiskFault(program), program);
});
