import { execFileSync } from "node:child_process";
import { mkdtemp, rmdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** A disk that fills up soon, or null where none can be mounted (it takes Linux and root). */
export async function smallDisk(kib: number) {
  const path = await mkdtemp(join(tmpdir(), "tavren-small-disk-"));
  try {
    execFileSync("mount", ["-t", "tmpfs", "-o", `size=${kib}k`, "tmpfs", path], {
      stdio: "ignore",
    });
  } catch {
    await rmdir(path);
    return null;
  }
  return {
    path,
    async [Symbol.asyncDispose]() {
      execFileSync("umount", [path]);
      await rmdir(path);
    },
  };
}
