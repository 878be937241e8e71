import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";

/**
 * Nothing at or below a path gets another place until so long after the first try, as on Windows while a
 * program has it open or looks at what is new.
 */
export function holdOpen(path: string, forMs: number): Disposable {
  const { rename } = fs;
  const ends = new Map<unknown, number>();
  fs.rename = async (from, to) => {
    const isHeld = [from, to].some((place) => `${place}/`.startsWith(`${path}/`));
    const end = ends.get(from) ?? performance.now() + forMs;
    ends.set(from, end);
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
