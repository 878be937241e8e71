/*
 * Turns a made-up address for a model file into a download from a real, short-lived URL. The
 * returned fetch parses the address, takes a kept ticket or asks the site for one with a signed
 * request, and then downloads from the ticket's URL. Tickets are kept in memory for each fetcher,
 * by id, rev and file. Failures to get a ticket come back as responses with an error status, so
 * callers handle them like any failed download.
 */
import { createHmac } from "node:crypto";
import { z } from "zod";
import type { Fetch } from "./download-file.ts";

const TICKET_SCHEME = "tavren-model-ticket://";
const LEAST_LEFT_MS = 30_000;

type ModelFile = { id: string; rev: string; file: string };

const Ticket = z.object({ url: z.string().min(1), expiresAt: z.number() });
type Ticket = z.infer<typeof Ticket>;

/** Model files have no fixed address: this one stands for the ticket that leads to the file. */
export function ticketRequestUrl(id: string, rev: string, file: string): string {
  // The file's own slashes stay separators, while a slash within id or rev is escaped: "a
  // b/c.onnx" ends the address as "a%20b/c.onnx".
  const parts = [id, rev, ...file.split("/")];
  return TICKET_SCHEME + parts.map(encodeURIComponent).join("/");
}

export function parseTicketRequestUrl(address: string): ModelFile | null {
  if (!address.startsWith(TICKET_SCHEME)) return null;
  try {
    // Splitting comes before decoding, so an escaped slash can't shift the parts. A malformed
    // escape throws, which gives null below.
    const parts = address.slice(TICKET_SCHEME.length).split("/").map(decodeURIComponent);
    const [id, rev, ...path] = parts;
    const file = path.join("/");
    return id && rev && file ? { id, rev, file } : null;
  } catch {
    return null;
  }
}

/** The site's proof that a request comes from the application. */
export function signAppModelRequest(payload: string, secret: string): string {
  return createHmac("sha256", secret).update(payload).digest("base64url");
}

/** Fetches model files by tickets that the site gives, and any other address as it is. */
export function createTicketModelFetcher(options: {
  siteOrigin: string;
  version: string;
  platform: string;
  shellLevel: number;
  /** Shared with the site; null in a build that has none. */
  secret: string | null;
  nowMs?: () => number;
  ticketFetch: Fetch;
  downloadFetch: Fetch;
}): Fetch {
  const { secret, nowMs = Date.now, downloadFetch } = options;
  const tickets = new Map<string, Ticket>();

  async function ask(wanted: ModelFile, key: string, signal?: AbortSignal | null) {
    const seconds = String(Math.floor(nowMs() / 1000));
    const asked = [wanted.id, wanted.rev, wanted.file];
    const { version, platform, shellLevel } = options;
    // The signature covers these values in this order, joined by newlines. The seconds must be the
    // very string sent in the header, or the two would not match.
    const payload = ["tavren-model-request", "1", seconds, version, platform, shellLevel, ...asked];
    const site = options.siteOrigin.replace(/\/+$/, "");
    const answer = await options.ticketFetch(`${site}/api/desktop/model-ticket`, {
      method: "POST",
      headers: {
        "content-type": "application/json",
        accept: "application/json",
        "x-tavren-app-ts": seconds,
        "x-tavren-app-sig": signAppModelRequest(payload.join("\n"), secret ?? ""),
      },
      body: JSON.stringify(wanted),
      signal,
    });
    // The site's refusal goes to the caller with its own status, and no ticket is kept.
    if (!answer.ok) return answer;
    const ticket = Ticket.safeParse(await answer.json().catch(() => null));
    if (!ticket.success) return new Response("invalid ticket response", { status: 502 });
    tickets.set(key, ticket.data);
    return ticket.data;
  }

  return async (address, init) => {
    const wanted = parseTicketRequestUrl(address);
    if (!wanted) return downloadFetch(address, init);
    if (!secret) {
      return new Response("model downloads are not configured in this build", { status: 503 });
    }
    const key = `${wanted.id}/${wanted.rev}/${wanted.file}`;
    const kept = tickets.get(key);
    // With exactly 30 s left a ticket is already too old, which leaves a download some time to
    // begin before its URL expires.
    const fresh = kept && kept.expiresAt - nowMs() > LEAST_LEFT_MS ? kept : null;
    const ticket = fresh ?? (await ask(wanted, key, init.signal));
    if (ticket instanceof Response) return ticket;
    const answer = await downloadFetch(ticket.url, init);
    // Only a kept ticket gets a second try, since it may have been withdrawn early. One that was
    // just given would hardly fare better when asked for again.
    if (!fresh || (answer.status !== 401 && answer.status !== 403)) return answer;

    // The refused body is never read, so it is cancelled to let go of its connection.
    await answer.body?.cancel();
    tickets.delete(key);
    const next = await ask(wanted, key, init.signal);
    return next instanceof Response ? next : downloadFetch(next.url, init);
  };
}
