import { stat } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { scoped } from "../core/log.ts";
import { removeUnfinished } from "../platform/files/unfinished.ts";
import { folder } from "../platform/identity.ts";
import { ffprobePath } from "../shell/app-tools.ts";
import { keptBeats } from "./media/beats.ts";
import { probeWith } from "./media/media-facts.ts";
import { keptClass, MediaStore, removeLeftoverParts } from "./media/media-keep.ts";
import { LocalMediaRegistry } from "./media/media-registry.ts";
import { ProjectFolders } from "./project-folders.ts";
import type { KeptFile, Original } from "./project-media/media-deps.ts";
import { projectsRoot } from "./projects-root.ts";
import { CacheStore } from "./studio-cache.ts";
import { trash } from "./trash.ts";

/** How long it takes until editors have heard what a file is that was written anew. */
const TAKEN_UP_MS = 5000;

export type Storage = {
  projects: ProjectFolders;
  media: MediaStore;
  registry: LocalMediaRegistry;
  cache: CacheStore;
};

/** The stores of this computer's creator, each knowing the others that it asks for media. */
export function createStorage({ probe = probeWith(ffprobePath) } = {}): Storage {
  const startedAt = Date.now();
  const own = (...names: string[]) => join(folder("userData"), ...names);
  const cache = new CacheStore(own("studio-cache", "kv.sqlite"));
  const root = projectsRoot();
  const projects = new ProjectFolders({
    root,
    dataRoot: own("projects"),
    appDirs: [own()],
    original: (sig, folder) => originalOf(registry, sig, folder),
    kept: (sig) => keptFileOf(media, sig),
    async register(path) {
      const { contentSig, mime, size } = await registry.register(path);
      return contentSig ? { contentSig, mime, size } : null;
    },
    sidecars: {
      probe,
      async transcript(sig) {
        const segments = cache.get(`asr:${sig}`);
        return Array.isArray(segments) ? segments : null;
      },
      beats: (sig) => keptBeats(own("beats"), sig),
    },
    moved: (from, to) => registry.folderMoved(from, to),
    trash,
    log: scoped("projects").warn,
  });
  const media = new MediaStore(own("media"), {
    copies: (sig) => projects.copiesFor(sig),
    stored: (sig) => projects.stored(sig),
  });
  const registry = new LocalMediaRegistry(
    own("local-media.json"),
    (sig) => media.find(sig),
    (sig) => projects.originalsFor(sig),
    () => projects.emit("replaced"),
  );
  void media.removeLeftovers(startedAt);
  void removeLeftoverParts(own("stills"), startedAt);
  for (const place of [own("projects"), own("beats"), root])
    void removeUnfinished(place, startedAt);
  void removeUnfinished(own(), startedAt, false);
  return { projects, media, registry, cache };
}

/** The creator's own file with a signature, as it is now. */
async function originalOf(
  registry: LocalMediaRegistry,
  sig: string,
  folder?: string,
): Promise<Original | null> {
  const entry = await (folder
    ? registry.originalIn(folder, sig)
    : registry.originalBySig(sig, false));
  const file = entry && (await stat(entry.path).catch(() => null));
  if (!file) return null;
  const { size, mtimeMs, dev, ino } = file;
  return { path: entry.path, size, mtimeMs, dev, ino };
}

async function keptFileOf(media: MediaStore, sig: string): Promise<KeptFile | null> {
  const found = await media.find(sig);
  if (!found) return null;
  const { path, name, meta } = found;
  return { path, name: meta.name || name, class: keptClass(meta), source: meta.source };
}

/**
 * Where a media file with a signature lies now. Of one that was written anew just now, null comes once editors
 * know which asset it has become: who asks them again can go on.
 */
export async function pathForSig({ registry, media }: Storage, sig: string) {
  const found = (await registry.resolveBySig(sig)) ?? (await media.find(sig));
  if (found) return found.path;
  const ageMs = Math.abs(Date.now() - (registry.replacedAt(sig) ?? 0));
  if (ageMs < TAKEN_UP_MS) await wait(TAKEN_UP_MS - ageMs);
  return null;
}
