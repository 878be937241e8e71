import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { extname, join } from "node:path";
import type { PublicMediaEntry } from "../core/answers/media.ts";
import { buildFile } from "../platform/files/write-file.ts";
import { hasVips, vips } from "../platform/vips.ts";
import { STILL_EXTENSIONS } from "../storage/media/media-kinds.ts";
import type { LocalMediaRegistry } from "../storage/media/media-registry.ts";
import { type MediaFile, readUnchanged } from "../storage/media/read-unchanged.ts";
import { toPublic } from "./public-media.ts";

const NAME_LENGTH = 32;

type Needs = {
  /** Where the stills stay. */
  folder: string;
  registry: Pick<LocalMediaRegistry, "register">;
  /** What reads such photos on a Mac, where it comes with the application. */
  vision: { readonly available: boolean; still(path: string, out: string): Promise<unknown> };
};

/** Photos that pages can't show, as JPEG files: one for each content, made when first asked for. */
export function createStills({ folder, registry, vision }: Needs) {
  const making = new Map<string, Promise<void>>();

  const write = vision.available ? vision.still.bind(vision) : writeByVips;

  async function make(photo: MediaFile, still: string) {
    await mkdir(folder, { recursive: true });
    await buildFile(still, (part) => readUnchanged([photo], () => write(photo.path, part)));
  }

  return async function stillOf(path: string): Promise<PublicMediaEntry | null> {
    const extension = extname(path).slice(1).toLowerCase();
    const isReadable = vision.available || hasVips();
    if (!isReadable || !STILL_EXTENSIONS.includes(extension)) return null;
    const photo = await registry.register(path).catch(() => null);
    const sig = photo?.contentSig;
    if (!sig) return null;
    const name = createHash("sha256").update(sig).digest("hex").slice(0, NAME_LENGTH);
    const still = join(folder, `${name}.jpg`);
    if (!existsSync(still)) {
      const made =
        making.get(still) ?? make({ path, sig }, still).finally(() => making.delete(still));
      making.set(still, made);
      await made;
    }
    return toPublic(await registry.register(still));
  };
}

/** In the colours of a page: phones have more of their own, or say nothing of theirs. */
async function writeByVips(photo: string, out: string) {
  const size = ["100000", "--size", "down"]; // as it is
  const colours = ["--import-profile", "srgb", "--export-profile", "srgb"];
  const jpeg = ["thumbnail", photo, ".jpg[Q=92,strip]", ...size, ...colours];
  await writeFile(out, await vips(jpeg));
}
