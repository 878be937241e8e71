import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";

const require = createRequire(import.meta.url);

/** Whether the inference runtime is installed with its native part for a kind of computer. */
export function runtimeAvailable(
  platform: string = process.platform,
  arch: string = process.arch,
): boolean {
  try {
    const folder = dirname(require.resolve("onnxruntime-node/package.json"));
    return existsSync(join(folder, "bin/napi-v6", platform, arch, "onnxruntime_binding.node"));
  } catch {
    return false;
  }
}
