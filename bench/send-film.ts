/*
 * Starts a small HTTP server in a worker thread and sends it a film of 1 GiB, by sendToAccount and
 * by curl. Meanwhile a timer samples the memory of this process, which includes the server's
 * thread but not curl. The server answers only after it has read the whole body, so both times
 * cover the full transfer.
 */
import { execFile } from "node:child_process";
import { truncate, writeFile } from "node:fs/promises";
import { promisify } from "node:util";
import { Worker } from "node:worker_threads";
import { sendToAccount } from "../src/generation/send-to-account.ts";
import { createFetch } from "../src/platform/browser/session-fetch.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";

const FILM_BYTES = 2 ** 30;
const LOOK_EVERY_MS = 20;
const MIB = 2 ** 20;

/** An account that reads what it is sent and keeps nothing, in a thread of its own. */
const ACCOUNT = `
  const { createServer } = require("node:http");
  const server = createServer((request, response) => {
    const url = "http://127.0.0.1:" + server.address().port + "/film";
    request.resume().on("end", () => response.end(JSON.stringify({ key: "film", url })));
  });
  server.listen(0, "127.0.0.1", () =>
    require("node:worker_threads").parentPort.postMessage(server.address().port));
`;

/** Sending a whole film to the creator's account, against curl. */
export default async function sendFilm(): Promise<string[]> {
  await using media = await mediaFolder();
  const film = media.path("film.mp4");
  await writeFile(film, "");
  // Lengthens the empty file to 1 GiB that reads as zeros, without writing them.
  await truncate(film, FILM_BYTES);
  const account = new Worker(ACCOUNT, { eval: true });
  // The system picks the port, and the thread posts it once it listens; nothing can be sent
  // before.
  const port = await new Promise<number>((resolve) => account.once("message", resolve));
  const origin = `http://127.0.0.1:${port}`;
  const { fetch, close } = createFetch({ schemes: {} as never });
  const needs = {
    site: fetch,
    origin,
    registerMedia: async () => [{ contentSig: "film", mime: "video/mp4" }] as never,
    // A request for a scratch folder fails the run, so the film has to go out from where it lies.
    scratch: () => Promise.reject(new Error("a film needs no copy")),
  };
  const { signal } = new AbortController();

  let highest = 0;
  // Samples every 20 ms: a shorter peak can be missed, and so can one while the event loop is
  // blocked.
  const look = setInterval(() => {
    highest = Math.max(highest, process.memoryUsage.rss());
  }, LOOK_EVERY_MS);
  const ours = () => sendToAccount(needs, film, signal);
  // `-T` uploads the file, and `-f` turns an HTTP error into a failed command, so a refused upload
  // is not timed as a quick one.
  const curl = () => promisify(execFile)("curl", ["-sfT", film, `${origin}/film`]);
  // Taken when the server's thread is already up, so its start does not count as growth.
  const before = process.memoryUsage.rss();
  const [sent = 0, plain = 0] = await mediansMs(5, ours, curl);
  clearInterval(look);
  await close();
  await account.terminate();
  return [
    `1 GiB: ${sent.toFixed(0)} ms, curl ${plain.toFixed(0)} ms`,
    `ratio: ${(sent / plain).toFixed(2)} (at most 4)`,
    `memory: ${((highest - before) / MIB).toFixed(0)} MiB more while it is sent`,
  ];
}
