import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";

/** For so long nothing at or below a path gets another place, as on Windows while a program has it open. */
export function holdOpen(path: string, forMs: number): Disposable {
  const { rename } = fs;
  const end = performance.now() + forMs;
  fs.rename = async (from, to) => {
    const isHeld = [from, to].some((place) => `${place}/`.startsWith(`${path}/`));
    if (!isHeld || performance.now() > end) return rename(from, to);
    const message = `EBUSY: resource busy or locked, rename '${from}' -> '${to}'`;
    throw Object.assign(new Error(message), {
      code: "EBUSY",
      syscall: "rename",
      path: from,
      dest: to,
    });
  };
  syncBuiltinESMExports();
  return {
    [Symbol.dispose]() {
      fs.rename = rename;
      syncBuiltinESMExports();
    },
  };
}
