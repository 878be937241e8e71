import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createWriteStream } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline } from "node:stream/promises";
import { createServer } from "../../platform/http.ts";

const BROKEN_OFF = new Set(["ECONNRESET", "ERR_STREAM_PREMATURE_CLOSE"]);

/** An address of this computer at which a page can leave one file. Only who knows it whole finds it. */
export async function openSink(file: string) {
  const path = `/${randomBytes(16).toString("hex")}`;
  const arrival = Promise.withResolvers<true>();
  arrival.promise.catch(() => {}); // whoever waits for it hears of it

  async function take(request: IncomingMessage, response: ServerResponse) {
    // The page comes from elsewhere, and its browser asks whether it may.
    response.setHeader("access-control-allow-origin", request.headers.origin ?? "*");
    response.setHeader("access-control-allow-methods", "PUT");
    response.setHeader("access-control-allow-headers", "content-type, x-tavren-filename");
    response.setHeader("access-control-allow-private-network", "true");
    if (request.method === "OPTIONS") return response.writeHead(204).end();
    if (request.method !== "PUT" || request.url !== path) return response.writeHead(404).end();
    try {
      await pipeline(request, createWriteStream(file));
      response.end("{}", () => arrival.resolve(true));
    } catch (error) {
      // The page says itself how that went on, or sends it again.
      if (BROKEN_OFF.has((error as NodeJS.ErrnoException).code ?? "")) return;
      response.writeHead(500).end();
      arrival.reject(error);
    }
  }

  const server = createServer((request, response) => void take(request, response));
  server.requestTimeout = 0; // a long film may take its time
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  return {
    url: `http://127.0.0.1:${port}${path}`,
    /** Settles when the whole file is there, or can't be written. */
    arrived: arrival.promise,
    async [Symbol.asyncDispose]() {
      server.close();
      server.closeAllConnections();
    },
  };
}
