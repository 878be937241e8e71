/** A worker of the page that writes to the file it shares with the main process: only a worker can. */

export type ToWriter = { open: string } | { at: number; memory: ArrayBuffer };
/** In the order of what it was told. */
export type FromWriter = { done: boolean; memory?: ArrayBuffer };

/** Of the browser's own types only what is used here: a worker's are not a page's. */
type SyncFile = { write(bytes: Uint8Array, options: { at: number }): number };
type Folder = FileSystemDirectoryHandle & { keys(): AsyncIterable<string> };
type LendingFile = { createSyncAccessHandle(options: { mode: string }): Promise<SyncFile> };

const FOLDER = ".application";
let file: SyncFile | undefined;

/** The file's name is its first content too, by which the main process finds it. */
async function open(name: string) {
  const root = await navigator.storage.getDirectory();
  const folder = (await root.getDirectoryHandle(FOLDER, { create: true })) as Folder;
  // Files of documents that have gone. Those in use can't be removed.
  for await (const left of folder.keys()) await folder.removeEntry(left).catch(() => {});
  const handle = (await folder.getFileHandle(name, { create: true })) as unknown as LendingFile;
  file = await handle.createSyncAccessHandle({ mode: "readwrite-unsafe" });
  write(0, new TextEncoder().encode(name));
}

function write(at: number, bytes: Uint8Array) {
  if (file?.write(bytes, { at }) !== bytes.length) throw new Error("not all was written");
}

const tell = (word: FromWriter) =>
  (postMessage as (word: FromWriter, moved: ArrayBuffer[]) => void)(
    word,
    word.memory ? [word.memory] : [],
  );

addEventListener("message", async ({ data }: MessageEvent<ToWriter>) => {
  const memory = "memory" in data ? { memory: data.memory } : {};
  try {
    if ("open" in data) await open(data.open);
    else write(data.at, new Uint8Array(data.memory));
    tell({ done: true, ...memory });
  } catch {
    tell({ done: false, ...memory });
  }
});
