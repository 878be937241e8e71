import { guardedSession } from "../platform/browser/guarded-session.ts";
import type { NamedSession } from "../platform/browser/named-session.ts";
import type { SessionRequest } from "../platform/browser/session-fetch.ts";

let session: NamedSession | undefined;

/** In which agents read the open web. Nothing of it is kept once the studio has quit. */
export function browsingSession(): NamedSession {
  if (!session) {
    session = guardedSession("tavren-agent-web");
    session.openContext();
  }
  return session;
}

/** Asks as the session's pages do, with their cookies and within their bounds. */
export function webFetch(url: string, init?: SessionRequest): Promise<Response> {
  return browsingSession().fetch(url, init);
}
