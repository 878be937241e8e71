import { isIP, isIPv6, type LookupFunction } from "node:net";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import { Agent, type Dispatcher, EnvHttpProxyAgent } from "undici";
import { fromBrowserText, isOwnHost, ownHostEnds, toBrowserText } from "../addresses.ts";
import type { Guard } from "../proxy/proxy-guard.ts";
import type { SchemeServer } from "../schemes.ts";
import type { SessionCookies } from "./session-cookies.ts";

export type SessionRequest = RequestInit & {
  /** Asks only the outside, where own addresses are unknown. */
  pastOwnSchemes?: boolean;
};
/** What a session's requests may reach. */
export type Bounds = {
  mayRequest(url: string): boolean | Promise<boolean>;
  addressesOf: Guard;
};
export type SessionFetch = ReturnType<typeof createFetch>;

/** A host has several network addresses; the next is tried when one stays silent this long. */
const NEXT_ADDRESS_MS = 1000;
const LOOPBACK = "localhost,127.0.0.1,[::1]";

/**
 * Makes requests to own addresses and to any site. They share the cookies of the session's pages,
 * unless `credentials` is "omit".
 */
export function createFetch(
  needs: {
    schemes: SchemeServer;
    cookies?: SessionCookies | undefined;
    /** What the session's pages call themselves, once there is a browser. */
    userAgent?: string;
  },
  bounds?: Bounds,
) {
  // Some answers take minutes: who won't wait for one has a signal.
  const options = {
    headersTimeout: 0,
    bodyTimeout: 0,
    connect: {
      timeout: 0,
      autoSelectFamilyAttemptTimeout: NEXT_ADDRESS_MS,
      ...(bounds && { lookup: lookupWithin(bounds) }),
    },
  };
  const outside = (!bounds && throughOwnProxy(options)) || new Agent(options);

  return {
    async fetch(url: string, { pastOwnSchemes, ...init }: SessionRequest = {}): Promise<Response> {
      if (!pastOwnSchemes && isOwnHost(new URL(toBrowserText(url)).host)) {
        return needs.schemes.request(fromBrowserText(url), init);
      }
      const cookies = init.credentials === "omit" ? undefined : needs.cookies;
      const steps = stepsFrom(url, { cookies, bounds });
      const dispatcher = outside.compose(steps.take);
      const headers = new Headers(init.headers);
      if (needs.userAgent && !headers.has("user-agent")) headers.set("user-agent", needs.userAgent);
      const asked = globalThis.fetch(url, { duplex: "half", ...init, headers, dispatcher });
      const answer = await asked.catch(withReason);
      await steps.cookiesKept();
      return answer;
    },
    close: () => outside.destroy(),
  };
}

/** The way by the proxy that the creator's environment names, as their other programs go. */
function throughOwnProxy(options: Agent.Options): Dispatcher | null {
  const { no_proxy, NO_PROXY = "" } = process.env;
  try {
    return new EnvHttpProxyAgent({ ...options, noProxy: `${no_proxy ?? NO_PROXY},${LOOPBACK}` });
  } catch {
    return null; // it names none that can be used
  }
}

const isDistrusted = ({ code = "" }: NodeJS.ErrnoException) =>
  /ISSUER_CERT|SELF_SIGNED|LEAF_SIGNATURE/.test(code);

let trustsSystem = false;

/**
 * Companies and antivirus programs that look through what is sent sign it by an authority that only the
 * system knows, and browsers with it. To read the system's takes long, so only who needs it does.
 */
function trustAsSystem() {
  if (trustsSystem) return;
  trustsSystem = true;
  const known = [...getCACertificates("default"), ...getCACertificates("system")];
  setDefaultCACertificates([...new Set(known)]);
}

/** A request takes one step, and a further one for each redirect. */
function stepsFrom(
  begunAt: string,
  { cookies, bounds }: { cookies: SessionCookies | undefined; bounds: Bounds | undefined },
) {
  let kept = Promise.resolve();

  const take: Dispatcher.DispatcherComposeInterceptor = (send) => (request, handler) => {
    const url = `${request.origin}${request.path}`;
    const listening: Dispatcher.DispatchHandler = {
      onRequestStart: (...args) => handler.onRequestStart?.(...args),
      onResponseStart(control, status, headers, message) {
        const given = [headers["set-cookie"] ?? []].flat();
        if (cookies && given.length) kept = cookies.take(given, url, begunAt);
        handler.onResponseStart?.(control, status, headers, message);
      },
      onResponseData: (...args) => handler.onResponseData?.(...args),
      onResponseEnd: (...args) => handler.onResponseEnd?.(...args),
      onResponseError: (...args) => handler.onResponseError?.(...args),
    };
    const ask = async () => {
      checkOutside(url);
      if (bounds && !(await isWithin(bounds, url))) throw new Error("ERR_BLOCKED_BY_CLIENT");
      await kept;
      const headers = new Headers(request.headers as Record<string, string>);
      const sent = (await cookies?.get(url, begunAt)) ?? [];
      if (sent.length) headers.append("cookie", cookieHeader(sent));
      const step = { ...request, headers };
      send(step, {
        ...listening,
        onResponseError(control, error) {
          if (!isDistrusted(error)) return listening.onResponseError?.(control, error);
          // Nothing of this step was sent. Those before it were, and aren't made again.
          trustAsSystem();
          setImmediate(send, step, listening); // the failed connection has to end first
        },
      });
    };
    // Nothing has been sent yet that could be controlled.
    ask().catch((error) => handler.onResponseError?.(undefined as never, error));
    return true;
  };
  return { take, cookiesKept: () => kept };
}

/** Every request to the outside is judged here, and again after each redirect. */
function checkOutside(url: string) {
  const { hostname } = new URL(url);
  // Only the browser's proxy leads to own hosts. By any other way they are ports of this computer,
  // whose programs would be told the pages' secrets.
  if (ownHostEnds().some((end) => hostname.endsWith(end))) {
    throw new Error(`${hostname} is not outside`);
  }
}

async function isWithin({ mayRequest, addressesOf }: Bounds, url: string): Promise<boolean> {
  if (!(await mayRequest(url))) return false;
  const host = new URL(url).hostname.replace(/^\[|\]$/g, "");
  // An address isn't looked up any more.
  return !isIP(host) || (await addressesOf({ host, port: 0 })).length > 0;
}

/** A name is looked up when its connection is made, and leads nowhere else than it may. */
function lookupWithin({ addressesOf }: Bounds): LookupFunction {
  return (host, { all }, done) => {
    const answer = async () => {
      const found = (await addressesOf({ host, port: 0 })).map((address) => {
        return { address, family: isIPv6(address) ? 6 : 4 };
      });
      const [first] = found;
      if (!first) throw new Error("ERR_BLOCKED_BY_CLIENT");
      return all ? ([found, undefined] as const) : ([first.address, first.family] as const);
    };
    answer().then(
      ([address, family]) => done(null, address, family),
      (error) => done(error, "", 0),
    );
  };
}

export function cookieHeader(cookies: { name: string; value: string }[]): string {
  const text = cookies.map(({ name, value }) => (name ? `${name}=${value}` : value)).join("; ");
  return Buffer.from(text).toString("latin1"); // headers hold bytes
}

/** Node's own message only says that it failed. */
function withReason(error: unknown): never {
  if (error instanceof TypeError && error.cause instanceof Error) {
    const { message, code } = error.cause as NodeJS.ErrnoException;
    error.message += `: ${message || code}`;
  }
  throw error;
}
