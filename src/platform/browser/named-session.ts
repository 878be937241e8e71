import { mkdir, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { ownHostEnds } from "../addresses.ts";
import { openProxy, type Proxy } from "../proxy/proxy.ts";
import type { Guard, Outside } from "../proxy/proxy-guard.ts";
import { systemResolve } from "../public-address.ts";
import { SchemeServer } from "../schemes.ts";
import { BrowserContext } from "./browser-context.ts";
import type { SessionCookies } from "./session-cookies.ts";
import type { SessionFetch, SessionRequest } from "./session-fetch.ts";
import { nextSocket } from "./session-socket.ts";

/**
 * What pages of one purpose share: their own handlers of the application's schemes, and rules for all
 * that they ask of the network. Nothing of it is kept on disk.
 */
export class NamedSession {
  readonly schemes: SchemeServer;
  /** Whether a page may make a request, by its whole address. Sockets aren't seen here. */
  mayRequest: (url: string) => boolean | Promise<boolean> = () => true;
  /** Where a host outside may be reached, whoever asks: no connection passes this by. */
  addressesOf: Guard = ({ host }) => systemResolve(host);
  /** Hears of every answer from outside, and at which address it was had. False closes the page. */
  mayAnswer: (url: string, address: string) => boolean = () => true;
  #socket: string;
  #fetch: Promise<SessionFetch> | undefined;
  #network: Promise<Proxy> | undefined;
  #context: BrowserContext | undefined;
  /** By host and port. */
  #reached = new Map<string, string>();
  /** The hosts and ports that `addressesOf` has refused last. */
  #refused = new Set<string>();

  constructor(name: string) {
    this.#socket = nextSocket(name);
    this.schemes = new SchemeServer({ socket: this.#socket });
  }

  /** Gives the session pages in the application's own browser. Its requests then go as theirs do. */
  openContext(): BrowserContext {
    this.#context ??= new BrowserContext(this);
    return this.#context;
  }

  get cookies(): SessionCookies | undefined {
    return this.#context?.cookies;
  }

  /** Asks within the same bounds as the session's pages, with the cookies of those in `openContext`. */
  fetch = async (url: string, init: SessionRequest = {}): Promise<Response> => {
    const context = init.credentials === "omit" ? undefined : this.#context;
    const headers = new Headers(init.headers);
    if (context && !headers.has("user-agent")) {
      headers.set("user-agent", await context.userAgent());
    }
    this.#fetch ??= import("./session-fetch.ts").then(({ createFetch }) =>
      createFetch(this, {
        mayRequest: (address) => this.mayRequest(address),
        addressesOf: (to) => this.addressesOf(to),
      }),
    );
    return (await this.#fetch).fetch(url, { ...init, headers });
  };

  /** The way of its pages to everything. */
  network(): Promise<Proxy> {
    if (!this.#network) {
      const network = this.#open();
      this.#network = network;
      network.catch(() => {
        this.#network = undefined; // the next page tries again
      });
    }
    return this.#network;
  }

  /** At which address the outside was reached for this one, when it has been. */
  reachedAt(url: string): string | undefined {
    return this.#reached.get(placeOf(url));
  }

  /** Whether pages were refused the way to an address. To them it looks as if the site were down. */
  hasRefused(url: string): boolean {
    return this.#refused.has(placeOf(url));
  }

  async #permitted(to: Outside): Promise<string[]> {
    const addresses = await this.addressesOf(to).catch(() => []);
    const place = `${to.host} ${to.port}`;
    if (addresses.length > 0) this.#refused.delete(place);
    else this.#refused.add(place);
    return addresses;
  }

  async close() {
    await (await this.#fetch)?.close();
    const proxy = await this.#network?.catch(() => undefined);
    await proxy?.[Symbol.asyncDispose]();
    if (proxy) await this.schemes.close();
  }

  async #open(): Promise<Proxy> {
    if (process.platform !== "win32") {
      await mkdir(dirname(this.#socket), { recursive: true, mode: 0o700 });
      await rm(this.#socket, { force: true });
    }
    await this.schemes.listen();
    const proxy = openProxy({
      ownHosts: ownHostEnds(),
      socketPath: this.#socket,
      guard: (to) => this.#permitted(to),
      reached: ({ host, port }, address) => this.#reached.set(`${host} ${port}`, address),
    });
    return proxy.catch(async (error) => {
      await this.schemes.close(); // it can't begin to listen twice
      throw error;
    });
  }
}

/** A host and port, as the proxy calls them. */
function placeOf(url: string): string {
  const { hostname = "", port, protocol = "" } = URL.parse(url) ?? {};
  const usual = /^(https|wss):$/.test(protocol) ? 443 : 80;
  return `${hostname.replace(/^\[|\]$/g, "")} ${port || usual}`;
}

const sessions = new Map<string, NamedSession>();

/** The same name always gives the same one. */
export function namedSession(name: string): NamedSession {
  const session = sessions.get(name) ?? new NamedSession(name);
  sessions.set(name, session);
  return session;
}

export async function closeNamedSessions() {
  const all = [...sessions.values()];
  sessions.clear();
  await Promise.all(all.map((session) => session.close()));
}
