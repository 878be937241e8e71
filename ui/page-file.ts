const FOLDER = "films";

type Folder = FileSystemDirectoryHandle & { keys(): AsyncIterable<string> };
export type PageFile = { handle: FileSystemFileHandle; remove(): Promise<void> };

async function openFolder() {
  const root = await navigator.storage.getDirectory();
  return (await root.getDirectoryHandle(FOLDER, { create: true })) as Folder;
}

/** A file on disk for what would be too much for the page's memory. It doesn't outlast the page. */
export async function pageFile(): Promise<PageFile> {
  const folder = await openFolder();
  const name = crypto.randomUUID();
  const letGo = await hold(name);
  return {
    handle: await folder.getFileHandle(name, { create: true }),
    async remove() {
      await folder.removeEntry(name).catch(() => {}); // what is still read of it goes later
      letGo();
    },
  };
}

/** Removes the files of pages that have gone. */
export async function removeLeft() {
  const folder = await openFolder();
  for await (const name of folder.keys()) {
    await navigator.locks.request(name, { ifAvailable: true }, async (lock) => {
      if (lock) await folder.removeEntry(name).catch(() => {});
    });
  }
}

/** Until the page lets go of it, or has gone, nobody else takes the file for one that was left. */
function hold(name: string): Promise<() => void> {
  const held = Promise.withResolvers<() => void>();
  const { promise, resolve } = Promise.withResolvers<void>();
  navigator.locks
    .request(name, () => {
      held.resolve(resolve);
      return promise;
    })
    .catch(held.reject);
  return held.promise;
}
