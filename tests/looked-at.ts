import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import type { TestContext } from "node:test";

/** As on Windows, where nothing takes another place while an antivirus program looks at it: here each twice. */
export function lookedAtOnWindows(t: TestContext) {
  const platform = process.platform;
  const { rename } = fs.promises;
  const looks = new Map<string, number>();
  t.mock.method(fs.promises, "rename", async (from: string, to: string) => {
    const seen = looks.get(from) ?? 0;
    looks.set(from, seen + 1);
    if (seen < 2 && fs.existsSync(from)) {
      throw Object.assign(new Error("EPERM: looked at"), { code: "EPERM", syscall: "rename" });
    }
    await rename(from, to);
  });
  syncBuiltinESMExports();
  Object.defineProperty(process, "platform", { value: "win32" });
  t.after(() => {
    Object.defineProperty(process, "platform", { value: platform });
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
}
