/**
 * Stands in for the product's web site, on this computer only. Tests start their own. By hand,
 * `node tests/site/site.ts` serves a development build of the studio; with the word "refuse" behind
 * it, the site wants a newer version.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { page, type Routes, routes } from "./routes.ts";
import { offerSkills, sampleSkills } from "./skills.ts";
import type { SentFile } from "./studio-media.ts";

/** Where development builds look for the site. */
const USUAL_PORT = 3005;
const APP_HEADERS: [name: string, form: RegExp][] = [
  ["x-tavren-app-version", /^\d+(\.\d+){1,3}(-[\w.-]+)?$/],
  ["x-tavren-app-platform", /^(darwin|win32|linux)$/],
  ["x-tavren-shell-level", /^[1-9]\d*$/],
];

/** What the site tells of a generation. */
export type GeneratedJob = {
  id: string;
  status: string;
  assetIds?: string[];
  assets?: object[];
};

export type Generation = {
  id: string;
  name: string;
  args: Record<string, unknown>;
};

export class Site implements AsyncDisposable {
  /** Every request so far, as "GET http://host/path". */
  readonly asked: string[] = [];
  /** What the site says to a version that it takes. */
  policy: object = { latest: null, download: "" };
  /** The oldest version that the site still takes; null is any. */
  requiredVersion: string | null = null;
  /** By their ids. */
  readonly jobs = new Map<string, GeneratedJob>();
  /** What was started, as the studio asked for it. */
  readonly generations: Generation[] = [];
  /** What was sent to the creator's account, by its key there. */
  readonly files = new Map<string, SentFile>();
  /** Tests may add their own, or take another's place. */
  readonly routes: Routes = { ...routes };
  #server: Server;

  constructor(server: Server) {
    this.#server = server;
    server.on("request", (request, response) => {
      this.#answer(request, response).catch((error) => {
        console.error(`the site failed at ${request.url}: ${error.stack}`);
        response.destroy();
      });
    });
  }

  get #port(): number {
    return (this.#server.address() as AddressInfo).port;
  }

  get origin(): string {
    return `http://localhost:${this.#port}`;
  }

  /** Another site, which shows a page at every address. */
  get elsewhere(): string {
    return `http://127.0.0.1:${this.#port}`;
  }

  async #answer(incoming: IncomingMessage, response: ServerResponse) {
    const { method = "", headers, url = "" } = incoming;
    const address = `http://${headers.host}${url}`;
    this.asked.push(`${method} ${address}`);
    const hasBody = method !== "GET" && method !== "HEAD";
    const request = new Request(address, {
      method,
      headers: headers as Record<string, string>,
      ...(hasBody && { body: Readable.toWeb(incoming) as ReadableStream, duplex: "half" }),
    });
    const answer = await this.#route(request);
    response.writeHead(answer.status, Object.fromEntries(answer.headers));
    if (answer.body)
      await pipeline(answer.body, response).catch(() => {}); // nobody listens now
    else response.end();
  }

  async #route(request: Request): Promise<Response> {
    const { origin, pathname } = new URL(request.url);
    if (origin === this.elsewhere) return page("Elsewhere");
    const fault = pathname.startsWith("/api/") && faultOf(request);
    if (fault) return new Response(fault, { status: 400 });
    const answer = this.routes[`${request.method} ${pathname}`];
    return answer?.(request, this) ?? new Response("no such page", { status: 404 });
  }

  async [Symbol.asyncDispose]() {
    const closed = once(this.#server, "close");
    this.#server.close();
    this.#server.closeAllConnections();
    await closed;
  }
}

/** What a studio that is in order would not have sent. */
function faultOf({ headers }: Request): string | undefined {
  for (const [name, form] of APP_HEADERS) {
    if (!form.test(headers.get(name) ?? "")) return `${name} is missing or wrong`;
  }
  const inner = [...headers.keys()].find((name) => /^(x-tavren-asking-frame|proxy-)/.test(name));
  return inner && `${inner} is nobody else's business`;
}

/** Asks the site as the studio does, for a creator who has signed in. */
export const asStudio = (url: string, init: RequestInit = {}): Promise<Response> => {
  const headers = new Headers(init.headers);
  headers.set("x-tavren-app-version", "1.0.0");
  headers.set("x-tavren-app-platform", "linux");
  headers.set("x-tavren-shell-level", "12");
  headers.set("cookie", "session_token=ada");
  return fetch(url, { ...init, headers });
};

export async function startSite(port = 0): Promise<Site> {
  // A studio that is held up for some seconds would ask on a connection that was just closed.
  const server = createServer({ keepAliveTimeout: 0 }).listen(port, "127.0.0.1");
  await once(server, "listening");
  return new Site(server);
}

if (import.meta.main) {
  const site = await startSite(USUAL_PORT);
  offerSkills(site, await sampleSkills());
  if (process.argv[2] === "refuse") site.requiredVersion = "999.0";
  console.log(`The site is at ${site.origin}`);
}
