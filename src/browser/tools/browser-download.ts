import { copyFile, mkdtempDisposable, readdir, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, extname, join } from "node:path";
import { digestOf } from "../../platform/files/digest.ts";
import { move } from "../../platform/files/move.ts";
import { makeFolders } from "../../platform/files/new-files.ts";
import { buildFile } from "../../platform/files/write-file.ts";
import type { CdpSession } from "../cdp/cdp-session.ts";
import type { Download, DownloadResult, InterceptorDeps } from "./download.ts";

const DOWNLOAD_MS = 60_000;
const COMMAND = { timeoutMs: 5000 };
const UNFINISHED = [".crdownload", ".tmp", ".part"];

/** Saves the file that the browser itself downloads after something was done in the page. */
export async function captureDownload(
  cdp: CdpSession,
  destination: string,
  trigger: () => Promise<unknown>,
  options: Download,
  { renameImpl = move }: InterceptorDeps,
): Promise<DownloadResult> {
  const { maxBytes, onProgress } = options;
  await using folder = await mkdtempDisposable(join(tmpdir(), "tavren-cdp-dl-"));
  await using download = await expectDownload(cdp, folder.path, options);
  await trigger();
  const { path: told, url } = await download.finished;
  const path = (await isFile(told)) ? (told as string) : await onlyFileIn(folder.path);
  const [sha256, { size: bytes }] = await Promise.all([digestOf(path), stat(path)]);
  if (bytes > maxBytes) {
    throw new Error(`download_too_large: downloaded file ${bytes} bytes exceeds ${maxBytes}`);
  }
  await makeFolders(dirname(destination));
  await renameImpl(path, destination).catch(async (error: NodeJS.ErrnoException) => {
    if (error.code !== "EXDEV") throw error;
    await buildFile(destination, (part) => copyFile(path, part));
    await rm(path, { force: true }).catch(() => {});
  });
  onProgress?.(1);
  const mimeType = "application/octet-stream";
  return { path: destination, bytes, mimeType, finalUrl: url, sha256 };
}

type Finished = { path: string | undefined; url: string };

/** Lets the browser put its next download into a folder. */
async function expectDownload(
  cdp: CdpSession,
  folder: string,
  { maxBytes, ...options }: Download,
): Promise<AsyncDisposable & { finished: Promise<Finished> }> {
  const { timeoutMs = DOWNLOAD_MS, signal, onProgress } = options;
  const finished = Promise.withResolvers<Finished>();
  finished.promise.catch(() => {}); // a trigger that fails says more
  const fail = (text: string) => finished.reject(new Error(text));
  const abort = () => fail("cancelled: browser download aborted");
  let tracked = { guid: "", url: "" };

  const begun = ({ guid, url = "" }: { guid: string; url?: string }) => {
    if (guid && !tracked.guid) tracked = { guid, url };
  };
  const progressed = (event: {
    guid: string;
    state: string;
    receivedBytes: number;
    totalBytes: number;
    filePath?: string;
  }) => {
    const { guid, state, receivedBytes: received, totalBytes: total, filePath } = event;
    if (tracked.guid && guid !== tracked.guid) return;
    if (received > maxBytes) fail(`download_too_large: exceeded ${maxBytes} bytes`);
    if (total > 0) onProgress?.(Math.min(0.99, received / total));
    if (state === "canceled") fail("download_canceled: browser download was canceled");
    if (state === "completed") {
      finished.resolve({ path: filePath || (guid && join(folder, guid)), url: tracked.url });
    }
  };
  const stops = [
    cdp.on("Browser.downloadWillBegin", begun),
    cdp.on("Page.downloadWillBegin", begun),
    cdp.on("Browser.downloadProgress", progressed),
    cdp.on("Page.downloadProgress", progressed),
    cdp.onDetached((reason) => fail(`target_closed: ${reason}`)),
    () => signal?.removeEventListener("abort", abort),
  ];
  const late = `download_timeout: browser download did not finish within ${timeoutMs}ms`;
  const timer = setTimeout(fail, timeoutMs, late).unref();
  if (signal?.aborted) abort();
  signal?.addEventListener("abort", abort);
  await setBehavior(cdp, folder);
  return {
    finished: finished.promise,
    async [Symbol.asyncDispose]() {
      clearTimeout(timer);
      for (const stop of stops) stop();
      await setBehavior(cdp);
    },
  };
}

/** Without a folder, the browser saves files as it did before. */
async function setBehavior(cdp: CdpSession, downloadPath?: string) {
  const named = downloadPath
    ? ({ behavior: "allowAndName", downloadPath, eventsEnabled: true } as const)
    : ({ behavior: "default" } as const);
  const plain = downloadPath
    ? ({ behavior: "allow", downloadPath } as const)
    : ({ behavior: "default" } as const);
  await cdp
    .send("Browser.setDownloadBehavior", named, COMMAND)
    .catch(() => cdp.send("Page.setDownloadBehavior", plain, COMMAND))
    .catch(() => {});
}

const isFile = (path: string | undefined) =>
  stat(path ?? "").then(
    (found) => found.isFile(),
    () => false,
  );

async function onlyFileIn(folder: string): Promise<string> {
  const names = await readdir(folder);
  const name = names.find((one) => !UNFINISHED.includes(extname(one).toLowerCase()));
  if (!name) throw new Error("download_missing: completed download file was not found");
  return join(folder, name);
}
