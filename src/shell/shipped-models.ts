import { readFileSync } from "node:fs";
import { join } from "node:path";

const SEGMENT = /^[A-Za-z0-9_][A-Za-z0-9_.-]{0,99}$/;

/** The model files that come with the application. */
export type ShippedModels = {
  size: number;
  /** Where a file is, if it came in this revision. */
  file(path: string, revision: string | null): string | null;
};

/** A package's folder, and a file somewhere inside it. */
export function isModelPath(path: string): boolean {
  const segments = path.split("/");
  return segments.length >= 2 && segments.length <= 4 && segments.every((one) => SEGMENT.test(one));
}

/** Reads what a folder of models says that it holds. */
export function loadShippedModels(folder: string): ShippedModels | null {
  const revisions = new Map<string, string>();
  try {
    const { files } = JSON.parse(readFileSync(join(folder, "manifest.json"), "utf8"));
    for (const [path, revision] of Object.entries(files)) {
      if (isModelPath(path) && typeof revision === "string") revisions.set(path, revision);
    }
  } catch {
    return null;
  }
  return {
    size: revisions.size,
    file: (path, revision) =>
      revision !== null && revisions.get(path) === revision
        ? join(folder, ...path.split("/"))
        : null,
  };
}
