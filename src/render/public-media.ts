import type { PublicMediaEntry } from "../core/answers/media.ts";
import { MEDIA_HOST, MEDIA_SCHEME } from "../core/schemes.ts";
import { kindFor } from "../storage/media/media-kinds.ts";
import type { LocalMediaEntry, LocalMediaRegistry } from "../storage/media/media-registry.ts";

export function toPublic(entry: LocalMediaEntry): PublicMediaEntry {
  const { handle, contentSig = "", name, size, mtimeMs, mime, path } = entry;
  const url = `${MEDIA_SCHEME}://${MEDIA_HOST}/${handle}`;
  return { handle, contentSig, url, name, size, mtimeMs, mime, path };
}

/** Registers files in their order. Those that are no media or can't be had are left out. */
export async function registerPaths(
  registry: Pick<LocalMediaRegistry, "register">,
  paths: string[],
  anyFile = false,
): Promise<PublicMediaEntry[]> {
  const registered: PublicMediaEntry[] = [];
  for (const path of paths) {
    if (!anyFile && !kindFor(path)) continue;
    const entry = await registry.register(path).catch(() => null);
    if (entry) registered.push(toPublic(entry));
  }
  return registered;
}

/** The handle in an address of the media scheme. */
export function mediaHandleOf(address: string): string | null {
  const url = URL.parse(address);
  if (url?.protocol !== `${MEDIA_SCHEME}:` || url.host !== MEDIA_HOST) return null;
  return url.pathname.replace(/^\/+/, "") || null;
}
