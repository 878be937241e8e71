import { isDeepStrictEqual } from "node:util";
import type { Protocol } from "devtools-protocol";
import { logger } from "../log.ts";
import type { DebuggerConnection } from "./debugger-pipe.ts";
import { untilAnswered } from "./until-answered.ts";

type Cookie = Protocol.Network.Cookie;
export type CookieChange = { name: string; domain: string; removed: boolean };
type Listener = (change: CookieChange) => void;

/** Where the browser keeps them: those of its own pages, or of another context's. */
type Jar = { browser: { root: DebuggerConnection }; browserContextId?: string };
type Needs = {
  /** Starts the browser when it doesn't run. */
  jar(): Promise<Jar>;
  openJar(): Promise<Jar | undefined>;
};

const LOOK_EVERY_MS = 1000;
const log = logger("cookies");

/** The cookies that a session's pages and its own requests share. */
export class SessionCookies {
  #needs: Needs;
  #listeners = new Set<Listener>();
  #timer?: NodeJS.Timeout;
  #known?: Map<string, Cookie>;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** What a request for an address sends, also after a redirect from where it began. */
  async get(url: string, begunAt = url): Promise<Cookie[]> {
    const { cookiesSent } = await loadRules();
    return cookiesSent(await readAll(await this.#needs.jar()), { url, begunAt });
  }

  /** Does what the `set-cookie` headers of an answer say, as far as it may. */
  async take(headers: string[], url: string, begunAt = url): Promise<void> {
    const { cookieSet } = await loadRules();
    for (const header of headers) {
      try {
        const jar = await this.#needs.jar();
        const cookie = await cookieSet(header, { url, begunAt }, await readAll(jar));
        if (!cookie) continue;
        await jar.browser.root.call("Storage.setCookies", { cookies: [cookie], ...contextOf(jar) });
      } catch (error) {
        log.warn(`a cookie of ${new URL(url).host} was not kept: ${error}`);
      }
    }
  }

  /** Those without a date, which go with the browser. */
  async passing(): Promise<Cookie[]> {
    const jar = await this.#needs.openJar();
    return jar ? (await readAll(jar)).filter(({ session }) => session) : [];
  }

  /** Puts back what `passing` gave. */
  async giveBack(cookies: Cookie[]): Promise<void> {
    if (!cookies.length) return;
    const jar = await this.#needs.jar();
    const given = cookies.map((cookie) =>
      jar.browser.root.call("Storage.setCookies", { cookies: [cookie], ...contextOf(jar) }),
    );
    await Promise.allSettled(given);
  }

  /** Tells of every cookie that is set or removed. Returns a function that ends the listening. */
  onChanged(listener: Listener): () => void {
    this.#listeners.add(listener);
    // The browser has no event for it.
    this.#timer ??= setInterval(() => this.#look(), LOOK_EVERY_MS).unref();
    this.#look();
    return () => {
      this.#listeners.delete(listener);
      if (this.#listeners.size) return;
      clearInterval(this.#timer);
      this.#timer = undefined;
      this.#known = undefined;
    };
  }

  async #look() {
    let cookies: Cookie[];
    try {
      const jar = await this.#needs.openJar();
      if (!jar) return;
      cookies = await readAll(jar);
    } catch {
      return; // it has just ended
    }
    const before = this.#known;
    const now = new Map(cookies.map((cookie) => [placeOf(cookie), cookie]));
    this.#known = now;
    if (!before) return;
    const tell = ({ name, domain }: Cookie, removed: boolean) => {
      for (const listener of [...this.#listeners]) listener({ name, domain, removed });
    };
    for (const [place, cookie] of before) if (!now.has(place)) tell(cookie, true);
    for (const [place, cookie] of now) {
      if (!isDeepStrictEqual(cookie, before.get(place))) tell(cookie, false);
    }
  }
}

/** They bring the list of all public domains along, which no start of the application waits for. */
function loadRules() {
  return import("./cookie-rules.ts");
}

async function readAll(jar: Jar): Promise<Cookie[]> {
  const { root } = jar.browser;
  return (await untilAnswered(() => root.call("Storage.getCookies", contextOf(jar)))).cookies;
}

const contextOf = ({ browserContextId }: Jar) => (browserContextId ? { browserContextId } : {});

/** A cookie replaces an earlier one of the same place. */
function placeOf({ domain, path, name, partitionKey }: Cookie): string {
  return JSON.stringify([domain, path, name, partitionKey]);
}
