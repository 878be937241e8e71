import { createHash, createHmac } from "node:crypto";
import type { Site } from "./site.ts";

const TICKET_MS = 60 * 60_000;

/** What goes wrong with one answer. */
export type Fault =
  /** After so many bytes the host falls silent, or the connection breaks. */
  | { after: number; comes: "silence" | "break" }
  /** The bytes aren't those of the file. */
  | "wrong bytes"
  /** All of the file comes, whatever was asked for. */
  | "no ranges"
  /** A part comes, but not the one that was asked for. */
  | "another part"
  /** Only this status comes. */
  | number;

type Asked = { id: string; rev: string; file: string };
type Files = Record<string, Uint8Array>;

/**
 * The site's tickets for model files, and the host that they lead to. The secret is the one that
 * the studio under test has.
 */
export class ModelHost {
  /** Taken one by one by the requests for files; null is an answer without a fault. */
  readonly faults: (Fault | null)[] = [];
  /** The first byte that each request for a file asked for. */
  readonly begun: number[] = [];
  tickets = 0;
  #files = new Map<string, Uint8Array>();

  constructor(site: Site, secret: string) {
    site.routes["POST /api/desktop/model-ticket"] = async (request) => {
      const asked = (await request.json()) as Asked;
      const fault = ticketFault(request.headers, asked, secret);
      if (fault) return new Response(fault, { status: 401 });
      const path = `/model-files/${asked.id}/${asked.rev}/${asked.file}`;
      if (!this.#files.has(path)) return new Response("no such file", { status: 404 });
      this.tickets++;
      site.routes[`GET ${path}`] = (request) => this.#answer(path, request);
      return Response.json({ url: site.origin + path, expiresAt: Date.now() + TICKET_MS });
    };
  }

  /** Offers a package, and gives what a build would know of it: the files' digests and sizes. */
  offer(id: string, rev: string, files: Files): Record<string, [digest: string, size: number]> {
    const known = Object.entries(files).map(([name, bytes]) => {
      this.#files.set(`/model-files/${id}/${rev}/${name}`, bytes);
      return [name, [createHash("sha256").update(bytes).digest("hex"), bytes.length]];
    });
    return Object.fromEntries(known);
  }

  #answer(path: string, { headers }: Request): Response {
    const fault = this.faults.shift() ?? null;
    const file = this.#files.get(path) ?? new Uint8Array();
    const [, asked] = /^bytes=(\d+)-$/.exec(headers.get("range") ?? "") ?? [];
    this.begun.push(Number(asked ?? 0));
    if (headers.get("accept-encoding") !== "identity") {
      return new Response("the encoding must be identity, and said once", { status: 400 });
    }
    if (typeof fault === "number") return new Response("not now", { status: fault });
    const place = fault === "another part" ? Number(asked) + 1000 : Number(asked ?? 0);
    const first = fault === "no ranges" ? 0 : place;
    if (first >= file.length) return new Response(null, { status: 416 });
    const bytes = fault === "wrong bytes" ? file.slice(first).fill(0) : file.subarray(first);
    const isPart = asked !== undefined && fault !== "no ranges";
    return new Response(bodyOf(bytes, fault), {
      status: isPart ? 206 : 200,
      headers: {
        "content-length": String(bytes.length),
        ...(isPart && { "content-range": `bytes ${first}-${file.length - 1}/${file.length}` }),
      },
    });
  }
}

function ticketFault(headers: Headers, { id, rev, file }: Asked, secret: string): string | null {
  const time = headers.get("x-tavren-app-ts") ?? "";
  if (Math.abs(Date.now() / 1000 - Number(time)) > 300) return "too old";
  const who = ["version", "platform"].map((name) => headers.get(`x-tavren-app-${name}`));
  const level = headers.get("x-tavren-shell-level");
  const signed = ["tavren-model-request", "1", time, ...who, level, id, rev, file].join("\n");
  const expected = createHmac("sha256", secret).update(signed).digest("base64url");
  return headers.get("x-tavren-app-sig") === expected ? null : "wrong signature";
}

function bodyOf(bytes: Uint8Array, fault: Fault | null): ReadableStream {
  const { after, comes } = typeof fault === "object" && fault ? fault : { after: bytes.length };
  let isGiven = false;
  return new ReadableStream({
    async pull(controller) {
      if (!isGiven) controller.enqueue(bytes.subarray(0, after));
      else if (!comes) controller.close();
      else if (comes === "silence") await new Promise(() => {});
      else controller.error(new Error("the host broke off"));
      isGiven = true;
    },
  });
}
