const REQUEST_TIMEOUT_MS = 30_000;

/** Asks the site for what lies at a path. */
export type SiteGet = (path: string) => Promise<Response>;

type Fetch = (url: string, init: RequestInit) => Promise<Response>;

export function siteGet(siteOrigin: string, fetch: Fetch): SiteGet {
  return (path) =>
    fetch(new URL(path, siteOrigin).href, {
      headers: { accept: "application/json" },
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    });
}
