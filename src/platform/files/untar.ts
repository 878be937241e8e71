import { posix } from "node:path";

const BLOCK = 512;

/**
 * The files of a tar archive by their paths, all of which stay inside the archive. An entry that would
 * lead out of it is left out; with `strict` it fails the whole. Folders and links are left out, too.
 */
export function untar(
  tar: Buffer<ArrayBuffer>,
  { strict = false }: { strict?: boolean } = {},
): Map<string, Buffer<ArrayBuffer>> {
  const files = new Map<string, Buffer<ArrayBuffer>>();
  for (let at = 0; at + BLOCK <= tar.length; ) {
    const { path, size, type } = readHeader(tar.subarray(at, at + BLOCK));
    if (!path) break;
    const start = at + BLOCK;
    if (start + size > tar.length) throw new Error("a skill archive is truncated");
    if (strict && isUnsafe(path)) {
      throw new Error(`an archive entry points outside its folder: ${path}`);
    }
    const place = posix.normalize(path);
    if ((type === "0" || type === "") && isFilePlace(place)) {
      files.set(place, tar.subarray(start, start + size));
    }
    at = start + Math.ceil(size / BLOCK) * BLOCK;
  }
  return files;
}

function readHeader(header: Buffer): { path: string; size: number; type: string } {
  const text = (start: number, end: number) =>
    header.toString("utf8", start, end).split("\0", 1)[0] ?? "";
  const name = text(0, 100);
  const prefix = text(257, 263).startsWith("ustar") && text(345, 500);
  const size = text(124, 136).trim();
  if (name && size && !/^[0-7]{1,12}$/.test(size)) {
    throw new Error("a skill archive entry has an invalid size");
  }
  return {
    path: name && prefix ? `${prefix}/${name}` : name,
    size: Number.parseInt(size || "0", 8),
    type: text(156, 157),
  };
}

function isUnsafe(path: string): boolean {
  return path.includes("\\") || path.startsWith("/") || path.split("/").includes("..");
}

/** A path that ends in "/" is an old way to write a folder. */
function isFilePlace(path: string): boolean {
  const leadsOut = path === ".." || path.startsWith("../") || path.startsWith("/");
  return path !== "." && !leadsOut && !path.includes("\\") && !path.endsWith("/");
}
