import { posix } from "node:path";

const BLOCK = 512;

/** One entry of a tar archive, as it says of itself. */
export type TarEntry = {
  path: string;
  type: string;
  /** Null when it isn't written as a number. */
  size: number | null;
  /** Null when the archive ends before it. */
  bytes: Buffer<ArrayBuffer> | null;
};

/** Reads from header to header. Nothing follows an entry whose size isn't known. */
export function* tarEntries(tar: Buffer<ArrayBuffer>): Generator<TarEntry> {
  for (let at = 0; at + BLOCK <= tar.length; ) {
    const header = readHeader(tar.subarray(at, at + BLOCK));
    if (!header.path) return;
    const start = at + BLOCK;
    const end = start + (header.size ?? Number.POSITIVE_INFINITY);
    yield { ...header, bytes: end <= tar.length ? tar.subarray(start, end) : null };
    at = start + Math.ceil((end - start) / BLOCK) * BLOCK;
  }
}

/**
 * The files of a tar archive by their paths, all of which stay inside the archive. An entry that would
 * lead out of it is left out; with `strict` it fails the whole. Folders and links are left out, too.
 */
export function untar(
  tar: Buffer<ArrayBuffer>,
  { strict = false }: { strict?: boolean } = {},
): Map<string, Buffer<ArrayBuffer>> {
  const files = new Map<string, Buffer<ArrayBuffer>>();
  for (const { path, size, type, bytes } of tarEntries(tar)) {
    if (size === null) throw new Error("a skill archive entry has an invalid size");
    if (!bytes) throw new Error("a skill archive is truncated");
    if (strict && isUnsafe(path)) {
      throw new Error(`an archive entry points outside its folder: ${path}`);
    }
    const place = posix.normalize(path);
    if ((type === "0" || type === "") && isFilePlace(place)) files.set(place, bytes);
  }
  return files;
}

function readHeader(header: Buffer): Pick<TarEntry, "path" | "size" | "type"> {
  const text = (start: number, end: number) =>
    header.toString("utf8", start, end).split("\0", 1)[0] ?? "";
  const name = text(0, 100);
  const prefix = text(257, 263).startsWith("ustar") && text(345, 500);
  const size = text(124, 136).trim();
  return {
    path: name && prefix ? `${prefix}/${name}` : name,
    size: /^[0-7]{0,12}$/.test(size) ? Number.parseInt(size || "0", 8) : null,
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
