import { fileURLToPath } from "node:url";
import { bundle } from "../bundle.ts";

const bundled = new Map<string, Promise<string>>();

/** One of the scripts that this layer runs in pages. */
export function pageSide(name: string): Promise<string> {
  const file = fileURLToPath(new URL(`../page-side/${name}.ts`, import.meta.url));
  const source = bundled.get(name) ?? bundle(file);
  bundled.set(name, source);
  return source;
}
