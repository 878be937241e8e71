/*
 * Times sending 1 GiB from a page into the media keep and over a plain WebSocket into a file, and
 * returns both medians with their ratio. This process serves the page, handles the storage calls
 * and runs the WebSocket server; intoKeep and intoFile run inside the page and make their chunks
 * there. Both hold back when too much is under way, and both resolve only after the receiving side
 * has confirmed the end.
 */
import { once } from "node:events";
import { createWriteStream } from "node:fs";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { WebSocketServer } from "ws";
import { registerIpcHandlers } from "../src/core/general-handlers.ts";
import { trustPageContents } from "../src/core/handle.ts";
import { UI_ORIGIN } from "../src/core/origins.ts";
import { registerSchemes } from "../src/platform/addresses.ts";
import { createBridge } from "../src/platform/browser/ipc.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import { Window } from "../src/platform/browser/windows.ts";
import { setLogLevels } from "../src/platform/log.ts";
import { createStorage } from "../src/storage/storage.ts";
import { registerStorageIpc } from "../src/storage/storage-ipc.ts";
import { mediansMs } from "../tests/medians.ts";
import { home } from "../tests/own-home.ts";

const MIB = 1024 ** 2;
const FILM_BYTES = 1024 * MIB;
const CHUNK_BYTES = 4 * MIB;
const ROUNDS = 5;

/** 1 GiB from a page into the media keep against a bare WebSocket into a file. */
export default async function keepStream(): Promise<string[]> {
  setLogLevels({ console: "warn" });
  registerSchemes([{ scheme: "tavren-app" }]);
  defaultSession.schemes.handle("tavren-app", () => {
    return new Response("<title>Film</title>", { headers: { "content-type": "text/html" } });
  });
  registerIpcHandlers({ agentsReady: () => false });
  registerStorageIpc(createStorage());

  const sockets = new WebSocketServer({ port: 0, host: "127.0.0.1", perMessageDeflate: false });
  sockets.on("connection", (socket) => {
    const file = createWriteStream(join(home, "film.mp4"));
    socket.on("message", (data: Buffer, isBinary) => {
      // A binary message is a piece of the film and a text message its end. The socket is closed
      // only after the file has finished, so the page learns from the closing that its data was
      // written.
      if (isBinary) file.write(data);
      else file.end(() => socket.close());
    });
  });
  await once(sockets, "listening");
  const { port } = sockets.address() as AddressInfo;

  try {
    const bridgeFile = fileURLToPath(new URL("../src/bridge/main.ts", import.meta.url));
    const bridge = createBridge(defaultSession, UI_ORIGIN, bridgeFile);
    const { page } = new Window({ width: 800, height: 600, bridge });
    trustPageContents(page);
    await page.loadURL(`${UI_ORIGIN}/`);
    // The functions go into the page as source text, so the numbers they need are passed as
    // arguments: 1024 MiB in chunks of 4 MiB makes 256 chunks.
    const job = (script: object) => () =>
      page.run(`(${script})(${FILM_BYTES / CHUNK_BYTES}, ${CHUNK_BYTES}, ${port})`);
    const [keepMs = 0, bareMs = 0] = await mediansMs(ROUNDS, job(intoKeep), job(intoFile));
    return [
      `1 GiB from a page into the media keep: ${keepMs.toFixed(0)} ms`,
      `over a bare WebSocket into a file: ${bareMs.toFixed(0)} ms`,
      `ratio: ${(keepMs / bareMs).toFixed(2)}`,
    ];
  } finally {
    await defaultSession.close();
    // A run that failed halfway may have left its socket open.
    for (const socket of sockets.clients) socket.terminate();
    sockets.close();
  }
}

declare const tavrenDesktop: {
  keptMedia: {
    open(meta: object): Promise<string>;
    write(id: string, chunk: Uint8Array): Promise<void>;
    finish(id: string): Promise<boolean>;
  };
};

async function intoKeep(chunks: number, chunkBytes: number) {
  const { keptMedia } = tavrenDesktop;
  const chunk = new Uint8Array(chunkBytes).fill(7);
  const id = await keptMedia.open({
    sig: "gen:film",
    name: "film.mp4",
    type: "video/mp4",
    lastModified: 0,
    expectedSize: chunks * chunkBytes,
  });
  let last: unknown;
  // The first round starts write 0 and awaits nothing; the second starts write 1 and then awaits
  // write 0. So at most two writes are unfinished at a time, and a failed one stops the loop.
  for (let sent = 0; sent < chunks; sent++) {
    const next = keptMedia.write(id, chunk);
    await last; // one chunk is on its way while the next one is made
    last = next;
  }
  // The loop ends with its last write still under way, and finish has to come after it.
  await last;
  if (!(await keptMedia.finish(id))) throw new Error("the film was not kept");
}

async function intoFile(chunks: number, chunkBytes: number, port: number) {
  const chunk = new Uint8Array(chunkBytes).fill(7);
  const socket = new WebSocket(`ws://127.0.0.1:${port}`);
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  // The listener is there before anything is sent, so the closing that ends the measurement cannot
  // be missed.
  const closed = new Promise((resolve) => socket.addEventListener("close", resolve));
  for (let sent = 0; sent < chunks; sent++) {
    // Sending pauses while more than 16 MiB wait in the socket, so with the next chunk at most 20
    // MiB pile up. The timeout gives control back to the page, without which the amount would not
    // go down.
    while (socket.bufferedAmount > 4 * chunkBytes) await new Promise((go) => setTimeout(go));
    socket.send(chunk);
  }
  socket.send("that was all");
  await closed;
}
