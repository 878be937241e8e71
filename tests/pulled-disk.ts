import { execFileSync } from "node:child_process";
import { copyFile, mkdir, mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** A disk that can be pulled out, or null where none can be mounted (it takes Linux and root). */
export async function pulledDisk(size: string) {
  const owned = new AsyncDisposableStack();
  const folder = owned.use(await mkdtempDisposable(join(tmpdir(), "tavren-pulled-disk-")));
  const image = join(folder.path, "image");
  const pulled = join(folder.path, "pulled");
  const path = join(folder.path, "disk");
  const mount = (disk: string) => {
    // Other systems don't write a file's bytes by themselves as it gets another's name.
    execFileSync("mount", ["-o", "loop,noauto_da_alloc", disk, path], { stdio: "ignore" });
    owned.defer(() => void execFileSync("umount", [path]));
  };
  try {
    await mkdir(path);
    execFileSync("mkfs.ext4", ["-q", image, size], { stdio: "ignore" });
    mount(image);
  } catch {
    await owned.disposeAsync();
    return null;
  }
  return {
    path,
    /** From now on it holds what was on it by now, and not what the system meant to write later. */
    async pull() {
      await copyFile(image, pulled);
      mount(pulled);
    },
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  };
}
