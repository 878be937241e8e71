/*
 * Downloads a file into a part beside its target and moves it there only when size and SHA-256
 * match. A failed try is repeated after a pause if its fault may pass, and the next one asks only
 * for the bytes that the part still lacks. Each try is watched by a timer that starts again with
 * every piece received. Damaged parts are deleted, while those that merely broke off are kept to
 * be continued.
 */
import { createHash, type Hash } from "node:crypto";
import { createReadStream } from "node:fs";
import { rm, stat } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";
import { DiskWriter } from "../../platform/files/disk-writer.ts";
import { move } from "../../platform/files/move.ts";
import { DownloadFault } from "./download-fault.ts";

const PIECE_BYTES = 1024 * 1024;

export type Fetch = (url: string, init: RequestInit) => Promise<Response>;

export type Transfer = {
  fetch: Fetch;
  /** How long to wait before each further try, in milliseconds. */
  retryMs: readonly number[];
  /** How long the other side may be silent. */
  stallMs: number;
  signal: AbortSignal;
  /** Hears how many bytes of the file are here. */
  received(bytes: number): void;
};
type Wanted = {
  /** Tried in order, while one says that it hasn't got the file. */
  addresses: readonly string[];
  /** Where the file will be. Beside it a part waits to be completed. */
  target: string;
  /**
   * The SHA-256 in lower-case hex, as it is compared with the hash's own output.
   */
  digest: string;
  size: number;
};

/** Fetches a file whole and unchanged, and goes on where an earlier try was broken off. */
export async function downloadFile(file: Wanted, transfer: Transfer) {
  let damaged = 0;
  // The null marks the last try, so pauses of [1000, 5000] allow three tries in all.
  for (const pauseMs of [...transfer.retryMs, null]) {
    try {
      return await tryOnce(file, transfer);
    } catch (error) {
      // When the caller has aborted, its reason is thrown, and the error that followed from it
      // isn't judged as a fault.
      transfer.signal.throwIfAborted();
      const fault = DownloadFault.from(error);
      if (fault.failure === "damaged") damaged++;
      // One damaged download gets another chance from the first byte. A second one ends the
      // attempts even if pauses are left.
      if (pauseMs === null || !fault.isPassing || damaged > 1) throw error;
      // The timer's own abort error is dropped, so that the line below throws the signal's reason.
      await wait(pauseMs, undefined, { signal: transfer.signal }).catch(() => {});
      transfer.signal.throwIfAborted();
    }
  }
}

async function tryOnce(file: Wanted, { signal, ...transfer }: Transfer) {
  const part = `${file.target}.part`;
  let have = await sizeOf(part);
  // An earlier run may have received everything but not got as far as the move. Nothing is fetched
  // then.
  if (have === file.size && (await digestOf(part)) === file.digest) {
    await move(part, file.target);
    return;
  }
  // A part that is too long, or full but with the wrong digest, can't be continued.
  if (have >= file.size) {
    await rm(part, { force: true });
    have = 0;
  }
  signal.throwIfAborted();
  const stalled = new AbortController();
  const timer = setTimeout(
    () => stalled.abort(new DownloadFault("offline", "the download stopped sending")),
    transfer.stallMs,
  ).unref();
  try {
    const eitherSignal = AbortSignal.any([signal, stalled.signal]);
    await receive(file, part, have, { ...transfer, signal: eitherSignal }, () => timer.refresh());
  } catch (error) {
    // Kept, it would be continued by the next try and fail again. After other faults the part
    // stays.
    if (DownloadFault.from(error).failure === "damaged") await rm(part, { force: true });
    // The fetch fails in the same way for both signals, so the cause is looked up here: first the
    // caller's reason, then the fault of the stalled download, which may be tried again.
    signal.throwIfAborted();
    stalled.signal.throwIfAborted();
    throw error;
  } finally {
    clearTimeout(timer);
  }
  await move(part, file.target);
}

async function receive(
  file: Wanted,
  part: string,
  begun: number,
  transfer: Omit<Transfer, "retryMs" | "stallMs">,
  isAlive: () => void,
) {
  let have = begun;
  let answer = await ask(file.addresses, have, transfer);
  const isFrom = (place: number) =>
    answer.headers.get("content-range")?.startsWith(`bytes ${place}-`);
  // With 500 bytes here, the range has to begin with "bytes 500-". Another start would leave a gap
  // or an overlap in the part.
  const isElsewhere = answer.status === 206 && !isFrom(have);
  // The server can't continue from this place, so the part is dropped and the file asked for once
  // more from the beginning.
  if (have > 0 && (answer.status === 416 || isElsewhere)) {
    await answer.body?.cancel();
    await rm(part, { force: true });
    have = 0;
    answer = await ask(file.addresses, have, transfer);
  }
  isAlive();
  if (!answer.ok) {
    await answer.body?.cancel();
    const { status } = answer;
    // A timeout, too many requests or a fault of the server may pass. Other answers, such as 403
    // or 404, end the attempts.
    const isPassing = status === 408 || status === 429 || status >= 500;
    throw new DownloadFault("unavailable", `the server answered ${status}`, isPassing);
  }
  // Without a 206 the body is the whole file, even if a range was asked for, so the part is
  // written anew.
  if (answer.status !== 206) have = 0;
  const hash = createHash("sha256");
  // The digest covers the whole file, so the bytes of earlier tries have to go through the hash
  // first.
  if (have > 0) await feed(hash, part, have);

  // The block closes the part before it is checked and moved.
  {
    await using output = await DiskWriter.open(part, have > 0 ? "a" : "w");
    transfer.received(have);
    if (!answer.body) throw new DownloadFault("offline", "the server sent nothing");
    for await (const piece of answer.body) {
      isAlive();
      have += piece.length;
      // Checked before writing, so the part doesn't grow beyond the expected size.
      if (have > file.size) {
        throw new DownloadFault("damaged", "the server sent more than the file holds");
      }
      await output.write(piece);
      hash.update(piece); // while the disk is at work
      transfer.received(have);
    }
    await output.finish();
  }

  // Too few bytes count as a broken connection, not as damage, so the next try goes on from here.
  if (have !== file.size) {
    throw new DownloadFault("offline", `the download ended after ${have} of ${file.size} bytes`);
  }
  if (hash.digest("hex") !== file.digest) {
    throw new DownloadFault("damaged", "the file does not match its pin");
  }
}

async function ask(
  addresses: readonly string[],
  from: number,
  { fetch, signal }: Pick<Transfer, "fetch" | "signal">,
): Promise<Response> {
  // A request for a part gets the same encoding by itself, and would say it twice.
  const headers = from > 0 ? { range: `bytes=${from}-` } : { "accept-encoding": "identity" };
  for (const [at, address] of addresses.entries()) {
    const answer = await fetch(address, { headers, signal });
    // Only a 404 leads on to the next address. The last address's answer is returned whatever it
    // is.
    if (answer.status !== 404 || at === addresses.length - 1) return answer;
    await answer.body?.cancel();
  }
  throw new DownloadFault("unavailable", "there is no address to download from");
}

async function feed(hash: Hash, path: string, length: number) {
  let left = length;
  // The end is inclusive, hence the minus one.
  const pieces = createReadStream(path, { end: length - 1, highWaterMark: PIECE_BYTES });
  for await (const piece of pieces) {
    hash.update(piece);
    left -= piece.length;
  }
  if (left > 0) throw new DownloadFault("damaged", "the partial download changed while resuming");
}

async function digestOf(path: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const piece of createReadStream(path, { highWaterMark: PIECE_BYTES })) {
    hash.update(piece);
  }
  return hash.digest("hex");
}

export async function sizeOf(path: string): Promise<number> {
  // A file that can't be looked up counts as empty, so the download starts at byte 0.
  const found = await stat(path).catch(() => null);
  return found?.size ?? 0;
}
