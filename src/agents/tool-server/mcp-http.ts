/*
 * Holds the HTTP side of the tool server: checking the bearer key, reading a body up to a limit,
 * writing the fixed kinds of answers and noticing a client that leaves. readBody rejects with
 * BodyTooLargeError, which lets a caller tell that case from a broken request and reply with
 * answerTooLarge, which deals with the unread rest.
 */
import { timingSafeEqual } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { jsonText } from "../runtimes/json-text.ts";

export const MAX_BODY = 8 * 1024 * 1024;
const TOO_LARGE_DRAIN_MS = 2000;
const TOO_LARGE = "body too large";

export class BodyTooLargeError extends Error {
  constructor() {
    super(TOO_LARGE);
  }
}

/** Whether a request carries the key, which is compared in the same time whatever is wrong. */
export function hasToken(request: IncomingMessage, token: Buffer): boolean {
  const { authorization = "" } = request.headers;
  if (!authorization.startsWith("Bearer ")) return false;
  const given = Buffer.from(authorization.slice("Bearer ".length));
  // timingSafeEqual throws on buffers of unequal length, so the lengths are compared first.
  return given.length === token.length && timingSafeEqual(given, token);
}

export function readBody(request: IncomingMessage): Promise<string> {
  // Without the header this compares NaN, which is false, and the count below has to find out.
  if (Number(request.headers["content-length"]) > MAX_BODY) {
    return Promise.reject(new BodyTooLargeError());
  }
  return new Promise((resolve, reject) => {
    let chunks: Buffer[] = [];
    let size = 0;
    const take = (chunk: Buffer) => {
      size += chunk.length;
      if (size <= MAX_BODY) {
        chunks.push(chunk);
        return;
      }
      // Lets go of what was gathered, so a body that keeps coming takes no more memory.
      chunks = [];
      request.off("data", take);
      reject(new BodyTooLargeError());
    };
    request.on("data", take);
    request.on("end", () => resolve(Buffer.concat(chunks).toString()));
    request.on("error", reject);
    // Close also follows a normal end, but by then the promise is settled and this does nothing.
    request.on("close", () => reject(new Error("request aborted")));
  });
}

/** A client reads the answer only when it could send all it has: so the rest is thrown away first. */
export function answerTooLarge(request: IncomingMessage, response: ServerResponse) {
  response.writeHead(413, {
    "content-type": "text/plain; charset=utf-8",
    "content-length": Buffer.byteLength(TOO_LARGE),
    connection: "close",
  });
  if (request.complete) {
    response.end(TOO_LARGE);
    return;
  }
  response.flushHeaders();
  response.write(TOO_LARGE);
  // A client that keeps sending is cut off after two seconds; unref keeps this timer from holding
  // the process open.
  const timer = setTimeout(() => request.destroy(), TOO_LARGE_DRAIN_MS).unref();
  request.on("end", () => {
    clearTimeout(timer);
    response.end();
  });
  request.on("close", () => clearTimeout(timer));
  // Without reading on, "end" would not come and the response would stay open until the timer.
  request.resume();
}

export function answerJson(
  response: ServerResponse,
  status: number,
  body: unknown,
  headers: Record<string, string> = {},
) {
  response.writeHead(status, { "content-type": "application/json", ...headers });
  response.end(jsonText(body));
}

export function answerUnauthorized(response: ServerResponse) {
  answerJson(response, 401, { error: "unauthorized" });
}

export function answerPostOnly(response: ServerResponse) {
  response.writeHead(405, { allow: "POST" }).end();
}

/** Aborts when the client leaves before it has its whole answer. */
export function abortWhenLeft(response: ServerResponse, controller: AbortController) {
  response.on("close", () => {
    // Close comes after a complete answer too, and that must not abort anything.
    if (!response.writableFinished) controller.abort();
  });
}
